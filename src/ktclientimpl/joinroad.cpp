#include "src/ktclientimpl/joinroad.h"

#include <cstdlib>
#include <cstring>
#include <utility>

#include "platform/system/system.h"
#include "src/conference/conferenceclient.h"
#include "src/darod/rxderiduzuviz.h"
#include "src/ktclientimpl/attempt.h"
#include "src/ktclientimpl/processstate.h"
#include "src/ktclientimpl/signallingevents.h"
#include "src/statistics/statisticsinfomonitor.h"
#include "src/videosubscriber/videosubscriber.h"

namespace ovra5 {

using core::conference::Participant;
using Link = SessionTracker::Link;

namespace {

constexpr WebQuestion kStartSession{"Start Conference Session", 10020, 140000, 140100, 140200, 140300, 140000};
constexpr WebQuestion kJoinConference{"Join Conference", 20000, 111000, 111100, 111200, 111300, 111400};

std::string osVersion() {
  const auto version = platform::osVersion().value_or(platform::OsVersion());
  return std::to_string(version.major) + '.' + std::to_string(version.minor) + '.' + std::to_string(version.build);
}

/// A copy that leaves nothing behind.
boost::shared_ptr<KtPassword_tag> keep(const boost::shared_ptr<KtPassword_tag>& password) {
  if (!password) return {};
  return {new KtPassword_tag(*password), [](KtPassword_tag* kept) {
            explicit_bzero(kept->password.data(), kept->password.size());
            delete kept;
          }};
}

/// The service gives an address with a scheme and a slash at the end.
std::string hostOf(std::string address) {
  if (const auto slashes = address.find("//"); slashes != address.npos) address.erase(0, slashes + 2);
  return address.substr(0, address.find('/'));
}

std::int32_t signallingError(const Road& road, int result) {
  constexpr std::pair<int, std::int32_t> kOffsets[] = {{1, 0}, {8, 100}, {6, 200}, {7, 300}, {9, 400}};
  for (const auto& [code, offset] : kOffsets) {
    if (code == result) return road.signallingErrors + offset;
  }
  return road.signallingErrors + 500;
}

}  // namespace

JoinRoad::JoinRoad(ClientCore& core) : core_(core), worker_(core.coordination.pinned()) {}

void JoinRoad::post(std::function<void(JoinRoad&)> task) {
  worker_.create_worker().schedule([weak = core_.weak_from_this(), task = std::move(task)] {
    if (const auto core = weak.lock()) task(core->road);
  });
}

// ---- session

bool JoinRoad::beginSession(const std::string& url, const std::string& token, const std::string& version,
                            const std::string& uuid) {
  const auto attempt = std::make_shared<Attempt>();
  if (!core_.session.begin(kBeginSession, attempt)) return false;
  auto& values = core_.values;
  for (auto* const text : {&values.sessionToken, &values.conferenceId, &values.selfParticipantId,
                           &values.liveServerAddress, &values.contentAddress, &values.massimageServerAddress})
    text->set("");
  values.password.set({});
  values.serviceUrl.set(url);

  const auto request = boost::make_shared<KtStartConferenceSession>(token, version, uuid, platformType(), osVersion());
  const bool isAsked = ask(core_, kStartSession, request,
                           [attempt](ClientCore& core, const KtStartConferenceSession& reply,
                                     const WebOutcome& outcome) { core.road.onSession(attempt, reply, outcome); });
  if (!isAsked) rejectSession(attempt, notStarted(kStartSession).error);
  return true;
}

void JoinRoad::onSession(const AttemptPtr& attempt, const KtStartConferenceSession& reply, const WebOutcome& outcome) {
  const auto& sink = core_.sinks->client;
  if (!core_.session.isLatest(attempt)) return;  // another session has begun meanwhile
  if (reply.filled && reply.status == "308") {
    core_.session.pass(attempt, kSessionRefused);
    return sink.notify(&IClientEventSink::onRequireVersionUpdate, reply.requireVersion.c_str());
  }
  if (reply.filled && reply.status == "309") {  // the application ends the session when it has seen enough
    return sink.notify(&IClientEventSink::onMaintenanceNotice,
                       std::strtoll(reply.maintenanceStartTime.c_str(), nullptr, 10),
                       std::strtoll(reply.maintenanceEndTime.c_str(), nullptr, 10));
  }
  if (!outcome) return rejectSession(attempt, outcome.error);

  const bool isReady = core_.session.pass(attempt, kSessionAccepted, [&] {
    auto& values = core_.values;
    values.sessionToken.set(reply.token);
    values.userRole = reply.session.userRole;
    values.isSourceControlled = reply.session.userRole == KT_ROLE_SUPERVISOR;
    values.hasLobby = reply.logo.connectionType == 1;
    values.isAnonymous =
        !reply.session.requireNameInput && !reply.anonymousLabelKey.empty() && !reply.anonymousLabel.empty();
    values.updatesClientData = reply.enableUpdateClientData;
  });
  if (!isReady) {  // ended while it began
    const KtErrorInfo_tag reason{kStartSession.category, 2, 510000, {}, {}};
    core_.notices.sendStatus("onBeginSessionFailed", reason);
    return sink.notify(&IClientEventSink::onBeginSessionFailed, reason);
  }
  auto& to = *core_.values.permissions;
  const auto& from = reply.permissions;
  to.conferenceOperation = from.conferenceOperation;
  to.quickEnquete = from.quickEnquete;
  to.sharing = from.sharing;
  to.cameraDevice = from.cameraDevice;
  to.microphoneDevice = from.microphoneDevice;
  to.speakerDevice = from.speakerDevice;
  to.roomSetting = from.roomSetting;
  to.whiteboard = from.whiteboard;
  to.feature = from.feature;
  sink.notify(&IClientEventSink::onBeginSessionSuccess, reply.session, reply.logo);
}

void JoinRoad::rejectSession(const AttemptPtr& attempt, const KtErrorInfo_tag& reason) {
  core_.session.pass(attempt, kSessionRefused);
  core_.notices.sendStatus("rejectBeginSession", reason);
  core_.sinks->client.notify(&IClientEventSink::onBeginSessionFailed, reason);
}

// ---- asking for the meeting

bool JoinRoad::join(const std::optional<std::string>& displayName, const boost::shared_ptr<KtPassword_tag>& password) {
  const Road& road = core_.values.hasLobby ? kLobbyRoad : kDirectRoad;
  const auto attempt = std::make_shared<Attempt>();
  attempt->road = &road;
  attempt->begin = core_.clock->now();
  attempt->timeout = core_.after(road.limit, [attempt](ClientCore& core) { core.road.onTimeout(attempt); });
  if (!core_.session.begin(road.request, attempt)) {
    core_.clock->cancel(attempt->timeout);
    return false;
  }
  if (displayName) {
    core_.views->setSelfDisplayName(displayName->c_str());
    core_.values.displayName.set(*displayName);
  }
  const auto request =
      road.makeRequest(core_.values.sessionToken.get(), core_.values.isAnonymous, displayName, password.get());
  const bool isAsked =
      ask(core_, road.question, request,
          [attempt, kept = keep(password)](ClientCore& core, const JoinRequest& reply, const WebOutcome& outcome) {
            core.road.onJoinReply(attempt, kept, reply, outcome);
          });
  if (!isAsked) end(attempt, notStarted(road.question).error);
  return true;
}

void JoinRoad::onJoinReply(const AttemptPtr& attempt, const boost::shared_ptr<KtPassword_tag>& password,
                           const JoinRequest& reply, const WebOutcome& outcome) {
  const Road& road = *attempt->road;
  if (!outcome) {
    auto reason = outcome.error;
    const bool isRefused = outcome.kind == WebOutcome::Refused;
    const auto refusal = isRefused ? JoinRefusal::of(reply) : JoinRefusal{};
    if (isRefused) reason.errorNumber = road.question.notSent + refusal.offset;
    refusal.isCorrectable ? rejectJoin(attempt, {reason.category, reason.level, reason.errorNumber, {}, {}})
                          : static_cast<void>(end(attempt, reason));
    return;
  }
  attempt->conferenceAddress = reply.conferenceAddress;
  attempt->escapedDisplayName = http::escape(reply.displayName);
  attempt->media = {.isLobbyConnect = road.isLobby,
                    .connectType = core::conference::DarodConferenceConnectType::WithKey,
                    .host = hostOf(reply.portalAddress),
                    .token = {},
                    .displayName = road.isLobby ? attempt->escapedDisplayName : reply.displayName,
                    .userName = reply.un,
                    .password = reply.pw,
                    .roomId = {},
                    .roomKey = reply.darodRoomKey,
                    .resourceId = {},
                    .roomPin = {}};
  const bool isAccepted = core_.session.pass(attempt, road.accept, [&] {
    auto& values = core_.values;
    values.isGuest = reply.isGuest == "true";
    values.conferenceId.set(reply.conferenceID);
    values.liveServerAddress.set(reply.liveServerAddress);
    values.contentAddress.set(reply.contentAddress);
    values.massimageServerAddress.set(reply.massimageServerAddress);
    values.password.set(password);
  });
  if (!isAccepted) {
    end(attempt, {road.question.category, 2, 510100, {}, {}});
    return;
  }
  core_.views->setSelfDisplayName(reply.displayName.c_str());
  road.isLobby ? connectSignalling(attempt) : connectMedia(attempt);
}

void JoinRoad::rejectJoin(const AttemptPtr& attempt, const KtErrorInfo_tag& reason) {
  const Road& road = *attempt->road;
  if (!core_.session.refuse(attempt, road.refuse)) {
    end(attempt, {reason.category, 5, road.refusedTooLate, {}, {}});
    return;
  }
  core_.clock->cancel(attempt->timeout);
  if (!road.isLobby) core_.notices.sendStatus("onJoinConferenceFailed", reason);
  core_.sinks->client.notify(&IClientEventSink::onJoinConferenceFailed, reason);
}

void JoinRoad::onTimeout(const AttemptPtr& attempt) {
  end(attempt, {50000, 4, 410000, std::to_string(static_cast<int>(core_.session.state())), {}});
}

// ---- connecting the media

void JoinRoad::connectMedia(const AttemptPtr& attempt) {
  post([attempt](JoinRoad& self) {
    const auto adapter = self.core_.logic.adapter();
    if (!adapter) {
      self.end(attempt, {20000, 2, attempt->road->mediaRefused, {}, {}});
      return;
    }
    adapter->rxIsFreeToConnect()
        .observe_on(self.worker_)
        .subscribe(attempt->lifetime,
                   [weak = self.core_.weak_from_this(), attempt, isCalled = false](bool isFree) mutable {
                     const auto core = weak.lock();
                     const auto adapter = core ? core->logic.adapter() : nullptr;
                     if (!adapter || !isFree || std::exchange(isCalled, true)) return;
                     core->road.callMedia(attempt, *adapter);
                   });
  });
}

void JoinRoad::callMedia(const AttemptPtr& attempt, Adapter& adapter) {
  const Road& road = *attempt->road;
  if (!core_.session.isAt(attempt, road.callMedia.required)) return;
  applyTransport(adapter);

  // Heard on this worker, and so not before the call below has returned.
  const auto listen = [&](const auto& stream, auto handle) {
    stream.observe_on(worker_).subscribe(attempt->lifetime,
                                         [weak = core_.weak_from_this(), attempt, handle](const auto& event) {
                                           if (const auto core = weak.lock()) handle(core->road, attempt, event);
                                         });
  };
  listen(
      (road.isLobby ? adapter.rxConnectedByLobbyConnect() : adapter.rxConnected())
          .combine_latest(adapter.rxLocalParticipantJoined()),
      [](JoinRoad& self, const AttemptPtr& to, const auto& event) { self.onMediaConnected(to, *std::get<1>(event)); });
  listen(adapter.rxConnectFailed(), [](JoinRoad& self, const AttemptPtr& to, const auto& result) {
    self.onMediaEnded(to, result->getCode(), 16, 1100000);
  });
  listen(adapter.rxDisconnected(), [](JoinRoad& self, const AttemptPtr& to, const auto& result) {
    self.onMediaEnded(to, result->getCode(), 7, 1110000);
  });

  const bool isAccepted = adapter.conferenceConnect(attempt->media);
  attempt->forgetPassword();
  if (!isAccepted) {
    end(attempt, {20000, 2, road.mediaRefused, {}, {}});
  } else if (!core_.session.pass(attempt, road.callMedia)) {
    end(attempt, {20000, 2, 510200, {}, {}});
  }
}

void JoinRoad::applyTransport(Adapter& adapter) const {
  const bool isTcpForced = core_.isTcpForced;
  const auto proxy = core_.proxy->get();
  KT_LOG(logLevel::Info, "[DAROD WEB PROXY SETTING] TCP Connection Usage = %s, Web Proxy Usage = %s",
         isTcpForced ? "FORCED" : "NOT FORCED", proxy.host.empty() ? "OFF" : "ON");
  adapter.changeTcpTransportEnable(true);
  adapter.changeUdpTransportEnable(!isTcpForced);
  adapter.changeWebProxyTransportEnable(!proxy.host.empty());
  if (!proxy.host.empty()) adapter.changeWebProxyAddress(proxy.host, proxy.port, proxy.user, proxy.password);
}

void JoinRoad::onMediaConnected(const AttemptPtr& attempt, const Participant& self) {
  const Road& road = *attempt->road;
  if (std::exchange(attempt->isMediaConnected, true)) return;  // the participant was only reported again
  if (!core_.session.connect(attempt, Link::Media)) return;
  const bool isInTime = core_.session.pass(attempt, road.connectMedia, [&] {
    core_.values.selfParticipantId.set(self.key);
    core_.values.selfFullId.set(self.id);
  });
  if (!isInTime) {
    end(attempt, {20001, 3, road.mediaTooLate, {}, {}});
    return;
  }
  core_.quality.onMediaConnected();
  core_.media.onMediaConnected();
  if (road.isLobby) {
    core_.signalling->onConferenceJoindRequest(self.key);
    core_.media.announce("JoinConference", "participantStatus", true, true);
  } else {
    announceJoin(attempt);
    connectSignalling(attempt);
  }
}

void JoinRoad::onMediaEnded(const AttemptPtr& attempt, int code, int known, std::int32_t firstError) {
  if (!core_.session.isLatest(attempt)) return;
  core_.session.disconnected(Link::Media);
  const std::int32_t number = code >= 0 && code <= known ? firstError + 100 * (code + 1) : firstError;
  end(attempt, {20006, 3, number, {}, {}});
}

void JoinRoad::onMediaStopped() {
  core_.session.disconnected(Link::Media);
  if (isEnding(core_.session.state())) leave();
}

// ---- connecting the signalling

void JoinRoad::announceJoin(const AttemptPtr& attempt) {
  const bool isAsked =
      ask(core_, kJoinConference, boost::make_shared<KtJoinConference>(core_.values.sessionToken.get()),
          [attempt](ClientCore& core, const KtJoinConference& reply, const WebOutcome& outcome) {
            if (outcome) return;
            auto reason = outcome.error;
            if (outcome.kind == WebOutcome::Refused && reply.status == "312") reason.errorNumber = 111500;
            core.road.end(attempt, reason);
          });
  if (!isAsked) end(attempt, notStarted(kJoinConference).error);
}

void JoinRoad::connectSignalling(const AttemptPtr& attempt) {
  post([attempt](JoinRoad& self) {
    auto& core = self.core_;
    const Road& road = *attempt->road;
    if (!core.session.connect(attempt, Link::Signalling)) return;
    attempt->events = boost::make_shared<SignallingEvents>(core.weak_from_this(), attempt);
    core.signalling->setEventSink(attempt->events);
    const auto &token = core.values.sessionToken.get(), &conferenceId = core.values.conferenceId.get();
    const int result = road.isLobby
                           ? core.signalling->connectToLobby(attempt->conferenceAddress, token, conferenceId,
                                                             attempt->escapedDisplayName, "1")
                           : core.signalling->connect(attempt->conferenceAddress, token, conferenceId,
                                                      core.values.selfParticipantId.get(), attempt->escapedDisplayName);
    if (result != 0) {
      KT_LOG(logLevel::Error, "Websocket Connect : failed (%d)", result);
      core.session.disconnected(Link::Signalling);
      self.end(attempt, {20001, 1, signallingError(road, result), {}, {}});
    } else if (!road.isLobby) {
      core.clock->cancel(attempt->timeout);  // from here on the signalling watches the time
    } else if (!core.session.pass(attempt, {SessionState::LobbyConnecting, SessionState::InLobby})) {
      self.end(attempt, {20000, 2, 510800, {}, {}});
    }
  });
}

void JoinRoad::onLobbyEntered(const AttemptPtr& attempt) {
  core_.clock->cancel(attempt->timeout);
  core_.sinks->client.notify(&IClientEventSink::onJoinToLobbySuccess);
}

void JoinRoad::onAdmitted(const AttemptPtr& attempt, const std::string& token) {
  if (token != core_.values.sessionToken.get()) {
    KT_LOG(logLevel::Error, "Received token does not match.");
    end(attempt, {20001, 3, 316000, {}, {}});
    return;
  }
  core_.after(kDirectRoad.limit, [weak = std::weak_ptr(attempt)](ClientCore& core) {
    const auto admitted = weak.lock();
    if (admitted && !admitted->isMediaConnected) core.road.onTimeout(admitted);
  });
  connectMedia(attempt);
}

void JoinRoad::onJoined(const AttemptPtr& attempt, const KtJoinedConferenceInfo_tag& info) {
  const Road& road = *attempt->road;
  if (!core_.session.pass(attempt, road.join)) {
    end(attempt, {20001, 3, road.joinedTooLate, {}, {}});
    return;
  }
  const std::chrono::duration<double> taken = core_.clock->now() - attempt->begin;
  KT_LOG(logLevel::Info, "%1.3lf[sec]: joined to conference.", taken.count());
  core_.media.onJoined();
  core_.quality.onJoined();
  core_.sinks->client.notify(&IClientEventSink::onJoinedConference, info);

  // The application may have left at once.
  const auto isJoined = [&] { return core_.session.isAt(attempt, SessionState::Joined); };
  if (!isJoined()) return;
  core_.media.renderSelfView();
  core_.views->onJoinedConference(core_.signalling, info);
  if (!isJoined()) core_.views->onLeftConference();
  if (const auto statistics = core_.logic.statistics())
    statistics->updateParticipantStatusList(info.participants, static_cast<int>(info.participantCount));
  core_.notices.sendClientData();
}

void JoinRoad::onSignallingEnded(const AttemptPtr& attempt, const KtErrorInfo_tag& reason) {
  core_.session.disconnected(Link::Signalling);
  end(attempt, reason);
}

}  // namespace ovra5
