#include "zar/xmpp/plugin/roomform.h"

#include <algorithm>

#include "zar/xmpp/datetime.h"
#include "zar/xmpp/words.h"

namespace {

using Properties = ZarRoomProperties;
using Values = std::vector<std::string>;
using Clearance = ZarRoomClearance;
using Permission = ZarRoomPermission;

constexpr char kPrefix[] = "muc#roomconfig_";
constexpr char kMaxHistoryFetch[] = "muc#maxhistoryfetch";
constexpr char kFormType[] = "http://jabber.org/protocol/muc#roomconfig";

// Each is named by what follows the prefix.

struct TextField {
  const char* name;
  std::optional<std::string> Properties::*member;
};
constexpr TextField kTexts[] = {{"roomname", &Properties::name},     {"roomdesc", &Properties::description},
                                {"lang", &Properties::language},     {"roomsecret", &Properties::roomPin},
                                {"pubsub", &Properties::pubsubNode}, {"version", &Properties::version}};

struct FlagField {
  const char* name;
  std::optional<bool> Properties::*member;
};
constexpr FlagField kFlags[] = {
    {"membersonly", &Properties::membersOnly},   {"allowvisitor", &Properties::allowVisitors},
    {"persistentroom", &Properties::persistent}, {"moderatedroom", &Properties::moderated},
    {"publicroom", &Properties::isPublic},       {"allowpm", &Properties::allowPrivateMessages},
    {"allowinvites", &Properties::allowInvites}, {"changesubject", &Properties::allowSubjectChange},
    {"enablelogging", &Properties::recording},   {"passwordprotectedroom", &Properties::passwordProtected}};

struct RoleField {
  const char* name;
  std::optional<ZarRoomRole> Properties::*member;
};
constexpr RoleField kRoles[] = {{"getmemberlist", &Properties::memberListRole},
                                {"presencebroadcast", &Properties::presenceBroadcastRole}};

struct ClearanceField {
  const char* name;
  Clearance clearance;
};
constexpr ClearanceField kClearances[] = {{"roomowners", Clearance::Owner},
                                          {"roomadmins", Clearance::Admin},
                                          {"roommoderators", Clearance::Moderator},
                                          {"memberlist", Clearance::Member},
                                          {"bannedlist", Clearance::Outcast}};

struct ScheduleField {
  const char* name;
  std::string ZarRoomSchedule::*member;
};
constexpr ScheduleField kSchedule[] = {{"eventid", &ZarRoomSchedule::eventId},
                                       {"starttime", &ZarRoomSchedule::startTime},
                                       {"endtime", &ZarRoomSchedule::endTime},
                                       {"duration", &ZarRoomSchedule::duration},
                                       {"frequency", &ZarRoomSchedule::frequency},
                                       {"interval", &ZarRoomSchedule::interval},
                                       {"count", &ZarRoomSchedule::count},
                                       {"until", &ZarRoomSchedule::until},
                                       {"byday", &ZarRoomSchedule::byDay},
                                       {"bymonthday", &ZarRoomSchedule::byMonthDay},
                                       {"bymonth", &ZarRoomSchedule::byMonth},
                                       {"byyearday", &ZarRoomSchedule::byYearDay},
                                       {"byweeknum", &ZarRoomSchedule::byWeekNum},
                                       {"bysetpos", &ZarRoomSchedule::bySetPos},
                                       {"weekstartday", &ZarRoomSchedule::weekStartDay}};

/// Behind "default", "enable" and "disable"; in the order of `ZarRoomSourceKind`.
constexpr const char* kSources[] = {"interactiveaudio",    "noninteractiveaudio", "interactivevideo",
                                    "noninteractivevideo", "interactiveother",    "noninteractiveother"};

std::optional<std::int32_t> numberOf(const std::string& text) {
  const auto number = xmpp::decimal<std::int32_t>(text);
  return number && *number >= 0 ? number : std::nullopt;
}

/// Calls `use(values)` with what the field of that name has.
class Reader {
 public:
  explicit Reader(const ZarXmppDataForm& form) : form_(form) {}

  const Values* values(const std::string& var) const {
    const auto field = std::ranges::find(form_.field, std::optional(var), &ZarXmppDataFormField::var);
    return field == form_.field.end() ? nullptr : &field->value;
  }
  const Values* config(const std::string& name) const { return values(kPrefix + name); }

  std::optional<std::string> text(const std::string& name) const {
    const Values* found = config(name);
    if (!found) return std::nullopt;
    std::string all;
    for (const std::string& line : *found) all += (all.empty() ? "" : "\n") + line;
    return all;
  }
  std::optional<bool> flag(const std::string& name) const {
    const Values* found = config(name);
    if (!found) return std::nullopt;
    // Servers also write the longer form of a boolean, and for private messages who may send them.
    const std::string value = found->empty() ? "" : found->front();
    return value == "1" || value == "true" || value == "anyone";
  }

 private:
  const ZarXmppDataForm& form_;
};

void readProfiles(Properties& properties, const Reader& form) {
  ZarRoomProfiles profiles = properties.profiles.value_or(ZarRoomProfiles{});
  const auto permission = [](bool enabled) { return enabled ? Permission::Enabled : Permission::Disabled; };
  for (const std::size_t kind : {0, 1, 2, 3, 4, 5}) {
    if (const auto flag = form.flag(std::string("default") + kSources[kind]))
      profiles.defaults[kind] = permission(*flag);
    for (const bool enables : {true, false}) {
      const Values* users = form.config((enables ? "enable" : "disable") + std::string(kSources[kind]));
      for (const std::string& user : users ? *users : Values{})
        ZarRoomProfilesSetValue(profiles, user, static_cast<ZarRoomSourceKind>(kind), permission(enables));
    }
  }
  if (const auto flag = form.flag("defaultenablechat")) profiles.chatDefault = permission(*flag);
  for (const bool enables : {true, false}) {
    const Values* users = form.config(enables ? "enablechat" : "disablechat");
    for (const std::string& user : users ? *users : Values{})
      ZarRoomProfilesSetChat(profiles, user, permission(enables));
  }
  if (profiles != ZarRoomProfiles{}) properties.profiles = profiles;
}

class Writer {
 public:
  Writer() { add("FORM_TYPE", {kFormType}); }

  void add(std::string var, Values values) {
    form.field.push_back({.var = std::move(var), .value = std::move(values)});
  }
  void config(const std::string& name, Values values) { add(kPrefix + name, std::move(values)); }
  void flag(const std::string& name, bool value) { config(name, {value ? "1" : "0"}); }

  ZarXmppDataForm form{.type = ZarXmppDataFormType::submit};
};

void writeProfiles(Writer& writer, const ZarRoomProfiles& profiles) {
  for (const std::size_t kind : {0, 1, 2, 3, 4, 5}) {
    const std::string source = kSources[kind];
    if (profiles.defaults[kind] != Permission::NotSet)
      writer.flag("default" + source, profiles.defaults[kind] == Permission::Enabled);
    const auto users = [&](Permission value) {
      return ZarRoomProfilesGetUsersByValue(profiles, static_cast<ZarRoomSourceKind>(kind), value);
    };
    writer.config("enable" + source, users(Permission::Enabled));
    writer.config("disable" + source, users(Permission::Disabled));
  }
  if (profiles.chatDefault != Permission::NotSet)
    writer.flag("defaultenablechat", profiles.chatDefault == Permission::Enabled);
  writer.config("enablechat", ZarRoomProfilesGetUsersByChat(profiles, Permission::Enabled));
  writer.config("disablechat", ZarRoomProfilesGetUsersByChat(profiles, Permission::Disabled));
}

}  // namespace

void ZarRoomPropertiesReadForm(Properties& properties, const ZarXmppDataForm& form) {
  const Reader reader(form);
  for (const auto& [name, member] : kTexts) {
    if (auto text = reader.text(name)) properties.*member = std::move(text);
  }
  for (const auto& [name, member] : kFlags) {
    if (const auto flag = reader.flag(name)) properties.*member = flag;
  }
  if (const auto whois = reader.text("whois")) properties.whoisAnyone = whois == "anyone";
  for (const auto& [name, member] : kRoles) {
    const Values* roles = reader.config(name);
    if (!roles) continue;
    const auto has = [&](const char* role) { return std::ranges::count(*roles, role) != 0; };
    // The lowest one counts: a list names every role that may.
    if (has("participant"))
      properties.*member = ZarRoomRole::Participant;
    else if (has("moderator"))
      properties.*member = ZarRoomRole::Moderator;
  }
  for (const auto& [name, clearance] : kClearances) {
    const Values* users = reader.config(name);
    for (const std::string& user : users ? *users : Values{})
      ZarRoomPropertiesSetClearance(properties, user, clearance);
  }
  if (const auto text = reader.text("maxusers")) properties.maxUsers = numberOf(*text);
  if (const Values* values = reader.values(kMaxHistoryFetch); values && !values->empty())
    properties.maxHistoryFetch = numberOf(values->front());
  if (const auto text = reader.text("creationtime"); text && !properties.creationTime)
    properties.creationTime = ZarXmppDateTimeRead(*text);
  if (const auto text = reader.text("type")) properties.type = ZarRoomTypeFromString(*text);
  for (const auto& [name, member] : kSchedule) {
    if (auto text = reader.text(name)) {
      if (!properties.schedule) properties.schedule.emplace();
      (*properties.schedule).*member = std::move(*text);
    }
  }
  readProfiles(properties, reader);
}

ZarXmppDataForm ZarRoomPropertiesWriteForm(const Properties& properties) {
  Writer writer;
  for (const auto& [name, member] : kTexts) {
    if (const auto& text = properties.*member) writer.config(name, {*text});
  }
  for (const auto& [name, member] : kFlags) {
    if (const auto flag = properties.*member) writer.flag(name, *flag);
  }
  if (properties.whoisAnyone) writer.config("whois", {*properties.whoisAnyone ? "anyone" : "moderators"});
  for (const auto& [name, member] : kRoles) {
    if (const auto role = properties.*member)
      writer.config(name, role == ZarRoomRole::Moderator ? Values{"moderator"} : Values{"moderator", "participant"});
  }
  if (properties.clearances) {
    for (const auto& [name, clearance] : kClearances)
      writer.config(name, ZarRoomPropertiesGetUsersByClearance(properties, clearance));
  }
  if (properties.maxUsers) writer.config("maxusers", {std::to_string(*properties.maxUsers)});
  if (properties.maxHistoryFetch) writer.add(kMaxHistoryFetch, {std::to_string(*properties.maxHistoryFetch)});
  if (properties.type) writer.config("type", {ZarRoomTypeToString(*properties.type)});
  if (properties.schedule) {
    for (const auto& [name, member] : kSchedule) writer.config(name, {(*properties.schedule).*member});
  }
  if (properties.profiles) writeProfiles(writer, *properties.profiles);
  return std::move(writer.form);
}

Properties ZarRoomPropertiesReadInfo(const ZarXmppDiscoInfoQuery& info) {
  constexpr FlagField kFeatures[] = {
      {"muc_membersonly", &Properties::membersOnly},  {"muc_moderated", &Properties::moderated},
      {"muc_nonanonymous", &Properties::whoisAnyone}, {"muc_passwordprotected", &Properties::passwordProtected},
      {"muc_persistent", &Properties::persistent},    {"muc_public", &Properties::isPublic}};
  Properties properties;
  for (const auto& identity : info.identity) {
    if (identity.category == "conference" && identity.name) properties.name = identity.name;
  }
  for (const auto& [name, member] : kFeatures)
    properties.*member = std::ranges::count(info.feature, name, &ZarXmppDiscoInfoFeature::var) != 0;
  for (const ZarXmppDataForm& form : info.form) {
    ZarRoomPropertiesReadForm(properties, form);
    for (const auto& field : form.field) {
      if (field.value.empty()) continue;
      if (field.var == "muc#roominfo_description") properties.description = field.value.front();
      if (field.var == "muc#roominfo_lang") properties.language = field.value.front();
    }
  }
  return properties;
}
