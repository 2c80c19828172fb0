// Reading a room's properties from the portal, and changing them there.
#include "zar/conferenceserver/confclient/confclient.h"
#include "zar/portal/plugin/membership_impl.h"
#include "zar/portal/requests.h"

namespace {

using Kind = ZarPortalChangeKind;
using ReadResult = ZarRoomGetPropertiesResult;

std::string nameOf(const ZarPortalEntity& room, const ZarPortalAccount& account, bool isDirectCall) {
  if (account.guest) return account.guest->roomName;
  return isDirectCall ? "LegacyDirectCall" : room.displayName;
}

bool isSecure(const ZarPortalAccount& account) { return account.isPortalSecure && account.isNetworkSecure; }

ZarRoomProperties assemble(const ZarPortalEntity& room, const ZarRoomProperties& known,
                           const ZarPortalAccount& account) {
  ZarRoomProperties all;
  all.type = known.type == ZarRoomType::Scheduled             ? ZarRoomType::Scheduled
             : room.entityType == ZarPortalEntityType::Member ? ZarRoomType::Legacy
                                                              : ZarRoomType::Topic;
  if (all.type != ZarRoomType::Scheduled) all.membersOnly = room.isLocked;
  all.description = room.description;
  all.language = ZarPortalEntityGetLanguageText(room);
  all.isPublic = true;
  all.maxUsers = ZarPortalEntityGetMaxUsers(room);
  all.maxHistoryFetch = 0;
  all.roomUrl = room.roomUrl;
  all.passwordProtected = room.hasPin;
  all.hasModeratorPin = all.moderatorPinProtected = room.hasModeratorPin;
  all.canRecord = room.canRecordMeeting;
  all.secureConnection = isSecure(account);
  all.recordingLibraryUrl = account.replayLibraryUrl;

  all.recording = known.recording.value_or(false);
  all.recordingPaused = known.recordingPaused.value_or(false);
  all.webcasting = known.webcasting.value_or(false);
  all.clearances = known.clearances;
  all.profiles = known.profiles;
  all.invitation = known.invitation;
  all.directCall = known.directCall;
  all.lectureMode = known.lectureMode;
  all.presenter = known.presenter;
  return all;
}

}  // namespace

std::string ZarPortalLectureParticipantId(const ZarPortalEntity& participant) {
  if (participant.entityId != "0") return ZarPortalUserId(participant.entityId);
  return std::string(kZarPortalGuestPrefix) + participant.participantId.value_or("");
}

// ---- reading: the entity, and for who has rights the moderator's address, the invitation and the participants

bool ZarPortalMembership::getProperties(PropertiesCallback done) {
  const ZarNotifier::Lock guard(outbox_, lock_);
  return !isDead() && done && readProperties(std::move(done));
}

bool ZarPortalMembership::readProperties(PropertiesCallback done) {
  if (reading_) {
    ZAR_MEMBERSHIP_LOG(Warning,
                       "Received another get properties request while previous getRoomProperties has not completed");
    return false;
  }
  const bool isKnown = ZarPortalSessionGetAccount(portal()).guest || isDirectCall();
  if (!isKnown && !ZarPortalSessionGetEntityDetails(portal(), entity_, false, locked(&Self::onEntity))) return false;
  reading_ = std::move(done);
  if (isKnown) assembleProperties(ReadResult::Ok);
  return true;
}

void ZarPortalMembership::onEntity(Status status, const ZarPortalEntity& entity) {
  if (status != Status::Ok) return assembleProperties(ReadResult::MiscLocalError);
  // The key may have become the conference's number while the portal was asked.
  ZarPortalEntity described = entity;
  described.entityId = entity_.entityId;
  setEntity(std::move(described));
  if (entity.ownerId.empty()) {
    ZAR_MEMBERSHIP_LOG(Warning, "ownerId is null or empty");
  } else {
    tell(&Listener::ownerKnown, ZarPortalUserId(entity.ownerId));
    ZarRoomPropertiesSetClearance(properties_, ZarPortalUserId(entity.ownerId), ZarRoomClearance::Owner);
  }
  const bool hasRights =
      isOwner() || routerClearance_ == ZarParticipantClearance::Admin ||
      ZarRoomPropertiesGetClearance(properties_, localParticipantId()) == ZarRoomClearance::Moderator ||
      ZarPortalSessionGetAccount(portal()).type != ZarPortalAccountType::User;
  hasRights ? askForModeratorUrl() : assembleProperties(ReadResult::Ok);
}

void ZarPortalMembership::askForModeratorUrl() {
  hasModeratorUrl_ = false;
  const auto answered = locked([](Self& self, Status, const auto* response) {
    self.hasModeratorUrl_ = response != nullptr;
    if (response) self.properties_.moderatorUrl = response->moderatorURL;
    self.askForInviteContent();
  });
  if (join_.state != State::InRoomWithMedia ||
      !ZarPortalSessionPost(portal(), ZarPortalUserProtocolGetModeratorURLWithTokenRequest{entity_.entityId}, answered))
    askForInviteContent();
}

void ZarPortalMembership::askForInviteContent() {
  const auto answered = locked([](Self& self, Status, const auto* response) {
    if (response)
      self.properties_.invitation = {response->content, response->subject.value_or(""),
                                     response->htmlContent.value_or("")};
    self.askForLectureList(0);
  });
  if (std::exchange(wasInviteContentAsked_, true) ||
      !ZarPortalSessionPost(portal(), ZarPortalUserProtocolGetInviteContentRequest{entity_.entityId, true}, answered))
    askForLectureList(0);
}

void ZarPortalMembership::askForLectureList(std::int32_t start) {
  const auto answered =
      locked([start](Self& self, Status, const ZarPortalEntities& page) { self.onLectureList(start, page); });
  if (!ZarPortalSessionGetLectureModeParticipants(portal(), entity_.entityId, "", {start}, "", answered))
    assembleProperties(ReadResult::Ok);
}

void ZarPortalMembership::onLectureList(std::int32_t start, const ZarPortalEntities& page) {
  if (page.recorderId.value_or(0) != 0) recorderId_ = *page.recorderId;
  bool hasNewParticipants = false;
  for (const ZarPortalEntity& item : page.entities) {
    hasNewParticipants |= roster_.introduce({.id = ZarPortalLectureParticipantId(item),
                                             .portalUserId = item.participantId.value_or(""),
                                             .displayName = item.displayName});
  }
  const std::int64_t next = start + std::ssize(page.entities);
  hasNewParticipants&& next < page.total ? askForLectureList(static_cast<std::int32_t>(next))
                                         : assembleProperties(ReadResult::Ok);
}

ZarRoomProperties ZarPortalMembership::describeRoom() const {
  const ZarPortalAccount account = ZarPortalSessionGetAccount(portal());
  ZarRoomProperties all = assemble(entity_, properties_, account);
  all.name = nameOf(entity_, account, isDirectCall());
  if (hasModeratorUrl_) all.moderatorUrl = properties_.moderatorUrl;
  return all;
}

void ZarPortalMembership::assembleProperties(ReadResult result) {
  const ZarRoomProperties all = describeRoom();
  ZarRoomPropertiesUpdate(properties_, all);
  outbox_.post(std::bind_front(std::exchange(reading_, {}), std::optional(all), result));
}

void ZarPortalMembership::refreshProperties() {
  ZAR_MEMBERSHIP_LOG(Debug, "ZarPortalMembershipGetRoomInformationTimeOut_");
  if (reading_) return refreshPropertiesSoon();  // the application is reading them itself
  readProperties(inAttempt([](Self& self, const auto&, ReadResult result) {
    if (result != ReadResult::Ok) return;
    // Described anew, so as not to undo what the endpoint manager or the router has reported since the reading.
    self.tell(&Listener::propertiesChanged, self.describeRoom());
    self.refreshPropertiesSoon();
  }));
}

void ZarPortalMembership::onRecorderList(bool, const std::vector<ZarCsRecorder>&) {
  const ZarCsRecordingState state = ZarCsConfClientGetRecordingState(*signalling_.client);
  ZAR_MEMBERSHIP_LOG(Debug, "recording: %u, webcast: %u", state.recording, state.webcasting);
  const ZarPortalAccount account = ZarPortalSessionGetAccount(portal());
  properties_.recording = state.recording;
  properties_.webcasting = state.webcasting;
  properties_.recordingPaused = state.paused;
  properties_.recordingLibraryUrl = account.replayLibraryUrl;
  properties_.secureConnection = isSecure(account);
  properties_.name = nameOf(entity_, account, isDirectCall());
  if (!account.guest && !properties_.roomUrl) properties_.roomUrl = entity_.roomUrl;
  reportProperties();
}

// ---- changing

bool ZarPortalMembership::setProperties(const ZarRoomProperties& properties, ChangeCallback done) {
  if (!done) return false;
  const ZarNotifier::Lock guard(outbox_, lock_);
  const auto refuse = [&](ZarRoomChangeResult result) {
    outbox_.post(std::bind_front(std::move(done), result));
    return false;
  };
  if (isDead()) return refuse(ZarRoomChangeResult::MiscLocalError);
  if (changing_) {
    ZAR_MEMBERSHIP_LOG(Warning, "Previous SetRoomProperties still pending");
    return refuse(ZarRoomChangeResult::NotAcceptable);
  }
  const bool hasRights = isOwner() || isModeratorByPin_ || routerClearance_ == ZarParticipantClearance::Admin ||
                         ZarPortalSessionGetAccount(portal()).type == ZarPortalAccountType::Admin;
  if (entity_.ownerId.empty() || !hasRights) {
    ZAR_MEMBERSHIP_LOG(Warning, "Not the owner/admin/moderator of the room");
    return refuse(ZarRoomChangeResult::Unauthorized);
  }
  changing_ = std::move(done);
  const auto plan = ZarPortalPlanChanges(properties_, properties);
  changes_.assign(plan.begin(), plan.end());
  applyNextChange();
  return true;
}

void ZarPortalMembership::applyNextChange() {
  // Skips changes for participants who have left in the meantime.
  while (!changes_.empty() && !changes_.front().participantId.empty() && !roster_.find(changes_.front().participantId))
    changes_.pop_front();
  if (changes_.empty()) return completeChange(Status::Ok);
  const ZarPortalChange change = std::move(changes_.front());
  changes_.pop_front();
  if (!postChange(change,
                  locked([kind = change.kind](Self& self, Status status) { self.onChangeAnswer(kind, status); })))
    completeChange(Status::InternalFailure);
}

bool ZarPortalMembership::postChange(const ZarPortalChange& change, const ZarPortalDone& done) {
  const std::string& room = entity_.entityId;
  const ZarSecretText pin = isModeratorByPin_ ? moderatorPin_ : ZarSecretText();
  const auto post = [&](auto request) {
    return ZarPortalSessionPost(portal(), std::move(request), ZarPortalStatusOnly(done));
  };
  const auto whom = [&] { return roster_.find(change.participantId)->portalUserId; };
  switch (change.kind) {
    case Kind::Lock:
      return post(ZarPortalUserProtocolLockRoomRequest{room, pin});
    case Kind::Unlock:
      return post(ZarPortalUserProtocolUnlockRoomRequest{room, pin});
    case Kind::SetPin:
      return post(ZarPortalUserProtocolCreateRoomPINRequest{room, change.pin});
    case Kind::RemovePin:
      return post(ZarPortalUserProtocolRemoveRoomPINRequest{room});
    case Kind::MuteAllAudio:
    case Kind::UnmuteAllAudio:
      return post(ZarPortalUserProtocolMuteAudioServerAllRequest{room, change.kind == Kind::MuteAllAudio, pin});
    case Kind::MuteAllVideo:
    case Kind::UnmuteAllVideo:
      return post(ZarPortalUserProtocolMuteVideoServerAllRequest{room, change.kind == Kind::MuteAllVideo, pin});
    case Kind::MuteAudio:
      return post(ZarPortalUserProtocolMuteAudioRequest{room, whom(), pin});
    case Kind::UnmuteAudio:
      return post(ZarPortalUserProtocolUnmuteAudioRequest{room, whom(), pin});
    case Kind::MuteVideo:
      return post(ZarPortalUserProtocolStopVideoRequest{room, whom(), pin});
    case Kind::UnmuteVideo:
      return post(ZarPortalUserProtocolStartVideoRequest{room, whom(), pin});
    case Kind::StartRecording:
      return post(ZarPortalUserProtocolStartRecordingRequest{room, "", false, pin});  // the session knows the recorder
    case Kind::StopRecording:
      return post(ZarPortalUserProtocolStopRecordingRequest{room, recorderId_, pin});
    case Kind::PauseRecording:
      return post(ZarPortalUserProtocolPauseRecordingRequest{room, recorderId_, pin});
    case Kind::ResumeRecording:
      return post(ZarPortalUserProtocolResumeRecordingRequest{room, recorderId_, pin});
  }
  return false;
}

void ZarPortalMembership::onChangeAnswer(Kind kind, Status status) {
  if (kind == Kind::SetPin || kind == Kind::RemovePin) wasInviteContentAsked_ = false;  // that text names the PIN
  if (status != Status::Ok) {
    const bool isOfRecording = kind == Kind::StopRecording || kind >= Kind::StartRecording;
    if (isOfRecording && status == Status::ControlMeetingFault) setSelfAsModerator(false);
    return completeChange(status);
  }
  ZarPortalApplyChange(properties_, kind);
  entity_.isLocked = properties_.membersOnly.value_or(entity_.isLocked);
  entity_.hasPin = properties_.passwordProtected.value_or(entity_.hasPin);
  if (ZarPortalSessionGetConferenceEntity(portal()).entityId == entity_.entityId)
    ZarPortalSessionSetConferenceEntity(portal(), entity_);
  applyNextChange();
}

void ZarPortalMembership::completeChange(Status status) {
  changes_.clear();
  outbox_.post(std::bind_front(std::exchange(changing_, {}), ZarPortalChangeResultOf(status)));
}
