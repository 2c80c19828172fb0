// A user, a room or a legacy endpoint of the portal, from whichever of its answers describes one.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes/secret.h"

enum class ZarPortalEntityType { Member, Room, Legacy };
enum class ZarPortalLanguage { en, de, es, fr, it, ja, ko, pt, zhCN, fi, pl, zhTW, th, ru, tr };
enum class ZarPortalMemberMode { Available, Away, DoNotDisturb };
enum class ZarPortalRoomStatus { Empty, Full, Occupied };
enum class ZarPortalMemberStatus {
  Offline,
  Online,
  Busy,
  BusyInOwnRoom,
  Ringing,
  RingAccepted,
  RingRejected,
  RingNoAnswer,
  Alerting,
  AlertCancelled,
};

/// A room of which nothing is known counts as locked and full.
struct ZarPortalEntity {
  std::string entityId{};
  std::optional<std::string> participantId{};  ///< in a conference
  ZarPortalEntityType entityType = ZarPortalEntityType::Member;
  std::string ownerId{}, displayName{}, extension{}, emailAddress{}, tenant{}, description{};
  ZarPortalLanguage language = ZarPortalLanguage::en;
  ZarPortalMemberStatus memberStatus = ZarPortalMemberStatus::Offline;
  ZarPortalMemberMode memberMode = ZarPortalMemberMode::Available;
  bool canCallDirect = false, canJoinMeeting = false, canRecordMeeting = false;
  ZarPortalRoomStatus roomStatus = ZarPortalRoomStatus::Full;
  bool hasRoomUrl = false;  ///< the portal's description of the room had one; a room just created has only the text
  std::string roomUrl{};
  bool isLocked = true, hasPin = false;
  ZarSecretText roomPin{};
  bool hasModeratorPin = false;
  bool canControl = false, audio = false, video = false, appshare = false, isInMyContacts = false;
  bool handRaised = false;
  std::int64_t thumbnailUpdateTime = 0;  ///< nanoseconds since 1970
  std::string thumbnail{};               ///< a data URL
  std::string title{}, department{}, phone1{}, phone2{}, phone3{};
  std::string roomType{}, ownerName{};  ///< only from a search for rooms: "personal", "legacy" …

  bool operator==(const ZarPortalEntity&) const = default;
};

struct ZarPortalUserProtocolEntity;
struct ZarPortalUserProtocolEntityDetails;
struct ZarPortalUserProtocolMember;
struct ZarPortalUserProtocolRoom;
struct ZarPortalUserProtocolLectureModeParticipant;

ZarPortalEntity ZarPortalEntityConstructFrom(const ZarPortalUserProtocolEntity& record);
ZarPortalEntity ZarPortalEntityConstructFrom(const ZarPortalUserProtocolEntityDetails& record);
ZarPortalEntity ZarPortalEntityConstructFrom(const ZarPortalUserProtocolMember& record);
ZarPortalEntity ZarPortalEntityConstructFrom(const ZarPortalUserProtocolRoom& record);
ZarPortalEntity ZarPortalEntityConstructFrom(const ZarPortalUserProtocolLectureModeParticipant& record);

/// "de", "zh_CN" …; "en" also for the languages that rooms don't have.
const char* ZarPortalEntityGetLanguageText(const ZarPortalEntity& entity);
/// What a room's `maxUsers` says: 0 the user may not join, 1 it is full, -1 it is not.
std::int32_t ZarPortalEntityGetMaxUsers(const ZarPortalEntity& entity);

/// Contacts and participants are named by these and the portal's number.
inline constexpr std::string_view kZarPortalUserPrefix = "User_", kZarPortalGuestPrefix = "Guest_";
/// Whoever is invited by a number.
inline constexpr std::string_view kZarPortalDialPrefix = "dial:";
std::string ZarPortalUserId(std::string_view entityId);
/// Takes "User_" off, where it stands.
std::string ZarPortalEntityId(std::string_view userId);

// ---- Called by tests alone ----

/// The type is "legacy" or "room"; any other text means a member.
ZarPortalEntity ZarPortalEntityConstructFromTypeName(std::string entityId, std::string_view type, std::string extension,
                                                     std::string displayName);
