// Who may do what in a room, and its form.
#include <algorithm>
#include <utility>

#include "loopback/meetingrooms/chatroom.h"
#include "zar/xmpp/address.h"
#include "zar/xmpp/refusal.h"

namespace loopback {
namespace {

using Error = ZarXmppStanzaError;
using Status = ZarXmppMucUserStatus;
using Affiliation = ChatRoom::Affiliation;

// Names are kept without this prefix: "muc#roomconfig_membersonly" is stored as "membersonly", and
// form() puts the prefix back.
const std::string kPrefix = "muc#roomconfig_";
constexpr char kFormType[] = "FORM_TYPE", kConfiguration[] = "http://jabber.org/protocol/muc#roomconfig",
               kInformation[] = "http://jabber.org/protocol/muc#roominfo";

constexpr Status kConfigurationChanged{104}, kBanned{301}, kKicked{307}, kAffiliationLost{321}, kMembersOnly{322};

/// The fields that list accounts.
constexpr std::pair<const char*, Affiliation> kLists[] = {{"roomowners", Affiliation::owner},
                                                          {"roomadmins", Affiliation::admin},
                                                          {"memberlist", Affiliation::member},
                                                          {"bannedlist", Affiliation::outcast}};

/// What a room says of itself, by field: if it is set, and if it isn't.
struct Feature {
  const char *field, *yes, *no;
};
constexpr Feature kFeatures[] = {{"membersonly", "muc_membersonly", "muc_open"},
                                 {"moderatedroom", "muc_moderated", "muc_unmoderated"},
                                 {"persistentroom", "muc_persistent", "muc_temporary"},
                                 {"publicroom", "muc_public", "muc_hidden"}};

}  // namespace

// ---- Roles and affiliations ----

ChatAnswer ChatRoom::administer(const std::string& client, const ZarXmppMucAdminQuery& query, bool sets) {
  // The role of a moderator or the affiliation of an admin is enough, so admins and owners can
  // administer without being in the room. What each item may change is up to change().
  const auto own = find(client);
  const bool moderates = own != occupants_.end() && own->second.role == Role::moderator;
  if (!moderates && affiliationOf(client) < Affiliation::admin) return ZarXmppRefusal<Error::kForbidden>();
  if (query.item.empty()) return ZarXmppRefusal<Error::kBadRequest>();
  if (sets) {
    // Items take effect one after the other. The first objection ends the request, and the items
    // before it stay applied.
    for (const auto& item : query.item)
      if (const auto objection = change(client, item)) return *objection;
    return {};
  }
  ZarXmppMucAdminQuery answer;
  // The first item says what is wanted: an affiliation lists accounts, present or not, and a role
  // lists occupants. A value that isn't set equals none of them, so the other loop adds nothing.
  const auto& wanted = query.item.front();
  for (const auto& [account, affiliation] : affiliations_)
    if (wanted.affiliation == affiliation) answer.item.push_back({.affiliation = affiliation, .jid = account});
  for (const auto& [nickname, occupant] : occupants_)
    if (wanted.role == occupant.role)
      answer.item.push_back({.role = occupant.role, .jid = occupant.client, .nick = nickname});
  return answer;
}

/// One item of an administrator's request.
std::optional<Error> ChatRoom::change(const std::string& client, const ZarXmppMucAdminItem& item) {
  // Roles go by nickname, affiliations by either.
  const auto named = occupants_.find(item.nick.value_or(""));
  const bool isPresent = named != occupants_.end();
  // For an affiliation the item's address comes first, so it can name an account that isn't here.
  // For a role only the nickname counts: an item with a role and just an address ends as
  // item-not-found.
  const std::string account = ZarXmppBareAddress(item.affiliation && item.jid ? *item.jid
                                                 : isPresent                  ? named->second.client
                                                                              : std::string());
  const Affiliation own = affiliationOf(client), theirs = affiliationOf(account);
  if (account.empty()) return ZarXmppRefusal<Error::kItemNotFound>();
  // Nobody may change those above them, and only owners may change admins and owners.
  if (theirs > own || (theirs >= Affiliation::admin && own != Affiliation::owner))
    return ZarXmppRefusal<Error::kNotAllowed>();

  if (item.affiliation) {
    if (own < Affiliation::admin || (*item.affiliation >= Affiliation::admin && own != Affiliation::owner))
      return ZarXmppRefusal<Error::kNotAllowed>();
    const auto isOwner = [](const auto& one) { return one.second == Affiliation::owner; };
    // The last owner can't be demoted. With the owners ann and bob, ann may step down; from then
    // on the count is 1 and the same request for bob is a conflict.
    if (theirs == Affiliation::owner && item.affiliation != theirs &&
        std::ranges::count_if(affiliations_, isOwner) == 1)
      return ZarXmppRefusal<Error::kConflict>();
    setAffiliation(account, *item.affiliation, item.reason);
    return std::nullopt;
  }
  // From here on `named` is a real occupant: without an affiliation the account can only have come
  // from there, and an empty one was refused above.
  if (!item.role) return ZarXmppRefusal<Error::kBadRequest>();
  // No role means a kick. The affiliation stays as it is, so the client may come back.
  if (item.role == Role::none) {
    expel(named, {.status = {kKicked}, .reason = item.reason});
    return std::nullopt;
  }
  // Moderators may hand out the lower roles, but only admins and owners make moderators.
  if (item.role == Role::moderator && own < Affiliation::admin) return ZarXmppRefusal<Error::kNotAllowed>();
  setRole(named, *item.role);
  return std::nullopt;
}

// Stores the affiliation and applies it at once to all occupants of the account, which may be here
// with several clients. A ban expels them in any room, the loss of an affiliation only in one for
// members. Otherwise the role is reset by roleFor(), so somebody who was made moderator by hand
// and now becomes a member is a participant again. `account` has to be a bare address, because it
// is compared with such.
void ChatRoom::setAffiliation(const std::string& account, Affiliation affiliation,
                              const std::optional<std::string>& reason) {
  affiliations_[account] = affiliation;
  const bool isBanned = affiliation == Affiliation::outcast,
             isOut = affiliation == Affiliation::none && has("membersonly");
  for (auto next = occupants_.begin(); next != occupants_.end();) {
    // expel() erases the occupant, so the loop has to step past it first.
    const auto occupant = next++;
    if (ZarXmppBareAddress(occupant->second.client) != account) continue;
    if (isBanned || isOut) {
      expel(occupant, {.status = {isBanned ? kBanned : kAffiliationLost}, .reason = reason});
    } else {
      setRole(occupant, roleFor(affiliation));
    }
  }
}

// Checks no rights: the callers have done so. The role lasts until the next change of the
// affiliation, which sets it anew.
void ChatRoom::setRole(Occupants::iterator occupant, Role role) {
  occupant->second.role = role;
  announce(occupant->first);
  sendRaisedHands(occupant->first);
}

// ---- The form ----

ChatAnswer ChatRoom::configure(const std::string& client, const ZarXmppMucOwnerQuery& query, bool sets) {
  // Being an owner is what counts here, not being in the room.
  if (affiliationOf(client) != Affiliation::owner) return ZarXmppRefusal<Error::kForbidden>();
  if (!sets) return ZarXmppMucOwnerQuery{.form = form()};
  if (query.destroy) {
    // From here on isOver() holds, even for a persistent room. Each expel() takes one occupant
    // out, so the loop below ends, and all of them hear about the destruction while they are still
    // listed.
    isDestroyed_ = true;
    const Parting parting{.destroy = ZarXmppMucUserDestroy{query.destroy->jid, query.destroy->reason}};
    while (!occupants_.empty()) expel(occupants_.begin(), parting);
    return {};
  }
  if (!query.form) return ZarXmppRefusal<Error::kBadRequest>();
  // A form of another type, such as a cancelled one, is accepted and changes nothing.
  if (query.form->type != ZarXmppDataFormType::submit) return {};
  for (const auto& field : query.form->field) {
    const std::string name = field.var.value_or("");
    // Fields without the prefix, such as FORM_TYPE, are skipped.
    if (name.starts_with(kPrefix)) set(name.substr(kPrefix.size()), field.value);
  }
  // Waits until all fields are set, because one form may both close the room to strangers and list
  // its members, in either order. Whoever has no affiliation by then has to go.
  for (auto next = occupants_.begin(); next != occupants_.end();) {
    const auto occupant = next++;
    if (has("membersonly") && affiliationOf(occupant->second.client) == Affiliation::none)
      expel(occupant, {.status = {kMembersOnly}});
  }
  for (const auto& [nickname, occupant] : occupants_)
    send(ZarXmppMessage{.from = address_,
                        .to = occupant.client,
                        .type = ZarXmppMessageAttrsType::groupchat,
                        .extras = {ZarXmppMucUserElement{.status = {kConfigurationChanged}}}});
  return {};
}

// Stores a plain field in form_, but turns a list of accounts into affiliations, so that
// affiliations_ is their only record. A list is taken as complete: with the owners ann and bob,
// the values bob and cleo set ann to none, leave bob alone and make cleo an owner.
void ChatRoom::set(const std::string& field, const std::vector<std::string>& values) {
  const auto list = std::ranges::find(kLists, field, [](const auto& row) { return std::string(row.first); });
  if (list == std::end(kLists)) {
    form_[field] = values;
    return;
  }
  if (values.empty() && list->second == Affiliation::owner) return;  // somebody has to own it
  // Loops over a copy, because setAffiliation() writes to the map itself.
  for (const auto& [account, affiliation] : std::map(affiliations_))
    if (affiliation == list->second && std::ranges::count(values, account) == 0)
      setAffiliation(account, Affiliation::none, {});
  for (const auto& account : values) {
    const Affiliation present = affiliationOf(account);
    // Of these lists only that of the owners can demote an owner, and it is never empty. So one always remains.
    if (present != list->second && present != Affiliation::owner)
      setAffiliation(ZarXmppBareAddress(account), list->second, {});
  }
}

// The lists are gathered from affiliations_, so they also show what administer() has changed since
// the last form. A list without accounts still gets its field.
ZarXmppDataForm ChatRoom::form() const {
  ZarXmppDataForm form{.type = ZarXmppDataFormType::form, .field = {{.var = kFormType, .value = {kConfiguration}}}};
  for (const auto& [field, values] : form_) form.field.push_back({.var = kPrefix + field, .value = values});
  for (const auto& [field, listed] : kLists) {
    auto& values = form.field.emplace_back(ZarXmppDataFormField{.var = kPrefix + field}).value;
    for (const auto& [account, affiliation] : affiliations_)
      if (affiliation == listed) values.push_back(account);
  }
  return form;
}

// Each feature is reported one way or the other, so a setting that is missing reads like one that
// is off. Without a "whois" the room counts as nonanonymous, which agrees with what presenceOf()
// shows.
ZarXmppDiscoInfoQuery ChatRoom::describe() const {
  ZarXmppDiscoInfoQuery info{.identity = {{"conference", "text", text("roomname")}},
                             .feature = {{std::string(zar_xmpp_muc_xsd.xmlns)}}};
  for (const auto& [field, yes, no] : kFeatures) info.feature.push_back({has(field) ? yes : no});
  info.feature.push_back({pin().empty() ? "muc_unsecured" : "muc_passwordprotected"});
  info.feature.push_back({text("whois") == "moderators" ? "muc_semianonymous" : "muc_nonanonymous"});
  info.form = {{.type = ZarXmppDataFormType::result,
                .field = {{.var = kFormType, .value = {kInformation}},
                          {.var = kPrefix + "type", .value = {text("type")}},
                          {.var = "muc#roominfo_description", .value = {text("roomdesc")}},
                          {.var = "muc#roominfo_occupants", .value = {std::to_string(occupants_.size())}}}}};
  return info;
}

}  // namespace loopback
