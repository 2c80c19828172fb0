#include "zar/portal/entity.h"

#include <array>
#include <chrono>
#include <cstdio>

#include "zar/portal/user.xsd.h"

namespace {

/// The entity's enumerations count as the schema's do. What is absent or unknown becomes the first.
template <class To, class From>
To convert(std::optional<From> value, To last) {
  const auto number = static_cast<int>(value.value_or(From{}));
  return number >= 0 && number <= static_cast<int>(last) ? static_cast<To>(number) : To{};
}

/// Reads "2024-05-06T07:08:09", perhaps with a fraction and a zone. 0 for anything else.
std::int64_t timeOf(const std::optional<std::string>& text) {
  using namespace std::chrono;
  constexpr unsigned kFirstYear = 1970, kLastYear = 2260;  // what nanoseconds in 64 bits can hold
  unsigned y = 0, m = 0, d = 0, hour = 0, minute = 0, second = 0;
  int length = 0;
  if (!text ||
      std::sscanf(text->c_str(), "%4u-%2u-%2u%*1[T ]%2u:%2u:%2u%n", &y, &m, &d, &hour, &minute, &second, &length) != 6)
    return 0;
  const year_month_day date{year(static_cast<int>(y)), month(m), day(d)};
  if (y < kFirstYear || y > kLastYear || !date.ok() || hour > 24 || minute > 59 || second > 60) return 0;
  nanoseconds time = sys_days(date).time_since_epoch() + hours(hour) + minutes(minute) + seconds(second);

  const char* rest = text->c_str() + length;
  if (*rest == '.') {
    nanoseconds place = seconds(1);
    while (*++rest >= '0' && *rest <= '9') time += (*rest - '0') * (place /= 10);
  }
  if ((*rest == '+' || *rest == '-') && std::sscanf(rest + 1, "%2u:%2u", &hour, &minute) == 2 && hour < 24 &&
      minute < 60) {
    time -= (*rest == '+' ? 1 : -1) * (hours(hour) + minutes(minute));
  }
  return time.count();
}

void takePerson(ZarPortalEntity& entity, const auto& record) {
  entity.thumbnailUpdateTime = timeOf(record.thumbnailUpdateTime);
  entity.title = record.title.value_or("");
  entity.department = record.department.value_or("");
  entity.phone1 = record.phone1.value_or("");
  entity.phone2 = record.phone2.value_or("");
  entity.phone3 = record.phone3.value_or("");
}

ZarPortalEntity fromParticipant(const auto& record) {
  return {.entityId = record.entityID,
          .participantId = record.participantID,
          .entityType = convert(std::optional(record.EntityType), ZarPortalEntityType::Legacy),
          .displayName = record.displayName,
          .extension = record.extension,
          .audio = record.audio.value_or(false),
          .video = record.video.value_or(false),
          .appshare = record.appshare.value_or(false)};
}

ZarPortalEntity fromEntity(const auto& record) {
  auto entity = fromParticipant(record);
  entity.ownerId = record.ownerID.value_or("");
  entity.emailAddress = record.emailAddress.value_or("");
  entity.tenant = record.tenant.value_or("");
  entity.description = record.description.value_or("");
  entity.language = convert(record.Language, ZarPortalLanguage::tr);
  entity.memberStatus = convert(record.MemberStatus, ZarPortalMemberStatus::AlertCancelled);
  entity.memberMode = convert(record.MemberMode, ZarPortalMemberMode::DoNotDisturb);
  entity.roomStatus = convert(record.RoomStatus, ZarPortalRoomStatus::Occupied);
  entity.canCallDirect = record.canCallDirect.value_or(false);
  entity.canJoinMeeting = record.canJoinMeeting.value_or(false);
  entity.canRecordMeeting = record.canRecordMeeting.value_or(false);
  entity.canControl = record.canControl.value_or(false);
  entity.isInMyContacts = record.isInMyContacts.value_or(false);
  if (const auto& mode = record.RoomMode) {
    entity.hasRoomUrl = mode->roomURL.has_value();
    entity.roomUrl = mode->roomURL.value_or("");
    entity.isLocked = mode->isLocked;
    entity.hasPin = mode->hasPIN;
    if (mode->hasPIN) entity.roomPin = mode->roomPIN.value_or("");
    entity.hasModeratorPin = mode->hasModeratorPIN.value_or(false);
  }
  takePerson(entity, record);
  return entity;
}

}  // namespace

ZarPortalEntity ZarPortalEntityConstructFrom(const ZarPortalUserProtocolEntity& record) { return fromEntity(record); }

ZarPortalEntity ZarPortalEntityConstructFrom(const ZarPortalUserProtocolEntityDetails& record) {
  auto entity = fromEntity(record);
  if (record.thumbnailPhoto) entity.thumbnail = "data:image/jpeg;base64," + *record.thumbnailPhoto;
  return entity;
}

ZarPortalEntity ZarPortalEntityConstructFrom(const ZarPortalUserProtocolMember& record) {
  ZarPortalEntity entity{
      .entityId = record.entityID,
      .displayName = record.name,
      .emailAddress = record.email,
      .description = record.description,
      .memberStatus = convert(std::optional(record.MemberStatus), ZarPortalMemberStatus::AlertCancelled),
      .roomStatus = ZarPortalRoomStatus::Empty,
      .isLocked = false,
      .isInMyContacts = record.isInMyContacts};
  takePerson(entity, record);
  return entity;
}

ZarPortalEntity ZarPortalEntityConstructFrom(const ZarPortalUserProtocolRoom& record) {
  return {.entityId = record.entityID,
          .entityType = ZarPortalEntityType::Room,
          .ownerId = record.ownerEntityID,
          .displayName = record.displayName,
          .extension = record.extension,
          .description = record.description,
          .roomStatus = ZarPortalRoomStatus::Empty,
          .isLocked = record.locked,
          .hasPin = record.pinned,
          .isInMyContacts = record.isInMyContacts,
          .roomType = record.type,
          .ownerName = record.ownerName};
}

ZarPortalEntity ZarPortalEntityConstructFrom(const ZarPortalUserProtocolLectureModeParticipant& record) {
  auto entity = fromParticipant(record);
  entity.handRaised = record.handRaised.value_or(false);
  return entity;
}

ZarPortalEntity ZarPortalEntityConstructFromTypeName(std::string entityId, std::string_view type, std::string extension,
                                                     std::string displayName) {
  return {.entityId = std::move(entityId),
          .entityType = type == "legacy" ? ZarPortalEntityType::Legacy
                        : type == "room" ? ZarPortalEntityType::Room
                                         : ZarPortalEntityType::Member,
          .displayName = std::move(displayName),
          .extension = std::move(extension),
          .roomStatus = ZarPortalRoomStatus::Empty,
          .isLocked = false};
}

const char* ZarPortalEntityGetLanguageText(const ZarPortalEntity& entity) {
  constexpr std::array kTexts{"en", "de", "es", "fr", "it", "ja", "ko", "pt", "zh_CN"};
  const auto index = static_cast<std::size_t>(entity.language);
  return kTexts[index < kTexts.size() ? index : 0];
}

std::int32_t ZarPortalEntityGetMaxUsers(const ZarPortalEntity& entity) {
  if (!entity.canJoinMeeting) return 0;
  return entity.roomStatus == ZarPortalRoomStatus::Full ? 1 : -1;
}

std::string ZarPortalUserId(std::string_view entityId) { return std::string(kZarPortalUserPrefix).append(entityId); }

std::string ZarPortalEntityId(std::string_view userId) {
  return std::string(userId.substr(userId.starts_with(kZarPortalUserPrefix) ? kZarPortalUserPrefix.size() : 0));
}
