/*
 * Runs the sessions of the endpoints on top of the registry's conferences. `listen` opens the
 * transports and connects the service's callbacks; an admitted session becomes an endpoint under
 * its remote address and is answered from the outbox. Later events carry a `SessionRef` and count
 * only while that session is still the endpoint's. Termination, silence and a newer session of the
 * same address all lead to `end`. The operations of `Router` that name an address find the
 * endpoint under the lock and leave calls on its session or member to the outbox.
 */
#include "loopback/router/router.h"

#include <map>
#include <mutex>
#include <stdexcept>
#include <utility>

#include "base/timer/timerservice.h"
#include "base/zartimer/timer.h"
#include "loopback/router/faultytransport.h"
#include "loopback/router/registry.h"
#include "zar/scip/scipservice.h"

namespace loopback {
namespace {

// Answered when the owner has no `answer` function.
constexpr std::uint32_t kBandwidth = 100'000'000;

}  // namespace

struct Router::State : RouterRegistry {
  using Endpoint = RouterEndpoint;

  /// Refers to a session without keeping it: events of one that has been replaced find no endpoint.
  struct SessionRef {
    std::string address;
    std::weak_ptr<ZarScipSession> session;
  };

  // The base copies the owner before `settings` moves `given` away, and `clock` reads `settings`,
  // so `settings` has to stay declared before `clock`.
  explicit State(RouterSettings&& given)
      : RouterRegistry(given.owner),
        settings(std::move(given)),
        clock(settings.clock ? settings.clock : std::make_shared<ovra5::TimerService>()) {}
  ~State();

  void listen();

  /// Calls `act(endpoint)` under the lock, if there is that endpoint.
  template <class Act>
  void atSession(const SessionRef& ref, Act act) {
    // The reference is taken before `at` locks, and the closure outlives the guard inside `at`.
    // Should it be the last one, the session is destroyed after unlocking.
    at(ref.address, [&, session = ref.session.lock()](Endpoint& endpoint) {
      if (endpoint.session == session) act(endpoint);
    });
  }

  ZarScipResultCode admitSession(const std::shared_ptr<ZarScipSession>& session);
  ZarScipSessionListener listenerFor(const SessionRef& ref);
  void heard(const SessionRef& ref);
  void expire();

  /// What an endpoint's new capabilities came with.
  enum class Occasion { Initiate, Reinitiate, Other };
  void answer(const SessionRef& ref, Occasion occasion);  // from the outbox

  void end(Endpoint& endpoint);  // with the lock held

  const RouterSettings settings;
  const std::shared_ptr<ovra5::Clock> clock;
  std::vector<std::pair<std::shared_ptr<FaultyTransport>, ZarScipUri>> listeners;

  std::shared_ptr<ZarScipService> service;
  std::shared_ptr<ZarTimer> timer;
};

void Router::State::listen() {
  service = ZarScipServiceConstruct("scip:router", clock, std::make_shared<ZarTransportManager>());
  // Both listeners are set before the service starts, so no session or join can arrive unheard.
  ZarServiceSetListener(*service, [this](const auto& session, bool) { return admitSession(session); });
  ZarServiceSetConferenceListeners(*service, {.join = [this](const auto& member, auto& operations) {
    return admitMember(ZarCmcpServerMemberGetInfo(*member).name, member, operations);
  }});
  // Runs parallel to `listeners`: the same index means the same address, which the loop after the
  // start relies on.
  std::vector<std::shared_ptr<ZarSocket>> sockets;
  for (const auto& address : settings.addresses) {
    const auto& [transport, uri] =
        listeners.emplace_back(std::make_shared<FaultyTransport>(address.transport),
                               ZarScipUri{"", address.host, address.port, address.transport->name()});
    sockets.push_back(ZarScipServiceAddListener(
        *service, uri, {transport, address.host, address.port, address.settings}, ZarStackAccess::FollowsPeers));
  }
  ZarServiceStart(*service);
  for (std::size_t i = 0; i < listeners.size(); ++i) {
    auto& [transport, uri] = listeners[i];
    // The Router has already built this State when it calls `listen`, so throwing here runs
    // `~State` with `service` set and `timer` still null.
    if (!transport->isListening()) throw std::runtime_error("The router cannot listen at " + ZarScipUriFormat(uri));
    // For port 0 the system picks a free port; from here on `uri` names the real one.
    uri.port = sockets[i]->localAddress().port;
  }
  timer = ZarTimerConstruct(clock, [this] { expire(); });
  ZarTimerStart(*timer, settings.silenceLimit);
}

// The timer and the service are stopped before the sessions are gathered, as both can change the
// endpoints. The sessions are stopped without the lock, because their listeners take it and it
// isn't recursive.
Router::State::~State() {
  outbox.close();
  if (timer) ZarTimerStop(*timer);
  if (service) ZarServiceStop(*service);
  std::vector<std::shared_ptr<ZarScipSession>> sessions;
  {
    const std::lock_guard guard(lock);
    for (const auto& [address, endpoint] : endpoints) sessions.push_back(endpoint.session);
  }
  for (const auto& session : sessions) ZarScipSessionStop(*session);
}

// ---- Sessions ----

ZarScipResultCode Router::State::admitSession(const std::shared_ptr<ZarScipSession>& session) {
  // The remote URI becomes the endpoint's address, and with it the key of everything that follows.
  const SessionRef ref{ZarScipSessionGetRemoteUri(*session), session};
  const auto result = owner.admitSession ? owner.admitSession(ref.address) : ZarScipResultCode::Ok;
  if (result != ZarScipResultCode::Ok) return result;
  ZarScipSessionSetDisplayText(*session, "Router");
  ZarScipSessionSetIdentity(*session, settings.identity);
  ZarScipSessionSetListener(*session, listenerFor(ref));
  const auto connections = ZarScipSessionCountConnections(*session);
  const ZarNotifier::Lock guard(outbox, lock);
  // `emplace` doesn't overwrite, so the older endpoint has to be erased first. What `end` posts
  // also stands in the outbox before the new session's answer, so the owner hears of the old one's
  // end first.
  if (const auto older = endpoints.find(ref.address); older != endpoints.end()) end(older->second);
  endpoints.emplace(ref.address, Endpoint{ref.address, session, clock->now(), connections});
  // `answer` takes the lock itself, so it can't be called from here.
  outbox.post([this, ref] { answer(ref, Occasion::Initiate); });
  return result;
}

ZarScipSessionListener Router::State::listenerFor(const SessionRef& ref) {
  // Either event may come first. `end` erases the endpoint, so the other then finds none.
  const auto ended = [this, ref](auto...) { atSession(ref, [&](Endpoint& endpoint) { end(endpoint); }); };
  return {.terminated = ended,
          .terminateCompleted = ended,
          .remoteUpdated =
              [this, ref](bool offer) {
                atSession(ref, [&](Endpoint&) {
                  outbox.post([this, ref, offer] { answer(ref, offer ? Occasion::Reinitiate : Occasion::Other); });
                });
              },
          .peerAlive = [this, ref] { heard(ref); }};
}

void Router::State::heard(const SessionRef& ref) {
  const auto session = ref.session.lock();
  if (!session) return;
  const auto connections = ZarScipSessionCountConnections(*session);
  atSession(ref, [&](Endpoint& endpoint) {
    endpoint.lastHeard = clock->now();
    // A count that differs from the stored one, say 2 after 1, means that the connections have
    // changed, and a member is then brought up to date. The exchange stands first in the condition
    // so that the count is stored without a member too.
    if (std::exchange(endpoint.connections, connections) != connections && endpoint.member)
      conferenceOf(endpoint.conference).catchUp(endpoint);
  });
}

// Holds the lock only for short looks at the endpoint, because `owner.answer` may call the router.
// The session is therefore compared before that call, to skip one that has been replaced, and
// again when the answer is stored.
void Router::State::answer(const SessionRef& ref, Occasion occasion) {
  const auto session = ref.session.lock();
  const auto offer = session ? ZarScipSessionGetRemoteCapabilities(*session) : std::nullopt;
  bool isCurrent = false;
  atSession(ref, [&](Endpoint&) { isCurrent = true; });
  if (!offer || !isCurrent) return;
  auto answer = owner.answer ? owner.answer(ref.address, *offer) : ZarSessionCapabilities{.bandwidth = kBandwidth};
  const bool accepted = answer.has_value();
  bool changed = false;
  atSession(ref, [&](Endpoint& endpoint) {
    if (accepted) {
      answer->focus = true;
      // `focus` is set before this, so that the stored and the new answer are compared alike.
      changed = std::exchange(endpoint.answer, *answer) != *answer;
      if (!owner.runsMedia) setSources(endpoint, offer->sources.value_or(std::vector<ZarSourceDescription>()));
    } else {
      answer = endpoint.answer;  // also an offer that is rejected needs one
    }
  });
  if (!answer) return;
  if (occasion == Occasion::Initiate && !accepted) {
    ZarScipSessionSendTerminate(*session);
    return;
  }
  // Comes before the accepting calls, so that the capabilities are in place when they run. An
  // update without an offer sets them only if the answer differs from the last.
  if (occasion != Occasion::Other || changed) ZarScipSessionSetLocalCapabilities(*session, *answer);
  if (occasion == Occasion::Initiate) ZarScipSessionSendAccept(*session);
  if (occasion == Occasion::Reinitiate) ZarScipSessionAcceptUpdate(*session, accepted);
}

// `leave` comes first, so the owner is told `left` before `sessionEnded`. The erasure destroys
// `endpoint` and has to stay last; the posted calls hold copies.
void Router::State::end(Endpoint& endpoint) {
  leave(endpoint);
  outbox.post([session = endpoint.session] { ZarScipSessionStop(*session); });
  tellOwner(owner.sessionEnded, endpoint.address);
  endpoints.erase(endpoints.find(endpoint.address));
}

// With a limit of 60 s and a time of 100, an endpoint last heard at 30 is ended, as 70 is no less
// than 60, while one heard at 75 stays and sets the timer to 135. Without endpoints `oldest` is
// `now`, so the next look comes a full limit later.
void Router::State::expire() {
  const ZarNotifier::Lock guard(outbox, lock);
  const auto now = clock->now();
  auto oldest = now;
  for (auto next = endpoints.begin(); next != endpoints.end();) {
    // Steps on before `end` can erase the entry; the map's other iterators stay valid.
    Endpoint& endpoint = (next++)->second;
    if (now - endpoint.lastHeard >= settings.silenceLimit)
      end(endpoint);
    else
      oldest = std::min(oldest, endpoint.lastHeard);
  }
  ZarTimerStartAt(*timer, oldest + settings.silenceLimit);
}

// ---- The owner's operations ----

Router::Router(RouterSettings settings) : state_(std::make_unique<State>(std::move(settings))) { state_->listen(); }

// Defined here, where `State` is complete, as the unique_ptr needs.
Router::~Router() = default;

std::string Router::uri(const std::string& transport) const {
  // An empty name matches the first listener.
  for (const auto& [listener, uri] : state_->listeners)
    if (transport.empty() || uri.transport == transport) return ZarScipUriFormat(uri);
  throw std::invalid_argument("The router has no listener on " + transport);
}

std::vector<std::string> Router::members(const std::string& conference) const { return state_->members(conference); }

std::size_t Router::countDialogs() const { return ZarServiceCountDialogs(*state_->service); }

void Router::setSources(const std::string& address, std::vector<ZarSourceDescription> sources) {
  state_->at(address, [&](RouterEndpoint& endpoint) { state_->setSources(endpoint, std::move(sources)); });
}

void Router::setSelection(const std::string& address, std::vector<std::string> addresses) {
  state_->setSelection(address, std::move(addresses));
}

void Router::showSource(const std::string& address, const std::string& sourceId,
                        const std::optional<ZarShowRequest>& request) {
  state_->at(address, [&](RouterEndpoint& endpoint) {
    // The closure shares the session, so it stays alive until the call has run, even if the
    // endpoint ends before.
    state_->outbox.post([session = endpoint.session, sourceId, request] {
      request ? ZarScipSessionShowSource(*session, sourceId, request) : ZarScipSessionHideSource(*session, sourceId);
    });
  });
}

void Router::reinitiate(const std::string& address, const ZarSessionCapabilities& capabilities) {
  state_->at(address, [&](RouterEndpoint& endpoint) {
    state_->outbox.post([session = endpoint.session, offer = capabilities]() mutable {
      // Set on the closure's own copy, as `answer` does for each answer it accepts.
      offer.focus = true;
      ZarScipSessionSetLocalCapabilities(*session, offer);
    });
  });
}

void Router::publish(const std::string& conference, const ZarCsConfDataMessage& updates) {
  const ZarNotifier::Lock guard(state_->outbox, state_->lock);
  // Creates the conference if nobody has named it yet.
  state_->conferenceOf(conference).publish(updates);
}

void Router::remove(const std::string& address, ZarCmcpLeaveReason reason) {
  state_->at(address, [&](RouterEndpoint& endpoint) {
    // Has to precede `leave`, which takes the member out of the endpoint.
    if (endpoint.member)
      state_->outbox.post([member = endpoint.member, reason] { ZarCmcpServerMemberLeave(*member, reason); });
    state_->leave(endpoint);
  });
}

// Only asks for the end. The endpoint stays until its session reports the termination or falls
// silent for too long.
void Router::terminate(const std::string& address) {
  state_->at(address, [&](RouterEndpoint& endpoint) {
    state_->outbox.post([session = endpoint.session] { ZarScipSessionSendTerminate(*session); });
  });
}

void Router::setSilent(bool silent) {
  // Needs no lock, as the list of listeners doesn't change after `listen`.
  for (const auto& [transport, uri] : state_->listeners) transport->setSilent(silent);
}

void Router::cutConnections() {
  for (const auto& [transport, uri] : state_->listeners) transport->cut();
}

}  // namespace loopback
