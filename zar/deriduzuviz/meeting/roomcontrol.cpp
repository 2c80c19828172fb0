// What a meeting tells beside its media: moderation, its properties and mode, the presenter, chat.
#include "base/bytes/random.h"
#include "base/tables/lookup.h"
#include "base/zartask/whilealive.h"
#include "zar/deriduzuviz/meeting/log.h"
#include "zar/deriduzuviz/meeting/room_impl.h"
#include "zar/deriduzuviz/meeting/worker.h"

namespace {

using Mode = DarodRoomConferenceMode;
using Participant = DarodRoom::Participant;

void handle(DarodRoom&, std::monostate) {}

void handle(DarodRoom& room, const DarodRoomModerationCommand& command) {
  if (command.device == DarodDeviceType::LocalCamera) {
    DarodEndpointProcessModerationCameraMute(*room.endpoint, *room.remoteRenderer, command.hard, command.mute);
  } else {
    DarodEndpointProcessModerationMicrophoneMute(*room.endpoint, *room.remoteSpeaker, command.hard, command.mute);
  }
  room.lockAndReport(&DarodRoomEvents::onModerationCommandReceived, command);
}

/// When a request can't be sent, those that wait are dropped too.
bool dismissNextHand(DarodRoom& room) {
  if (room.handsToDismiss.empty()) return true;
  const std::string text =
      DarodRoomComposeModeration(room.handsToDismiss.front(), "LectureMode", "DismissRaisedHand", true);
  if (room.membership->sendAppMessage(ZarRandomText(20), text)) return true;
  room.handsToDismiss.clear();
  return false;
}

/// By its id or user id, or else by a part of the user id.
Participant findNamed(DarodRoom& room, const std::string& id) {
  if (id.empty()) return nullptr;
  const DarodParticipants all = DarodRoomGetParticipants_(room);
  auto found = std::ranges::find_if(all, [&](const Participant& participant) {
    return DarodParticipantGetId(*participant) == id || DarodParticipantGetUserId(*participant) == id;
  });
  if (found == all.end())
    found = std::ranges::find_if(all, [&](const Participant& participant) {
      return DarodParticipantGetUserId(*participant).find(id) != std::string::npos;
    });
  return found == all.end() ? nullptr : *found;
}

void handle(DarodRoom& room, DarodRoomModerationOutcome outcome) {
  if (outcome.action == DarodRoomModerationActionType::DismissRaisedHand && !room.handsToDismiss.empty()) {
    room.handsToDismiss.pop_front();
    if (outcome.result == DarodRoomModerationResult::Unauthorized || room.conferenceMode != Mode::Lobby)
      room.handsToDismiss.clear();
    if (!dismissNextHand(room)) outcome.result = DarodRoomModerationResult::MiscRemoteError;
  }
  room.lockAndReport(&DarodRoomEvents::onModerationResult, findNamed(room, outcome.participantId), outcome);
}

/// One server names participants by their ids, another by their users'.
void onHandsRaised(DarodRoom& room, const std::vector<std::string>& ids) {
  ZAR_LOG(DeridUzuvizLog, Debug,
          "DarodRoomZarRoomGetLectureModeRaisedHandParticipantsCallback, totalNumParticipants : %zu", ids.size());
  const DarodParticipants all = DarodRoomGetParticipants_(room);
  DarodParticipants raised;
  for (const std::string& id : ids) {
    std::ranges::copy_if(all, std::back_inserter(raised), [&](const Participant& participant) {
      return DarodParticipantGetUserId(*participant) == id || DarodParticipantGetId(*participant) == id;
    });
  }
  room.lockAndReport(&DarodRoomEvents::onHandRaised, raised);
}

void onAppMessage(DarodRoom& room, const std::string& sender, const std::string& text) {
  if (room.isClosed()) return;
  std::visit([&](const auto& message) { handle(room, message); },
             DarodRoomReadAppMessage(room.membership->roomKey(), sender, text));
}

void onChatMessage(DarodRoom& room, ZarChatMessage message) {
  constexpr const char* kTypes[] = {"Chat", "MediaStart", "MediaStop", "PrivateChat"};
  ZAR_LOG(DeridUzuvizLog, Info,
          "DarodRoomReceiveMessageCallback %p %s DAROD_CHATMESSAGESENDERTYPE_User DAROD_CHATMESSAGETYPE_%s",
          static_cast<void*>(&room), room.membership->roomKey().c_str(), kTypes[static_cast<int>(message.type)]);
  if (!message.own && DarodRoomHoldsBackChat(message.text, room.settings)) return;
  message.text = DarodRoomReadChat(message.text, room.settings);
  if (message.own) return room.lockAndReport(&DarodRoomEvents::onMessageAcknowledged, message);

  std::unique_lock guard(room.lock);
  const auto found = room.participants.find(message.sender.id);
  const Participant sender = found == room.participants.end() ? nullptr : found->second;
  room.report(room.listener, &DarodRoomEvents::onMessageReceived, sender, message);
  guard.unlock();
  if (!sender && !message.sender.id.empty())
    ZAR_LOG(DeridUzuvizLog, Warning, "DarodRoomReceiveMessageCallback DarodParticipant not found for message from %s",
            message.sender.id.c_str());
}

/// Reports nothing about a participant who has left.
template <class Callback, class What>
void reportOf(DarodRoom& room, const std::string& participantId, Callback DarodRoomEvents::*callback, What what) {
  const std::lock_guard guard(room.lock);
  const auto participant = room.participants.find(participantId);
  if (participant != room.participants.end()) room.report(room.listener, callback, participant->second, what);
}

void onMessageRead(DarodRoom& room, const std::string& participantId, std::int64_t messageId) {
  reportOf(room, participantId, &DarodRoomEvents::onMessageRead, messageId);
}

void onChatActivity(DarodRoom& room, const std::string& participantId, ZarChatActivity activity) {
  reportOf(room, participantId, &DarodRoomEvents::onMessageTypingIndication, activity);
}

void onSubjectChanged(DarodRoom& room, const std::string& subject) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodRoomSubjectChangedCallback %p %s", static_cast<void*>(&room),
          room.membership->roomKey().c_str());
  room.lockAndReport(&DarodRoomEvents::onSetSubject, subject);
}

void onDeleteResult(DarodRoom& room, ZarRoomDeleteResult result) {
  constexpr const char* kNames[] = {"OK", "NoResponse", "Unauthorized", "OutOfResources", "MiscError"};
  ZAR_LOG(DeridUzuvizLog, Info, "DarodRoomDeleteResultCallback %p %s DAROD_ROOMDELETERESULT_%s",
          static_cast<void*>(&room), room.membership->roomKey().c_str(), kNames[static_cast<int>(result)]);
  room.lockAndReport(&DarodRoomEvents::onDeleteResult, result);
}

void onInviteResult(DarodRoom& room, const std::string& invitee, ZarRoomInviteResult result) {
  constexpr const char* kNames[] = {"OK",        "NoResponse",      "Unauthorized", "OutOfResources",
                                    "MiscError", "UserUnavailable", "ServerError",  "RoomFull"};
  ZAR_LOG(DeridUzuvizLog, Info, "DarodRoomInviteResultCallback %p %s DAROD_ROOMINVITERESULT_%s",
          static_cast<void*>(&room), room.membership->roomKey().c_str(), kNames[static_cast<int>(result)]);
  room.lockAndReport(&DarodRoomEvents::onInviteResult, invitee, result);
}

void onFavoriteResult(DarodRoom& room, bool added, ZarRoomChangeResult code) {
  using Result = DarodRoomFavoriteResult;
  constexpr std::pair<ZarRoomChangeResult, Result> kRows[] = {
      {ZarRoomChangeResult::Ok, Result::OK},
      {ZarRoomChangeResult::NoResponse, Result::NoResponse},
      {ZarRoomChangeResult::OutOfResources, Result::OutOfResources},
      {ZarRoomChangeResult::Unauthorized, Result::Unauthorized},
      {ZarRoomChangeResult::NotAcceptable, Result::NotAcceptable},
      {ZarRoomChangeResult::Conflict, Result::Conflict},
      {ZarRoomChangeResult::MiscRemoteError, Result::MiscRemoteError}};
  room.lockAndReport(&DarodRoomEvents::onFavoriteResult, added, ZarLookUp(code, Result::MiscLocalError, kRows));
}

void onPresenterChanged(DarodRoom& room) {
  DarodRoomUpdateSharingAllowed(room);
  if (room.state == DarodRoomState::MediaEnabled)
    room.lockAndReport(&DarodRoomEvents::onPresenterChanged, DarodRoomFindPresenter(room));
}

void setFlag(DarodRoom& room, bool& flag, bool value, std::function<void(bool)> DarodRoomEvents::*callback) {
  const std::lock_guard guard(room.lock);
  if (std::exchange(flag, value) != value) room.report(room.listener, callback, value);
}

void onSourceShown(DarodRoom& room, const ZarLocalSource& source, bool shown) {
  const ZarSourceDescription description = ZarLocalSourceGetDescription(source);
  ZAR_LOG(DeridUzuvizLog, Info, "DarodRoom%sLocalSourceCallback %p %s %s", shown ? "Show" : "Hide",
          static_cast<void*>(&room), room.membership->roomKey().c_str(), description.name.c_str());
  if (ZarSourceTypeGetMediaKind(description.type) == ZarMediaKind::Audio && description.processing == "unprocessed")
    setFlag(room, room.unprocessedAudioStarted, shown, &DarodRoomEvents::onUnprocessedAudioStarted);
}

Mode modeOf(const ZarRoomProperties& properties) {
  if (!properties.lectureMode.value_or(false)) return Mode::Group;
  return properties.presenter.value_or("").empty() ? Mode::Lobby : Mode::Lecture;
}

DarodRoomConnectionProperties connectionPropertiesOf(const ZarRoomProperties& properties) {
  using Recording = DarodRoomRecordingState;
  return {.roomName = properties.name.value_or(""),
          .recordingState = properties.recordingPaused.value_or(false) ? Recording::RecordingPaused
                            : properties.recording.value_or(false)     ? Recording::Recording
                                                                       : Recording::NotRecording,
          .isWebcasting = properties.webcasting.value_or(false),
          .isRoomLocked = properties.membersOnly.value_or(false),
          .hasModeratorPin = properties.hasModeratorPin.value_or(false),
          .hasRoomPin = properties.passwordProtected.value_or(false)};
}

}  // namespace

void DarodRoom::unprocessedAudioCodecChosen(bool isOpus) {
  setFlag(*this, unprocessedAudioSupported, isOpus, &DarodRoomEvents::onUnprocessedAudioSupportChanged);
}

void DarodRoomDismissRaisedHand(DarodRoom& room, const Participant& participant) {
  // Rooms of XMPP know their occupants by address.
  room.handsToDismiss.push_back(room.user.isTenantTokenLogin ? DarodParticipantGetId(*participant)
                                                             : DarodParticipantGetUserId(*participant));
  if (room.handsToDismiss.size() > 1) {
    ZAR_LOG(DeridUzuvizLog, Warning, "Waiting for previous request to complete.");
    return;
  }
  const DarodParticipants all = DarodRoomGetParticipants_(room);
  const auto own = std::ranges::find_if(all, [](const Participant& one) { return DarodParticipantIsLocal(*one); });
  ZAR_LOG(DeridUzuvizLog, Info, "%s dismiss raised hand", own == all.end() ? "" : DarodParticipantGetId(**own).c_str());
  dismissNextHand(room);
}

void DarodRoomUpdateSharingAllowed(DarodRoom& room) {
  if (room.isClosed() || !room.conferenceMode) return;
  const Participant presenter = DarodRoomFindPresenter(room);
  DarodEndpointSetSharingAllowed_(
      *room.endpoint, room.conferenceMode == Mode::Group || (presenter && DarodParticipantIsLocal(*presenter)));
}

void DarodRoomOnProperties(DarodRoom& room, const ZarRoomProperties& properties) {
  if (const Mode mode = modeOf(properties); std::exchange(room.conferenceMode, mode) != mode) {
    room.lockAndReport(&DarodRoomEvents::onConferenceModeChanged, mode);
    DarodAttachmentsSetLobby(*room.attachments, mode == Mode::Lobby);
    DarodRoomUpdateSharingAllowed(room);
  }
  if (const auto now = connectionPropertiesOf(properties); std::exchange(room.connectionProperties, now) != now)
    room.lockAndReport(&DarodRoomEvents::onConnectionPropertiesChanged, now);
  room.lockAndReport(&DarodRoomEvents::onRoomPropertiesChanged, properties);
}

void DarodRoomWireControl(const std::shared_ptr<DarodRoom>& room, ZarRoomCallbacks& callbacks) {
  callbacks.appMessage = DarodOnWorker(room, onAppMessage);
  callbacks.chatMessage = DarodOnWorker(room, onChatMessage);
  callbacks.messageRead = DarodOnWorker(room, onMessageRead);
  callbacks.chatActivity = DarodOnWorker(room, onChatActivity);
  callbacks.subjectChanged = DarodOnWorker(room, onSubjectChanged);
  callbacks.propertiesChanged = DarodOnWorker(room, DarodRoomOnProperties);
  callbacks.presenterChanged = DarodOnWorker(room, onPresenterChanged);
  callbacks.handsRaised = DarodOnWorker(room, onHandsRaised);
  callbacks.deleteResult = ZarWhileAlive(room, onDeleteResult);
  callbacks.inviteResult = ZarWhileAlive(room, onInviteResult);
  callbacks.favoriteResult = ZarWhileAlive(room, onFavoriteResult);
  callbacks.sourceShow =
      ZarWhileAlive(room, [](DarodRoom& self, const auto& source, const auto&) { onSourceShown(self, *source, true); });
  callbacks.sourceHide =
      ZarWhileAlive(room, [](DarodRoom& self, const auto& source) { onSourceShown(self, *source, false); });
  callbacks.transportError = ZarWhileAlive(room, [](DarodRoom& self, const ZarTransportError& error) {
    self.lockAndReport(&DarodRoomEvents::onTransportError, error);
  });
  callbacks.encoderPaused = ZarWhileAlive(room, [](DarodRoom& self, const std::string&, bool paused) {
    self.lockAndReport(&DarodRoomEvents::onEncoderPausedOnLowBw, paused);
  });
}
