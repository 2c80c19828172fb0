#include "src/conference/participantlist.h"

#include <algorithm>
#include <utility>

#include <boost/make_shared.hpp>

#include "base/json/binding.h"

namespace json = ovra5::json;
using ovra5::ParticipantInfoCluster;

namespace {

/// A mute state as the participant has sent it. Anything but the words "true" and "false" counts as unknown.
struct MuteState : json::AnyType {
  static void convert(std::int32_t& to, const json::value& from) {
    to = KT_MUTED_UNKNOWN;
    json::ifFits(json::words({{"false", KT_MUTED_FALSE}, {"true", KT_MUTED_TRUE}}, KT_MUTED_UNKNOWN))(to, &from);
  }
};

}  // namespace

template <>
constexpr auto json::rows<KtParticipantStatus_tag> =
    std::tuple(json::row(&KtParticipantStatus_tag::cameraMuted, "cameraMuted", json::ifPresent(MuteState())),
               json::row(&KtParticipantStatus_tag::microphoneMuted, "microphoneMuted", json::ifPresent(MuteState())));

constexpr auto permissionRow(std::uint32_t KtPermissions_tag::*member, std::string_view key) {
  return json::row(member, key, json::ifPresent(json::hexBits));
}

template <>
constexpr auto json::rows<KtPermissions_tag> = std::tuple(
    permissionRow(&KtPermissions_tag::conferenceOperation, "conferenceOperation"),
    permissionRow(&KtPermissions_tag::quickEnquete, "quickEnquete"),
    permissionRow(&KtPermissions_tag::sharing, "sharing"),
    permissionRow(&KtPermissions_tag::cameraDevice, "cameraDevice"),
    permissionRow(&KtPermissions_tag::microphoneDevice, "microphoneDevice"),
    permissionRow(&KtPermissions_tag::speakerDevice, "speakerDevice"),
    permissionRow(&KtPermissions_tag::roomSetting, "roomSetting"),
    permissionRow(&KtPermissions_tag::whiteboard, "whiteboard"), permissionRow(&KtPermissions_tag::feature, "feature"));

template <>
constexpr auto json::rows<ParticipantInfoCluster> =
    std::tuple(json::row(&ParticipantInfoCluster::ownDisplayName, "display_name", json::ifFits()),
               json::row(&ParticipantInfoCluster::ownParticipantId, "participant_id", json::ifPresent()),
               json::row(&ParticipantInfoCluster::ownPhoneNumber, "phoneNumber", json::ifFits()),
               json::row(&ParticipantInfoCluster::ownPermissions, "permission", json::ifPresent()),
               json::row(&ParticipantInfoCluster::userRole, "userRole",
                         json::ifFits(json::words({{"SuperVisor", KT_ROLE_SUPERVISOR},
                                                   {"Staff", KT_ROLE_STAFF},
                                                   {"User", KT_ROLE_USER},
                                                   {"Customer", KT_ROLE_CUSTOMER}},
                                                  KT_ROLE_USER))));

namespace ovra5 {

ParticipantInfoCluster::ParticipantInfoCluster(const picojson::value& participant, const picojson::value* newStatus) {
  json::read(*this, participant);
  if (newStatus && newStatus->is<picojson::object>()) json::read(ownStatus, *newStatus);
  refreshPointers();
}

ParticipantInfoCluster::ParticipantInfoCluster(std::string id, std::string name)
    : ownParticipantId(std::move(id)), ownDisplayName(std::move(name)) {
  refreshPointers();
}

ParticipantInfoCluster::ParticipantInfoCluster(const ParticipantInfoCluster& before, const picojson::value& update)
    : KtParticipantInfo_tag(before),
      ownParticipantId(before.ownParticipantId),
      ownDisplayName(before.ownDisplayName),
      ownPhoneNumber(before.ownPhoneNumber),
      ownStatus(before.ownStatus),
      ownPermissions(before.ownPermissions) {
  json::read(ownStatus, update);
  refreshPointers();
}

void ParticipantInfoCluster::refreshPointers() {
  participantId = ownParticipantId.c_str();
  displayName = ownDisplayName.c_str();
  phoneNumber = ownPhoneNumber.c_str();
  status = &ownStatus;
  permissions = &ownPermissions;
}

ParticipantListStorage::ParticipantListStorage(const picojson::value& list, const picojson::value* statuses,
                                               const std::string& ownId) {
  const auto& entries = list.get("participants").get<picojson::array>();
  const picojson::object* const byId = statuses ? &statuses->get("status").get<picojson::object>() : nullptr;

  std::vector<Participant> participants;
  std::unordered_map<std::string, std::size_t> places;
  participants.reserve(entries.size());
  for (const auto& entry : entries) {
    const picojson::value* status = nullptr;
    if (byId) {
      const auto found = byId->find(entry.get("participant_id").get<std::string>());
      if (found != byId->end()) status = &found->second;
    }
    auto participant = boost::make_shared<ParticipantInfoCluster>(entry, status);
    if (participant->ownParticipantId == ownId) self_ = participant;
    // Of an id that comes twice the last entry counts, in the place of the first.
    const auto [place, isNew] = places.emplace(participant->ownParticipantId, participants.size());
    if (isNew) {
      participants.push_back(std::move(participant));
    } else {
      participants[place->second] = std::move(participant);
    }
  }
  constexpr std::size_t kRoomForLateComers = 20;
  others_.reserve(participants.size() + kRoomForLateComers);
  byId_.reserve(participants.size() + kRoomForLateComers);
  if (self_) {
    byId_[ownId] = self_;
    ++roles_[static_cast<unsigned>(self_->userRole)];
  }
  for (const auto& participant : participants) {
    if (participant == self_) continue;
    if (hides(participant->userRole)) {
      hidden_.push_back(participant);
    } else {
      add(participant);
    }
  }
}

ParticipantListStorage::Participant ParticipantListStorage::find(const std::string& participantId) const {
  const auto found = byId_.find(participantId);
  return found == byId_.end() ? nullptr : found->second;
}

bool ParticipantListStorage::add(const Participant& participant) {
  if (!byId_.emplace(participant->ownParticipantId, participant).second) return false;
  others_.push_back(participant);
  ++roles_[static_cast<unsigned>(participant->userRole)];
  return true;
}

bool ParticipantListStorage::remove(const std::string& participantId) {
  const auto found = byId_.find(participantId);
  if (found == byId_.end() || found->second == self_) return false;
  others_.erase(std::find(others_.begin(), others_.end(), found->second));
  --roles_[static_cast<unsigned>(found->second->userRole)];
  byId_.erase(found);
  return true;
}

bool ParticipantListStorage::replace(const Participant& participant) {
  const auto found = byId_.find(participant->ownParticipantId);
  if (found == byId_.end()) return false;
  if (found->second == self_) {
    self_ = participant;
  } else {
    *std::find(others_.begin(), others_.end(), found->second) = participant;
  }
  found->second = participant;
  return true;
}

ParticipantArray::ParticipantArray(const std::vector<ParticipantListStorage::Participant>& participants)
    : owners_(participants) {
  pointers_.reserve(owners_.size());
  for (const auto& participant : owners_) pointers_.push_back(participant.get());
}

}  // namespace ovra5
