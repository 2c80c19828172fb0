// Carries out what the rules of a join and of a reconnection decide. Everything here but `DarodJoinApply` runs on the
// connector's worker.
#include <algorithm>
#include <array>

#include "base/zartask/whilealive.h"
#include "zar/deriduzuviz/meeting/connector_impl.h"
#include "zar/deriduzuviz/meeting/reasons.h"
#include "zar/deriduzuviz/meeting/tokens.h"
#include "zar/deriduzuviz/meeting/worker.h"

namespace {

using Attempt = DarodJoinAttempt;
using Fail = VirezIzidiziraFailReason;
using Progress = DarodJoinProgress;
using Layer = DarodJoinLayer;

/// No service may keep a join waiting for longer. The portal's gives up long before.
constexpr std::chrono::minutes kJoinStepLimit{3};
constexpr std::chrono::seconds kTeardownStepLimit{10};
constexpr std::size_t kMaxDisplayName = 256;

void applyEvent(Attempt& attempt, const DarodJoinEvent& event) {
  const std::lock_guard guard(attempt.connector.lock);
  DarodJoinApply(attempt, event);
}

void fail(Attempt& attempt, const char* what, Fail reason) {
  ZAR_LOG(VirezIzidiziraLog, Error, "%s %s", what, VirezIzidiziraFailReasonToString(reason));
  applyEvent(attempt, DarodJoinFailed{reason});
}

bool isConnected(Attempt& attempt) {
  const std::lock_guard guard(attempt.connector.lock);
  return attempt.join.state == VirezIzidiziraState::Connected;
}

void mark(Attempt& attempt, DarodConnectMark step) { DarodEndpointMark(*attempt.connector.endpoint, step); }

void count(Attempt& attempt, ZarAnalyticsEventAction action) {
  ZarAnalyticsSendAction(*attempt.connector.analytics, action);
}

void report(Attempt& attempt, std::function<void()> call) {
  DarodEndpointGetReportQueue(*attempt.connector.endpoint).post(std::move(call));
}

// ---- reconnection

bool isReconnecting(const Attempt& attempt) { return attempt.reconnect.state != DarodReconnectState::Idle; }

/// The log counts them in an order of its own.
int numberInLog(ZarRoomMediaFailReason reason) {
  using enum ZarRoomMediaFailReason;
  static constexpr std::array kOrder{
      Cancelled,       NoConference, SignalingConnectionLost, MediaConnectionLost, NoResponse,
      InvalidPassword, RoomFull,     InvalidRoomKey,          RoomDisabled,        AllLinesInUse,
      ConnectionError, InvalidRoom,  ConferenceLocked};
  if (reason == Rejected) return 15;
  if (reason == UnknownError) return 16;
  const auto at = std::ranges::find(kOrder, reason);
  return static_cast<int>(at == kOrder.end() ? static_cast<std::ptrdiff_t>(reason) : at - kOrder.begin());
}

/// Losses that may pass count as the failures of the same name.
int numberInLog(ZarRoomMediaDisableReason reason) {
  using Loss = ZarRoomMediaDisableReason;
  using Failure = ZarRoomMediaFailReason;
  static constexpr std::pair<Loss, Failure> kSame[] = {
      {Loss::SignalingConnectionLost, Failure::SignalingConnectionLost},
      {Loss::MediaConnectionLost, Failure::MediaConnectionLost},
      {Loss::MiscLocalError, Failure::MiscLocalError},
      {Loss::MiscRemoteError, Failure::MiscRemoteError}};
  const auto* const same = std::ranges::find(kSame, reason, &std::pair<Loss, Failure>::first);
  return same == std::end(kSame) ? static_cast<int>(reason) : numberInLog(same->second);
}

/// Logs why there is no (further) reconnection: `last` is how far it had come, and `event` what has ended it.
void explainEnd(const Attempt& attempt, const DarodReconnect& last, DarodReconnectEvent event, bool isEnabled) {
  const int reason = attempt.lastReason;
  if (last.state != DarodReconnectState::Idle || (isEnabled && event == DarodReconnectEvent::Lost))
    ZAR_LOG(DeridUzuvizLog, Warning, "Will not continue auto-reconnect, attempt %u, reason %d.", last.attempt, reason);
  else if (isEnabled)
    ZAR_LOG(DeridUzuvizLog, Warning, "Failed to start reconnect, media disable reason %d does not allow to reconnect.",
            reason);
  else
    ZAR_LOG(DeridUzuvizLog, Warning, "Auto-reconnect is disabled.");
}

void reconnect(Attempt& attempt, DarodReconnectEvent event) {
  std::unique_lock guard(attempt.connector.lock);
  const auto settings = attempt.connector.reconnectSettings;
  guard.unlock();
  const auto step = DarodReconnectStepOn(attempt.reconnect, event, settings);
  if (!step) return;
  const DarodReconnect next = step->next, before = std::exchange(attempt.reconnect, next);
  if (before.state != next.state)
    ZAR_LOG(DeridUzuvizLog, Info, "DarodReconnect update state from %s to %s",
            DarodReconnectStateToString(before.state), DarodReconnectStateToString(next.state));

  switch (step->actions.front()) {
    case DarodReconnectAction::Wait:
      if (next.attempt == 1) count(attempt, ZarAnalyticsEventAction::JoinConferenceReconnectRequests);
      attempt.reconnectTimer.set(next.timeout, [&attempt] { reconnect(attempt, DarodReconnectEvent::TimerExpired); });
      ZAR_LOG(DeridUzuvizLog, Info, "DarodReconnect reconnect timer started. attempt: %u, timeout: %lld secs.",
              next.attempt, static_cast<long long>(next.timeout.count()));
      break;
    case DarodReconnectAction::AcquireRoute:
      attempt.reconnectTimer.clear();
      attempt.lastReason = numberInLog(ZarRoomMediaFailReason::ConnectionError);  // unless another is reported
      // The last attempt may have acquired a route before it failed. That one is used.
      if (DarodRoomHasMediaRoute(*attempt.room)) return reconnect(attempt, DarodReconnectEvent::RouteAcquired);
      ZAR_LOG(DeridUzuvizLog, Info, "Acquiring media route.");
      if (!DarodRoomAcquireMediaRoute(*attempt.room)) reconnect(attempt, DarodReconnectEvent::Lost);
      break;
    case DarodReconnectAction::EnableMedia:
      ZAR_LOG(DeridUzuvizLog, Info, "Media route acquired, will enable media.");
      if (!DarodRoomEnableMedia(*attempt.room)) reconnect(attempt, DarodReconnectEvent::Lost);
      break;
    case DarodReconnectAction::Reconnected:
      ZAR_LOG(DeridUzuvizLog, Info, "DarodReconnect media enabled, reconnect finished.");
      break;
    case DarodReconnectAction::GiveUp:
      explainEnd(attempt, before, event, settings.autoReconnect);
      applyEvent(attempt, DarodJoinLayerEnded{Layer::Media, attempt.lossReason});
      break;
  }
}

DarodReconnectEvent lossOf(bool isTransient) {
  return isTransient ? DarodReconnectEvent::Lost : DarodReconnectEvent::LostForGood;
}

// ---- what the room tells

void onRoomCreated(Attempt& attempt, ZarRoomCreateResult result) {
  ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidiziraOnRoomCreated");
  if (result == ZarRoomCreateResult::Ok) return applyEvent(attempt, Progress::RoomCreated);
  fail(attempt, "VirezIzidiziraOnRoomCreatedFailed", DarodReasonOf(result).result);
}

void onEntered(Attempt& attempt) {
  ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidiziraOnEntered");
  mark(attempt, DarodConnectMark::RoomEntered);
  applyEvent(attempt, Progress::Entered);
}

void onEnterFailed(Attempt& attempt, ZarRoomEnterFailure failure) {
  fail(attempt, "VirezIzidiziraOnEnteredFailed", DarodReasonOf(failure).result);
}

void onExited(Attempt& attempt, ZarRoomExitReason reason) {
  ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidiziraOnExited");
  applyEvent(attempt, DarodJoinLayerEnded{Layer::Membership, DarodReasonOf(reason).result});
}

void onRouteAcquired(Attempt& attempt) {
  if (isReconnecting(attempt)) return reconnect(attempt, DarodReconnectEvent::RouteAcquired);
  ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidizira Media Route Acquired");
  mark(attempt, DarodConnectMark::MediaRouteAcquired);
  applyEvent(attempt, Progress::RouteAcquired);
}

void onMediaEnabled(Attempt& attempt) {
  count(attempt, ZarAnalyticsEventAction::JoinConferenceSuccess);
  if (isReconnecting(attempt)) return reconnect(attempt, DarodReconnectEvent::MediaEnabled);
  ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidiziraConnected Successfully");
  mark(attempt, DarodConnectMark::MediaEnabled);
  applyEvent(attempt, Progress::MediaEnabled);
}

void onMediaFailed(Attempt& attempt, ZarRoomMediaFailReason reason) {
  const DarodFailure failure = DarodReasonOf(reason);
  count(attempt, failure.usage);
  if (isReconnecting(attempt)) {
    attempt.lastReason = numberInLog(reason);
    return reconnect(attempt, lossOf(failure.isTransient));
  }
  ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidiziraOnMediaFailed %s", VirezIzidiziraFailReasonToString(failure.result));
  applyEvent(attempt, DarodJoinFailed{failure.result});
}

void onMediaDisabled(Attempt& attempt, ZarRoomMediaDisableReason reason) {
  const DarodEnding ending = DarodReasonOf(reason);
  count(attempt, ending.usage);
  ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidiziraOnMediaDisabled %s",
          VirezIzidiziraDisconnectReasonToString(ending.result));
  if (!isConnected(attempt)) return applyEvent(attempt, DarodJoinLayerEnded{Layer::Media, ending.result});
  if (!isReconnecting(attempt)) {
    attempt.lossReason = ending.result;
    attempt.lastReason = numberInLog(reason);
  }
  reconnect(attempt, lossOf(ending.isTransient));
}

// ---- what the user tells

void onLoginComplete(Attempt& attempt, ZarLogInResult result) {
  ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidiziraOnLoginComplete");
  mark(attempt, DarodConnectMark::LoginDone);
  if (result == ZarLogInResult::Ok) return applyEvent(attempt, Progress::SignedIn);
  fail(attempt, "VirezIzidiziraOnLoginFailed", DarodReasonOf(result).result);
}

void onLoggedOut(Attempt& attempt, ZarLogOutReason reason) {
  ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidiziraOnLoggedOut");
  applyEvent(attempt, DarodJoinLayerEnded{Layer::SignIn, DarodReasonOf(reason).result});
}

void onRoomFound(Attempt& attempt, ZarSearchStatus status, const std::shared_ptr<ZarRoomMembership>& membership,
                 DarodRoomOrigin origin) {
  if (status != ZarSearchStatus::Ok)
    return fail(attempt, "VirezIzidiziraOnRoomCreatedFailed", DarodReasonOf(status).result);

  DarodConnector& connector = attempt.connector;
  const auto self = attempt.shared_from_this();
  std::unique_lock guard(connector.lock);
  if (attempt.join.state != VirezIzidiziraState::FindingResource) return;
  const bool reportLocal = connector.reportLocalParticipantOnJoined;
  guard.unlock();
  const auto room = DarodRoomConstruct({.endpoint = connector.endpoint,
                                        .worker = connector.worker,
                                        .membership = membership,
                                        .user = VorizUzavGetRoomUser(*attempt.user),
                                        .ownerEvents = {.onCreated = ZarWhileAlive(self, onRoomCreated),
                                                        .onEntered = ZarWhileAlive(self, onEntered),
                                                        .onEnterFailed = ZarWhileAlive(self, onEnterFailed),
                                                        .onExited = ZarWhileAlive(self, onExited),
                                                        .onMediaRouteAcquired = ZarWhileAlive(self, onRouteAcquired),
                                                        .onMediaEnabled = ZarWhileAlive(self, onMediaEnabled),
                                                        .onMediaFailed = ZarWhileAlive(self, onMediaFailed),
                                                        .onMediaDisabled = ZarWhileAlive(self, onMediaDisabled)},
                                        .events = connector.roomEvents,
                                        .maxVideoSources = connector.remoteParticipants,
                                        .reportLocalParticipantOnJoined = reportLocal});
  if (!room) return fail(attempt, "VirezIzidiziraOnRoomCreatedFailed", Fail::MiscLocalError);
  guard.lock();
  attempt.room = room;
  static_cast<void>(DarodRoomRegisterParticipantEventListener(*room, *connector.participantEvents));
  guard.unlock();
  if (DarodRoomCreate(*room, origin)) return;
  // A room that was found by its key is known to exist, and can do without its properties.
  if (attempt.request.kind == DarodJoinRequest::Room::ByKey) {
    DarodRoomCreate(*room, DarodRoomOrigin::Address);
  } else {
    fail(attempt, "VirezIzidiziraFailedCreateResource", Fail::UnableToCreateResource);
  }
}

// ---- the actions

void signIn(Attempt& attempt) {
  DarodConnector& connector = attempt.connector;
  DarodJoinRequest& request = attempt.request;
  if (request.kind == DarodJoinRequest::Room::OfTenant) {
    auto id = VirezIzidiziraTenantResourceId(request.login.credentials.secret, request.room);
    if (!id) return fail(attempt, "Error setting tenant resourceId:", Fail::InvalidToken);
    request.room = std::move(*id);
  }
  mark(attempt, DarodConnectMark::ConnectStart);
  if (request.login.displayName.size() > kMaxDisplayName)
    return fail(attempt, "Length of the display name is bigger than 256.", Fail::InvalidDisplayNameLength);

  const auto self = attempt.shared_from_this();
  auto user = VorizUzavStartLogin({.endpoint = connector.endpoint,
                                   .worker = connector.worker,
                                   .transport = connector.transport,
                                   .analytics = connector.analytics,
                                   .services = connector.services,
                                   .calls = connector.calls,
                                   .events = {.onLoginComplete = ZarWhileAlive(self, onLoginComplete),
                                              .onLoggedOut = ZarWhileAlive(self, onLoggedOut),
                                              .onConnectionRestored = ZarWhileAlive(
                                                  self, [](Attempt& a) { reconnect(a, DarodReconnectEvent::TryNow); }),
                                              .onRoomFound = ZarWhileAlive(self, onRoomFound)},
                                   .accountEvents = connector.accountEvents},
                                  std::move(request.login));
  if (!user) return fail(attempt, "VirezIzidiziraConnectFailed", Fail::ConnectionFailed);
  const std::lock_guard guard(connector.lock);
  attempt.user = std::move(user);
}

bool findRoom(Attempt& attempt) {
  const DarodJoinRequest& request = attempt.request;
  if (request.kind == DarodJoinRequest::Room::OfTenant) return VorizUzavCreateRoomWithId(*attempt.user, request.room);

  // The engine knows participants by a piece of their signalling address.
  DarodEndpointSetAdvancedOptions(*attempt.connector.endpoint, R"({"UseSignalingUriAsParticipantID":true})");
  VorizUzavSetUseSignalingUriAsParticipantId(*attempt.user, true);
  return request.kind == DarodJoinRequest::Room::ByKey ? VorizUzavCreateRoomFromKey(*attempt.user, request.room)
                                                       : VorizUzavCreateRoomFromId(*attempt.user, request.room);
}

bool enterRoom(Attempt& attempt) {
  count(attempt, ZarAnalyticsEventAction::JoinConferenceAttempt);
  const ZarSecretText pin = std::exchange(attempt.request.pin, {});
  return DarodRoomEnter(*attempt.room, pin.empty() ? std::nullopt : std::optional(pin));
}

void awaitStep(Attempt& attempt, bool wasAsked, const char* what, Fail ifRefused) {
  if (!wasAsked) return fail(attempt, what, ifRefused);
  attempt.watchdog.set(kJoinStepLimit, [&attempt, what] { fail(attempt, what, Fail::NoResponseFromResource); });
}

void beginTeardown(Attempt& attempt) {
  attempt.reconnect = {};
  attempt.reconnectTimer.clear();
  if (attempt.room) DarodRoomClose(*attempt.room);
  DarodEndpointSetMediaGreenRoom(*attempt.connector.endpoint);
}

void awaitEnd(Attempt& attempt, Layer layer, bool wasAsked) {
  attempt.watchdog.set(kTeardownStepLimit, [&attempt] {
    ZAR_LOG(VirezIzidiziraLog, Info, "VirezIzidiziraTerminate");
    applyEvent(attempt, DarodJoinWatchdog{});
  });
  if (!wasAsked) applyEvent(attempt, DarodJoinLayerEnded{layer});
}

template <class Part>
std::shared_ptr<Part> take(Attempt& attempt, std::shared_ptr<Part>& part) {
  const std::lock_guard guard(attempt.connector.lock);
  return std::move(part);
}

void dropRoom(Attempt& attempt) {
  if (const auto room = take(attempt, attempt.room)) DarodRoomTerminate(*room);
}

void finish(Attempt& attempt) {
  DarodConnector& connector = attempt.connector;
  attempt.watchdog.clear();
  dropRoom(attempt);
  if (auto user = take(attempt, attempt.user)) {
    VorizUzavAbandon(*user);
    connector.abandoned.push_back(std::move(user));
  }
  std::erase_if(connector.abandoned, [](const auto& user) { return VorizUzavIsStopped(*user); });

  const std::lock_guard guard(connector.lock);
  report(attempt, [events = std::move(attempt.request.events), join = attempt.join] {
    if (join.failure) return events.onFailed(*join.failure);
    events.onDisconnected(join.reason);
  });
  if (connector.attempt.get() == &attempt) connector.attempt = nullptr;
  connector.finished.notify_all();
}

void perform(Attempt& attempt, DarodJoinAction action) {
  switch (action) {
    case DarodJoinAction::SignIn:
      return signIn(attempt);
    case DarodJoinAction::FindRoom:
      return awaitStep(attempt, findRoom(attempt), "VirezIzidiziraFailedCreateResource", Fail::UnableToCreateResource);
    case DarodJoinAction::EnterRoom:
      return awaitStep(attempt, enterRoom(attempt), "VirezIzidiziraOnEnteredFailed", Fail::MiscLocalError);
    case DarodJoinAction::AcquireRoute:
      return awaitStep(attempt, DarodRoomAcquireMediaRoute(*attempt.room), "VirezIzidiziraFailedAcquireMediaRoute",
                       Fail::MediaNotEnabled);
    case DarodJoinAction::EnableMedia:
      return awaitStep(attempt, DarodRoomEnableMedia(*attempt.room), "VirezIzidiziraFailedEnableMedia",
                       Fail::MediaNotEnabled);
    case DarodJoinAction::ReportConnected:
      attempt.watchdog.clear();
      DarodEndpointSetMediaLive(*attempt.connector.endpoint);
      return report(attempt, attempt.request.events.onConnected);
    case DarodJoinAction::BeginTeardown:
      return beginTeardown(attempt);
    case DarodJoinAction::DisableMedia:
      return awaitEnd(attempt, Layer::Media, DarodRoomDisableMedia(*attempt.room));
    case DarodJoinAction::LeaveRoom:
      return awaitEnd(attempt, Layer::Membership, DarodRoomLeave(*attempt.room));
    case DarodJoinAction::SignOut:
      dropRoom(attempt);
      return awaitEnd(attempt, Layer::SignIn, VorizUzavLogout(*attempt.user));
    case DarodJoinAction::Finish:
      return finish(attempt);
  }
}

}  // namespace

DarodJoinAttempt::DarodJoinAttempt(DarodConnector& connector, DarodJoinRequest request)
    : connector(connector),
      request(std::move(request)),
      watchdog(connector.transport.clock, connector.worker),
      reconnectTimer(connector.transport.clock, connector.worker) {}

void DarodJoinApply(DarodJoinAttempt& attempt, const DarodJoinEvent& event) {
  const VirezIzidiziraState before = attempt.join.state;
  const auto step = DarodJoinStepOn(attempt.join, event);
  if (!step) return;
  attempt.join = step->next;
  attempt.connector.worker->post([self = attempt.shared_from_this(), before, step] {
    if (const auto now = step->next.state; before != now)
      ZAR_LOG(VirezIzidiziraLog, Info, "[VirezIzidiziraSetState] *** called to set stable state from: %s to : %s",
              VirezIzidiziraStateToString(before), VirezIzidiziraStateToString(now));
    for (const DarodJoinAction action : step->actions) perform(*self, action);
  });
}
