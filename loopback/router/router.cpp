#include "loopback/router/router.h"

#include <map>
#include <mutex>
#include <stdexcept>
#include <utility>

#include "base/timer/timerservice.h"
#include "base/zartimer/timer.h"
#include "loopback/router/hall.h"
#include "loopback/router/line.h"
#include "zar/scip/scipservice.h"

namespace loopback {
namespace {

constexpr std::uint32_t kBandwidth = 100'000'000;

}  // namespace

struct Router::State : RouterHall {
  using Seat = RouterSeat;

  /// Names one session without keeping it: news of one that has been replaced finds no seat.
  struct Ticket {
    std::string address;
    std::weak_ptr<ZarScipSession> session;
  };

  explicit State(RouterSettings&& given)
      : RouterHall(given.owner),
        settings(std::move(given)),
        clock(settings.clock ? settings.clock : std::make_shared<ovra5::TimerService>()) {}
  ~State();

  void listen();

  /// Calls `act(seat)` under the lock, if there is that seat.
  template <class Act>
  void atSession(const Ticket& ticket, Act act) {
    at(ticket.address, [&, session = ticket.session.lock()](Seat& seat) {
      if (seat.session == session) act(seat);
    });
  }

  ZarScipResultCode admitSession(const std::shared_ptr<ZarScipSession>& session);
  ZarScipSessionListener listenerFor(const Ticket& ticket);
  void heard(const Ticket& ticket);
  void expire();

  /// What an endpoint's new capabilities came with.
  enum class Occasion { Initiate, Reinitiate, Other };
  void answer(const Ticket& ticket, Occasion occasion);  // from the outbox

  void end(Seat& seat);  // with the lock held

  const RouterSettings settings;
  const std::shared_ptr<ovra5::Clock> clock;
  std::vector<std::pair<std::shared_ptr<Line>, ZarScipUri>> lines;

  std::shared_ptr<ZarScipService> service;
  std::shared_ptr<ZarTimer> timer;
};

void Router::State::listen() {
  service = ZarScipServiceConstruct("scip:router", clock, std::make_shared<ZarTransportManager>());
  ZarServiceSetListener(*service, [this](const auto& session, bool) { return admitSession(session); });
  ZarServiceSetConferenceListeners(*service, {.join = [this](const auto& member, auto& operations) {
    return admitMember(ZarCmcpServerMemberGetInfo(*member).name, member, operations);
  }});
  std::vector<std::shared_ptr<ZarSocket>> sockets;
  for (const auto& address : settings.addresses) {
    const auto& [line, uri] = lines.emplace_back(std::make_shared<Line>(address.transport),
                                                 ZarScipUri{"", address.host, address.port, address.transport->name()});
    sockets.push_back(ZarScipServiceAddListener(*service, uri, {line, address.host, address.port, address.settings}));
  }
  ZarServiceStart(*service);
  for (std::size_t i = 0; i < lines.size(); ++i) {
    auto& [line, uri] = lines[i];
    if (!line->isListening()) throw std::runtime_error("The router cannot listen at " + ZarScipUriFormat(uri));
    uri.port = sockets[i]->localAddress().port;
  }
  timer = ZarTimerConstruct(clock, [this] { expire(); });
  ZarTimerStart(*timer, settings.silenceLimit);
}

Router::State::~State() {
  outbox.close();
  if (timer) ZarTimerStop(*timer);
  if (service) ZarServiceStop(*service);
  std::vector<std::shared_ptr<ZarScipSession>> sessions;
  {
    const std::lock_guard guard(lock);
    for (const auto& [address, seat] : seats) sessions.push_back(seat.session);
  }
  for (const auto& session : sessions) ZarScipSessionStop(*session);
}

// ---- Sessions ----

ZarScipResultCode Router::State::admitSession(const std::shared_ptr<ZarScipSession>& session) {
  const Ticket ticket{ZarScipSessionGetRemoteUri(*session), session};
  const auto result = owner.admitSession ? owner.admitSession(ticket.address) : ZarScipResultCode::Ok;
  if (result != ZarScipResultCode::Ok) return result;
  ZarScipSessionSetDisplayText(*session, "Router");
  ZarScipSessionSetIdentity(*session, settings.identity);
  ZarScipSessionSetListener(*session, listenerFor(ticket));
  const auto connections = ZarScipSessionCountConnections(*session);
  const ZarNotifier::Lock guard(outbox, lock);
  if (const auto older = seats.find(ticket.address); older != seats.end()) end(older->second);
  seats.emplace(ticket.address, Seat{ticket.address, session, clock->now(), connections});
  outbox.post([this, ticket] { answer(ticket, Occasion::Initiate); });
  return result;
}

ZarScipSessionListener Router::State::listenerFor(const Ticket& ticket) {
  const auto ended = [this, ticket](auto...) { atSession(ticket, [&](Seat& seat) { end(seat); }); };
  return {
      .terminated = ended,
      .terminateCompleted = ended,
      .remoteUpdated =
          [this, ticket](bool offer) {
            atSession(ticket, [&](Seat&) {
              outbox.post([this, ticket, offer] { answer(ticket, offer ? Occasion::Reinitiate : Occasion::Other); });
            });
          },
      .peerAlive = [this, ticket] { heard(ticket); }};
}

void Router::State::heard(const Ticket& ticket) {
  const auto session = ticket.session.lock();
  if (!session) return;
  const auto connections = ZarScipSessionCountConnections(*session);
  atSession(ticket, [&](Seat& seat) {
    seat.lastHeard = clock->now();
    if (std::exchange(seat.connections, connections) != connections && seat.member)
      conferenceOf(seat.conference).catchUp(seat);
  });
}

void Router::State::answer(const Ticket& ticket, Occasion occasion) {
  const auto session = ticket.session.lock();
  const auto offer = session ? ZarScipSessionGetRemoteCapabilities(*session) : std::nullopt;
  bool seated = false;
  atSession(ticket, [&](Seat&) { seated = true; });
  if (!offer || !seated) return;
  auto answer = owner.answer ? owner.answer(ticket.address, *offer) : ZarSessionCapabilities{.bandwidth = kBandwidth};
  const bool accepted = answer.has_value();
  bool changed = false;
  atSession(ticket, [&](Seat& seat) {
    if (accepted) {
      answer->focus = true;
      changed = std::exchange(seat.answer, *answer) != *answer;
      if (!owner.runsMedia) setSources(seat, offer->sources.value_or(std::vector<ZarSourceDescription>()));
    } else {
      answer = seat.answer;  // also an offer that is rejected needs one
    }
  });
  if (!answer) return;
  if (occasion == Occasion::Initiate && !accepted) {
    ZarScipSessionSendTerminate(*session);
    return;
  }
  if (occasion != Occasion::Other || changed) ZarScipSessionSetLocalCapabilities(*session, *answer);
  if (occasion == Occasion::Initiate) ZarScipSessionSendAccept(*session);
  if (occasion == Occasion::Reinitiate) ZarScipSessionAcceptUpdate(*session, accepted);
}

void Router::State::end(Seat& seat) {
  leave(seat);
  outbox.post([session = seat.session] { ZarScipSessionStop(*session); });
  tellOwner(owner.sessionEnded, seat.address);
  seats.erase(seats.find(seat.address));
}

void Router::State::expire() {
  const ZarNotifier::Lock guard(outbox, lock);
  const auto now = clock->now();
  auto oldest = now;
  for (auto next = seats.begin(); next != seats.end();) {
    Seat& seat = (next++)->second;
    if (now - seat.lastHeard >= settings.silenceLimit)
      end(seat);
    else
      oldest = std::min(oldest, seat.lastHeard);
  }
  ZarTimerStartAt(*timer, oldest + settings.silenceLimit);
}

// ---- The owner's operations ----

Router::Router(RouterSettings settings) : state_(std::make_unique<State>(std::move(settings))) { state_->listen(); }

Router::~Router() = default;

std::string Router::uri(const std::string& transport) const {
  for (const auto& [line, uri] : state_->lines)
    if (transport.empty() || uri.transport == transport) return ZarScipUriFormat(uri);
  throw std::invalid_argument("The router has no listener on " + transport);
}

std::vector<std::string> Router::members(const std::string& conference) const { return state_->members(conference); }

std::size_t Router::countDialogs() const { return ZarServiceCountDialogs(*state_->service); }

void Router::setSources(const std::string& address, std::vector<ZarSourceDescription> sources) {
  state_->at(address, [&](RouterSeat& seat) { state_->setSources(seat, std::move(sources)); });
}

void Router::setSelection(const std::string& address, std::vector<std::string> addresses) {
  state_->setSelection(address, std::move(addresses));
}

void Router::showSource(const std::string& address, const std::string& sourceId,
                        const std::optional<ZarShowRequest>& request) {
  state_->at(address, [&](RouterSeat& seat) {
    state_->outbox.post([session = seat.session, sourceId, request] {
      request ? ZarScipSessionShowSource(*session, sourceId, request) : ZarScipSessionHideSource(*session, sourceId);
    });
  });
}

void Router::reinitiate(const std::string& address, const ZarSessionCapabilities& capabilities) {
  state_->at(address, [&](RouterSeat& seat) {
    state_->outbox.post([session = seat.session, offer = capabilities]() mutable {
      offer.focus = true;
      ZarScipSessionSetLocalCapabilities(*session, offer);
    });
  });
}

void Router::publish(const std::string& conference, const ZarCsConfDataMessage& updates) {
  const ZarNotifier::Lock guard(state_->outbox, state_->lock);
  state_->conferenceOf(conference).publish(updates);
}

void Router::remove(const std::string& address, ZarCmcpLeaveReason reason) {
  state_->at(address, [&](RouterSeat& seat) {
    if (seat.member) state_->outbox.post([member = seat.member, reason] { ZarCmcpServerMemberLeave(*member, reason); });
    state_->leave(seat);
  });
}

void Router::terminate(const std::string& address) {
  state_->at(address, [&](RouterSeat& seat) {
    state_->outbox.post([session = seat.session] { ZarScipSessionSendTerminate(*session); });
  });
}

void Router::setSilent(bool silent) {
  for (const auto& [line, uri] : state_->lines) line->setSilent(silent);
}

void Router::cutConnections() {
  for (const auto& [line, uri] : state_->lines) line->cut();
}

}  // namespace loopback
