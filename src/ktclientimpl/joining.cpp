// From a session that is ready into the meeting: ask the service, connect the media, connect the signalling. Through
// the lobby the signalling comes first.
#include "src/ktclientimpl/joining.h"

#include <cstring>
#include <utility>

#include "platform/network/url.h"
#include "src/conference/conferenceclient.h"
#include "src/darod/rxderiduzuviz.h"
#include "src/ktclientimpl/attempt.h"
#include "src/ktclientimpl/errordescriptions.h"
#include "src/ktclientimpl/signallingevents.h"
#include "src/statistics/statisticsinfomonitor.h"
#include "src/translation/frontdesk.h"
#include "src/videosubscriber/videosubscriber.h"

namespace ovra5 {

using core::conference::Participant;
using Link = SessionTracker::Link;

namespace {

constexpr WebRequestErrors kJoinConference{
    .name = "Join Conference",
    .category = KT_CATEGORY_JOIN,
    .notSent = 111000,
    .notJson = 111100,
    .incomplete = 111200,
    .refused = 111300,
    .notStarted = 111400,
    .texts = {.notSent = "JoinConference http Request Send NG.\n",
              .notJson = "JoinConference http Response Data JsonParse Failed.\n",
              .incomplete = "Join Conference: failed (not filled with data).\n",
              .status = "Join Conference: response error. status(%s).\n",
              .description = "Join Conference: response error. description(%s).\n",
              .notStarted = "Join Conference: sendAsync Function Call failure.\n"}};

// Error numbers that are the same on both entrances, or belong to a step that only one of them has.
constexpr std::int32_t kJoinRefusedWith312 = 111500;
constexpr std::int32_t kForeignAdmission = 316000;
constexpr std::int32_t kAcceptedTooLate = 510100, kMediaCalledTooLate = 510200, kLobbyCalledTooLate = 510800;

constexpr Transition kLobbyCalled{SessionState::LobbyConnecting, SessionState::InLobby};
constexpr char kJoinsBySelf[] = "1";

/// A copy that is overwritten when it is released.
boost::shared_ptr<KtPassword_tag> keep(const boost::shared_ptr<KtPassword_tag>& password) {
  if (!password) return {};
  return {new KtPassword_tag(*password), [](KtPassword_tag* kept) {
            explicit_bzero(kept->password.data(), kept->password.size());
            delete kept;
          }};
}

void store(Attempt& attempt, const JoinRequest& reply) {
  attempt.conferenceAddress = reply.conferenceAddress;
  attempt.escapedDisplayName = http::escape(reply.displayName);
  auto& params = attempt.connectParams;
  params.isLobbyConnect = attempt.entrance->isLobby;
  params.connectType = core::conference::DarodConferenceConnectType::WithKey;
  params.host = hostOf(reply.portalAddress);
  params.displayName = attempt.entrance->isLobby ? attempt.escapedDisplayName : reply.displayName;
  params.userName = reply.un;
  params.password = reply.pw;
  params.roomKey = reply.darodRoomKey;
}

void store(SessionValues& values, const JoinRequest& reply) {
  if (values.displayName.get().empty()) values.displayName.set(reply.displayName);
  values.isGuest = reply.isGuest == "true";
  values.conferenceId.set(reply.conferenceID);
  values.liveServerAddress.set(reply.liveServerAddress);
  values.contentAddress.set(reply.contentAddress);
  values.massimageServerAddress.set(reply.massimageServerAddress);
}

}  // namespace

Joining::Joining(ClientCore& core) : core_(core), worker_(core.coordination.pinned()) {}

void Joining::post(std::function<void(Joining&)> task) {
  worker_.create_worker().schedule([weak = core_.weak_from_this(), task = std::move(task)] {
    if (const auto core = weak.lock()) task(core->joining);
  });
}

void Joining::post(void (Joining::*step)(const AttemptPtr&), const AttemptPtr& attempt) {
  post([step, attempt](Joining& self) { (self.*step)(attempt); });
}

template <class Event, class Handle>
void Joining::listen(const AttemptPtr& attempt, const rxcpp::observable<Event>& stream, Handle handle) {
  stream.observe_on(worker_).subscribe(attempt->lifetime, [weak = core_.weak_from_this(), handle](const Event& event) {
    if (const auto core = weak.lock()) handle(core->joining, event);
  });
}

double Joining::elapsed(const AttemptPtr& attempt) const {
  return std::chrono::duration<double>(core_.clock->now() - attempt->begin).count();
}

// ---- time

void Joining::limitTime(const AttemptPtr& attempt, std::chrono::milliseconds limit) {
  const auto task = core_.after(limit, [attempt](ClientCore& core) { core.joining.onJoinConferenceTimeout(attempt); });
  attempt->timeLimit.add([clock = std::weak_ptr(core_.clock), task] {
    if (const auto alive = clock.lock()) alive->cancel(task);
  });
}

void Joining::onJoinConferenceTimeout(const AttemptPtr& attempt) {
  KT_LOG(logLevel::Info, "KtClientImpl::onJoinConferenceTimeout().\n");
  const auto state = std::to_string(static_cast<int>(core_.session.state()));
  terminateConference(attempt, {KT_CATEGORY_TIMEOUT, KT_LEVEL_TIMER, KT_ERROR_JOIN_TIMEOUT, state, {}});
}

// ---- asking for the meeting

bool Joining::join(const std::optional<std::string>& displayName, const boost::shared_ptr<KtPassword_tag>& password) {
  const Entrance& entrance = core_.values.hasLobby ? kLobbyEntrance : kDirectEntrance;
  const auto attempt = std::make_shared<Attempt>();
  attempt->entrance = &entrance;
  attempt->begin = core_.clock->now();
  if (!core_.session.begin(entrance.request, attempt)) return false;
  KT_LOG(logLevel::Info, "%s", entrance.lines.called);
  if (const auto statistics = core_.logic.statistics()) statistics->clearParticipantStatus();
  if (displayName) core_.views->setSelfDisplayName(displayName->c_str());
  core_.values.displayName.set(displayName.value_or(""));

  // Started before the request, whose answer may cancel it at once.
  if (entrance.isLobby) KT_LOG(logLevel::Error, "join To Lobby Timer Start.");
  limitTime(attempt, entrance.limit);

  KT_LOG(logLevel::Info, entrance.formats.request, elapsed(attempt));
  const auto request =
      entrance.makeRequest(core_.values.sessionToken.get(), core_.values.isAnonymous, displayName, password.get());
  const bool isStarted = sendWebRequest(
      core_, entrance.requestErrors, request,
      [attempt, kept = keep(password)](ClientCore& core, const JoinRequest& reply, const WebOutcome& outcome) {
        KT_LOG(logLevel::Info, attempt->entrance->formats.response, core.joining.elapsed(attempt), outcome.seconds);
        if (outcome) {
          core.joining.onJoinAccepted(attempt, reply, kept);
        } else {
          core.joining.onJoinFailed(attempt, reply, outcome);
        }
      });
  if (!isStarted) terminateConference(attempt, logNotStarted(entrance.requestErrors).error);
  return true;
}

void Joining::onJoinAccepted(const AttemptPtr& attempt, const JoinRequest& reply,
                             const boost::shared_ptr<KtPassword_tag>& password) {
  const Entrance& entrance = *attempt->entrance;
  store(*attempt, reply);
  const bool isInTime = core_.session.advance(attempt, entrance.accept, [&] {
    store(core_.values, reply);
    core_.values.password.set(password);
  });
  if (!isInTime) {
    terminateConference(attempt, KT_CATEGORY_JOIN_REQUEST, KT_LEVEL_REQUEST, kAcceptedTooLate);
    return;
  }
  core_.views->setSelfDisplayName(reply.displayName.c_str());
  post(entrance.isLobby ? &Joining::connectSignalling : &Joining::connectMedia, attempt);
}

void Joining::onJoinFailed(const AttemptPtr& attempt, const JoinRequest& reply, const WebOutcome& outcome) {
  const Entrance& entrance = *attempt->entrance;
  auto reason = outcome.error;
  if (outcome.kind == WebOutcome::Refused) {
    const auto refusal = JoinRefusal::of(reply);
    reason.errorNumber = entrance.requestErrors.notSent + refusal.offset;
    if (refusal.isCorrectable) {
      rejectJoin(attempt, {reason.category, reason.level, reason.errorNumber, {}, {}});
      return;
    }
  }
  logFailure(entrance.requestErrors, outcome);
  terminateConference(attempt, reason);
}

/// Back to the session, in which the application may try again.
void Joining::rejectJoin(const AttemptPtr& attempt, const KtErrorInfo_tag& reason) {
  const Entrance& entrance = *attempt->entrance;
  attempt->timeLimit.unsubscribe();
  if (!core_.session.forgetRefusedJoin(attempt, entrance.refuse)) {
    KT_LOG(logLevel::Info, "%s", entrance.lines.refusedTooLate);
    terminateConference(attempt, KT_CATEGORY_JOIN_REQUEST, KT_LEVEL_ENGINE, entrance.errors.refusedTooLate);
    return;
  }
  if (!entrance.isLobby) core_.notices.noticeStatusRequest("onJoinConferenceFailed", reason);
  core_.sinks->client.notify(&IClientEventSink::onJoinConferenceFailed, withDescription(reason));
}

// ---- connecting the media

/// Waits until the stack is free: the connection of an earlier join may have to end first.
void Joining::connectMedia(const AttemptPtr& attempt) {
  const auto adapter = core_.logic.adapter();
  if (!adapter) {
    terminateConference(
        attempt,
        {KT_CATEGORY_JOIN, KT_LEVEL_REQUEST, attempt->entrance->errors.mediaRefused, {}, "The logic isn't started"});
    return;
  }
  listen(attempt, adapter->rxIsFreeToConnect(), [attempt](Joining& self, bool isFree) {
    if (isFree) self.callMedia(attempt);
  });
}

void Joining::callMedia(const AttemptPtr& attempt) {
  const Entrance& entrance = *attempt->entrance;
  const auto adapter = core_.logic.adapter();
  if (!adapter || !core_.session.isAt(attempt, entrance.callMedia.required)) return;
  applyTransport(*adapter);
  KT_LOG(logLevel::Info, entrance.formats.mediaCalled, elapsed(attempt));

  // Subscribed anew for each join, so that the own participant is never that of an earlier meeting. The handlers run on
  // this worker, and so not before the call below has returned.
  const auto connected = entrance.isLobby ? adapter->rxConnectedByLobbyConnect() : adapter->rxConnected();
  listen(attempt, connected.combine_latest(adapter->rxLocalParticipantJoined()),
         [attempt](Joining& self, const auto& both) { self.onMediaConnected(attempt, *std::get<1>(both)); });
  listen(attempt, adapter->rxConnectFailed(),
         [attempt](Joining& self, const auto& result) { self.onMediaEnded(attempt, kMediaFailed, result->getCode()); });
  listen(attempt, adapter->rxDisconnected(), [attempt](Joining& self, const auto& result) {
    self.onMediaEnded(attempt, kMediaDisconnected, result->getCode());
  });

  connecting_ = attempt;
  const bool isAccepted = adapter->conferenceConnect(attempt->connectParams);
  attempt->forgetCredentials();
  if (!isAccepted) {
    KT_LOG(logLevel::Info, "%s", entrance.lines.mediaRefused);
    terminateConference(attempt, KT_CATEGORY_JOIN, KT_LEVEL_REQUEST, entrance.errors.mediaRefused);
  } else if (!core_.session.advance(attempt, entrance.callMedia)) {
    terminateConference(attempt, KT_CATEGORY_JOIN, KT_LEVEL_REQUEST, kMediaCalledTooLate);
  }
}

void Joining::applyTransport(Adapter& adapter) const {
  KT_LOG(logLevel::Info, "KtClientImpl::applyTransportSettingToRxDeridUzuviz() Enter");
  const bool isTcpForced = core_.isTcpForced;
  KT_LOG(logLevel::Info, "[DAROD WEB PROXY SETTING] TCP Connection Usage = %s", isTcpForced ? "FORCED" : "NOT FORCED");
  adapter.changeTcpTransportEnable(true);
  adapter.changeUdpTransportEnable(!isTcpForced);

  const auto proxy = core_.proxy->get();
  const bool hasProxy = !proxy.host.empty();
  KT_LOG(logLevel::Info, "[DAROD WEB PROXY SETTING] Web Proxy Usage = %s", hasProxy ? "ON" : "OFF");
  adapter.changeWebProxyTransportEnable(hasProxy);
  if (hasProxy) {
    KT_LOG(logLevel::Info, "[DAROD WEB PROXY SETTING] Web Proxy Address  : %s", proxy.host.c_str());
    KT_LOG(logLevel::Info, "[DAROD WEB PROXY SETTING] Web Proxy Port     : %u", proxy.port);
    KT_LOG(logLevel::Info, "[DAROD WEB PROXY SETTING] Web Proxy Username : %s", proxy.user.empty() ? "" : "****");
    KT_LOG(logLevel::Info, "[DAROD WEB PROXY SETTING] Web Proxy Password : %s", proxy.password.empty() ? "" : "****");
    adapter.changeWebProxyAddress(proxy.host, proxy.port, proxy.user, proxy.password);
  }
  KT_LOG(logLevel::Info, "KtClientImpl::applyTransportSettingToRxDeridUzuviz() Exit");
}

void Joining::onMediaConnected(const AttemptPtr& attempt, const Participant& self) {
  const Entrance& entrance = *attempt->entrance;
  if (std::exchange(attempt->isMediaConnected, true)) return;  // the participant was only reported again
  KT_LOG(logLevel::Info, entrance.formats.mediaConnected, elapsed(attempt));
  if (!core_.session.setConnected(attempt, Link::Media)) return;
  const bool isInTime = core_.session.advance(attempt, entrance.connectMedia, [&] {
    core_.values.selfParticipantId.set(self.key);
    core_.values.selfFullId.set(self.id);
  });
  if (!isInTime) {
    terminateConference(attempt, KT_CATEGORY_ENTRY, KT_LEVEL_CONFERENCE, entrance.errors.mediaTooLate);
    return;
  }
  core_.quality.onMediaConnected();
  core_.media.onMediaConnected();
  if (entrance.isLobby) {
    leaveLobby(attempt, self.key);
  } else {
    announceJoin(attempt);
    KT_LOG(logLevel::Info, "Self PID : %s", self.key.c_str());
    connectSignalling(attempt);
  }
}

void Joining::onMediaEnded(const AttemptPtr& attempt, const MediaEnd& end, int reason) {
  core_.session.setDisconnected(attempt, Link::Media);
  namespace logLevel = core::conference::logLevel;
  const int level = reason == end.orderlyReason ? logLevel::Info : logLevel::Error;
  KT_LOG(level, "%s", end.text);
  KT_LOG(level, "code = %d", reason);
  terminateConference(attempt, end.describe(reason));
}

// ---- connecting the signalling

/// The join doesn't wait for the answer, but ends if that is a failure.
void Joining::announceJoin(const AttemptPtr& attempt) {
  const auto answered = [attempt](ClientCore& core, const KtJoinConference& reply, const WebOutcome& outcome) {
    KT_LOG(logLevel::Info, "%1.3lf[sec]: response joinConference (%1.3lf[sec]).\n", core.joining.elapsed(attempt),
           outcome.seconds);
    if (outcome) return;
    logFailure(kJoinConference, outcome);
    auto reason = outcome.error;
    if (outcome.kind == WebOutcome::Refused && reply.status == "312") reason.errorNumber = kJoinRefusedWith312;
    core.joining.terminateConference(attempt, reason);
  };
  if (!sendWebRequest(core_, kJoinConference, boost::make_shared<KtJoinConference>(core_.values.sessionToken.get()),
                      answered))
    terminateConference(attempt, logNotStarted(kJoinConference).error);
}

void Joining::connectSignalling(const AttemptPtr& attempt) {
  const Entrance& entrance = *attempt->entrance;
  if (!core_.session.setConnected(attempt, Link::Signalling)) return;
  KT_LOG(logLevel::Info, entrance.formats.signallingCalled, elapsed(attempt));
  attempt->eventSink = boost::make_shared<SignallingEvents>(core_.weak_from_this(), attempt);
  auto& signalling = *core_.signalling;
  signalling.setEventSink(attempt->eventSink);

  connecting_ = attempt;
  const auto &address = attempt->conferenceAddress, &name = attempt->escapedDisplayName;
  const auto service = ZarUrlParse(core_.values.serviceUrl.get());
  if (address.starts_with("ws:") && service && service->scheme != "http")
    KT_LOG(logLevel::Warn, "The signalling is not encrypted, though the service is: others can read it on the way");
  const auto &token = core_.values.sessionToken.get(), &conferenceId = core_.values.conferenceId.get();
  const int result = entrance.isLobby
                         ? signalling.connectToLobby(address, token, conferenceId, name, kJoinsBySelf)
                         : signalling.connect(address, token, conferenceId, core_.values.selfParticipantId.get(), name);
  if (result != 0) {
    const auto refusal = SignallingRefusal::of(result);
    KT_LOG(logLevel::Error, "%s", refusal.text);
    if (!entrance.isLobby) KT_LOG(logLevel::Info, "Darod Conference Disconnect Try API Call.");
    core_.session.setDisconnected(attempt, Link::Signalling);
    terminateConference(attempt, KT_CATEGORY_ENTRY, KT_LEVEL_SIGNALLING,
                        entrance.errors.firstOfSignalling + refusal.offset);
  } else if (!entrance.isLobby) {
    attempt->timeLimit.clear();  // from here on the signalling watches the time
  } else if (!core_.session.advance(attempt, kLobbyCalled)) {
    terminateConference(attempt, KT_CATEGORY_JOIN, KT_LEVEL_REQUEST, kLobbyCalledTooLate);
  }
}

void Joining::onSignallingEnded(const AttemptPtr& attempt, const KtErrorInfo_tag& reason) {
  core_.session.setDisconnected(attempt, Link::Signalling);
  terminateConference(attempt, reason);
}

// ---- the lobby

void Joining::onLobbyEntered(const AttemptPtr& attempt) {
  KT_LOG(logLevel::Info, "%1.3lf[sec]: Join To Conference Lobby Success.\n", elapsed(attempt));
  attempt->timeLimit.clear();
  core_.sinks->client.notify(&IClientEventSink::onJoinToLobbySuccess);
}

void Joining::onAdmitted(const AttemptPtr& attempt, const std::string& token) {
  if (token != core_.values.sessionToken.get()) {
    KT_LOG(logLevel::Error, "%1.3lf[sec]: Received token does not match.\n", elapsed(attempt));
    terminateConference(attempt, KT_CATEGORY_ENTRY, KT_LEVEL_CONFERENCE, kForeignAdmission);
    return;
  }
  post([attempt](Joining& self) {
    if (!self.core_.session.isAt(attempt, SessionState::InLobby)) return;  // admitted twice, or gone already
    self.limitTime(attempt, kDirectEntrance.limit);  // only the waiting for a decision has no limit
    self.connectMedia(attempt);
  });
}

/// The lobby's connection becomes the meeting's.
void Joining::leaveLobby(const AttemptPtr& attempt, const std::string& participantId) {
  attempt->timeLimit.clear();  // from here on the signalling watches the time
  KT_LOG(logLevel::Info, "%1.3lf[sec]: send ConferenceJoinRequest To Conference Server.\n", elapsed(attempt));
  core_.signalling->onConferenceJoindRequest(participantId);
  KT_LOG(logLevel::Info, "%1.3lf[sec]: send JoinConference To Conference Server.\n", elapsed(attempt));
  core_.media.sendJoinConference();
}

// ---- arriving

void Joining::onJoined(const AttemptPtr& attempt, const KtJoinedConferenceInfo_tag& info) {
  const Entrance& entrance = *attempt->entrance;
  KT_LOG(logLevel::Info, "%1.3lf[sec]: joined to conference.\n", elapsed(attempt));
  const auto& values = core_.values;
  // Called within the change of state, since the application may start a translation, or leave, right after it.
  const auto enterTranslation = [&] {
    core_.frontDesk->onJoinedConference(values.selfParticipantId.get(), values.serviceUrl.get(),
                                        values.sessionToken.get(), values.conferenceId.get());
  };
  if (!core_.session.advance(attempt, entrance.join, enterTranslation)) {
    terminateConference(attempt, KT_CATEGORY_ENTRY, KT_LEVEL_CONFERENCE, entrance.errors.joinedTooLate);
    return;
  }
  core_.media.onJoined();
  core_.quality.onJoined();
  core_.sharing.onJoined();
  core_.sinks->client.notify(&IClientEventSink::onJoinedConference, info);

  // The application may have left at once, or leave while the views are being told.
  const auto isJoined = [&] { return core_.session.isAt(attempt, SessionState::Joined); };
  if (!isJoined()) return;
  core_.media.renderSelfView();
  core_.views->onJoinedConference(trackSharingRequests(core_.sinks, core_.signalling), info);
  if (!isJoined()) core_.views->onLeftConference();
  if (const auto statistics = core_.logic.statistics())
    statistics->updateParticipantStatusList(info.participants, static_cast<int>(info.participantCount));
  core_.notices.sendUpdateClientData();
}

}  // namespace ovra5
