/*
 * Merges partial room records into fuller ones, and edits and queries the clearances and media
 * permissions inside them. Absence carries meaning throughout: an absent property is no change, a
 * user without a clearance entry is a NonMember, and a permission that is NotSet defers to the
 * room's default. The setters create containers and profiles on demand, while the getters leave
 * the record untouched.
 */
#include "zar/records/roomproperties.h"

#include <tuple>

#include "base/bytes/anycase.h"
#include "base/tables/lookup.h"

namespace {

// Both name tables are indexed by the enumerators' values, so their order has to follow
// ZarRoomType and ZarRoomClearance.
constexpr std::array kTypeNames{"DEFAULT", "CONVERSATION", "TOPIC", "SCHEDULED", "TESTCALLPERSONAL", "LEGACY"};
constexpr std::array kClearanceNames{"ZAR_ROOMCLEARANCE_OUTCAST", "ZAR_ROOMCLEARANCE_NONMEMBER",
                                     "ZAR_ROOMCLEARANCE_MEMBER",  "ZAR_ROOMCLEARANCE_MODERATOR",
                                     "ZAR_ROOMCLEARANCE_ADMIN",   "ZAR_ROOMCLEARANCE_OWNER"};

using P = ZarRoomProperties;
// A tuple, because the member pointers differ in type. A property added to the record is not
// merged until it is listed here, and the compiler does not point out a missing one.
constexpr std::tuple kMerged{&P::id,
                             &P::name,
                             &P::description,
                             &P::language,
                             &P::moderatorUrl,
                             &P::clearances,
                             &P::membersOnly,
                             &P::canRecord,
                             &P::allowVisitors,
                             &P::persistent,
                             &P::moderated,
                             &P::isPublic,
                             &P::whoisAnyone,
                             &P::allowPrivateMessages,
                             &P::allowInvites,
                             &P::allowSubjectChange,
                             &P::recording,
                             &P::recordingPaused,
                             &P::recordingLibraryUrl,
                             &P::webcasting,
                             &P::passwordProtected,
                             &P::moderatorPinProtected,
                             &P::secureConnection,
                             &P::roomPin,
                             &P::memberListRole,
                             &P::presenceBroadcastRole,
                             &P::pubsubNode,
                             &P::maxUsers,
                             &P::maxHistoryFetch,
                             &P::schedule,
                             &P::profiles,
                             &P::type,
                             &P::invitation,
                             &P::hasModeratorPin};

// Serves both the clearance map and the profile map; as these are sorted by key, the users come
// out in the order of their ids.
template <class ByUser, class Condition>
std::vector<std::string> usersWhere(const ByUser& all, Condition condition) {
  std::vector<std::string> users;
  for (const auto& [user, value] : all) {
    if (condition(value)) users.push_back(user);
  }
  return users;
}

// try_emplace leaves an existing profile as it is. A new one starts with its user id filled in and
// every permission NotSet, so setting one value does not decide the others.
ZarRoomParticipantProfile& profileOf(ZarRoomProfiles& profiles, const std::string& user) {
  return profiles.participants.try_emplace(user, ZarRoomParticipantProfile{.user = user}).first->second;
}

}  // namespace

const char* ZarRoomTypeToString(ZarRoomType type) { return ZarNameAt(kTypeNames, type, "?"); }
const char* ZarRoomClearanceToString(ZarRoomClearance clearance) { return ZarNameAt(kClearanceNames, clearance, "?"); }

std::optional<ZarRoomType> ZarRoomTypeFromString(std::string_view text) {
  for (std::size_t i = 0; i < kTypeNames.size(); ++i) {
    // The position found is the type: "topic" matches index 2, which is ZarRoomType::Topic.
    if (ZarEqualInAnyCase(kTypeNames[i], text)) return static_cast<ZarRoomType>(i);
  }
  return std::nullopt;
}

void ZarRoomPropertiesUpdate(ZarRoomProperties& target, const ZarRoomProperties& source) {
  const auto merge = [&](auto member) {
    // Tests presence, not the value: a source that holds false overwrites true, while an absent
    // one leaves the target alone. So an update cannot make a property absent again. Clearances
    // and profiles are replaced whole, not entry by entry.
    if (source.*member) target.*member = source.*member;
  };
  std::apply([&](auto... members) { (merge(members), ...); }, kMerged);
}

void ZarRoomPropertiesSetClearance(ZarRoomProperties& properties, const std::string& user, ZarRoomClearance clearance) {
  auto& all = properties.clearances;
  if (clearance == ZarRoomClearance::NonMember) {
    // Without a list there is nothing to remove, and none is created. Removing the last user
    // leaves an empty list that is still present, and as a source for ZarRoomPropertiesUpdate that
    // would empty the target's list.
    if (all) all->erase(user);
    return;
  }
  // The list must exist before it is dereferenced below.
  if (!all) all.emplace();
  (*all)[user] = clearance;
}

void ZarRoomPropertiesSetClearanceEntries(ZarRoomProperties& properties,
                                          const std::vector<ZarRoomClearanceEntry>& entries) {
  // Entries apply in order, so for a user named twice the last one holds.
  for (const auto& [user, clearance] : entries) ZarRoomPropertiesSetClearance(properties, user, clearance);
}

ZarRoomClearance ZarRoomPropertiesGetClearance(const ZarRoomProperties& properties, const std::string& user) {
  const auto& all = properties.clearances;
  return all && all->contains(user) ? all->at(user) : ZarRoomClearance::NonMember;
}

std::vector<std::string> ZarRoomPropertiesGetUsersByClearance(const ZarRoomProperties& properties,
                                                              ZarRoomClearance clearance) {
  // An absent list yields no users, even when NonMember is asked for.
  if (!properties.clearances) return {};
  return usersWhere(*properties.clearances, [&](ZarRoomClearance own) { return own == clearance; });
}

void ZarRoomProfilesSetValue(ZarRoomProfiles& profiles, const std::string& user, ZarRoomSourceKind kind,
                             ZarRoomPermission value) {
  // Storing NotSet brings back the default but keeps the profile in the map.
  profileOf(profiles, user).values.at(kind) = value;
}

void ZarRoomProfilesSetChat(ZarRoomProfiles& profiles, const std::string& user, ZarRoomPermission value) {
  profileOf(profiles, user).chat = value;
}

ZarRoomPermission ZarRoomProfilesGetEffective(const ZarRoomProfiles& profiles, const std::string& user,
                                              ZarRoomSourceKind kind) {
  const auto own = profiles.participants.find(user);
  const auto value = own == profiles.participants.end() ? ZarRoomPermission::NotSet : own->second.values.at(kind);
  // With a default of Enabled, an own value of Disabled gives Disabled, and NotSet or no profile
  // gives Enabled. The default may itself be NotSet and is then returned as such.
  return value == ZarRoomPermission::NotSet ? profiles.defaults.at(kind) : value;
}

std::vector<std::string> ZarRoomProfilesGetUsersByValue(const ZarRoomProfiles& profiles, ZarRoomSourceKind kind,
                                                        ZarRoomPermission value) {
  // Compares the users' own values, not the effective ones: someone who has a permission only
  // through the default is not listed.
  return usersWhere(profiles.participants, [&](const auto& profile) { return profile.values.at(kind) == value; });
}

std::vector<std::string> ZarRoomProfilesGetUsersByChat(const ZarRoomProfiles& profiles, ZarRoomPermission value) {
  return usersWhere(profiles.participants, [&](const auto& profile) { return profile.chat == value; });
}
