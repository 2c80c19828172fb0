#include "src/conference/conferenceclient.h"

#include <utility>

#include <boost/make_shared.hpp>

#include "base/json/parse.h"
#include "base/timer/timerservice.h"
#include "src/conference/asyncrequesthook.h"
#include "src/conference/requestspecs.h"
#include "src/conference/secrettext.h"
#include "src/conference/signallinglog.h"
#include "src/conference/signallingsession.h"
#include "src/conference/wirenames.h"

namespace ovra5 {

using core::network::utilities::WebsocketClient;
using picojson::value;
using signalling::Result;

namespace {

std::string withSlash(const std::string& uri) { return uri.ends_with('/') ? uri : uri + '/'; }

const char* flagName(bool flag) { return flag ? "true" : "false"; }

void log(const char* text) { KT_LOG(logLevel::Info, "%s", text); }

Result refuseParameters() {
  KT_LOG(logLevel::Error, "IN Parameter Error.");
  return Result::BadArgument;
}

/// What both halves of a transcription message and operation have.
template <class Side>
picojson::object describe(const Side& side) {
  return {{"v-code", value(side.vCode)},
          {"m-code", value(side.mCode)},
          {"isWritingDirectionRightToLeft", value(side.isWritingDirectionRightToLeft)}};
}

/// Addresses the request to whoever shares the desktop. When nobody does, refuses it with the result `nobody`.
RemoteDesktopInfoStore::Desktop addressSharer(Outgoing& out, const std::string& sharingURI, Result nobody) {
  const auto desktop = out.meeting.desktops.find(sharingURI);
  if (desktop) {
    out.dest = desktop->sharingParticipantID;
  } else {
    out.refuse(nobody, "Non Desktop Sharing In Conference.");
  }
  return desktop;
}

}  // namespace

ConferenceClient::ConferenceClient()
    : ConferenceClient([](bool logsInAtProxy) { return std::make_shared<WebsocketClient>(logsInAtProxy); },
                       TimerService::instance()) {}

ConferenceClient::ConferenceClient(MakeWebsocketClient makeWebsocketClient, std::shared_ptr<Clock> clock)
    : session_(std::make_shared<SignallingSession>(std::move(makeWebsocketClient), std::move(clock))) {}

ConferenceClient::~ConferenceClient() { session_->shutDown(); }

void ConferenceClient::setEventSink(const boost::weak_ptr<IConferenceClientEventSink>& sink) {
  session_->setEventSink(sink);
}
void ConferenceClient::setChatEventSink(const boost::weak_ptr<IChatEventSink>& sink) {
  session_->setChatEventSink(sink);
}
void ConferenceClient::clearChatEventSink() { session_->setChatEventSink({}); }
void ConferenceClient::setProxySetting(const std::string& address, int port, const std::string& user,
                                       const std::string& password) {
  // A number that is no port must not wrap around to one; port 0 is refused when a connection is opened.
  const auto checkedPort = static_cast<std::uint16_t>(std::in_range<std::uint16_t>(port) ? port : 0);
  session_->setProxy({address, checkedPort, user, password});
}

// ---- connection

int ConferenceClient::connect(const std::string& uri, const std::string& token, const std::string& conferenceId,
                              const std::string& participantId, const std::string& displayName) {
  const SignallingTrace trace("Connect");
  if (uri.empty() || token.empty()) return refuseParameters();
  const auto base = withSlash(uri);
  const SecretText address(base, conferenceId, "/?method=connect&pid=", participantId, "&token=", token,
                           "&displayName=", displayName, "&apiVersion=3.0&type=ovra5.app");
  return session_->open({base, token, conferenceId, participantId, displayName}, false, address.text);
}

int ConferenceClient::connectToLobby(const std::string& uri, const std::string& token, const std::string& conferenceId,
                                     const std::string& displayName, const std::string& joinBySelf) {
  const SignallingTrace trace("connectToLobby");
  if (uri.empty() || token.empty()) return refuseParameters();
  const auto base = withSlash(uri);
  const SecretText address(base, "LOBBY/?conferenceId=", conferenceId, "&token=", token, "&displayName=", displayName,
                           "&apiVersion=3.0&type=ovra5.app&joinBySelf=", joinBySelf);
  return session_->open({base, token, conferenceId, "", displayName}, true, address.text);
}

int ConferenceClient::close() {
  const SignallingTrace trace("Close");
  return session_->handle(signalling::event::Leave{});
}

int ConferenceClient::debugSend() {
  log("[Websocket Debug] ----> In");
  log("[Websocket Debug] <---- Out");
  return Result::Done;
}
int ConferenceClient::workerCrashSend() {
  log("[Websocket WorkerCrashSend] ----> In");
  log("[Websocket WorkerClashSend] <---- Out");
  return Result::Done;
}

// ---- joining and lobby

int ConferenceClient::onConferenceJoindRequest(const std::string& participantId) {
  const SignallingTrace trace("onConferenceJoindRequest");
  return session_->handle(signalling::event::Admitted{participantId});
}

int ConferenceClient::acceptJoinConference(const Request& request, const KtJoinParticipantResult_tag& answer) {
  return sendRequest(*session_, requests::acceptJoin, request, [&](Outgoing& out) {
    out.set("display_name", answer.displayName);
    out.set("token", answer.token);
    out.set("result", answer.result == KT_JOIN_ALLOWED ? "allow" : "deny");
  });
}

int ConferenceClient::rejectParticipant(const std::string& participantId) {
  if (participantId.empty()) return refuseEmptyArgument(requests::reject);
  return sendRequest(*session_, requests::reject, {}, [&](Outgoing& out) {
    std::unique_lock lock(out.meeting.mutex);
    const auto& people = out.meeting.participants;
    const auto self = people ? people->self() : nullptr;
    const auto target = people ? people->find(participantId) : nullptr;
    lock.unlock();
    if (self && target && self->userRole == KT_ROLE_STAFF && target->userRole == KT_ROLE_SUPERVISOR) {
      KT_LOG(logLevel::Error, "Message Send NG.");
      return out.refuse(Result::TargetIsSupervisor, "Target Participant is SV.");
    }
    out.dest = participantId;
    out.data = value();
  });
}

// ---- state

boost::shared_ptr<const KtConferenceStatus_tag> ConferenceClient::getConferenceStatus() const {
  log("[Websocket GetConferenceStatus] ---->");
  const auto meeting = session_->snapshot().meeting;
  const std::lock_guard lock(meeting->mutex);
  return meeting->status;
}

std::vector<boost::shared_ptr<const KtParticipantInfo_tag>> ConferenceClient::getParticipantList() const {
  log("[Websocket getParticipantList] ---->");
  const auto meeting = session_->snapshot().meeting;
  const std::lock_guard lock(meeting->mutex);
  if (!meeting->participants) return {};
  const auto& others = meeting->participants->others();
  return {others.begin(), others.end()};
}

boost::shared_ptr<const KtParticipantInfo_tag> ConferenceClient::getSelfParticipant() const {
  log("[Websocket GetSelfParticipant] ---->");
  const auto meeting = session_->snapshot().meeting;
  const std::lock_guard lock(meeting->mutex);
  return meeting->participants ? meeting->participants->self() : nullptr;
}

boost::shared_ptr<const KtParticipantInfo_tag> ConferenceClient::getTargetParticipantData(
    const std::string& participantId) const {
  log("[Websocket getTargetParticipantData] ---->");
  const auto meeting = session_->snapshot().meeting;
  const std::lock_guard lock(meeting->mutex);
  return meeting->participants ? meeting->participants->find(participantId) : nullptr;
}

// ---- meeting

int ConferenceClient::lockConference(bool lock) {
  return sendRequest(*session_, requests::lock, {}, [&](Outgoing& out) { out.data = value(flagName(lock)); });
}

int ConferenceClient::updateConferenceName(const std::string& name) {
  return sendRequest(*session_, requests::rename, {}, [&](Outgoing& out) { out.data = value(name); });
}

int ConferenceClient::participantRemoteMuteRequest(const Request& request, const KtRemoteMuteRequest_tag& mute) {
  return sendRequest(*session_, requests::remoteMute, request, [&](Outgoing& out) {
    const auto device = nameOf(mute.device, mutedDeviceNames);
    if (mute.targetList.empty()) return out.refuse(Result::BadArgument, "Target List Parameter NG.");
    if (device.empty()) return out.refuse(Result::BadArgument, "Device Type Parameter NG.");
    picojson::array targets;
    for (const auto& id : mute.targetList) targets.emplace_back(id);
    out.set("device", device);
    out.set("mute", mute.mute);
    out.set("targetList", targets);
  });
}

int ConferenceClient::sendMessage(const std::string& dest, const std::string& text) {
  if (dest.empty() || text.empty()) return refuseEmptyArgument(requests::chat);
  return sendRequest(*session_, requests::chat, {}, [&](Outgoing& out) {
    out.dest = dest;
    out.data = value(text);
  });
}

int ConferenceClient::sendMessageToConference(const std::string& event, const std::string& from,
                                              const std::string& dest, const std::string& conference,
                                              const picojson::value& data) {
  return sendComposed(*session_, requests::composed, {event, from, dest, conference, data});
}

namespace {

int sendPhoneNumber(SignallingSession& session, const RequestSpec& spec, const ConferenceClient::Request& request,
                    const std::string& phoneNumber) {
  if (phoneNumber.empty()) return refuseEmptyArgument(spec);
  return sendRequest(session, spec, request, [&](Outgoing& out) { out.set("phoneNumber", phoneNumber); });
}

}  // namespace

int ConferenceClient::dialoutRequest(const Request& request, const std::string& phoneNumber) {
  return sendPhoneNumber(*session_, requests::dialout, request, phoneNumber);
}
int ConferenceClient::dialoutCancelRequest(const Request& request, const std::string& phoneNumber) {
  return sendPhoneNumber(*session_, requests::dialoutCancel, request, phoneNumber);
}

// ---- recording

namespace {

int sendRecordId(SignallingSession& session, const RequestSpec& spec, const ConferenceClient::Request& request) {
  return sendRequest(session, spec, request, [](Outgoing& out) {
    const std::lock_guard lock(out.meeting.mutex);
    out.set("recordID", out.meeting.recordId);
  });
}

}  // namespace

int ConferenceClient::requestStartRecord(const Request& request) {
  // The service names the recording in its answer; stopping needs that name.
  const auto keepId = [weak = std::weak_ptr(session_->snapshot().meeting)](const std::string& json) {
    const auto meeting = weak.lock();
    value data;
    std::string error;
    if (!meeting || !json::parse(json, data, error) || !data.contains("recordID")) return;
    const auto& id = data.get("recordID").get<std::string>();
    const std::lock_guard lock(meeting->mutex);
    meeting->recordId = id;
  };
  return sendRequest(*session_, requests::startRecord, boost::make_shared<AsyncRequestHook>(request, keepId));
}
int ConferenceClient::stopRecord(const Request& request) {
  return sendRecordId(*session_, requests::stopRecord, request);
}
int ConferenceClient::cancelRecord(const Request& request) {
  return sendRecordId(*session_, requests::cancelRecord, request);
}

// ---- surveys

namespace {

int sendSurveyRequest(SignallingSession& session, const RequestSpec& spec, const ConferenceClient::Request& request,
                      const std::string& quickEnqueteID, const std::function<void(Outgoing&)>& fill = {}) {
  if (quickEnqueteID.empty()) return refuseEmptyArgument(spec);
  return sendRequest(session, spec, request, [&](Outgoing& out) {
    out.set("quickEnqueteID", quickEnqueteID);
    if (fill) fill(out);
  });
}

}  // namespace

int ConferenceClient::startEnquete(const Request& request, const std::string& quickEnqueteID,
                                   const KtEnqueteInfo_tag& info, std::uint32_t attributeCount,
                                   const std::vector<KtEnqueteAttribute_tag>& choices) {
  return sendSurveyRequest(*session_, requests::startEnquete, request, quickEnqueteID, [&](Outgoing& out) {
    picojson::array list;
    for (const auto& choice : choices) {
      list.emplace_back(picojson::object{{"quickEnqueteAttributeID", value(choice.attributeID)},
                                         {"quickEnqueteAttributeLabel", value(choice.label)},
                                         {"quickEnqueteAttributeSort", value(choice.sort)}});
    }
    out.set("title", info.title);
    out.set("quickEnqueteQuestion", info.question);
    out.set("quickEnqueteQuestionType", info.questionType);
    out.set("quickEnqueteAttributeCount", attributeCount);
    out.set("quickEnqueteAttributeList", list);
  });
}

int ConferenceClient::answerEnquete(const Request& request, const std::string& dest, const std::string& quickEnqueteID,
                                    const KtEnqueteAnswer_tag& answer) {
  return sendSurveyRequest(*session_, requests::answerEnquete, request, quickEnqueteID, [&](Outgoing& out) {
    out.dest = dest;
    out.set("quickEnqueteAnswer", answer.answer);
    out.set("input_data", answer.inputData);
  });
}

int ConferenceClient::pauseEnquete(const Request& request, const std::string& quickEnqueteID) {
  return sendSurveyRequest(*session_, requests::pauseEnquete, request, quickEnqueteID);
}
int ConferenceClient::resumeEnquete(const Request& request, const std::string& quickEnqueteID) {
  return sendSurveyRequest(*session_, requests::resumeEnquete, request, quickEnqueteID);
}
int ConferenceClient::finishEnquete(const Request& request, const std::string& quickEnqueteID, bool needSave) {
  return sendSurveyRequest(*session_, requests::finishEnquete, request, quickEnqueteID,
                           [&](Outgoing& out) { out.set("needSave", flagName(needSave)); });
}
int ConferenceClient::noticeAnswerEnquete(const Request& request, const std::string& quickEnqueteID) {
  return sendSurveyRequest(*session_, requests::noticeAnswer, request, quickEnqueteID);
}
int ConferenceClient::noticeAnswerClose(const Request& request, const std::string& quickEnqueteID) {
  return sendSurveyRequest(*session_, requests::noticeClose, request, quickEnqueteID);
}

// ---- transcription

int ConferenceClient::transcribeMessageRequest(const DovanTransMessageRequestInfo_tag& message) {
  const auto& from = message.from;
  if (from.message.empty() || from.vCode.empty() || from.mCode.empty()) {
    const SignallingTrace trace(requests::transcribeText.label);
    KT_LOG(logLevel::Error, "In Parameter NG.");
    return Result::BadArgument;
  }
  return sendRequest(*session_, requests::transcribeText, {}, [&](Outgoing& out) {
    for (const auto& [name, side] : {std::pair("from", &message.from), {"to", &message.to}}) {
      auto half = describe(*side);
      half["message"] = value(side->message);
      out.set(name, half);
    }
  });
}

int ConferenceClient::transcribeOperateRequest(const Request& request, const DovanTransOperateRequestInfo_tag& info) {
  const auto& [operation, from, to] = info;
  const bool isKnown = operation >= 0 && operation < KT_TRANSCRIBE_UNKNOWN;
  const bool hasParticipants = !from.participantId.empty() && !to.participantId.empty();
  const bool hasLanguage = !from.vCode.empty() && !from.mCode.empty();
  if (!isKnown || !hasParticipants || (!hasLanguage && operation != KT_TRANSCRIBE_STOP)) {
    const SignallingTrace trace(requests::transcribe.label);
    KT_LOG(logLevel::Info, "Request Type Pattern, In Parameter NG.");
    KT_LOG(logLevel::Info, "Request Type %d", operation);
    return Result::BadArgument;
  }
  return sendRequest(*session_, requests::transcribe, request, [&](Outgoing& out) {
    out.dest = info.to.participantId;
    out.set("operation", info.operation);
    for (const auto& [name, side] : {std::pair("from", &info.from), {"to", &info.to}}) {
      auto half = describe(*side);
      half["participant_id"] = value(side->participantId);
      out.set(name, half);
    }
  });
}

// ---- shares

namespace {

using Share = DovanPublishSharingState_tag;

picojson::object describeShare(const Share& share) {
  return {{"display_name", value(share.displayName)},
          {"participant_id", value(share.participantId)},
          {"type", value(nameOf(static_cast<int>(share.type), sharingTypeNames))}};
}

/// Any answer shows that the service has heard it.
int tellSharingEnd(SignallingSession& session, const std::shared_ptr<Meeting>& meeting,
                   const ConferenceClient::Request& request, const std::shared_ptr<const Share>& share) {
  const auto forget = [weak = std::weak_ptr(meeting), share](const std::string&) {
    const auto meeting = weak.lock();
    if (!meeting) return;
    const std::lock_guard lock(meeting->mutex);
    if (meeting->endedShare == share) meeting->endedShare.reset();
  };
  return sendRequest(session, requests::willStop, boost::make_shared<AsyncRequestHook>(request, forget, forget),
                     [&](Outgoing& out) { out.data = value(describeShare(*share)); });
}

}  // namespace

int ConferenceClient::willStartSharingRequest(const Request& request, const std::string& displayName, SharingType type,
                                              bool overlayCursor) {
  const auto meeting = session_->snapshot().meeting;
  std::unique_lock lock(meeting->mutex);
  meeting->endedShare.reset();  // also when this isn't sent: the share may begin all the same
  const bool isTooEarly = meeting->isEndRepeated;
  lock.unlock();
  return sendRequest(*session_, requests::willStart, request, [&](Outgoing& out) {
    if (isTooEarly) return out.refuse(Result::WrongStatus, "The end of the last share is still being told.");
    out.data = value(describeShare({displayName, out.meeting.identity.participantId, type}));
    out.set("overlayCursor", overlayCursor);
  });
}

int ConferenceClient::willStopSharingRequest(const Request& request, const std::string& displayName, SharingType type) {
  const auto meeting = session_->snapshot().meeting;
  const auto share = std::make_shared<const Share>(Share{displayName, meeting->identity.participantId, type});
  {
    const std::lock_guard lock(meeting->mutex);
    meeting->endedShare = share;
  }
  return tellSharingEnd(*session_, meeting, request, share);
}

void ConferenceClient::repeatSharingEnd() {
  const auto meeting = session_->snapshot().meeting;
  std::unique_lock lock(meeting->mutex);
  const auto share = meeting->endedShare;
  if (!share) return;
  meeting->isEndRepeated = true;
  lock.unlock();
  tellSharingEnd(*session_, meeting, {}, share);
  lock.lock();
  meeting->isEndRepeated = false;
}

int ConferenceClient::getPublishListRequest(const Request& request,
                                            const std::vector<DovanPublishSharingState_tag>& shares) {
  return sendRequest(*session_, requests::publishList, request, [&](Outgoing& out) {
    picojson::array list;
    for (const auto& share : shares) list.emplace_back(describeShare(share));
    out.set("publishList", list);
  });
}

int ConferenceClient::startDesktopSharing(const std::string& sharingURI, std::uint32_t width, std::uint32_t height,
                                          bool pointable) {
  return sendRequest(*session_, requests::startDesktop, {}, [&](Outgoing& out) {
    out.set("sharingParticipantID", out.meeting.identity.participantId);
    out.set("sharingURI", sharingURI);
    out.set("width", width);
    out.set("height", height);
    out.set("pointingFlg", flagName(pointable));
  });
}

int ConferenceClient::stopDesktopSharing(const std::string& sharingURI) {
  return sendRequest(*session_, requests::stopDesktop, {}, [&](Outgoing& out) {
    out.set("sharingParticipantID", out.meeting.identity.participantId);
    out.set("sharingURI", sharingURI);
  });
}

int ConferenceClient::requestRemotePointing(const Request& request, const std::string& sharingURI) {
  return sendRequest(*session_, requests::requestPointing, request, [&](Outgoing& out) {
    const auto desktop = addressSharer(out, sharingURI, Result::NoDesktopToRequest);
    if (desktop && !desktop->pointingFlg) out.refuse(Result::PointingNotAllowed, "Cannot RemotePointer.");
  });
}

int ConferenceClient::remotePointing(const Request& request, const std::string& sharingURI,
                                     const KtRemotePointing_tag& position) {
  return sendRequest(*session_, requests::pointing, request, [&](Outgoing& out) {
    out.set("xPos", position.point.x);
    out.set("yPos", position.point.y);
    out.set("width", position.remoteDesktopSize.width);
    out.set("height", position.remoteDesktopSize.height);
    addressSharer(out, sharingURI, Result::NoDesktopToPointAt);
  });
}

int ConferenceClient::releaseRemotePointing(const Request& request, const std::string& sharingURI) {
  return sendRequest(*session_, requests::releasePointing, request,
                     [&](Outgoing& out) { addressSharer(out, sharingURI, Result::NoDesktopToRelease); });
}

namespace {

int sendCursor(SignallingSession& session, const RequestSpec& spec, const ConferenceClient::Request& request,
               const KtCursorPosition_tag& position) {
  return sendRequest(session, spec, request, [&](Outgoing& out) {
    out.set("x", position.x);
    out.set("y", position.y);
  });
}

}  // namespace

int ConferenceClient::showOverlayCursorRequest(const Request& request, const KtCursorPosition_tag& position) {
  return sendCursor(*session_, requests::showCursor, request, position);
}
int ConferenceClient::moveOverlayCursorRequest(const Request& request, const KtCursorPosition_tag& position) {
  return sendCursor(*session_, requests::moveCursor, request, position);
}
int ConferenceClient::hideOverlayCursorRequest(const Request& request) {
  return sendRequest(*session_, requests::hideCursor, request);
}

}  // namespace ovra5
