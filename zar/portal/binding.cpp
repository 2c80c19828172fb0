// The endpoint manager's requests in VCAP: binding the user to this endpoint, and moderation.
#include "base/xml/xml.h"
#include "zar/portal/bindanswer.h"
#include "zar/portal/session_impl.h"
#include "zar/vcap/vcap20.xsd.h"

namespace portalsession {
namespace {

using Reply = std::optional<VCAP20ResponseMessage>;

constexpr auto kAcknowledgementLimit = 30s;

void takeProfile(ZarProperties& capabilities, const std::optional<VCAP20UserProfileType>& profile) {
  if (!profile || !profile->DSCPValues) {
    ZAR_PORTAL_LOG(Warning, "Unalbe to get mavSendBW,maxRecvBW and DSCP values");
    return;
  }
  const auto& dscp = *profile->DSCPValues;
  capabilities["DSCPSignaling"] = std::to_string(dscp.Signaling);
  capabilities["mediaAudio"] = std::to_string(dscp.MediaAudio);
  capabilities["mediaVideo"] = std::to_string(dscp.MediaVideo);
  capabilities["mediaData"] = std::to_string(dscp.MediaData);
  if (!profile->BitrateLimits) return;
  constexpr std::pair<const char*, VCAP20MediaSourceType> kLimits[] = {
      {"maxSendBandWidth", VCAP20MediaSourceType::Local}, {"maxRecvBandWidth", VCAP20MediaSourceType::Remote}};
  for (const auto& [name, source] : kLimits) {
    for (const auto& limit : profile->BitrateLimits->BitrateLimit) {
      if (limit.MediaChannel.MediaSource != source || limit.MediaChannel.MediaType != VCAP20MediaType::None) continue;
      if (limit.Bitrate) capabilities[name] = std::to_string(*limit.Bitrate);
      break;
    }
  }
}

void failBind(Locked& s) { failSignIn(s, Status::EndpointNotBound, ZarPortalLostReason::NotBound); }

Reply onBind(Locked& s, std::uint32_t id, const VCAP20BindUserRequest& request) {
  stopAlarm(s, s->link.bindLimit);
  auto state = ZarCsEpClientState::NotStarted;
  ZarCsEpClientGetStatus(*s->link.client, &state);
  s->link.bindsFirst = state != ZarCsEpClientState::Running;
  if (s->user.accessKey.empty()) return std::nullopt;
  takeProfile(s->user.capabilities, request.UserProfile);
  if (!request.Challenge) return std::nullopt;
  setAlarm(s, s->link.bindAckLimit, kAcknowledgementLimit, [](Locked& later) {
    if (goesOnUnbound(later)) return;
    ZAR_PORTAL_LOG(Error, "Bind user ack timer has expired.User Login will fail or user will be logged out.");
    failBind(later);
  });
  ZAR_PORTAL_LOG(Info, "The challenge was answered");
  const VCAP20BindUserResponse answer{.ChallengeResponse =
                                          ZarPortalSessionMakeChallengeResponse(*request.Challenge, s->user.accessKey)};
  return VCAP20ResponseMessage{.RequestID = id, .ReasonCode = "", .payload = answer};
}

void onBindResult(Locked& s, bool isBound) {
  stopAlarm(s, s->link.bindLimit);  // the updates may have started between the request and this
  stopAlarm(s, s->link.bindAckLimit);
  if (!isBound) {
    ZAR_PORTAL_LOG(Error, "Bind was not sucessful.User Login will fail or user will be logged out.");
    return failBind(s);
  }
  ZAR_PORTAL_LOG(Info, "Endpoint is bound.");
  s->link.isBound = true;
  s->link.restartsAfterCall = false;  // a late bind is as good as a new link
  changeState(s, Event::Bound, ZarPortalConnectivity::Connected);
  if (s->phase == LoginPhase::Linking) {
    s->phase = LoginPhase::Finishing;
    return duringSignIn(s, completeLogin);
  }
  // A conference that ended while the manager couldn't be reached still has this endpoint on its list.
  if (s->state == State::Active) announce(s);
  if (std::exchange(s->user.resendsEndpointDetails, false)) {
    ZAR_PORTAL_LOG(Info, "Previous attempt to SetEndpoint details had failed so resending after successful bind.");
    postFollowUp(s, setEndpointDetails());
  }
}

void onMediaControl(Session& session, const VCAP20MediaControlRequest& request) {
  for (const auto& channel : request.MediaChannel) {
    ZAR_PORTAL_LOG(Info, "command=%d, mediaType=%d", static_cast<int>(request.Command),
                   static_cast<int>(channel.MediaType));
    roomListener(session)->mediaControl(static_cast<ZarPortalMediaCommand>(request.Command),
                                        static_cast<ZarPortalMediaType>(channel.MediaType));
  }
}

void onLectureMode(Session& session, const VCAP20LectureModeRequest& request) {
  if (const auto* lecture = std::get_if<VCAP20LectureStatusUpdateType>(&request.update)) {
    roomListener(session)->lectureModeChanged(lecture->Lecture.value_or(false),
                                              lecture->PresenterParticipantId.value_or(""),
                                              lecture->muteAudio.value_or(false));
  }
  if (const auto* user = std::get_if<VCAP20UserStatusUpdateType>(&request.update);
      user && user->HandDismissedNotification) {
    roomListener(session)->handDismissed();
  }
}

}  // namespace

void onAppMessage(Session& session, ZarCsEpClient& client, const ZarCsEpClientCommand& command,
                  const std::string& text) {
  const auto message = xml::parse<VCAP20Message>(text);
  const auto* request = message ? std::get_if<VCAP20RequestMessage>(&message->message) : nullptr;
  const auto* payload = request ? &request->payload : nullptr;
  // The manager gets an event for every message that is accepted, an empty one where there is nothing to say.
  const auto accept = [&](const Reply& reply) {
    if (!ZarCsEpClientAppMsgResponse(client, command, true) ||
        !ZarCsEpClientSendAppEvent(client, reply ? xml::write(VCAP20Message{.message = *reply}) : "")) {
      ZAR_PORTAL_LOG(Warning, "Failed to send message corresponding to request type %zu", payload->index());
    }
  };
  const auto ifCurrent = [&](auto step) {
    Locked s(session);
    if (s->link.client.get() == &client && s->state != State::Idle && s->state != State::Closing) step(s);
  };

  if (const auto* bind = std::get_if<VCAP20BindUserRequest>(payload)) {
    Reply reply;
    ifCurrent([&](Locked& s) { reply = onBind(s, request->RequestID, *bind); });
    accept(reply);
  } else if (const auto* result = std::get_if<VCAP20BindUserAckRequest>(payload)) {
    accept(VCAP20ResponseMessage{.payload = VCAP20BindUserAckResponse()});
    ifCurrent([&](Locked& s) { onBindResult(s, result->bindSuccess); });
  } else if (std::get_if<VCAP20UnbindUserRequest>(payload)) {
    ZAR_PORTAL_LOG(Info, "Unbind request received from EP Client. Logging out...");
    accept(VCAP20ResponseMessage{
        .RequestID = request->RequestID, .ReasonCode = "", .payload = VCAP20UnbindUserResponse()});
    ifCurrent([](Locked& s) { loseSession(s, ZarPortalLostReason::Unbound); });
  } else if (const auto* control = std::get_if<VCAP20MediaControlRequest>(payload)) {
    accept(std::nullopt);
    onMediaControl(session, *control);
  } else if (const auto* lecture = std::get_if<VCAP20LectureModeRequest>(payload)) {
    accept(std::nullopt);
    onLectureMode(session, *lecture);
  } else {
    if (payload) ZAR_PORTAL_LOG(Warning, "Not handling request type %zu", payload->index());
    if (!payload) ZAR_PORTAL_LOG(Error, "Error parsing appMsg");
    ZarCsEpClientAppMsgResponse(client, command, false);
  }
}

}  // namespace portalsession
