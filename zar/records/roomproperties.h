// One room as the signalling knows it. Every member may be absent, so the same record also serves as a change.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

enum class ZarRoomType : std::int32_t { Default, Conversation, Topic, Scheduled, TestCallPersonal, Legacy };
enum class ZarRoomClearance : std::int32_t { Outcast, NonMember, Member, Moderator, Admin, Owner };
enum class ZarRoomRole : std::int32_t { Participant = 2, Moderator = 3 };
enum class ZarRoomPermission : std::int32_t { Enabled, Disabled, NotSet };

/// What a permission is about; the places in `ZarRoomPermissions`.
enum ZarRoomSourceKind : std::size_t {
  kZarRoomInteractiveAudio,
  kZarRoomNonInteractiveAudio,
  kZarRoomInteractiveVideo,
  kZarRoomNonInteractiveVideo,
  kZarRoomInteractiveOther,
  kZarRoomNonInteractiveOther,
};
using ZarRoomPermissions = std::array<ZarRoomPermission, 6>;
inline constexpr ZarRoomPermissions kZarRoomPermissionsNotSet = [] {
  ZarRoomPermissions all{};
  all.fill(ZarRoomPermission::NotSet);
  return all;
}();

struct ZarRoomParticipantProfile {
  std::string user{};
  ZarRoomPermissions values = kZarRoomPermissionsNotSet;
  ZarRoomPermission chat = ZarRoomPermission::NotSet;

  bool operator==(const ZarRoomParticipantProfile&) const = default;
};

/// Who may send what.
struct ZarRoomProfiles {
  ZarRoomPermissions defaults = kZarRoomPermissionsNotSet;
  ZarRoomPermission chatDefault = ZarRoomPermission::NotSet;
  std::map<std::string, ZarRoomParticipantProfile> participants{};  ///< by user id

  bool operator==(const ZarRoomProfiles&) const = default;
};

/// The parts of a calendar's recurrence rule, as texts. Times are UTC.
struct ZarRoomSchedule {
  std::string eventId{}, startTime{}, endTime{}, duration{}, frequency{}, interval{}, count{}, until{};
  std::string byDay{}, byMonthDay{}, byMonth{}, byYearDay{}, byWeekNum{}, bySetPos{}, weekStartDay{};

  bool operator==(const ZarRoomSchedule&) const = default;
};

/// The three texts are always given together.
struct ZarRoomInvitation {
  std::string content{}, subject{}, htmlContent{};

  bool operator==(const ZarRoomInvitation&) const = default;
};

struct ZarRoomProperties {
  std::optional<std::string> id{};  ///< the portal's conference number, or "LegacyDirectCall_…"
  std::optional<std::string> name{}, description{}, language{}, moderatorUrl{};
  std::optional<std::map<std::string, ZarRoomClearance>> clearances{};  ///< by user id; the others are NonMember
  std::optional<bool> membersOnly{};                                    ///< on a portal: the room is locked
  std::optional<bool> allowVisitors{}, persistent{}, moderated{}, hasModeratorPin{};
  std::optional<bool> isPublic{};     ///< a search may find it
  std::optional<bool> whoisAnyone{};  ///< everybody sees real identities, not only the moderators
  std::optional<bool> allowPrivateMessages{}, allowInvites{}, allowSubjectChange{};
  std::optional<bool> canRecord{};  ///< the user may record it
  std::optional<bool> recording{}, recordingPaused{};
  std::optional<std::string> recordingLibraryUrl{};
  std::optional<bool> webcasting{}, passwordProtected{}, moderatorPinProtected{}, secureConnection{}, directCall{};
  std::optional<bool> lectureMode{};
  std::optional<std::string> presenter{}, roomPin{};
  std::optional<ZarRoomRole> memberListRole{}, presenceBroadcastRole{};  ///< the lowest; absent means Participant
  std::optional<std::string> pubsubNode{};
  /// A portal says instead: 0 the user may not join, 1 the room is full, -1 it is not.
  std::optional<std::int32_t> maxUsers{};
  std::optional<std::int32_t> maxHistoryFetch{};
  std::optional<ZarRoomSchedule> schedule{};
  std::optional<ZarRoomProfiles> profiles{};
  std::optional<std::int64_t> creationTime{};  ///< nanoseconds since 1970
  std::optional<std::string> version{};
  std::optional<ZarRoomType> type{};
  std::optional<std::string> roomUrl{};
  std::optional<ZarRoomInvitation> invitation{};

  bool operator==(const ZarRoomProperties&) const = default;
};

struct ZarRoomClearanceEntry {
  std::string user{};
  ZarRoomClearance clearance = ZarRoomClearance::NonMember;

  bool operator==(const ZarRoomClearanceEntry&) const = default;
};

/// Goes with a request for a clearance.
struct ZarRoomCredential {
  std::optional<std::string> moderatorPin{};
};

/// "TOPIC"; reading takes any case.
const char* ZarRoomTypeToString(ZarRoomType type);
std::optional<ZarRoomType> ZarRoomTypeFromString(std::string_view text);
/// "ZAR_ROOMCLEARANCE_OWNER"
const char* ZarRoomClearanceToString(ZarRoomClearance clearance);

/// Takes over every member that `source` has, but for creationTime, version, roomUrl, lectureMode, presenter and
/// directCall: those are known only from the record that carries them.
void ZarRoomPropertiesUpdate(ZarRoomProperties& target, const ZarRoomProperties& source);

/// NonMember takes the user off the list.
void ZarRoomPropertiesSetClearance(ZarRoomProperties& properties, const std::string& user, ZarRoomClearance clearance);
ZarRoomClearance ZarRoomPropertiesGetClearance(const ZarRoomProperties& properties, const std::string& user);
std::vector<std::string> ZarRoomPropertiesGetUsersByClearance(const ZarRoomProperties& properties,
                                                              ZarRoomClearance clearance);

void ZarRoomProfilesSetValue(ZarRoomProfiles& profiles, const std::string& user, ZarRoomSourceKind kind,
                             ZarRoomPermission value);
void ZarRoomProfilesSetChat(ZarRoomProfiles& profiles, const std::string& user, ZarRoomPermission value);
std::vector<std::string> ZarRoomProfilesGetUsersByValue(const ZarRoomProfiles& profiles, ZarRoomSourceKind kind,
                                                        ZarRoomPermission value);
std::vector<std::string> ZarRoomProfilesGetUsersByChat(const ZarRoomProfiles& profiles, ZarRoomPermission value);

// ---- Called by tests alone ----

/// `ZarRoomPropertiesSetClearance` for each.
void ZarRoomPropertiesSetClearanceEntries(ZarRoomProperties& properties,
                                          const std::vector<ZarRoomClearanceEntry>& entries);

/// The user's own value where one is set, else the room's default.
ZarRoomPermission ZarRoomProfilesGetEffective(const ZarRoomProfiles& profiles, const std::string& user,
                                              ZarRoomSourceKind kind);
