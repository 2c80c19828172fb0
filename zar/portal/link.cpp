// The link to the endpoint manager: finding its route, starting the client on it, and making both anew.
#include <thread>

#include "zar/portal/session_impl.h"

namespace portalsession {
namespace {

using Route = ZarPortalRouteType;
using Question = ZarPortalRouteQuestion;

constexpr auto kDirectTestLimit = 15s, kPollInterval = 10s;
constexpr std::array kResolvePauses{1s, 5s, 10s};
constexpr unsigned kFailuresThatEndLogin = 4, kFailuresThatRestart = 30;
constexpr auto kExitPause = 5ms, kExitPatience = 250ms;

void findRoute(Locked& s);

/// Does nothing once the link has been abandoned.
Step whileCurrent(Locked& s, Step step) {
  return [number = s->link.number, step = std::move(step)](Locked& later) {
    if (later->link.number == number) step(later);
  };
}

std::string managerHost(Locked& s) { return ZarUrlParse(s->user.manager.address).value_or(ZarUrl{}).host; }

std::optional<ZarCsTlsSettings> managerTls(Locked& s) {
  if (!s->user.manager.isSecure.value_or(false)) return std::nullopt;
  return ZarCsTlsSettings{.authorityFile = s.session.settings.authorityFile,
                          .authorityText = s.session.settings.authorityText,
                          .useTls12Only = true};
}

ZarCsNetwork networkOf(Locked& s, ZarCsProxyInfo proxies = {}) {
  return {
      .clock = s.session.settings.system.clock, .tcp = s.session.settings.system.tcp, .proxyInfo = std::move(proxies)};
}

/// Whether the manager is to call us.
bool awaitsManager(Locked& s) {
  const auto& listener = s.session.settings.managerListener;
  const bool isComplete = listener.certificateFile.empty() == listener.managerName.empty();
  return s->user.manager.address.empty() && !listener.address.empty() && isComplete;
}

std::optional<ZarCsListenAddress> listenAddress(Locked& s) {
  if (!awaitsManager(s)) return std::nullopt;
  const auto& listener = s.session.settings.managerListener;
  if (listener.certificateFile.empty()) return ZarCsListenAddress{listener.address};
  return ZarCsListenAddress{listener.address, ZarCsTlsSettings{.authorityFile = s.session.settings.authorityFile,
                                                               .authorityText = s.session.settings.authorityText,
                                                               .serverName = listener.managerName,
                                                               .certificateFile = listener.certificateFile,
                                                               .privateKeyFile = listener.privateKeyFile,
                                                               .requireClientCertificate = true}};
}

/// Logs out at the portal first, while there are credentials for that.
void giveUp(Locked& s) {
  abandonLink(s);
  duringSignIn(s, [signIn = s->signIn](Session& session) {
    if (!Locked(session)->user.guest) logOut(session);
    Locked later(session);
    if (later->signIn == signIn) failSignIn(later, Status::EndpointClientFailed, ZarPortalLostReason::RestartFailed);
  });
}

// ---- the client

void poll(Locked& s) {
  auto state = ZarCsEpClientState::NotStarted;
  const auto status = ZarCsEpClientGetStatus(*s->link.client, &state);
  if (state == ZarCsEpClientState::Running) return;
  const bool isLogin = s->phase != LoginPhase::None;
  const bool isTrying = state >= ZarCsEpClientState::WaitConnect && state <= ZarCsEpClientState::Running;
  if (isLogin && status != ZarCsEpClientStatus::OK && !isTrying) {
    ZAR_PORTAL_LOG(Error, "DoLogin_ failed in ZarCsEpClientStart: status=%s", ZarCsEpClientStateToString(state));
    return giveUp(s);
  }
  if (s->state != State::InConference && countFailure(s, "Too much time to connect to VuvezOrozuva")) return;
  setAlarm(s, s->link.poll, kPollInterval, poll);
  if (s->link.failures < kFailuresThatEndLogin) return;
  if (isLogin) {
    ZAR_PORTAL_LOG(Error,
                   "Exceeded number of connection attempts to VuvezOrozuva during login, thus send a login failure.");
    return finishLogin(s, Status::TooManyAttempts);
  }
  ZAR_PORTAL_LOG(Warning,
                 "Exceeded number of connection attempts to VuvezOrozuva, user is logged in thus reset counter as "
                 "epclient can recover.");
  s->link.failures = 0;
}

void startClient(Locked& s, Route route) {
  ZAR_PORTAL_LOG(Info, "Path to be tried to connect to VM is %d", static_cast<int>(route));
  const User& user = s->user;
  const auto proxy =
      route == Route::WebProxy ? knownWebProxy(s, kManager, managerHost(s)) : knownWebProxy(s, kRelay, user.relay.host);
  const ZarCsProxyServer relay{.host = user.relay.host,
                               .port = user.relay.port,
                               .useTls = user.manager.relayUsesTls.value_or(true),
                               .authorityFile = s.session.settings.authorityFile,
                               .authorityText = s.session.settings.authorityText};
  ZarCsNetwork network = networkOf(s, proxyInfoFor(route, relay, proxy));
  network.listen = listenAddress(s);
  Link& link = s->link;
  link.route = route;
  link.isBeingMade = link.restartsAfterCall = false;
  link.failures = 0;
  link.client = ZarCsEpClientConstruct({.epId = s->endpoint.id,
                                        .endpointName = user.name,
                                        .locationTag = locationTag(s),
                                        .externalAddress = user.externalAddress,
                                        .network = std::move(network)},
                                       clientCallbacks(s));
  if (!link.client) {
    ZAR_PORTAL_LOG(Error, "Could not construct the EP client %s [userName=%s, epId=%s]",
                   s.session.settings.portal.c_str(), user.name.c_str(), s->endpoint.id.c_str());
    return giveUp(s);
  }
  changeState(s, Event::LinkStarted);
  setAlarm(s, link.poll, kPollInterval, poll);
  s.afterwards([weak = s.session.weak_from_this(), client = link.client, manager = user.manager, tls = managerTls(s),
                failed = whileCurrent(s, giveUp)] {
    const auto identity = manager.identity.value_or(manager.address);
    const bool isNamed = tls ? ZarCsEpClientChangeVmAddressSecure(*client, identity, manager.address, *tls)
                             : ZarCsEpClientChangeVmAddress(*client, identity, manager.address);
    if (isNamed) return ZarCsEpClientStart(*client);
    ZAR_PORTAL_LOG(Error, "ERROR!!EP client did not start");
    onEventWorker(weak, failed);
  });
}

// ---- the route

void endTest(Locked& s) {
  stopAlarm(s, s->link.testLimit);
  s.afterwards([check = std::move(s->link.check)] {});  // destroyed after unlocking, since that waits for its callback
}

/// `then` gets whether the manager has answered; nothing after a time-out.
void testDirect(Locked& s, std::function<void(Locked&, std::optional<bool>)> then) {
  endTest(s);
  setAlarm(s, s->link.testLimit, kDirectTestLimit, [then](Locked& later) {
    ZAR_PORTAL_LOG(Info, "Timeout occured for waiting to get direct VM connection test");
    endTest(later);
    then(later, std::nullopt);
  });
  const auto report = [weak = s.session.weak_from_this(), round = s->link.testLimit.round,
                       then](std::optional<bool> hasAnswered) {
    onEventWorker(weak, [=](Locked& later) {
      if (later->link.testLimit.round != round) return;
      ZAR_PORTAL_LOG(Info, "Received VM connection check result = %d", hasAnswered.value_or(false));
      endTest(later);
      then(later, hasAnswered);
    });
  };
  const auto checked = [report](bool success, const ZarCsEmcpConnectionCheckResult& result) {
    // The check has a time-out of its own, which is shorter than ours and means the same.
    report(result.resultCode == ZarCsEmcpConnectionCheckResult::Code::TooSlow ? std::nullopt : std::optional(success));
  };
  s->link.check = ZarCsEmcpConnectionCheckConstruct(s->endpoint.id, networkOf(s), checked);
  s.afterwards([check = s->link.check, address = s->user.manager.address, tls = managerTls(s), report] {
    if (!check || !ZarCsEmcpConnectionCheckStart(*check, "", address, tls)) report(false);
  });
}

void findRoute(Locked& s) {
  if (awaitsManager(s)) return startClient(s, Route::Direct);
  const auto isBehindProxy = [&](ProxyTarget target, const std::string& host) -> std::optional<bool> {
    const auto proxy = knownWebProxy(s, target, host);
    return proxy ? std::optional(!proxy->host.empty()) : std::nullopt;
  };
  const auto manager = managerHost(s), relay = s->user.relay.host;
  const auto decision = ZarPortalRouteToManager(
      {!relay.empty(), isBehindProxy(kManager, manager), isBehindProxy(kRelay, relay), s->link.answersDirectly});
  if (const auto* route = std::get_if<Route>(&decision)) return startClient(s, *route);

  const auto question = std::get<Question>(decision);
  ZAR_PORTAL_LOG(Info, "Path to Vuvez Orozuva is not finalized yet. State = %d", static_cast<int>(question));
  if (question == Question::WebProxyForManager)
    return discoverWebProxy(s, kManager, manager, whileCurrent(s, findRoute));
  if (question == Question::WebProxyForRelay) return discoverWebProxy(s, kRelay, relay, whileCurrent(s, findRoute));
  testDirect(s, [](Locked& later, std::optional<bool> hasAnswered) {
    later->link.answersDirectly = hasAnswered.value_or(false);
    later->link.rechecksDirect = !hasAnswered;
    findRoute(later);
  });
}

// ---- making it anew

/// On the command worker. The portal may have dropped the user while the network was away.
bool isStillSignedIn(Session& session) {
  auto entity = Locked(session)->user.entity;
  const Status status = entity ? lookUp(session, *entity) : Status::NotForGuests;
  if (status == Status::Ok) Locked(session)->user.entity = entity;
  return status != Status::InvalidAuthentication;
}

void resolveAndRestart(Locked& s, std::size_t failures) {
  // A name that only a proxy or the relay has to know needn't resolve here.
  const bool isDirect = s->link.route == Route::Direct || s->link.answersDirectly.value_or(false);
  duringSignIn(s, [host = isDirect ? managerHost(s) : "", number = s->link.number, failures](Session& session) {
    const auto error = host.empty() ? "" : session.settings.system.resolveHost(host);
    const bool isSignedIn = !error.empty() || isStillSignedIn(session);
    Locked later(session);
    if (later->link.number != number) return;
    if (!isSignedIn) return loseSession(later, ZarPortalLostReason::InvalidAuthentication);
    if (error.empty()) return findRoute(later);

    ZAR_PORTAL_LOG(Error, "Error resolving address %s: %s", host.c_str(), error.c_str());
    if (failures < kResolvePauses.size()) {
      return setAlarm(later, later->link.resolvePause, kResolvePauses[failures],
                      [failures](Locked& next) { resolveAndRestart(next, failures + 1); });
    }
    ZAR_PORTAL_LOG(Error, "Report LOGOUT since we cannot reach VM (%s)", host.c_str());
    loseSession(later, ZarPortalLostReason::ManagerUnreachable);
  });
}

const char* nameOf(RestartReason reason) {
  constexpr std::array kNames{"NoCommunication", "NetworkInterfaceChanged", "DirectRouteFound"};
  return kNames.at(static_cast<std::size_t>(reason) - static_cast<std::size_t>(RestartReason::NoCommunication));
}

}  // namespace

const std::string& locationTag(Locked& s) {
  return s->ownLocationTag.empty() ? s->user.locationTag : s->ownLocationTag;
}

void startLink(Locked& s) {
  s->network.hasSlept = s->network.wasInConference = false;
  s->link.answersDirectly.reset();
  s->link.rechecksDirect = false;
  s->link.isBeingMade = true;
  if (awaitsManager(s)) {
    s->user.manager.isSecure = !s.session.settings.managerListener.certificateFile.empty();
    return findRoute(s);
  }
  if (const auto address = ZarUrlParse(s->user.manager.address);
      address && !address->host.empty() && address->port != 0) {
    return findRoute(s);
  }
  ZAR_PORTAL_LOG(Error, "The address of the endpoint manager is unusable: '%s'", s->user.manager.address.c_str());
  giveUp(s);
}

void restartLink(Locked& s, RestartReason reason) {
  Link& link = s->link;
  ZAR_PORTAL_LOG(Info, "Recieved RestartEpClient event with reason code = ZAR_PORTALSESSION_EPCLIENTRESTARTREASON_%s",
                 nameOf(reason));
  if (link.isBeingMade || !link.client) {
    ZAR_PORTAL_LOG(Info, "Finding right route to VM is already ongoing");
    return;
  }
  changeState(s, Event::LinkLost, ZarPortalConnectivity::NoCommunication);
  abandonLink(s);
  s.afterwards([client = std::move(link.client)] { ZarCsEpClientStop(*client); });
  link.isBeingMade = true;
  link.rechecksDirect = false;
  if (reason == RestartReason::DirectRouteFound) {
    link.answersDirectly = true;
  } else {
    link.answersDirectly.reset();
    for (const auto target : {kManager, kRelay}) forgetWebProxy(s, target);
  }
  resolveAndRestart(s, 0);
}

void recheckDirectRoute(Locked& s) {
  if (!std::exchange(s->link.rechecksDirect, false) || s->link.route != Route::ReravEdaza) return;
  ZAR_PORTAL_LOG(Info, "Rechecking direct connection to VM  and will wait to get test result");
  testDirect(s, [](Locked& later, std::optional<bool> hasAnswered) {
    later->link.rechecksDirect = !hasAnswered;
    if (!hasAnswered.value_or(false)) {
      ZAR_PORTAL_LOG(Info, "Recheck route to VM for direct connection failed. Retain current route");
      return;
    }
    ZAR_PORTAL_LOG(Info, "Recheck route to VM for direct connection succeeded. Will switch current route to direct");
    // From the bind on, the application may join at any moment, and that fails while the link is made anew.
    later->link.restartsAfterCall = ZarPortalSessionStateIsActive(later->state);
    if (!later->link.restartsAfterCall) restartLink(later, RestartReason::DirectRouteFound);
  });
}

bool countFailure(Locked& s, const char* why) {
  if (++s->link.failures < kFailuresThatRestart) return false;
  ZAR_PORTAL_LOG(Warning, "PortalSession will restart epclient. %s", why);
  restartLink(s, RestartReason::NoCommunication);
  return true;
}

bool goesOnUnbound(Locked& s) {
  if (s->state != State::InConference) return false;
  ZAR_PORTAL_LOG(Warning, "The user isn't bound, but in a call. Restart epclient after call ends.");
  return s->link.restartsAfterCall = true;
}

void abandonLink(Locked& s) {
  Link& link = s->link;
  ++link.number;
  link.isBound = link.bindsFirst = link.isBeingMade = link.restartsAfterCall = false;
  endTest(s);
  for (Alarm* alarm : {&link.poll, &link.bindLimit, &link.bindAckLimit, &link.resolvePause}) stopAlarm(s, *alarm);
}

void closeLink(Session& session) {
  const auto client = std::exchange(Locked(session)->link.client, nullptr);
  if (!client) return;
  ZarCsEpClientExit(*client);
  const auto isWaiting = [&] {
    auto state = ZarCsEpClientState::NotStarted;
    ZarCsEpClientGetStatus(*client, &state);
    return state == ZarCsEpClientState::WaitExitAck;
  };
  // In real time: the session's clock may be a test's, which doesn't move while this waits.
  for (const auto end = std::chrono::steady_clock::now() + kExitPatience;
       isWaiting() && std::chrono::steady_clock::now() < end;) {
    std::this_thread::sleep_for(kExitPause);
  }
  if (isWaiting()) ZAR_PORTAL_LOG(Warning, "Failed to receive EpClient Exit Ack.");
  ZarCsEpClientStop(*client);
}

EndpointStatus withConference(Locked& s, EndpointStatus status) {
  if (s->call.router) status.ConferenceId = s->call.router->request.conferenceId;
  return status;
}

void announce(Locked& s, EndpointStatus status) {
  if (!s->link.client) return;
  s.afterwards([client = s->link.client, doing = withConference(s, std::move(status))] {
    ZarCsEpClientSendEndpointChanged(*client, doing);
  });
}

}  // namespace portalsession
