#include "zar/portal/session.h"

#include "base/bytes/anycase.h"
#include "base/timer/timerservice.h"
#include "base/zarnet/sockets.h"
#include "base/zartask/handle.h"
#include "platform/power/power.h"
#include "zar/conferenceserver/tls/tlstransport.h"
#include "zar/portal/session_impl.h"
#include "zar/records/contact.h"
#include "zar/records/version.h"

using namespace portalsession;

namespace {

/// Far more than the commands that callers may have waiting, so that the session's own work always finds room.
constexpr std::size_t kQueueRoom = 4096;

/// The session for which this thread is a worker.
thread_local const Session* served = nullptr;

ZarPortalSettings withRealSystem(ZarPortalSettings settings) {
  auto& system = settings.system;
  if (!system.clock) system.clock = ovra5::TimerService::instance();
  if (!system.tcp) system.tcp = ZarTcpTransportConstruct(ZarSocketEngineConstruct());
  if (!system.getInterfaces) system.getInterfaces = ZarNetworkInterfaceGetInterfaces;
  if (!system.watchInterfaces) system.watchInterfaces = ZarNetworkInterfaceMonitorConstruct;
  if (!system.watchWakeUps) system.watchWakeUps = [](auto woken) { return ZarPowerMonitorConstruct(std::move(woken)); };
  if (!system.resolveWebProxy) system.resolveWebProxy = ZarWebProxyResolve;
  if (!system.resolveHost) system.resolveHost = ZarHostResolve;
  return settings;
}

/// Without a host when the address is none: every request then fails.
ZarUrl portalOf(const ZarPortalSettings& settings) {
  auto url = ZarUrlParse(settings.portal).value_or(ZarUrl{});
  if (url.scheme != "http") url.scheme = "https";
  if (url.port == 0) url.port = settings.port;
  return url;
}

ZarPortalEndpoint endpointOf(const ZarPortalSettings& settings) {
  if (settings.gatewayMode != ZarPortalGatewayMode::None) return ZarPortalGatewayEndpointRead(settings.endpoint);
  if (!settings.endpoint.empty()) {
    ZAR_PORTAL_LOG(Info, "Application provided endpoint ID: %s", settings.endpoint.c_str());
    return {.id = settings.endpoint};
  }
  const auto id = ZarPortalEndpointIdMake(settings.system.getInterfaces(), ZarWallClockNow());
  ZAR_PORTAL_LOG(Info, "Generated endpoint ID: %s", id.c_str());
  return {.id = id};
}

void execute(ZarWorker& worker, const std::shared_ptr<Session>& session, Task task) {
  const bool isQueued = worker.post([session, task = std::move(task)] {
    served = session.get();
    if (const auto pass = session->gate.enter(); pass && !isClosing(*session)) task(*session);
  });
  // After the session has stopped, its workers refuse all tasks, as they should. Otherwise the queue is full.
  if (!isQueued && session->gate.enter())
    ZAR_PORTAL_LOG(Error, "A worker of the portal session has %zu tasks waiting; dropping another", kQueueRoom);
}

/// Nothing that is under way for this sign-in counts any more.
void abandonSignIn(Locked& s) {
  ++s->signIn;
  s->phase = LoginPhase::None;
  abandonLink(s);
  forgetRouter(s);
  stopAlarm(s, s->call.ringLimit);
  s->call.isRinging = false;
  s->call.ringConference.reset();
}

}  // namespace

ZarPortalSession::ZarPortalSession(ZarPortalSettings given)
    : settings(withRealSystem(std::move(given))),
      http({.isDrained = false, .authorities = {settings.authorityFile, settings.authorityText}}),
      rest(ZarNetworkServiceConstruct({.authorities = {settings.authorityFile, settings.authorityText},
                                       .productVersion = kZarVersion,
                                       .limit = std::min(settings.httpLimit, ZarNetworkServiceSettings().limit)})),
      commands("PortalSessionCmds", kQueueRoom),
      events("PortalSessionEvents", kQueueRoom),
      guarded_{.portal = portalOf(settings),
               .endpoint = endpointOf(settings),
               .clientInfo = settings.clientInfo,
               .endpointFeatures = settings.endpointFeatures} {
  transports->registerTransport(settings.system.tcp);
  transports->registerTransport(ZarCsTlsTransportConstruct(settings.system.tcp, "TLS", settings.system.clock));
}

namespace portalsession {

void onEventWorker(const std::weak_ptr<Session>& session, Task task) {
  if (const auto alive = session.lock()) execute(alive->events, alive, std::move(task));
}

void onEventWorker(const std::weak_ptr<Session>& session, Step step) {
  onEventWorker(session, [step = std::move(step)](Session& alive) {
    Locked s(alive);
    if (s->state != State::Closing) step(s);
  });
}

void onCommandWorker(Session& session, Task task) {
  execute(session.commands, session.shared_from_this(), std::move(task));
}

void duringSignIn(Locked& s, Task command) {
  onCommandWorker(s.session, [signIn = s->signIn, command = std::move(command)](Session& session) {
    if (Locked(session)->signIn == signIn) command(session);
  });
}

bool isClosing(Session& session) { return Locked(session)->state == State::Closing; }

void setAlarm(Locked& s, Alarm& alarm, std::chrono::nanoseconds after, Step expired) {
  stopAlarm(s, alarm);
  auto& clock = *s.session.settings.system.clock;
  const Step event = [&alarm, round = alarm.round, expired = std::move(expired)](Locked& later) {
    if (alarm.round != round) return;
    stopAlarm(later, alarm);
    expired(later);
  };
  alarm.isSet = true;
  alarm.task =
      clock.callAt(clock.now() + after, [weak = s.session.weak_from_this(), event] { onEventWorker(weak, event); });
}

void stopAlarm(Locked& s, Alarm& alarm) {
  if (std::exchange(alarm.isSet, false)) s.session.settings.system.clock->cancel(alarm.task);
  ++alarm.round;
}

bool changeState(Locked& s, Event event, std::optional<ZarPortalConnectivity> reason) {
  const auto step = ZarPortalSessionStepOn(s->state, event);
  if (!step) return false;
  const State next = step->next, old = std::exchange(s->state, next);
  if (old != next)
    ZAR_PORTAL_LOG(Info, "Portal Session state changing from %d to %d", static_cast<int>(old), static_cast<int>(next));
  if (reason && ZarPortalSessionStateIsActive(old) != ZarPortalSessionStateIsActive(next)) {
    tell(s, [reason](auto& listener) { listener.connectivityChanged(*reason); });
  }
  return true;
}

bool isActive(Locked& s) {
  const bool hasInterfaces = !s->network.addresses.empty();
  if (ZarPortalSessionStateIsActive(s->state) && hasInterfaces) return true;
  ZAR_PORTAL_LOG(Warning, "PortalSession connection status is Inactive. PortalSessionState is %s",
                 ZarPortalSessionStateName(s->state));
  if (!hasInterfaces)
    ZAR_PORTAL_LOG(Warning, "PortalSession connection status is Inactive because there are no valid interfaces");
  return false;
}

void tell(Locked& s, std::function<void(ZarPortalSessionListener&)> notice) {
  onEventWorker(s.session.weak_from_this(), [notice = std::move(notice)](Session& session) {
    const auto listener = Locked(session)->listener.lock();
    if (listener) notice(*listener);
  });
}

std::shared_ptr<ZarPortalRoomListener> roomListener(Session& session) {
  Locked s(session);
  auto listener = s->state == State::Closing ? nullptr : s->roomListener.lock();
  return listener ? listener : std::make_shared<ZarPortalRoomListener>();
}

void endSignIn(Locked& s, std::optional<ZarPortalConnectivity> reason) {
  changeState(s, Event::Ended, reason);
  abandonSignIn(s);
  duringSignIn(s, [](Session& session) { reset(session, false); });
}

void failSignIn(Locked& s, Status status, ZarPortalLostReason reason) {
  const bool isLogin = s->phase != LoginPhase::None;
  changeState(s, Event::Ended, ZarPortalConnectivity::Failed);
  if (isLogin) return finishLogin(s, status);
  endSignIn(s);
  tell(s, [reason](auto& listener) { listener.sessionLost(reason); });
}

void loseSession(Locked& s, ZarPortalLostReason reason) {
  if (s->state == State::Idle && s->phase == LoginPhase::None) return;
  endSignIn(s);
  tell(s, [reason](auto& listener) { listener.sessionLost(reason); });
}

void reset(Session& session, bool tellsPortal, ZarPortalDone done) {
  {
    Locked s(session);
    changeState(s, Event::Ended);
    abandonSignIn(s);
    tellsPortal &= s->user.kind != ZarPortalLogInKind::None && s->user.kind != ZarPortalLogInKind::Guest;
  }
  closeLink(session);
  const Status status = tellsPortal ? logOut(session) : Status::Ok;
  Locked(session)->user = {};
  if (done && !isClosing(session)) done(status);
}

}  // namespace portalsession

std::shared_ptr<Session> ZarPortalSessionConstruct(ZarPortalSettings settings) {
  if (const auto& manager = settings.managerAddress; !manager.empty() && manager.find('@') == manager.npos) {
    ZAR_PORTAL_LOG(Error, "Error constructing portalsession with an invalid vmaddress %s", manager.c_str());
    return nullptr;
  }
  auto session = std::make_shared<Session>(std::move(settings));
  watchNetwork(*session);
  return ZarHandleConstruct(std::move(session), ZarPortalSessionStop);
}

void ZarPortalSessionStop(Session& session) {
  const auto alive = session.shared_from_this();
  Network network;
  bool isFirst = false;
  {
    Locked s(session);
    isFirst = changeState(s, Event::Closed);
    abandonSignIn(s);
    for (auto& discovery : s->discoveries) stopAlarm(s, discovery.limit);
    network.interfaces.swap(s->network.interfaces);
    network.wakeUps.swap(s->network.wakeUps);
  }
  if (!isFirst) {  // the first call may be waiting for this worker
    if (served != &session) session.gate.close(ZarThread::kPatience);
    return;
  }
  ZAR_PORTAL_LOG(Info, "Portal session is stopped");
  session.http.abort();
  ZarNetworkServiceStop(*session.rest);
  network = {};
  closeLink(session);

  const bool haveReturned = session.gate.close(ZarThread::kPatience);
  if (!haveReturned) ZAR_PORTAL_LOG(Warning, "A callback of the portal session has not returned; going on without it");
  for (ZarWorker* const worker : {&session.commands, &session.events})
    haveReturned ? worker->close() : worker->abandon();
}

void ZarPortalSessionSetListener(Session& session, std::weak_ptr<ZarPortalSessionListener> listener) {
  Locked(session)->listener = std::move(listener);
}

void ZarPortalSessionSetRoomListener(Session& session, std::weak_ptr<ZarPortalRoomListener> listener) {
  Locked(session)->roomListener = std::move(listener);
}

bool ZarPortalSessionPostLogOut(Session& session, bool invalidateToken, ZarPortalDone done) {
  return postUnchecked(session, 2, [=](Session& alive) { reset(alive, invalidateToken, done); });
}

bool ZarPortalSessionPostReset(Session& session, ZarPortalDone done) {
  return postUnchecked(session, 3, [=](Session& alive) { reset(alive, false, done); });
}

ZarPortalAccount ZarPortalSessionGetAccount(Session& session) {
  Locked s(session);
  ZarUrl host = s->portal;
  host.scheme.clear();
  return {.guest = s->user.guest,
          .myEntity = s->user.entity,
          .type = s->user.accountType,
          .replayLibraryUrl = s->user.replayLibraryUrl,
          .portalHost = ZarUrlFormat(host),
          .isPortalSecure = s->portal.scheme == "https",
          .isNetworkSecure = s->user.manager.isSecure.value_or(false),
          .supportsTenantCapabilities = s->user.abilities.tenantCapabilities};
}

void ZarPortalSessionUpdateMyEntity(Session& session, const ZarPortalEntity& entity) {
  Locked s(session);
  if (s->user.entity && s->user.entity->entityId == entity.entityId) s->user.entity = entity;
}

State ZarPortalSessionGetState(Session& session) { return Locked(session)->state; }
bool ZarPortalSessionHasValidInterfaces(Session& session) { return !Locked(session)->network.addresses.empty(); }
const ZarPortalSettings& ZarPortalSessionGetSettings(const Session& session) { return session.settings; }
std::shared_ptr<ZarTransportManager> ZarPortalSessionGetTransports(Session& session) { return session.transports; }
ZarProperties ZarPortalSessionGetTenantCapabilities(Session& session) { return Locked(session)->user.capabilities; }

std::string ZarPortalSessionGetTenantCapabilityValue(Session& session, const std::string& name) {
  Locked s(session);
  return s->user.capabilities.contains(name) ? s->user.capabilities.at(name) : "";
}

bool ZarPortalSessionIsFeatureEnabled(Session& session, const std::string& name) {
  Locked s(session);
  for (const auto& [feature, isEnabled] : s->user.features) {
    if (ZarEqualInAnyCase(feature, name)) return isEnabled;
  }
  return false;
}

void ZarPortalSessionSetLocationTag(Session& session, std::string tag) {
  Locked s(session);
  if (const auto& old = locationTag(s); !old.empty() && !tag.empty()) {
    ZAR_PORTAL_LOG(Info, "Portal location tag %s overridden to %s", old.c_str(), tag.c_str());
  }
  s->ownLocationTag = std::move(tag);
}

void ZarPortalSessionSetRecorderPrefix(Session& session, std::string prefix) {
  Locked(session)->chosenRecorderPrefix = std::move(prefix);
}

void ZarPortalSessionAddClientInfo(Session& session, const ZarPortalInfoList& clientInfo,
                                   const ZarPortalInfoList& endpointFeatures) {
  Locked s(session);
  s->clientInfo.insert(s->clientInfo.end(), clientInfo.begin(), clientInfo.end());
  s->endpointFeatures.insert(s->endpointFeatures.end(), endpointFeatures.begin(), endpointFeatures.end());
}
