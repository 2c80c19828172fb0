// The moderator's role, what a moderator asks of the portal, and what the portal's moderation asks of this endpoint.
#include <fmt/format.h>

#include "zar/networkservice/jsontext.h"
#include "zar/portal/plugin/membership_impl.h"
#include "zar/portal/plugin/messages.h"
#include "zar/portal/requests.h"

namespace {

using Status = ZarPortalStatus;

constexpr std::chrono::seconds kHandPollPeriod{10};
constexpr char kPortalSender[] = "placeholder";

std::string appMessage(const char* category, ZarJsonObject& body) {
  return ZarJsonObject().text("category", category).json("body", body.finish()).finish();
}

bool isUnauthorized(Status status) {
  return status == Status::InvalidAuthentication || status == Status::NotForGuests ||
         status == Status::ControlMeetingFault;
}

const char* statusTextOf(Status status, bool takesInput) {
  if (status == Status::Ok) return "ok";
  if (isUnauthorized(status)) return "unauthorized";
  return takesInput && status == Status::InvalidModeratorPinFormat ? "invalidInput" : "miscServerError";
}

/// `whom` is the portal's id of the participant; without one a mute is for everybody.
bool post(ZarPortalSession& portal, const ZarPortalModerationRequest& request, const std::string& room,
          const std::optional<std::string>& whom, const std::string& pin, const ZarPortalDone& done) {
  const auto send = [&](auto record) {
    return ZarPortalSessionPost(portal, std::move(record), ZarPortalStatusOnly(done));
  };
  switch (request.what) {
    using enum ZarPortalModeration;
    case MuteAudio:
      return whom ? send(ZarPortalUserProtocolMuteAudioRequest{room, *whom, pin})
                  : send(ZarPortalUserProtocolMuteAudioServerAllRequest{room, true, pin});
    case SoftMuteAudio:
      return whom ? send(ZarPortalUserProtocolMuteAudioLocalRequest{room, *whom, pin})
                  : send(ZarPortalUserProtocolMuteAudioClientAllRequest{room, pin});
    case UnmuteAudio:
      return whom ? send(ZarPortalUserProtocolUnmuteAudioRequest{room, *whom, pin})
                  : send(ZarPortalUserProtocolMuteAudioServerAllRequest{room, false, pin});
    case MuteVideo:
      return whom ? send(ZarPortalUserProtocolStopVideoRequest{room, *whom, pin})
                  : send(ZarPortalUserProtocolMuteVideoServerAllRequest{room, true, pin});
    case SoftMuteVideo:
      return whom ? send(ZarPortalUserProtocolMuteVideoLocalRequest{room, *whom, pin})
                  : send(ZarPortalUserProtocolMuteVideoClientAllRequest{room, pin});
    case UnmuteVideo:
      return whom ? send(ZarPortalUserProtocolStartVideoRequest{room, *whom, pin})
                  : send(ZarPortalUserProtocolMuteVideoServerAllRequest{room, false, pin});
    case SetPresenter:
      return send(ZarPortalUserProtocolSetPresenterRequest{room, *whom, pin});
    case RemovePresenter:
      return send(ZarPortalUserProtocolRemovePresenterRequest{room, *whom, pin});
    case RaiseHand:
    case UnraiseHand:
      return ZarPortalSessionSetHandRaised(portal, request.what == RaiseHand, done);
    case DismissRaisedHand:
      return send(ZarPortalUserProtocolDismissRaisedHandRequest{room, *whom, pin});
    case DismissAllRaisedHands:
      return send(ZarPortalUserProtocolDismissAllRaisedHandRequest{room, pin});
    case StartLecture:
      return send(ZarPortalUserProtocolStartLectureModeRequest{room, pin});
    case StopLecture:
      return send(ZarPortalUserProtocolStopLectureModeRequest{room, pin});
    case SetModeratorPin:
      return send(ZarPortalUserProtocolCreateModeratorPINRequest{room, request.pin});
    case RemoveModeratorPin:
      return send(ZarPortalUserProtocolRemoveModeratorPINRequest{room});
  }
  return false;
}

/// Empty when the request may go ahead.
std::string objectionTo(const std::vector<ZarRoomClearanceEntry>& clearances, const ZarRoomCredential& credential) {
  if (clearances.size() != 1)
    return fmt::format("Only one element is expected in clearances vector, {} are provided", clearances.size());
  const ZarRoomClearance wanted = clearances[0].clearance;
  if (wanted == ZarRoomClearance::Moderator) return credential.moderatorPin ? "" : "No moderator PIN is provided";
  return wanted == ZarRoomClearance::NonMember ? ""
                                               : fmt::format("clearance ({}) not supported", static_cast<int>(wanted));
}

}  // namespace

// ---- the role

bool ZarPortalMembership::setClearances(const std::vector<ZarRoomClearanceEntry>& clearances,
                                        const ZarRoomCredential& credential, ChangeCallback done) {
  const ZarNotifier::Lock guard(outbox_, lock_);
  if (isDead() || !done) return false;
  const std::string objection =
      askingForRole_ ? "Received another set clearance request while previous setClearances has not completed"
      : ZarPortalSessionGetAccount(portal()).guest ? "Guest user cannot request moderator role"
      : isDirectCall()                             ? "User cannot request moderator role on direct call"
                                                   : objectionTo(clearances, credential);
  if (!objection.empty()) {
    ZAR_MEMBERSHIP_LOG(Warning, "%s", objection.c_str());
    return false;
  }
  if (clearances[0].clearance == ZarRoomClearance::NonMember) {
    setSelfAsModerator(false);
    outbox_.post(std::bind_front(std::move(done), ZarRoomChangeResult::Ok));
    return true;
  }

  // Only a moderator may read the list, so the answer tells whether the PIN is right.
  const ZarSecretText pin = *credential.moderatorPin;
  const auto answered = locked([pin](Self& self, Status status, const ZarPortalEntities&) {
    self.moderatorPin_ = pin;
    self.setSelfAsModerator(status == Status::Ok);
    self.outbox_.post(std::bind_front(std::exchange(self.askingForRole_, {}), ZarPortalChangeResultOf(status)));
  });
  if (!ZarPortalSessionGetLectureModeParticipants(portal(), entity_.entityId, "", {0, 1}, pin, answered)) return false;
  askingForRole_ = std::move(done);
  return true;
}

void ZarPortalMembership::setSelfAsModerator(bool on) {
  wantsRaisedHands_ = on && join_.state != State::Idle;  // the room may have been left while the portal was asked
  wantsRaisedHands_ ? arm(&Self::handRaiseTimer_, kHandPollPeriod, &Self::pollRaisedHands) : disarm(handRaiseTimer_);
  if (!on) {
    moderatorPin_ = {};
    isModeratorByPin_ = false;
  }
  if (isOwner() || routerClearance_ == ZarParticipantClearance::Owner ||
      routerClearance_ == ZarParticipantClearance::Admin ||
      ZarPortalSessionGetAccount(portal()).type != ZarPortalAccountType::User) {
    ZAR_MEMBERSHIP_LOG(Debug, "Ignore since already have higher clearance");
    return;
  }
  isModeratorByPin_ = on;
  ZarRoomPropertiesSetClearance(properties_, localParticipantId(),
                                on ? ZarRoomClearance::Moderator : ZarRoomClearance::NonMember);
  reportProperties();
}

void ZarPortalMembership::pollRaisedHands() {
  ZAR_MEMBERSHIP_LOG(Debug, "LectureModeHandRaisedParticipantsTimeOut_");
  const auto answered = locked([](Self& self, Status status, const ZarPortalEntities& page) {
    if (!self.wantsRaisedHands_) return;
    std::vector<std::string> ids;
    for (const ZarPortalEntity& item : page.entities) {
      if (item.handRaised) ids.push_back(ZarPortalLectureParticipantId(item));
    }
    if (status == Status::Ok) self.tell(&Listener::handsRaised, ids);
    self.arm(&Self::handRaiseTimer_, kHandPollPeriod, &Self::pollRaisedHands);
  });
  if (!ZarPortalSessionGetLectureModeParticipants(portal(), entity_.entityId, "", {}, moderatorPin_, answered))
    arm(&Self::handRaiseTimer_, kHandPollPeriod, &Self::pollRaisedHands);
}

// ---- requests

ZarPortalDone ZarPortalMembership::moderationResult(std::string requestId, std::string action,
                                                    std::string participantId) {
  return locked([=](Self& self, Status status) {
    if (isUnauthorized(status)) self.setSelfAsModerator(false);
    ZarJsonObject body;
    body.text("action", action).text("status", statusTextOf(status, !action.starts_with("Disconnect")));
    if (!participantId.empty()) body.text("participant", participantId);
    self.tell(&Listener::appMessage, requestId, appMessage("moderationResult", body));
  });
}

bool ZarPortalMembership::sendAppMessage(const std::string& requestId, const std::string& text) {
  const auto request = ZarPortalModerationRead(text);
  if (!request) {
    ZAR_MEMBERSHIP_LOG(Error, "Misformed app message: %s", requestId.c_str());  // not the text: it may hold a PIN
    return false;
  }
  const ZarNotifier::Lock guard(outbox_, lock_);
  if (isDead()) return false;
  const ZarPortalParticipant* target = request->participant ? roster_.find(*request->participant) : nullptr;
  if (!target && request->participant && !request->participant->empty() &&
      request->participant == properties_.presenter) {
    for (const auto& [id, participant] : roster_.participants()) {
      if (participant.address.find(*properties_.presenter) != std::string::npos) target = &participant;
    }
  }
  if (request->participant && !target) return false;
  return post(portal(), *request, entity_.entityId, target ? std::optional(target->portalUserId) : std::nullopt,
              moderatorPin_, moderationResult(requestId, request->action, target ? target->id : ""));
}

bool ZarPortalMembership::disconnectParticipants(const std::optional<std::vector<std::string>>& participantIds,
                                                 const std::string& requestId) {
  const ZarNotifier::Lock guard(outbox_, lock_);
  if (isDead()) return false;
  if (!participantIds)
    return ZarPortalSessionPost(portal(),
                                ZarPortalUserProtocolDisconnectConferenceAllRequest{entity_.entityId, moderatorPin_},
                                ZarPortalStatusOnly(moderationResult(requestId, "DisconnectAll", "")));
  return std::ranges::all_of(*participantIds, [&](const std::string& id) {
    const auto* target = roster_.find(id);
    return !target || ZarPortalSessionPost(portal(),
                                           ZarPortalUserProtocolLeaveConferenceRequest{
                                               entity_.entityId, target->portalUserId, moderatorPin_},
                                           ZarPortalStatusOnly(moderationResult(requestId, "DisconnectOne", "")));
  });
}

// ---- from the endpoint manager

void ZarPortalMembership::reportMute(ZarPortalMediaType type, bool mute, bool canUnmute) {
  const bool isAudio = type == ZarPortalMediaType::Audio;
  ZarJsonObject body;
  body.text("entity", isAudio ? "microphone" : "camera").text("action", mute ? "mute" : "unmute");
  if (canUnmute) body.text("properties", "canUnmute");
  tell(&Listener::appMessage, std::string(kPortalSender), appMessage("moderation", body));
  if (canUnmute) return;
  if (!properties_.profiles) properties_.profiles.emplace();
  ZarRoomProfilesSetValue(*properties_.profiles, localParticipantId(),
                          isAudio ? kZarRoomInteractiveAudio : kZarRoomInteractiveVideo,
                          mute ? ZarRoomPermission::Disabled : ZarRoomPermission::Enabled);
}

void ZarPortalMembership::mediaControl(ZarPortalMediaCommand command, ZarPortalMediaType type) {
  using Command = ZarPortalMediaCommand;
  if (command != Command::Mute && command != Command::Unmute && command != Command::Silence) return;
  ZAR_MEMBERSHIP_LOG(Info, "recieved VCAP %s request",
                     command == Command::Mute     ? "hard mute"
                     : command == Command::Unmute ? "unmute"
                                                  : "soft mute");
  if (type != ZarPortalMediaType::Audio && type != ZarPortalMediaType::Video) {
    ZAR_MEMBERSHIP_LOG(Warning, "Media type %d is not supported, ignore", static_cast<int>(type));
    return;
  }
  const ZarNotifier::Lock guard(outbox_, lock_);
  reportMute(type, command != Command::Unmute, command == Command::Silence);
  if (command != Command::Silence) reportProperties();
}

void ZarPortalMembership::lectureModeChanged(bool isOn, const std::string& presenter, bool muteAudio) {
  ZAR_MEMBERSHIP_LOG(Info, "updating room properties: status=%s, presenter=%s, muteAudio=%s", isOn ? "TRUE" : "FALSE",
                     presenter.c_str(), muteAudio ? "TRUE" : "FALSE");
  const ZarNotifier::Lock guard(outbox_, lock_);
  if (std::exchange(properties_.presenter, presenter).value_or("") != presenter) tell(&Listener::presenterChanged);
  properties_.lectureMode = isOn;
  if (isOn || (isMutedByLecture_ && !muteAudio)) {
    reportMute(ZarPortalMediaType::Audio, muteAudio, false);
    isMutedByLecture_ = isOn;
  }
  reportProperties();
}

void ZarPortalMembership::handDismissed() {
  const ZarNotifier::Lock guard(outbox_, lock_);
  tell(&Listener::appMessage, std::string(kPortalSender),
       appMessage("moderation", ZarJsonObject().text("action", "dismissRaisedHand").text("entity", "LectureMode")));
}
