// The meeting itself: joining, participants, status, chat, recording, transcription, and what the service says about
// the session.
#include <algorithm>
#include <iterator>
#include <limits>
#include <optional>
#include <utility>
#include <vector>

#include <boost/make_shared.hpp>

#include "src/conference/envelope.h"
#include "src/conference/readeach.h"
#include "src/conference/receivedevent.h"
#include "src/conference/signallinglog.h"
#include "src/conference/signallingsession.h"
#include "src/conference/transcription.h"
#include "src/conference/wirenames.h"

using picojson::value;

template <>
constexpr auto ovra5::json::rows<KtJoinParticipantRequest_tag> =
    std::tuple(json::row(&KtJoinParticipantRequest_tag::displayName, "display_name"),
               json::row(&KtJoinParticipantRequest_tag::token, "token"));

template <>
constexpr auto ovra5::json::rows<KtJoinParticipantResult_tag> =
    std::tuple(json::row(&KtJoinParticipantResult_tag::displayName, "display_name"),
               json::row(&KtJoinParticipantResult_tag::token, "token"),
               json::row(&KtJoinParticipantResult_tag::result, "result",
                         json::words({{"allow", KT_JOIN_ALLOWED}, {"deny", KT_JOIN_DENIED}}, KT_JOIN_OTHER_ANSWER)));

template <>
constexpr auto ovra5::json::rows<KtRecordStatus_tag> = std::tuple(
    json::row(&KtRecordStatus_tag::status, "result",
              json::words({{"OK", KT_RECORD_OK}, {"FAILED", KT_RECORD_FAILED}, {"CANCELED", KT_RECORD_CANCELED}},
                          KT_RECORD_OTHER_RESULT)),
    json::row(&KtRecordStatus_tag::reason, "reason"),
    json::row(&KtRecordStatus_tag::autoRecording, "autoRecording", ovra5::flagText));

namespace ovra5 {
namespace {

using Sink = IConferenceClientEventSink;
using Application = IClientEventSink;
using Participant = ParticipantListStorage::Participant;
namespace session = signalling::event;

Unexpected beforeTheFirstState() { return Unexpected("The session isn't established."); }

// ---- times that the application shows

/// The meeting's duration is shown while it takes place: two users, or a customer with somebody of the staff.
void updatePastTime(const ReceivedEvent& event) {
  std::unique_lock lock(event.meeting.mutex);
  const auto& people = *event.meeting.participants;
  const int staff = people.countRole(KT_ROLE_STAFF);
  const int customers = people.countRole(KT_ROLE_CUSTOMER);
  const int users = people.countRole(KT_ROLE_USER);
  const bool takesPlace = users >= 2 || (customers >= 1 && staff >= 1);
  if (std::exchange(event.meeting.isPastTimeRunning, takesPlace) == takesPlace) return;
  lock.unlock();

  KT_LOG(logLevel::Info, "Staff : %d, Customer : %d, User : %d", staff, customers, users);
  if (takesPlace) {
    event.tell("onPastTimeStart", &Application::onPastTimeStart);
  } else {
    event.tell("onPastTimeStop", &Application::onPastTimeStop);
  }
}

/// The application hears once that the planned end has passed, and once when it has been put off.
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

using Desktops = std::vector<RemoteDesktopInfoStore::Desktop>;

/// Nothing when the meeting's state has no such list.
std::optional<Desktops> readDesktops(const value& data) {
  if (!data.contains("sharingList")) return std::nullopt;
  Desktops desktops;
  readEach("sharingList", data.get("sharingList"),
           [&](const value& entry) { desktops.push_back(readRemoteDesktop(entry)); });
  return desktops;
}

/// Updates the store to the service's list. Shares that ended while the connection was lost had no event.
void updateDesktops(const ReceivedEvent& event, const Desktops& desktops) {
  auto ended = event.meeting.desktops.all();
  for (const auto& desktop : desktops) ended.erase(desktop->sharingURI);
  for (const auto& [uri, desktop] : ended) {
    event.meeting.desktops.remove(uri);
    event.tell(&Sink::onStopDesktopSharing, uri);
  }
  for (const auto& desktop : desktops) {
    if (desktop->pointingFlg) {
      KT_LOG(logLevel::Info, "displayInfo.rect.width    : %d", desktop->width);
      KT_LOG(logLevel::Info, "displayInfo.rect.height   : %d", desktop->height);
    }
    announceDesktop(event, desktop);
  }
}

void tellChatLog(const ReceivedEvent& event, const ChatLogStorage& chat) {
  const auto sink = event.session.chatEventSink();
  if (!sink) return;
  std::vector<const KtChatLog_tag*> entries;
  entries.reserve(chat.messages().size());
  for (const auto& entry : chat.messages()) entries.push_back(entry.get());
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
           data.contains(member) ? jsonForLog(data.get(member).serialize()).c_str() : "Nothing");
  }
}

void rcvEstablished(const ReceivedEvent& event) {
  auto& meeting = event.meeting;
  const auto before = event.session.snapshot();
  if (!before.awaitsMeeting) throw Unexpected("(rcvEstablished) Disconnected to Conference Server.");

  const auto& data = event.data();
  logFirstState(data);
  const auto& ownId = meeting.identity.participantId;
  const auto desktops = readDesktops(data);
  const auto status = boost::make_shared<ConferenceStatusStorage>(data.get("conferenceStatus"));
  ParticipantListStorage participants(data.get("participantList"), json::find(data, "participantStatusList"), ownId);
  const auto chat = readChatLog(data.get("chatData"), ownId);

  const ParticipantArray others(participants.others());
  const auto self = participants.self();
  for (const auto& participant : participants.hidden()) event.tell(&Sink::onParticipantInfoReceived, *participant);
  std::vector<Participant> gone;
  {
    const std::lock_guard lock(meeting.mutex);
    if (meeting.participants) {
      std::ranges::copy_if(meeting.participants->others(), std::back_inserter(gone),
                           [&](const auto& before) { return !participants.find(before->ownParticipantId); });
    }
    if (const auto last = meeting.status) {
      status->isLocked = last->isLocked;  // the first state doesn't tell, only updates do
      // The recording whose id is known had ended. This one has begun meanwhile, and its id isn't told.
      if (last->previousIsRecording && !last->isRecording && status->isRecording) meeting.recordId.clear();
    }
    meeting.status = status;
    meeting.participants = std::move(participants);
    *meeting.chat = chat;
  }
  if (desktops) updateDesktops(event, *desktops);

  const bool isFirst = before.status == signalling::Status::EstablishWait;
  if (isFirst && event.sink) {
    const KtSpecifiedBandwidth_tag bandwidth{status->bandwidthLimited, status->upStreamBandwidth,
                                             status->downStreamBandwidth, status->videoQuality};
    if (!event.sink->onSetSpecifiedBandwidthByAdmin(bandwidth)) return;  // it ends the join
  }
  // From here on requests may be sent, also from inside the calls that follow.
  if (event.session.handle(session::Established{}, event.attempt) != signalling::Done) return;

  const KtJoinedConferenceInfo_tag info{status.get(), others.data(), static_cast<std::uint32_t>(others.size()),
                                        self.get()};
  if (isFirst) {
    event.tell("onJoinedConference", &Sink::onJoinedConference, info);
  } else {
    for (const auto& participant : gone) {
      withdrawDesktopsOf(event, participant->ownParticipantId);
      event.tell(&Sink::onParticipantGone, *participant);
    }
    event.tell("onReconnectConference", &Sink::onReconnectConference, info);
  }
  updatePastTime(event);
  updateOverTime(event, *status);
  tellChatLog(event, chat);
}

void rcvAcceptJoinParticipantForCustomer(const ReceivedEvent& event) {
  event.tell(&Sink::connectToDarodConferenceByLobbyConnect, event.data().get("token").get<std::string>());
}

void rcvConfirmJoinParticipant(const ReceivedEvent& event) {
  KtJoinParticipantRequest_tag request;
  json::read(request, event.data());
  event.tell("onConfirmJoinParticipant", &Application::onConfirmJoinParticipant, request);
}

void rcvCancelJoinParticipant(const ReceivedEvent& event) {
  KtJoinParticipantResult_tag result;
  json::read(result, event.data());
  if (result.result != KT_JOIN_ALLOWED) result.result = KT_JOIN_DENIED;
  event.tell("onCancelJoinParticipant", &Application::onCancelJoinParticipant, result);
}

void rcvResultJoinParticipant(const ReceivedEvent& event) {
  KtJoinParticipantResult_tag result;
  json::read(result, event.data());
  event.tell("onResultJoinParticipant", &Application::onResultJoinParticipant, result);
}

void rcvRejectParticipant(const ReceivedEvent& event) {
  const ParticipantInfoCluster by(event.from(), event.data().get("display_name").get<std::string>());
  event.tell(&Application::onRcvRejectParticipant, by);
  if (event.sink) KT_LOG(logLevel::Error, "onRcvRejectParticipant Called.");
}

// ---- participants

/// Who joins or leaves. In the first list an id may be missing; here it may not.
Participant readParticipant(const value& data, const value* status) {
  if (!data.contains("participant_id")) throw std::runtime_error("a participant without an id");
  return boost::make_shared<ParticipantInfoCluster>(data, status);
}

/// Whether this client may not see the participant.
bool isHidden(const ReceivedEvent& event, const Participant& participant) {
  const std::lock_guard lock(event.meeting.mutex);
  if (!event.meeting.participants) throw beforeTheFirstState();
  return event.meeting.participants->hides(participant->userRole);
}

/// `change(list)` says whether it changed anything; then the sink gets the new list.
template <class Change>
void changeParticipants(const ReceivedEvent& event, Change change) {
  std::unique_lock lock(event.meeting.mutex);
  if (!change(*event.meeting.participants)) return;
  const ParticipantArray others(event.meeting.participants->others());
  lock.unlock();
  event.tell("onParticipantListUpdated", &Application::onParticipantListUpdated, others.data(), others.size());
}

void rcvParticipantJoin(const ReceivedEvent& event) {
  const auto participant = readParticipant(event.data(), &event.data().get("participantStatus"));
  const bool isSkipped = isHidden(event, participant);
  event.tell(&Sink::onParticipantInfoReceived, *participant);
  if (isSkipped) {
    KT_LOG(logLevel::Info, "Target User Login Infomation Skip.");
    return;
  }
  changeParticipants(event, [&](ParticipantListStorage& list) { return list.add(participant); });
  event.tell(&Sink::onParticipantJoined, *participant);
  updatePastTime(event);
}

/// Perhaps nobody finishes the survey of somebody who has left. It must not keep the next question away.
void doubtSurveyOf(Meeting& meeting, const std::string& asker) {
  const std::lock_guard lock(meeting.mutex);
  if (meeting.survey != SurveyState::None && meeting.surveyor == asker) meeting.survey = SurveyState::Unsure;
}

void rcvParticipantLeave(const ReceivedEvent& event) {
  const auto participant = readParticipant(event.data(), nullptr);
  const bool isSkipped = isHidden(event, participant);
  doubtSurveyOf(event.meeting, participant->ownParticipantId);
  withdrawDesktopsOf(event, participant->ownParticipantId);
  if (isSkipped) {
    KT_LOG(logLevel::Info, "Target User leave Infomation Skip.");
    event.tell(&Sink::onParticipantGone, *participant);  // removes their pointer and cursor from the screen
    return;
  }
  changeParticipants(event, [&](ParticipantListStorage& list) { return list.remove(participant->ownParticipantId); });
  event.tell(&Sink::onParticipantLeft, *participant);
  updatePastTime(event);
}

void rcvUpdateParticipantStatus(const ReceivedEvent& event) {
  const auto& from = event.from();
  const auto& update = event.data().get("update");

  std::unique_lock lock(event.meeting.mutex);
  auto& participants = event.meeting.participants;
  if (!participants) throw beforeTheFirstState();
  const auto before = participants->find(from);
  if (!before) {  // as a rule a supervisor, whom a customer's list leaves out
    KT_LOG(logLevel::Info, "Status Update Infomation Skip.");
    return;
  }
  const Participant participant = boost::make_shared<ParticipantInfoCluster>(*before, update);
  participants->replace(participant);
  lock.unlock();

  event.tell(&Application::onParticipantStatusUpdated, *participant);
}

void rcvConferenceStatusUpdate(const ReceivedEvent& event) {
  std::unique_lock lock(event.meeting.mutex);
  if (!event.meeting.status) throw beforeTheFirstState();
  const auto status = boost::make_shared<const ConferenceStatusStorage>(*event.meeting.status, event.data());
  event.meeting.status = status;
  lock.unlock();

  updateOverTime(event, *status);
  event.tell(&Application::onConferenceStatusUpdated, *status);
}

void rcvParticipantRemoteMute(const ReceivedEvent& event) {
  const auto& data = event.data();
  KtRemoteMuteOperation_tag operation;
  constexpr int kUnknownDevice = -1;
  operation.device = json::get<std::int32_t>(data, "device", json::words(mutedDeviceNames, kUnknownDevice));
  if (operation.device == kUnknownDevice) throw Unexpected("An unknown device is to be muted.");
  operation.mute = data.get("mute").get<bool>();
  operation.displayName = data.get("display_name").get<std::string>();
  event.tell(&Sink::onRemoteMuteOperation, operation);
}

void rcvSendMessage(const ReceivedEvent& event) {
  const auto message = boost::make_shared<const ChatLogCluster>(event.message, event.meeting.identity.participantId);
  {
    const std::lock_guard lock(event.meeting.mutex);
    if (!event.meeting.participants) throw beforeTheFirstState();
    event.meeting.chat->addMessage(message);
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
  if (status.status == KT_RECORD_OK && data.contains("recordID")) {
    const auto& id = data.get("recordID").get<std::string>();
    const std::lock_guard lock(event.meeting.mutex);
    event.meeting.recordId = id;
  }
  event.tell(&Application::onResultRecordStatus, status);
}

void rcvDialoutFailed(const ReceivedEvent& event) {
  const auto* const number = json::find(event.data(), "phoneNumber");
  if (number && !number->is<std::string>()) throw Unexpected("Event Paramater type Error");
  event.tell("onDialoutFailed", &Application::onDialoutFailed, event.data().get("phoneNumber").get<std::string>());
}

void rcvTranscribeStateList(const ReceivedEvent& event) {
  KT_LOG(logLevel::Info, "Received Message Data = %s", jsonForLog(event.data().serialize()).c_str());
  event.tell("onTranscribeStateListInfo", &Application::onTranscribeStateListInfo,
             TransStateListStorage(event.data()).stateMap());
}

void rcvTranscribeInfomation(const ReceivedEvent& event) {
  event.tell("onTranscribeRelatedInfo", &Application::onTranscribeRelatedInfo,
             TransDataListStorage(event.data()).entries());
}

void rcvTranscribeOperate(const ReceivedEvent& event) {
  event.tell("onTranscribeOperateRequest", &Application::onTranscribeOperateRequest,
             TransOperateRequestCluster(event.data()));
}

void rcvTranscribeOperateInfo(const ReceivedEvent& event) {
  event.tell("onTranscribeOperateInfo", &Application::onTranscribeOperateInfo, TransOperateInfoCluster(event.data()));
}

// ---- the session

void rcvPing(const ReceivedEvent& event) {
  const SignallingTrace trace("RcvPing", core::conference::logLevel::Received);
  const auto snapshot = event.session.snapshot();
  if (!snapshot.answersPing || !snapshot.connection) return;
  const auto& who = event.meeting.identity;
  const auto error =
      send(*snapshot.connection, {"Pong", who.participantId, "", who.conferenceId, value("")}, InLog::Omitted);
  if (error) logError("Pong Send Error.", error);  // the connection is lost; its close handler reports that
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
  constexpr std::int32_t kNotAllowed = 40003, kAnyOtherRequest = 311000;
  constexpr WireName kNumbers[] = {
      {"RejectParticipant", 310700}, {"LockConference", 310800}, {"UpdateConferenceName", 310900}};
  const auto& request = event.data().get<std::string>();
  const auto number = json::get<std::int32_t>(event.message, "data", json::words(kNumbers, kAnyOtherRequest));
  const auto error = signalling::Failure{kNotAllowed, number}.record(number == kAnyOtherRequest ? request : "");
  event.tell("onAsyncError", &Application::onAsyncError, error);
}

/// The one failure that the application hears of is a new name that was not taken; it gets the name that stands.
void rcvNotificationFailed(const ReceivedEvent& event) {
  const auto& data = event.data();
  const auto& failed = data.get("event").get<std::string>();
  KT_LOG(logLevel::Error, "Recieve Failed Event : %s.", failed.c_str());
  if (failed != "UpdateConferenceName" || !data.contains("detail")) throw Unexpected("Unknown Failed Event!");
  const auto& detail = data.get("detail").get<std::string>();
  KT_LOG(logLevel::Info, "detail = %s", detail.c_str());
  std::unique_lock lock(event.meeting.mutex);
  const auto status = event.meeting.status;
  lock.unlock();
  if (status) event.tell(&Application::onNotificationFailed, status->conferenceName);
}

void rcvDebug(const ReceivedEvent&) {
  KT_LOG(logLevel::Info, "[Websocket RcvDebug] ----> In");
  KT_LOG(logLevel::Info, "[Websocket RcvDebug] <---- Out");
}

constexpr int kInfo = core::conference::logLevel::Info;
constexpr Complaint kParameterError{"Event Paramater Error"};

constexpr EventHandler kEvents[] = {
    {"ACK", rcvAck, "rcvAck"},
    {"AcceptJoinParticipantForCustomer",
     rcvAcceptJoinParticipantForCustomer,
     "rcvAcceptJoinParticipantForCustomer",
     {"There are no required parameters", kInfo}},
    {"CancelJoinParticipant", rcvCancelJoinParticipant, "rcvCancelJoinParticipant"},
    {"CloseFromServer", rcvCloseFromServer, "RcvCloseFromServer"},
    {"ConferenceStatusUpdate", rcvConferenceStatusUpdate, "RcvConferenceStatusUpdate"},
    {"ConfirmJoinParticipant",
     rcvConfirmJoinParticipant,
     "rcvConfirmJoinParticipant",
     {"Received Message Parameter Error.", kInfo}},
    {"Debug", rcvDebug},
    {"DialoutFailed", rcvDialoutFailed, "rcvDialoutFailed", kParameterNothing},
    {"Established", rcvEstablished, "rcvEstablished"},
    {"MethodNotAllowed", rcvMethodNotAllowed, "RcvMethodNotAllowed"},
    {"NACK", rcvNack, "rcvNack"},
    {"NotificationFailed", rcvNotificationFailed, "RcvNotificationFailed", kParameterNothing},
    {"ParticipantJoin", rcvParticipantJoin, "rcvParticipantJoin"},
    {"ParticipantLeave", rcvParticipantLeave, "rcvParticipantLeave"},
    {"ParticipantRemoteMute", rcvParticipantRemoteMute, "rcvParticipantRemoteMute", kParameterNg},
    {"Ping", rcvPing},
    {"RejectParticipant", rcvRejectParticipant, "RcvRejectParticipant"},
    {"ResultJoinParticipant", rcvResultJoinParticipant, "rcvResultJoinParticipant"},
    {"ResultRecordStatus", rcvResultRecordStatus, "rcvResultRecordStatus"},
    {"SendMessage", rcvSendMessage, "RcvSendMessage"},
    {"TranscribeInfomation", rcvTranscribeInfomation, "rcvTranscribeDataList"},
    {"TranscribeOperate", rcvTranscribeOperate, "rcvTranscribeOperate", kParameterError},
    {"TranscribeOperateInfo", rcvTranscribeOperateInfo, "rcvTranscribeOperateInfo", kParameterError},
    {"TranscribeStateList", rcvTranscribeStateList, "rcvTranscribeStateList"},
    {"UpdateParticipantStatus", rcvUpdateParticipantStatus, "rcvUpdateParticipantStatus", kParameterNothing},
};

}  // namespace

const std::span<const EventHandler> meetingEvents = kEvents;

}  // namespace ovra5
