#include "zar/rtp/transport/mediatransport.h"

#include <algorithm>
#include <array>
#include <deque>
#include <functional>
#include <map>

#include "base/bytes/random.h"
#include "base/zartask/callbackgate.h"
#include "base/zartask/handle.h"
#include "base/zartask/notifier.h"
#include "base/zartask/whilealive.h"
#include "base/zartimer/timer.h"
#include "zar/ice/agent.h"
#include "zar/ice/base.h"
#include "zar/ice/link.h"
#include "zar/ice/log.h"
#include "zar/srtp/srtp.h"

using namespace std::chrono_literals;
using Kind = ZarSrtpPacketKind;

namespace {

constexpr int kRtp = 0, kRtcp = 1;
constexpr auto kGatheringLimit = 5s;
constexpr std::size_t kMostStrangers = 64;

/// RFC 7983 and RFC 5761: version 2, and RTCP's types are those that RTP leaves free.
std::optional<Kind> kindOf(ZarByteView packet) {
  if (packet.size() < 2 || packet[0] >> 6 != 2) return std::nullopt;
  return packet[1] >= 192 && packet[1] <= 223 ? Kind::Rtcp : Kind::Rtp;
}

/// All that a packet needs on its way. It is replaced as a whole, so packets wait for no decision.
struct PacketContext {
  std::array<std::shared_ptr<ZarIceLink>, 2> links;
  std::array<std::optional<ZarMediaPath>, 2> paths;
  std::shared_ptr<ZarSrtp> sending, receiving;
  bool knowsFarEnd = false;  // until then we can't tell a plain packet from a protected one
};

class Transport final : public ZarMediaTransport,
                        public ZarIceLink::Listener,
                        public std::enable_shared_from_this<Transport> {
 public:
  Transport(ZarMediaTransportOptions options, std::optional<ZarHostAndPort> stunServer, Events events)
      : options_(std::move(options)), stunServer_(std::move(stunServer)), events_(std::move(events)) {}

  void makeTimer() {
    timer_ = ZarTimerConstruct(options_.clock, ZarWhileAlive(weak_from_this(), [](Transport& self) { self.tick(); }));
  }

  Result start(const std::vector<ZarLocalAddress>& addresses, std::optional<ZarSrtpKey> key) override {
    if (key && !ZarSrtpKeyIsUsable(*key)) return refuse("our key is of an unknown suite");
    std::map<unsigned, Socket> sockets = openSockets(addresses);
    if (sockets.empty()) return refuse("no local address can be opened");
    unsigned attempt = 0;
    {
      const std::lock_guard guard(lock_);
      if (phase_ == Phase::Stopped) return Result::Refused;
      phase_ = Phase::Gathering;
      attempt = ++attempt_;
      agent_.reset();
      remote_.reset();
      checking_ = false;
      local_ = {.rtcpMux = options_.rtcpMux, .key = std::move(key)};
      awaited_ = sockets.size() + 1;  // one for this call, which must still say whether an event follows
      gatheringEnds_ = ovra5::Clock::Time::max();
      retire(std::exchange(sockets_, sockets));
    }
    std::size_t ready = 1;
    for (const auto& [number, socket] : sockets) {
      if (const int dscp = dscp_; dscp >= 0) socket.base->socket().setDscp(dscp);
      ready += socket.base->gather(
          options_.ice ? stunServer_ : std::nullopt, options_.clock,
          ZarWhileAlive(weak_from_this(), [attempt](Transport& self) { self.baseGathered(attempt); }));
    }

    const ZarNotifier::Lock guard(notifier_, lock_);
    if (attempt != attempt_) return Result::Refused;
    if ((awaited_ -= ready) == 0) return finishGathering() ? Result::Done : Result::Refused;
    gatheringEnds_ = options_.clock->now() + kGatheringLimit;
    ZarTimerStartAt(*timer_, gatheringEnds_);
    return Result::Pending;
  }

  ZarMediaEnd local() const override {
    const std::lock_guard guard(lock_);
    return local_;
  }

  Result connect(const ZarMediaEnd& remote, bool controlling) override {
    const ZarNotifier::Lock guard(notifier_, lock_);
    if (phase_ != Phase::Ready) return refuse("it has no candidates of its own");
    if (local_.key && !remote.key) return refuse("the far end has no key");
    if (!local_.key && remote.key) return refuse("only the far end has a key");
    if (remote.key && !ZarSrtpKeyIsUsable(*remote.key)) return refuse("the far end's key is of an unknown suite");
    const bool checks = agent_ && !remote.ufrag.empty() && !remote.password.empty();
    if (!checks && !firstRoute(remote.rtp, kRtp)) return refuse("no address of the far end can be reached");
    if (!installKeys(remote.key)) return refuse("SRTP can't be set up");

    const bool unchanged = remote_ && remote_->ufrag == remote.ufrag && remote_->password == remote.password &&
                           (checks || (remote_->rtp == remote.rtp && remote_->rtcp == remote.rtcp));
    remote_ = remote;
    if (unchanged) {
      if (checking_) apply(agent_->addCandidates(checkedCandidates(), options_.clock->now()));
    } else {
      checking_ = checks;
      if (checks)
        beginChecks(controlling);
      else
        takeFirstCandidates();
    }
    return checking_ ? Result::Pending : Result::Done;
  }

  bool sendRtp(ZarByteView packet) override { return send(kRtp, Kind::Rtp, packet); }
  bool sendRtcp(ZarByteView packet) override { return send(kRtcp, Kind::Rtcp, packet); }
  void endStream(std::uint32_t ssrc) override {
    if (const auto context = packetContext(); context->sending) ZarSrtpEndStream(*context->sending, ssrc);
  }

  void setDscp(int value) override {
    if (dscp_.exchange(value) == value) return;
    for (const auto& [number, socket] : sockets()) socket.base->socket().setDscp(value);
  }

  void ensureBuffers(std::size_t receive, std::size_t send) override {
    for (const auto& [number, socket] : sockets()) {
      const ZarSocketBuffers were = socket.base->socket().ensureBuffers({receive, send});
      if (were.receive < receive)
        ZAR_LOG(ZarIceLog, Info, "%s: RTP receive buffer: was %zu bytes, increasing to %zu", label(), were.receive,
                receive);
      if (were.send < send)
        ZAR_LOG(ZarIceLog, Info, "%s: RTP send buffer: was %zu bytes, increasing to %zu", label(), were.send, send);
    }
  }

  std::optional<ZarMediaPath> path(int component) const override {
    return component == kRtp || component == kRtcp ? packetContext()->paths[component] : std::nullopt;
  }

  void stop() override {
    if (!gate_.close(ZarThread::kPatience))
      ZAR_LOG(ZarIceLog, Warning, "%s: stopping while an event is still running", label());
    const ZarNotifier::Lock guard(notifier_, lock_);
    phase_ = Phase::Stopped;
    ++attempt_;
    agent_.reset();
    remote_.reset();
    local_ = {};
    sendingKey_.reset();
    receivingKey_.reset();
    publish({});
    retire(std::exchange(links_, {}));
    retire(std::exchange(sockets_, {}));
  }

 private:
  enum class Phase { Idle, Gathering, Ready, Stopped };

  struct Socket {
    std::shared_ptr<ZarIceBase> base;
    unsigned rank = 0;
    ZarCandidate candidate{};  // once it is gathered
  };

  const char* label() const { return options_.label.c_str(); }

  Result refuse(const char* why) const {
    ZAR_LOG(ZarIceLog, Warning, "%s: refused, since %s", label(), why);
    return Result::Refused;
  }

  /// Closing a socket may wait for its thread, so it is dropped after the lock.
  template <class Owned>
  void retire(Owned owned) {
    notifier_.post([owned = std::move(owned)] {});
  }

  template <class... Values>
  void report(const std::function<void(Values...)>& event, Values... values) {
    notifier_.post(ZarWhileAlive(weak_from_this(), [&event, values...](Transport& self) {
      if (const auto pass = self.gate_.enter(); pass && event) event(values...);
    }));
  }

  // Packets

  std::shared_ptr<const PacketContext> packetContext() const {
    const std::lock_guard guard(packetContextLock_);
    return packetContext_;
  }

  void publish(PacketContext changed) {
    auto next = std::make_shared<const PacketContext>(std::move(changed));
    {
      const std::lock_guard guard(packetContextLock_);
      packetContext_.swap(next);
    }
    retire(std::move(next));
  }

  bool send(int component, Kind kind, ZarByteView packet) {
    const auto context = packetContext();
    const auto& link = context->links[component];
    if (!link) return false;
    if (!context->sending) return link->send(packet);
    thread_local ZarBytes sealed;
    sealed.assign(packet.begin(), packet.end());
    return ZarSrtpProtect(*context->sending, kind, sealed) && link->send(sealed);
  }

  void linkReceived(const ZarIceLink& link, ZarByteView datagram, std::optional<ovra5::Clock::Time> seen) override {
    const auto arrival = options_.clock->now();
    if (ZarStunLooksLikeMessage(datagram)) {
      const ZarNotifier::Lock guard(notifier_, lock_);
      if (agent_) apply(agent_->receive(link.route, datagram, arrival));
      return;
    }
    const auto kind = kindOf(datagram);
    const auto context = packetContext();
    if (!kind || !link.trusted || !context->knowsFarEnd) return;
    ZarBytes opened;
    if (context->receiving) {
      opened.assign(datagram.begin(), datagram.end());
      if (!ZarSrtpUnprotect(*context->receiving, *kind, opened)) return;
      datagram = opened;
    }
    const auto pass = gate_.enter();
    if (!pass) return;
    if (kind == Kind::Rtcp && events_.rtcp) events_.rtcp(datagram, arrival);
    if (kind == Kind::Rtp && events_.rtp) events_.rtp(datagram, arrival, seen);
  }

  /// A key that stays keeps its counters: starting them anew would let replays in, and use a key stream twice.
  bool installKeys(const std::optional<ZarSrtpKey>& theirs) {
    PacketContext next = *packetContext();
    if (local_.key != sendingKey_)
      next.sending = local_.key ? ZarSrtpConstruct(*local_.key, ZarSrtpDirection::Send) : nullptr;
    if (theirs != receivingKey_)
      next.receiving = theirs ? ZarSrtpConstruct(*theirs, ZarSrtpDirection::Receive) : nullptr;
    if (theirs && !(next.sending && next.receiving)) return false;
    sendingKey_ = local_.key;
    receivingKey_ = theirs;
    next.knowsFarEnd = true;
    publish(std::move(next));
    return true;
  }

  // Gathering

  std::map<unsigned, Socket> sockets() const {
    const std::lock_guard guard(lock_);
    return sockets_;
  }

  std::map<unsigned, Socket> openSockets(const std::vector<ZarLocalAddress>& addresses) {
    std::map<unsigned, Socket> before = sockets(), opened;
    for (unsigned rank = 0; rank < addresses.size(); ++rank) {
      for (int component = kRtp; component <= (options_.rtcpMux ? kRtp : kRtcp); ++component) {
        const auto serves = [&](const auto& entry) { return entry.second.base->serves(addresses[rank], component); };
        if (const auto kept = std::ranges::find_if(before, serves); kept != before.end()) {
          opened[kept->first] = {kept->second.base, rank};
          before.erase(kept);
          continue;
        }
        const unsigned number = ++socketsOpened_;
        auto base = ZarIceBase::construct(addresses[rank], component, [weak = weak_from_this(), number](auto stranger) {
          if (const auto self = weak.lock()) self->accept(number, std::move(stranger));
        });
        if (base) opened[number] = {std::move(base), rank};
      }
    }
    return opened;
  }

  void baseGathered(unsigned attempt) {
    const ZarNotifier::Lock guard(notifier_, lock_);
    if (attempt == attempt_ && phase_ == Phase::Gathering && --awaited_ == 0)
      report(events_.gathered, finishGathering());
  }

  bool finishGathering() {
    std::vector<ZarIceAgent::Base> bases;
    for (auto entry = sockets_.begin(); entry != sockets_.end();) {
      auto& [number, socket] = *entry;
      const std::vector<ZarCandidate> candidates = socket.base->finishGathering(socket.rank);
      if (candidates.empty()) {
        retire(std::move(socket));
        entry = sockets_.erase(entry);
        continue;
      }
      socket.candidate = candidates.front();
      bases.push_back({number, socket.base->component(), socket.candidate});
      auto& list = socket.base->component() == kRtp ? local_.rtp : local_.rtcp;
      list.insert(list.end(), candidates.begin(), candidates.end());
      ++entry;
    }
    for (auto* list : {&local_.rtp, &local_.rtcp}) {
      std::ranges::stable_sort(*list, std::greater(), &ZarCandidate::priority);
      if (!list->empty()) list->front().isDefault = true;
    }
    ZAR_LOG(ZarIceLog, Info, "%s: gathered %zu candidates", label(), local_.rtp.size() + local_.rtcp.size());
    phase_ = local_.rtp.empty() ? Phase::Idle : Phase::Ready;
    if (phase_ == Phase::Ready && options_.ice) {
      const ZarIceCredentials credentials = ZarIceCredentialsGenerate();
      local_.ufrag = credentials.ufrag;
      local_.password = credentials.password;
      agent_.emplace(credentials, std::move(bases), ZarRandomNumber<std::uint64_t>());
    }
    return phase_ == Phase::Ready;
  }

  // Links

  /// Null when the route's socket has gone.
  std::shared_ptr<ZarIceLink> linkFor(const ZarIceRoute& route) {
    if (const auto found = links_.find(route); found != links_.end()) return found->second;
    const auto socket = sockets_.find(route.base);
    if (socket == sockets_.end()) return nullptr;
    const auto link = links_[route] = std::make_shared<ZarIceLink>(route, weak_from_this());
    notifier_.post([link, base = socket->second.base] { link->attach(base->connect(link->route.remote), false); });
    return link;
  }

  void accept(unsigned socket, std::shared_ptr<ZarConnection> stranger) {
    const ZarTransportAddress from = stranger->remoteAddress();
    const auto link = std::make_shared<ZarIceLink>(
        ZarIceRoute{socket, {ZarNumericHost(from.host).value_or(from.host), from.port}}, weak_from_this());
    {
      const ZarNotifier::Lock guard(notifier_, lock_);
      // A link that exists already is about to open its own connection to this address, which replaces this one.
      if (!sockets_.contains(socket) || !links_.emplace(link->route, link).second) return;
      link->trusted = from.host == uncheckedHost_;
      strangers_.push_back(link->route);
      if (strangers_.size() > kMostStrangers) {
        dropUnlessUsed(strangers_.front());
        strangers_.pop_front();
      }
    }
    link->attach(std::move(stranger), true);
  }

  void dropUnlessUsed(const ZarIceRoute& route) {
    const auto found = links_.find(route);
    if (found == links_.end() || (agent_ && agent_->uses(route)) ||
        std::ranges::count(packetContext()->links, found->second))
      return;
    retire(std::move(found->second));
    links_.erase(found);
  }

  void linkLost(const ZarIceLink& link, int status) override {
    const ZarNotifier::Lock guard(notifier_, lock_);
    const auto found = links_.find(link.route);
    if (found == links_.end() || found->second.get() != &link) return;
    if (agent_) agent_->lose(link.route);
    if (std::ranges::count(packetContext()->links, found->second)) {
      ZAR_LOG(ZarIceLog, Warning, "%s: the path to %s broke with status %d", label(), link.route.remote.host.c_str(),
              status);
      select({});
      if (!checking_) remote_.reset();
      report(events_.failed, status);
    }
    retire(std::move(found->second));
    links_.erase(found);
  }

  // Connecting

  using Selections = std::array<std::optional<ZarIceAgent::Selection>, 2>;

  /// RTCP without a selection of its own goes with RTP.
  void select(Selections selections) {
    if (!selections[kRtcp]) selections[kRtcp] = selections[kRtp];
    if (selections == selected_) return;
    selected_ = selections;
    PacketContext next = *packetContext();
    for (const int component : {kRtp, kRtcp}) {
      const auto& selection = selections[component];
      next.links[component] = selection ? linkFor(selection->route) : nullptr;
      next.paths[component] = selection ? std::optional(describe(*selection)) : std::nullopt;
    }
    if (const auto& path = next.paths[kRtp])
      ZAR_LOG(ZarIceLog, Info, "%s: media goes from %s port %u over %s to %s port %u", label(),
              path->localBase.host.c_str(), path->localBase.port, path->transport.c_str(), path->remote.host.c_str(),
              path->remote.port);
    publish(std::move(next));
  }

  ZarMediaPath describe(const ZarIceAgent::Selection& selection) const {
    const Socket& socket = sockets_.at(selection.route.base);
    ZarMediaPath path{.localBase = {socket.candidate.host, socket.candidate.port},
                      .local = selection.mapped,
                      .remote = selection.route.remote,
                      .remoteBase = selection.remote.related.value_or(selection.route.remote),
                      .localType = socket.candidate.type,
                      .remoteType = selection.remote.type,
                      .transport = socket.base->transport().name(),
                      .transportPlugIn = socket.base->transport().plugInName()};
    if (path.localType == ZarCandidate::Type::Host && path.local != path.localBase)
      path.localType = ZarCandidate::Type::ServerReflexive;
    return path;
  }

  bool hasOwnRtcpPort() const { return !remote_->rtcp.empty() && !(options_.rtcpMux && remote_->rtcpMux); }

  /// To the first candidate that a socket of this component can reach; first of all to the far end's default.
  std::optional<ZarIceAgent::Selection> firstRoute(std::vector<ZarCandidate> candidates, int component) const {
    std::stable_partition(candidates.begin(), candidates.end(), std::mem_fn(&ZarCandidate::isDefault));
    for (const ZarCandidate& remote : candidates)
      for (const auto& [number, socket] : sockets_)
        if (socket.base->component() == component && ZarIceCandidatesFit(socket.candidate, remote))
          return ZarIceAgent::Selection{{number, {ZarNumericHost(remote.host).value_or(remote.host), remote.port}},
                                        remote,
                                        {socket.candidate.host, socket.candidate.port}};
    return std::nullopt;
  }

  void takeFirstCandidates() {
    const auto rtp = firstRoute(remote_->rtp, kRtp);
    select({rtp, hasOwnRtcpPort() ? firstRoute(remote_->rtcp, local_.rtcp.empty() ? kRtp : kRtcp) : std::nullopt});
    // A far end without ICE may send from another port than the one at which it receives, so its whole host is trusted.
    uncheckedHost_ = rtp->route.remote.host;
    for (const auto& [route, link] : links_) link->trusted = route.remote.host == uncheckedHost_;
  }

  /// The far end may have a port of its own for RTCP where we have none. ICE can't check that one, but has checked its
  /// host.
  std::optional<ZarIceAgent::Selection> rtcpSelection() {
    auto selection = agent_->selection(kRtp);
    if (!selection || !remote_ || !hasOwnRtcpPort() || !local_.rtcp.empty()) return agent_->selection(kRtcp);
    const auto& host = selection->route.remote.host;
    const auto port = std::ranges::find_if(remote_->rtcp, [&](const ZarCandidate& candidate) {
      return ZarIceCandidatesFit(sockets_.at(selection->route.base).candidate, candidate) &&
             ZarNumericHost(candidate.host) == host;
    });
    if (port == remote_->rtcp.end()) return std::nullopt;
    selection->remote = *port;
    selection->route.remote.port = port->port;
    if (const auto link = linkFor(selection->route)) link->trusted = true;
    return selection;
  }

  /// A list for each component that is to be connected.
  std::vector<std::vector<ZarCandidate>> checkedCandidates() const {
    std::vector<std::vector<ZarCandidate>> candidates{remote_->rtp};
    if (hasOwnRtcpPort() && !local_.rtcp.empty()) candidates.push_back(remote_->rtcp);
    return candidates;
  }

  void beginChecks(bool controlling) {
    uncheckedHost_.reset();
    apply(
        agent_->connect({remote_->ufrag, remote_->password}, checkedCandidates(), controlling, options_.clock->now()));
  }

  void apply(ZarIceAgent::Actions actions) {
    for (const ZarIceRoute& route : actions.trust)
      if (const auto link = linkFor(route)) link->trusted = true;
    for (auto& [route, datagram] : actions.send)
      if (auto link = linkFor(route)) notifier_.post([link, datagram = std::move(datagram)] { link->send(datagram); });
    if (actions.isAlive) report(events_.alive);
    if (const auto next = agent_->nextTick()) ZarTimerStartAt(*timer_, *next);

    const ZarIceAgent::State state = agent_->state();
    if (state == ZarIceAgent::State::Checking || uncheckedHost_) return;
    const bool connected = state == ZarIceAgent::State::Connected;
    if (connected) select({agent_->selection(kRtp), rtcpSelection()});
    if (!std::exchange(checking_, false)) return;
    if (!connected) {
      ZAR_LOG(ZarIceLog, Warning, "%s: no path to the far end has answered", label());
      remote_.reset();
    }
    for (auto link = links_.begin(); link != links_.end();) dropUnlessUsed(ZarIceRoute((link++)->first));
    report(events_.connected, connected);
  }

  void tick() {
    const ZarNotifier::Lock guard(notifier_, lock_);
    const auto now = options_.clock->now();
    if (phase_ == Phase::Gathering && now >= gatheringEnds_) report(events_.gathered, finishGathering());
    if (agent_) apply(agent_->tick(now));
  }

  const ZarMediaTransportOptions options_;
  const std::optional<ZarHostAndPort> stunServer_;
  const Events events_;
  ZarCallbackGate gate_;
  ZarNotifier notifier_;
  std::atomic<int> dscp_{-1};
  std::atomic<unsigned> socketsOpened_{0};

  mutable std::mutex packetContextLock_;  // taken last, perhaps with `lock_` held
  std::shared_ptr<const PacketContext> packetContext_ = std::make_shared<const PacketContext>();

  mutable std::mutex lock_;
  Phase phase_ = Phase::Idle;
  unsigned attempt_ = 0;
  std::size_t awaited_ = 0;
  ovra5::Clock::Time gatheringEnds_;
  std::map<unsigned, Socket> sockets_;
  std::map<ZarIceRoute, std::shared_ptr<ZarIceLink>> links_;
  std::deque<ZarIceRoute> strangers_;  // the links that came by themselves, the oldest first
  ZarMediaEnd local_;
  std::optional<ZarMediaEnd> remote_;  // what we are connected or connecting to
  std::optional<ZarSrtpKey> sendingKey_, receivingKey_;
  std::optional<ZarIceAgent> agent_;
  bool checking_ = false;                     // the event `connected` must still follow
  std::optional<std::string> uncheckedHost_;  // the far end's, when it has no ICE
  Selections selected_;
  std::shared_ptr<ZarTimer> timer_;
};

}  // namespace

std::shared_ptr<ZarMediaTransport> ZarMediaTransportConstruct(ZarMediaTransportOptions options,
                                                              ZarMediaTransport::Events events) {
  std::optional<ZarHostAndPort> stunServer;
  if (!options.stunServer.empty()) {
    const auto address = ZarTransportAddressParse(nullptr, options.stunServer);
    if (!address || address->host.empty()) return nullptr;
    stunServer = {address->host, address->port != 0 ? address->port : kZarStunDefaultPort};
  }
  const auto transport = std::make_shared<Transport>(std::move(options), std::move(stunServer), std::move(events));
  transport->makeTimer();
  return ZarHandleConstruct(transport, [](Transport& dropped) { dropped.stop(); });
}
