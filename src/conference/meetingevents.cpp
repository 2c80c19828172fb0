// The meeting itself: joining, participants, status, chat, recording, transcription, and what the service says about
// the session.
#include <algorithm>
#include <limits>
#include <utility>
#include <vector>

#include <boost/make_shared.hpp>

#include "src/conference/receivedevent.h"
#include "src/conference/signallinglog.h"
#include "src/conference/signallingsession.h"
#include "src/conference/transcription.h"

using picojson::value;

template <>
constexpr auto ovra5::json::rows<KtJoinParticipantRequest_tag> =
    std::tuple(json::row(&KtJoinParticipantRequest_tag::displayName, "display_name"),
               json::row(&KtJoinParticipantRequest_tag::token, "token"));

template <>
constexpr auto ovra5::json::rows<KtJoinParticipantResult_tag> =
    std::tuple(json::row(&KtJoinParticipantResult_tag::displayName, "display_name"),
               json::row(&KtJoinParticipantResult_tag::token, "token"),
               json::row(&KtJoinParticipantResult_tag::result, "result", json::words({{"allow", 0}, {"deny", 1}}, 2)));

template <>
constexpr auto ovra5::json::rows<KtRecordStatus_tag> = std::tuple(
    json::row(&KtRecordStatus_tag::status, "result", json::words({{"OK", 1}, {"FAILED", 2}, {"CANCELED", 3}}, 0)),
    json::row(&KtRecordStatus_tag::reason, "reason"),
    json::row(&KtRecordStatus_tag::autoRecording, "autoRecording", ovra5::flagText));

namespace ovra5 {
namespace {

using Sink = IConferenceClientEventSink;
using Participant = ParticipantListStorage::Participant;
namespace session = signalling::event;

Unexpected beforeTheFirstState() { return Unexpected("The session isn't established."); }

// ---- times that the application shows

enum class PastTime { Unchanged, Start, Stop };

/// The meeting's duration is shown while it takes place: two users, or a customer with somebody of the staff.
PastTime updatePastTime(Meeting& meeting) {
  const auto& people = *meeting.participants;
  const bool takesPlace = people.countRole(KT_ROLE_USER) >= 2 ||
                          (people.countRole(KT_ROLE_CUSTOMER) >= 1 && people.countRole(KT_ROLE_STAFF) >= 1);
  if (std::exchange(meeting.isPastTimeRunning, takesPlace) == takesPlace) return PastTime::Unchanged;
  return takesPlace ? PastTime::Start : PastTime::Stop;
}

void tellPastTime(const ReceivedEvent& event, PastTime change) {
  if (change == PastTime::Start) event.tell("onPastTimeStart", &Sink::onPastTimeStart);
  if (change == PastTime::Stop) event.tell("onPastTimeStop", &Sink::onPastTimeStop);
}

void updateOverTime(const ReceivedEvent& event, const ConferenceStatusStorage& status) {
  const bool isOver = status.isOverTime();
  {
    const std::lock_guard lock(event.meeting.mutex);
    if (std::exchange(event.meeting.isOverTimeNotified, isOver) == isOver) return;
  }
  if (!isOver) return event.tell(&Sink::onCancelOverTimeCountTimer);
  constexpr std::int64_t kMost = std::numeric_limits<std::int32_t>::max();
  event.tell(&Sink::onSetOverTimeCountTimer, static_cast<unsigned>(-std::max(status.remainTime, -kMost)));
}

// ---- joining

std::vector<RemoteDesktopInfoStore::Desktop> readDesktops(const value& sharingList) {
  std::vector<RemoteDesktopInfoStore::Desktop> desktops;
  for (const auto& entry : sharingList.get<picojson::array>()) desktops.push_back(readRemoteDesktop(entry));
  return desktops;
}

/// Brings the store to the service's list: after a lost connection, shares may have ended unheard.
void updateDesktops(const ReceivedEvent& event, const std::vector<RemoteDesktopInfoStore::Desktop>& desktops) {
  auto ended = event.meeting.desktops.all();
  for (const auto& desktop : desktops) ended.erase(desktop->sharingURI);
  for (const auto& [uri, desktop] : ended) {
    event.meeting.desktops.remove(uri);
    event.tell(&Sink::onStopDesktopSharing, uri);
  }
  for (const auto& desktop : desktops) {
    event.meeting.desktops.put(desktop);
    if (!desktop->pointingFlg) continue;
    KT_LOG(logLevel::Info, "displayInfo.rect.width    : %d", desktop->width);
    KT_LOG(logLevel::Info, "displayInfo.rect.height   : %d", desktop->height);
    event.tell(&Sink::onStartDesktopSharing, desktop->sharingParticipantID, desktop);
  }
}

void tellChatLog(const ReceivedEvent& event, const ChatLogStorage& chat) {
  const auto sink = event.session.chatEventSink();
  if (!sink) return;
  std::vector<const KtChatLog_tag*> entries;
  entries.reserve(chat.size());
  for (const auto& entry : chat) entries.push_back(entry.get());
  sink->onChatLogUpdated(entries.data(), static_cast<int>(entries.size()));
  KT_LOG(logLevel::Info, "onChatLogUpdated Called");
}

void logFirstState(const value& data) {
  for (const auto& [member, line] : {std::pair("sharingList", "sharingList[Json]    : "),
                                     {"conferenceStatus", "conferenceStatus[Json]    : "},
                                     {"participantStatusList", "participantStatusList[Json]    : "},
                                     {"participantList", "participantList[Json]    : "},
                                     {"chatData", "chatData[Json]           : "}}) {
    KT_LOG(logLevel::Info, "%s%s", line,
           data.contains(member) ? maskSecrets(data.get(member).serialize()).c_str() : "Nothing");
  }
}

void rcvEstablished(const ReceivedEvent& event) {
  auto& meeting = event.meeting;
  const auto before = event.session.link();
  if (!before.awaitsMeeting) throw Unexpected("(rcvEstablished) Disconnected to Conference Server.");

  const auto& data = event.data();
  logFirstState(data);
  const auto& ownId = meeting.identity.participantId;
  const value* const statuses = data.contains("participantStatusList") ? &data.get("participantStatusList") : nullptr;
  const bool hasDesktops = data.contains("sharingList");
  const auto desktops =
      hasDesktops ? readDesktops(data.get("sharingList")) : std::vector<RemoteDesktopInfoStore::Desktop>();
  const auto status = boost::make_shared<const ConferenceStatusStorage>(data.get("conferenceStatus"));
  ParticipantListStorage participants(data.get("participantList"), statuses, ownId);
  const auto chat = readChatLog(data.get("chatData"), ownId);

  const ParticipantArray others(participants.others());
  const auto self = participants.self();
  PastTime pastTime;
  {
    const std::lock_guard lock(meeting.mutex);
    meeting.status = status;
    meeting.participants = std::move(participants);
    meeting.chat = chat;
    pastTime = updatePastTime(meeting);
  }
  if (hasDesktops) updateDesktops(event, desktops);

  const bool isFirst = before.status == signalling::Status::EstablishWait;
  if (isFirst && event.sink) {
    const KtSpecifiedBandwidth_tag bandwidth{status->bandwidthLimited, status->upStreamBandwidth,
                                             status->downStreamBandwidth, status->videoQuality};
    if (!event.sink->onSetSpecifiedBandwidthByAdmin(bandwidth)) return;  // it ends the join
  }
  // From here on requests may be sent, also from inside the calls that follow.
  if (event.session.handle(session::Established{}, event.attempt) != 0) return;

  const KtJoinedConferenceInfo_tag info{status.get(), others.data(), static_cast<std::uint32_t>(others.size()),
                                        self.get()};
  if (isFirst)
    event.tell("onJoinedConference", &Sink::onJoinedConference, info);
  else
    event.tell("onReconnectConference", &Sink::onReconnectConference, info);
  tellPastTime(event, pastTime);
  updateOverTime(event, *status);
  tellChatLog(event, chat);
}

void rcvAcceptJoinParticipantForCustomer(const ReceivedEvent& event) {
  event.tell(&Sink::connectToDarodConferenceByLobbyConnect, event.data().get("token").get<std::string>());
}

void rcvConfirmJoinParticipant(const ReceivedEvent& event) {
  KtJoinParticipantRequest_tag request;
  json::read(request, event.data());
  event.tell("onConfirmJoinParticipant", &Sink::onConfirmJoinParticipant, request);
}

void rcvCancelJoinParticipant(const ReceivedEvent& event) {
  KtJoinParticipantResult_tag result;
  json::read(result, event.data());
  result.result = std::min(result.result, 1);  // only "allow" is no denial
  event.tell("onCancelJoinParticipant", &Sink::onCancelJoinParticipant, result);
}

void rcvResultJoinParticipant(const ReceivedEvent& event) {
  KtJoinParticipantResult_tag result;
  json::read(result, event.data());
  event.tell("onResultJoinParticipant", &Sink::onResultJoinParticipant, result);
}

void rcvRejectParticipant(const ReceivedEvent& event) {
  const ParticipantInfoCluster by(event.from(), event.data().get("display_name").get<std::string>());
  event.tell("onRcvRejectParticipant", &Sink::onRcvRejectParticipant, by);
}

// ---- participants

const std::string& readParticipantId(const value& data) { return data.get("participant_id").get<std::string>(); }

void rcvParticipantJoin(const ReceivedEvent& event) {
  const auto& data = event.data();
  readParticipantId(data);
  const Participant participant = boost::make_shared<ParticipantInfoCluster>(data, &data.get("participantStatus"));
  event.tell(&Sink::onParticipantInfoReceived, *participant);

  std::unique_lock lock(event.meeting.mutex);
  auto& participants = event.meeting.participants;
  if (!participants) throw beforeTheFirstState();
  if (participants->hides(participant->userRole)) {
    KT_LOG(logLevel::Info, "Target User Login Infomation Skip.");
    return;
  }
  const bool isNew = participants->add(participant);
  const auto pastTime = updatePastTime(event.meeting);
  const ParticipantArray others(participants->others());
  lock.unlock();

  if (isNew) event.tell("onParticipantListUpdated", &Sink::onParticipantListUpdated, others.data(), others.size());
  event.tell(&Sink::onParticipantJoined, *participant);
  tellPastTime(event, pastTime);
}

void rcvParticipantLeave(const ReceivedEvent& event) {
  const auto& id = readParticipantId(event.data());
  const ParticipantInfoCluster participant(event.data());

  std::unique_lock lock(event.meeting.mutex);
  auto& participants = event.meeting.participants;
  if (!participants) throw beforeTheFirstState();
  if (participants->hides(participant.userRole)) {
    KT_LOG(logLevel::Info, "Target User leave Infomation Skip.");
    return;
  }
  const bool wasListed = participants->remove(id);
  const auto pastTime = updatePastTime(event.meeting);
  const ParticipantArray others(participants->others());
  lock.unlock();

  if (wasListed) event.tell("onParticipantListUpdated", &Sink::onParticipantListUpdated, others.data(), others.size());
  event.tell(&Sink::onParticipantLeft, participant);
  tellPastTime(event, pastTime);
}

void rcvUpdateParticipantStatus(const ReceivedEvent& event) {
  const auto& from = event.from();
  const auto& update = event.data().get("update");

  std::unique_lock lock(event.meeting.mutex);
  auto& participants = event.meeting.participants;
  if (!participants) throw beforeTheFirstState();
  const auto before = participants->find(from);
  if (!before) throw Unexpected("Status Update Infomation Skip.");  // of a supervisor whom this client may not see
  const Participant participant = boost::make_shared<ParticipantInfoCluster>(*before, update);
  participants->replace(participant);
  lock.unlock();

  event.tell(&Sink::onParticipantStatusUpdated, *participant);
}

void rcvConferenceStatusUpdate(const ReceivedEvent& event) {
  std::unique_lock lock(event.meeting.mutex);
  if (!event.meeting.status) throw beforeTheFirstState();
  const auto status = boost::make_shared<const ConferenceStatusStorage>(*event.meeting.status, event.data());
  event.meeting.status = status;
  lock.unlock();

  updateOverTime(event, *status);
  event.tell(&Sink::onConferenceStatusUpdated, *status);
}

void rcvParticipantRemoteMute(const ReceivedEvent& event) {
  const auto& data = event.data();
  KtRemoteMuteOperation_tag operation;
  json::required(json::words({{"camera", 0}, {"microphone", 1}, {"speaker", 2}}, -1))(operation.device,
                                                                                      json::find(data, "device"));
  if (operation.device < 0) throw Unexpected("An unknown device is to be muted.");
  operation.mute = data.get("mute").get<bool>();
  operation.displayName = data.get("display_name").get<std::string>();
  event.tell(&Sink::onRemoteMuteOperation, operation);
}

void rcvSendMessage(const ReceivedEvent& event) {
  const auto message = boost::make_shared<const ChatLogCluster>(event.message, event.meeting.identity.participantId);
  {
    const std::lock_guard lock(event.meeting.mutex);
    if (!event.meeting.chat) throw beforeTheFirstState();
    event.meeting.chat->push_back(message);
  }
  if (const auto sink = event.session.chatEventSink()) {
    sink->onChatMessageAdded(message.get());
    KT_LOG(logLevel::Info, "onChatMessageAdded Called.");
  }
}

// ---- recording, telephone, transcription

void rcvResultRecordStatus(const ReceivedEvent& event) {
  const auto& data = event.data();
  KtRecordStatus_tag status;
  json::read(status, data);
  if (status.status == 1 && data.contains("recordID")) {
    const auto& id = data.get("recordID").get<std::string>();
    const std::lock_guard lock(event.meeting.mutex);
    event.meeting.recordId = id;
  }
  event.tell(&Sink::onResultRecordStatus, status);
}

void rcvDialoutFailed(const ReceivedEvent& event) {
  const auto* const number = json::find(event.data(), "phoneNumber");
  if (number && !number->is<std::string>()) throw Unexpected("Event Paramater type Error");
  event.tell("onDialoutFailed", &Sink::onDialoutFailed, event.data().get("phoneNumber").get<std::string>());
}

void rcvTranscribeStateList(const ReceivedEvent& event) {
  KT_LOG(logLevel::Info, "Received Message Data = %s", maskSecrets(event.data().serialize()).c_str());
  event.tell("onTranscribeStateListInfo", &Sink::onTranscribeStateListInfo,
             TransStateListStorage(event.data()).states());
}

void rcvTranscribeInfomation(const ReceivedEvent& event) {
  event.tell("onTranscribeRelatedInfo", &Sink::onTranscribeRelatedInfo, TransDataListStorage(event.data()).entries());
}

void rcvTranscribeOperate(const ReceivedEvent& event) {
  event.tell("onTranscribeOperateRequest", &Sink::onTranscribeOperateRequest, TransOperateRequestCluster(event.data()));
}

void rcvTranscribeOperateInfo(const ReceivedEvent& event) {
  event.tell("onTranscribeOperateInfo", &Sink::onTranscribeOperateInfo, TransOperateInfoCluster(event.data()));
}

// ---- the session

void rcvPing(const ReceivedEvent& event) {
  const SignallingTrace trace("RcvPing", core::conference::logLevel::Received);
  const auto link = event.session.link();
  if (!link.answersPing || !link.connection) return;
  const auto& who = event.meeting.identity;
  const auto pong = value(picojson::object{{"event", value("Pong")},
                                           {"from", value(who.participantId)},
                                           {"dest", value("")},
                                           {"conference", value(who.conferenceId)},
                                           {"data", value("")}})
                        .serialize();
  link.connection->send(pong.data(), pong.size(), 1);
}

void rcvAck(const ReceivedEvent& event) {
  if (const auto request = event.session.requests.popRequest(event.data())) request->onAck(event.data().serialize());
}

void rcvNack(const ReceivedEvent& event) {
  if (const auto request = event.session.requests.popRequest(event.data())) request->onNack(event.data().serialize());
}

void rcvCloseFromServer(const ReceivedEvent& event) {
  event.session.handle(session::Dismissed{event.data().get<std::string>()}, event.attempt);
}

/// The service refuses a request that this client may not make.
void rcvMethodNotAllowed(const ReceivedEvent& event) {
  const auto& method = event.data().get<std::string>();
  KtErrorInfo_tag error{40003, 1, 311000, method, ""};
  for (const auto& [name, number] :
       {std::pair("RejectParticipant", 310700), {"LockConference", 310800}, {"UpdateConferenceName", 310900}}) {
    if (method == name) error = {40003, 1, number, "", ""};
  }
  event.tell("onAsyncError", &Sink::onAsyncError, error);
}

/// The one failure that the application hears of is a new name that was not taken; it gets the name that stands.
void rcvNotificationFailed(const ReceivedEvent& event) {
  const auto& data = event.data();
  const auto& failed = data.get("event").get<std::string>();
  KT_LOG(logLevel::Error, "Recieve Failed Event : %s.", failed.c_str());
  if (failed != "UpdateConferenceName" || !data.contains("detail")) throw Unexpected("Unknown Failed Event!");
  KT_LOG(logLevel::Info, "detail = %s", data.get("detail").get<std::string>().c_str());
  std::unique_lock lock(event.meeting.mutex);
  const auto status = event.meeting.status;
  lock.unlock();
  if (status) event.tell(&Sink::onNotificationFailed, status->conferenceName);
}

void rcvDebug(const ReceivedEvent&) {
  KT_LOG(logLevel::Info, "[Websocket RcvDebug] ----> In");
  KT_LOG(logLevel::Info, "[Websocket RcvDebug] <---- Out");
}

constexpr EventHandler kEvents[] = {
    {"ACK", rcvAck, "rcvAck"},
    {"AcceptJoinParticipantForCustomer", rcvAcceptJoinParticipantForCustomer, "rcvAcceptJoinParticipantForCustomer",
     "There are no required parameters"},
    {"CancelJoinParticipant", rcvCancelJoinParticipant, "rcvCancelJoinParticipant"},
    {"CloseFromServer", rcvCloseFromServer, "RcvCloseFromServer"},
    {"ConferenceStatusUpdate", rcvConferenceStatusUpdate, "RcvConferenceStatusUpdate"},
    {"ConfirmJoinParticipant", rcvConfirmJoinParticipant, "rcvConfirmJoinParticipant",
     "Received Message Parameter Error."},
    {"Debug", rcvDebug},
    {"DialoutFailed", rcvDialoutFailed, "rcvDialoutFailed", "Event Paramater Nothing"},
    {"Established", rcvEstablished, "rcvEstablished"},
    {"MethodNotAllowed", rcvMethodNotAllowed, "RcvMethodNotAllowed"},
    {"NACK", rcvNack, "rcvNack"},
    {"NotificationFailed", rcvNotificationFailed, "RcvNotificationFailed", "Event Paramater Nothing"},
    {"ParticipantJoin", rcvParticipantJoin, "rcvParticipantJoin"},
    {"ParticipantLeave", rcvParticipantLeave, "rcvParticipantLeave"},
    {"ParticipantRemoteMute", rcvParticipantRemoteMute, "rcvParticipantRemoteMute", "Recieved Message Parameter NG."},
    {"Ping", rcvPing},
    {"RejectParticipant", rcvRejectParticipant, "RcvRejectParticipant"},
    {"ResultJoinParticipant", rcvResultJoinParticipant, "rcvResultJoinParticipant"},
    {"ResultRecordStatus", rcvResultRecordStatus, "rcvResultRecordStatus"},
    {"SendMessage", rcvSendMessage, "RcvSendMessage"},
    {"TranscribeInfomation", rcvTranscribeInfomation, "rcvTranscribeDataList"},
    {"TranscribeOperate", rcvTranscribeOperate, "rcvTranscribeOperate", "Event Paramater Error"},
    {"TranscribeOperateInfo", rcvTranscribeOperateInfo, "rcvTranscribeOperateInfo", "Event Paramater Error"},
    {"TranscribeStateList", rcvTranscribeStateList, "rcvTranscribeStateList"},
    {"UpdateParticipantStatus", rcvUpdateParticipantStatus, "rcvUpdateParticipantStatus", "Event Paramater Nothing"},
};

}  // namespace

const std::span<const EventHandler> meetingEvents = kEvents;

}  // namespace ovra5
