#include "zar/protocolstack/protocolstack.h"

#include <algorithm>
#include <map>
#include <string_view>
#include <utility>

#include "base/zarlog/pacedlog.h"
#include "zar/protocolstack/log.h"
#include "zar/protocolstack/packettext.h"
#include "zar/protocolstack/protocolstack_impl.h"

using namespace std::chrono_literals;

namespace {

// A connection that hasn't named its peer by then is closed, at the latest when another one comes in.
constexpr auto kSilenceLimit = 10s;

// Limits for incomplete packets, since anybody can begin packets and never end them. Parsing one takes up to two
// hundred times its size.
constexpr auto kPacketLimit = 30s;
constexpr std::size_t kMostUnfinished = 1 << 20;  // bytes, over all connections
// Beyond that, so many identified peers may each have one incomplete packet, if they are on different hosts.
constexpr std::size_t kMostExempt = 2;

/// Under the stack's lock. The result is dropped without it, since it may be the last to hold a peer.
std::vector<std::shared_ptr<ZarRemoteEntity>> livingRemotes(const ZarProtocolStack& stack) {
  std::vector<std::shared_ptr<ZarRemoteEntity>> remotes;
  for (const auto& [uri, weak] : stack.remotes)
    if (auto remote = weak.lock()) remotes.push_back(std::move(remote));
  return remotes;
}

}  // namespace

// ---- Connections ----

ZarStackConnection::ZarStackConnection(std::shared_ptr<ZarProtocolStack> owner, const ZarStackListener& origin,
                                       std::shared_ptr<ZarConnection> lower,
                                       const std::shared_ptr<ZarRemoteEntity>& peer)
    : stack(std::move(owner)),
      listener(origin),
      transport(std::move(lower)),
      created(stack->clock->now()),
      state(peer ? State::Bound : State::New),
      remote(peer),
      isInbound_(!peer),
      stream_(*stack->protocol, !listener.transport->keepsMessages(), [this](ZarPacket& packet) {
        if (const auto peer = stack->attach(*this, packet.sourceUri())) packet.process(peer);
      }) {}

void ZarStackConnection::connected(int status) {
  const auto pass = stack->gate.enter();
  const auto peer = pass ? remote.lock() : nullptr;
  if (!peer) return;
  if (status != 0) {
    ZAR_LOG(ZarSignalingLog, Error, "Could not create connection to %s", peer->address.c_str());
    ZAR_LOG(ZarSignalingLog, Info, "%s: the transport reports error %d", peer->address.c_str(), status);
  }
  peer->onConnectionResult(*this, status == 0);
}

void ZarStackConnection::received(std::string_view data) {
  const auto pass = stack->gate.enter();
  if (!pass) return;
  stream_.feed(data);
  if (isInbound_) watchPacket();
}

void ZarStackConnection::watchPacket() {
  const std::size_t size = stream_.unfinished();
  const auto number = stream_.count();
  const bool isAnother = std::exchange(packet_, number) != number;
  if (size == 0) begun_.reset();
  if (size > 0 && (!begun_ || isAnother)) begun_ = stack->clock->now();
  if (begun_ && !isTimed_) timePacket();
  if (const auto greedy = stack->updateUnfinished(*this, size, isAnother)) greedy->drop("Too much is unfinished");
}

// One timer serves all packets: it runs when the limit of the first is over, looks which one is unfinished by then, and
// goes on to that one's.
void ZarStackConnection::timePacket() {
  isTimed_ = true;
  stack->clock->callAt(*begun_ + kPacketLimit, [weak = weak_from_this()] {
    const auto alive = weak.lock();
    if (!alive) return;
    alive->transport->post([weak] {
      const auto self = weak.lock();
      if (!self) return;
      self->isTimed_ = false;
      if (!self->begun_) return;
      if (self->stack->clock->now() < *self->begun_ + kPacketLimit) return self->timePacket();
      self->drop("A packet has taken too long");
    });
  });
}

void ZarStackConnection::closed(int) {
  const auto pass = stack->gate.enter();
  if (!pass) return;
  std::shared_ptr<ZarRemoteEntity> peer;
  {
    const std::lock_guard guard(stack->lock);
    peer = remote.lock();
  }
  if (peer) peer->onConnectionClosed(*this);
  close();
}

void ZarStackConnection::close() {
  std::shared_ptr<ZarRemoteEntity> released;
  std::shared_ptr<ZarStackConnection> listed;
  {
    const std::lock_guard guard(stack->lock);
    auto& list = state == State::New ? stack->newConnections : stack->boundConnections;
    listed = list.remove(this);
    stack->unfinished -= std::exchange(unfinished, 0);
    state = State::Closed;
    released.swap(kept);
  }
  transport->close();
}

void ZarStackConnection::drop(const char* why) {
  ZAR_LOG_PACED(ZarSignalingLog, Warning, "%s. Closing the connection from %s.", why,
                ZarTransportAddressFormat(transport->remoteAddress()).c_str());
  closed(0);
  transport->abort();
}

// ---- The stack ----

std::shared_ptr<ZarProtocolStack> ZarProtocolStackConstruct(std::shared_ptr<ZarProtocol> protocol,
                                                            std::shared_ptr<ovra5::Clock> clock,
                                                            ZarRequestHandler handler) {
  const auto stack = std::make_shared<ZarProtocolStack>(std::move(protocol), std::move(clock), std::move(handler));
  // Peers that are still in use hold references to the stack too, but it stops when the returned one is dropped.
  return {stack.get(), [stack](ZarProtocolStack*) {
            ZarProtocolStackStop(*stack);
            if (const int left = stack->remoteCount)
              ZAR_LOG(ZarProtocolStackObjectsLog, Warning, "Remotes not deleted: %d", left);
          }};
}

std::uint32_t ZarProtocolStackGetFirstNumber(const ZarProtocolStack& stack) { return stack.firstNumber; }

std::shared_ptr<ZarSocket> ZarProtocolStackAddListener(ZarProtocolStack& stack, const std::string& localUri,
                                                       const ZarTransportAddress& address,
                                                       const ZarTransactionParameters& parameters,
                                                       ZarStackAccess access) {
  const std::lock_guard guard(stack.lock);
  if (stack.running) return nullptr;
  if (!address.transport->isReliable())
    ZAR_LOG(ZarSignalingLog, Warning,
            "Unreliable transport %s registered with protocol stack. This is no longer supported.",
            address.transport->name().c_str());
  const auto socket = address.transport->createSocket(address);
  stack.listeners.push_back({localUri, parameters, address.transport, socket, access});
  return socket;
}

void ZarProtocolStackRegisterTunnel(ZarProtocolStack& stack, const std::string& localUri,
                                    const ZarTransactionParameters& parameters) {
  const std::lock_guard guard(stack.lock);
  if (!stack.tunnelEnd) stack.tunnelEnd = {localUri, parameters};
}

bool ZarProtocolStackStart(ZarProtocolStack& stack) {
  {
    const std::lock_guard guard(stack.lock);
    if (std::exchange(stack.running, true)) return false;
    stack.gate.open();  // before anybody can connect: the outcome would be lost
  }
  std::size_t started = 0;
  for (const auto& listener : stack.listeners) {
    const auto accepted = [weak = stack.weak_from_this(), &listener](std::shared_ptr<ZarConnection> connection) {
      if (const auto stack = weak.lock()) stack->accept(listener, std::move(connection));
    };
    if (listener.access == ZarStackAccess::OnlyCalls || listener.socket->listen(accepted)) {
      ++started;
    } else {
      ZAR_LOG(ZarSignalingLog, Error, "Could not listen for %s", listener.localUri.c_str());
    }
  }
  if (started > 0 || stack.listeners.empty()) return true;
  ZarProtocolStackStop(stack);
  return false;
}

void ZarProtocolStackStop(ZarProtocolStack& stack) {
  {
    const std::lock_guard guard(stack.lock);
    if (!std::exchange(stack.running, false)) return;
  }
  stack.gate.close();
  for (const auto& listener : stack.listeners) listener.socket->stopListening();
  std::list<ZarIncomingConnections<ZarStackConnection>::Entry> connections;
  std::vector<std::shared_ptr<ZarRemoteEntity>> remotes;
  {
    const std::lock_guard guard(stack.lock);
    connections = stack.newConnections.takeAll();
    remotes = livingRemotes(stack);
    // Whoever still holds a stopped peer keeps it; after the next start its URI gets a new one.
    stack.remotes.clear();
  }
  for (const auto& entry : connections) entry.connection->close();
  for (const auto& remote : remotes) remote->stop();
}

void ZarProtocolStackLogStatistics(ZarProtocolStack& stack) {
  std::unique_lock guard(stack.lock);
  const auto remotes = livingRemotes(stack);
  guard.unlock();
  for (const auto& remote : remotes) ZarRemoteEntityLogStatistics(*remote);
}

void ZarProtocolStack::accept(const ZarStackListener& listener, std::shared_ptr<ZarConnection> transport) {
  const auto pass = gate.enter();
  if (!pass) return;
  const auto connection = std::make_shared<ZarStackConnection>(shared_from_this(), listener, transport, nullptr);
  std::vector<std::shared_ptr<ZarStackConnection>> silent;
  std::shared_ptr<ZarStackConnection> crowdedOut;
  {
    const std::lock_guard guard(lock);
    for (const auto& entry : newConnections.all())
      if (entry.connection->created < connection->created - kSilenceLimit) silent.push_back(entry.connection);
    for (const auto& old : silent) newConnections.remove(old.get());
    crowdedOut = newConnections.add(connection, transport->remoteAddress().host);
    // Marked at once, so that none of them can be bound to a peer by a packet that arrives only now.
    for (const auto& old : silent) old->state = ZarStackConnection::State::Closed;
    if (crowdedOut) crowdedOut->state = ZarStackConnection::State::Closed;
  }
  if (crowdedOut) crowdedOut->drop("Too many connections come in");
  for (const auto& old : silent) {
    ZAR_LOG(ZarSignalingLog, Warning, "No data received on connection from %s. Closing.",
            ZarTransportAddressFormat(old->transport->remoteAddress()).c_str());
    old->close();
  }
  transport->start(connection);
}

std::shared_ptr<ZarStackConnection> ZarProtocolStack::updateUnfinished(ZarStackConnection& connection, std::size_t size,
                                                                       bool isAnother) {
  const std::lock_guard guard(lock);
  if (connection.state == ZarStackConnection::State::Closed) return nullptr;
  if (isAnother) connection.isExempt = false;
  if (connection.isExempt) return nullptr;
  unfinished += size - std::exchange(connection.unfinished, size);
  if (unfinished <= kMostUnfinished) return nullptr;

  // Summed up by host, since one host may have many connections with small packets.
  struct Share {
    std::size_t size = 0;
    std::shared_ptr<ZarStackConnection> largest{};
    bool isExempt = false;
  };
  std::map<std::string_view, Share> shares;
  std::size_t exemptCount = 0;
  for (const auto* list : {&newConnections, &boundConnections})
    for (const auto& [each, host] : list->all()) {
      Share& share = shares[host];
      share.size += each->unfinished;
      if (each->unfinished > (share.largest ? share.largest->unfinished : 0)) share.largest = each;
      share.isExempt = share.isExempt || each->isExempt;
      exemptCount += each->isExempt;
    }
  const auto most = std::ranges::max_element(shares, {}, [](const auto& entry) { return entry.second.size; });
  if (most == shares.end()) return nullptr;
  const auto& [sum, largest, isExempt] = most->second;
  const bool isKnown = largest && largest->state == ZarStackConnection::State::Bound;
  if (!isKnown || isExempt || exemptCount == kMostExempt) return largest;
  largest->isExempt = true;
  unfinished -= std::exchange(largest->unfinished, 0);
  return nullptr;
}

// ---- Peers ----

std::shared_ptr<ZarRemoteEntity> ZarProtocolStackFindRemote(ZarProtocolStack& stack, const std::string& uri) {
  const std::lock_guard guard(stack.lock);
  const auto known = stack.remotes.find(uri);
  return known == stack.remotes.end() ? nullptr : known->second.lock();
}

std::shared_ptr<ZarRemoteEntity> ZarProtocolStack::findOrMake(
    const std::string& uri, const std::function<std::shared_ptr<ZarRemoteEntity>()>& make) {
  if (auto remote = ZarProtocolStackFindRemote(*this, uri)) return remote;
  const auto made = make();  // without the lock, so another thread may be quicker
  const std::lock_guard guard(lock);
  if (!running) return nullptr;
  auto& known = remotes[uri];
  if (auto quicker = known.lock()) return quicker;
  known = made;
  return made;
}

std::shared_ptr<ZarRemoteEntity> ZarProtocolStack::attach(ZarStackConnection& connection,
                                                          const std::string& sourceUri) {
  using State = ZarStackConnection::State;
  {
    const std::lock_guard guard(lock);
    if (connection.state != State::New) return connection.state == State::Bound ? connection.remote.lock() : nullptr;
  }
  const auto& listener = connection.listener;
  const auto from = connection.transport->remoteAddress();
  const auto peer = findOrMake(sourceUri, [&] {
    const auto made = std::make_shared<ZarRemoteEntity>(shared_from_this(), sourceUri, listener.localUri,
                                                        listener.parameters, nullptr);
    made->peerHost = from.host;
    return made;
  });
  if (!peer) return nullptr;
  const auto self = connection.shared_from_this();
  {
    const std::lock_guard guard(lock);
    if (connection.state != State::New) return nullptr;
    connection.state = State::Bound;
    connection.remote = connection.kept = peer;
    newConnections.remove(&connection);
  }
  if (!peer->attachInbound(self)) {
    ZAR_LOG(ZarSignalingLog, Error, "Connection from %s claims to be %s, which is elsewhere. Closing.",
            ZarTransportAddressFormat(from).c_str(), sourceUri.c_str());
    connection.close();
    return nullptr;
  }
  // Counted only now: the peer's previous connection, which this one replaces, has been closed.
  std::shared_ptr<ZarStackConnection> crowdedOut;
  {
    const std::lock_guard guard(lock);
    if (connection.state == State::Bound) crowdedOut = boundConnections.add(self, from.host);
  }
  if (crowdedOut) crowdedOut->drop("Too many peers are connected");
  return crowdedOut == self ? nullptr : peer;
}

std::shared_ptr<ZarRemoteEntity> ZarProtocolStackGetRemote(ZarProtocolStack& stack, const std::string& uri,
                                                           const ZarTransportAddress& where) {
  const ZarStackListener* origin = nullptr;
  {
    const std::lock_guard guard(stack.lock);
    for (const auto& listener : stack.listeners)
      if (!origin && listener.transport == where.transport && listener.socket->reaches(where)) origin = &listener;
  }
  if (!origin) {
    ZAR_LOG(ZarSignalingLog, Error,
            "Could not initiate connection. Transport %s (%s) not registered with signaling stack.",
            where.transport->name().c_str(), where.transport->name().c_str());
    return nullptr;
  }
  auto remote = stack.findOrMake(uri, [&] {
    return std::make_shared<ZarRemoteEntity>(stack.shared_from_this(), uri, origin->localUri, origin->parameters,
                                             nullptr);
  });
  if (remote) remote->setTransportAddress(where, *origin);
  return remote;
}

std::shared_ptr<ZarRemoteEntity> ZarProtocolStackGetRemoteByTunnel(ZarProtocolStack& stack, const std::string& uri,
                                                                   const std::shared_ptr<ZarTunnel>& tunnel) {
  std::optional<ZarProtocolStack::TunnelEnd> end;
  {
    const std::lock_guard guard(stack.lock);
    end = stack.tunnelEnd;
  }
  if (!end) {
    ZAR_LOG(ZarSignalingLog, Error, "Could not initiate connection to %s. Tunnel mode not configured.", uri.c_str());
    return nullptr;
  }
  auto remote = stack.findOrMake(uri, [&] {
    return std::make_shared<ZarRemoteEntity>(stack.shared_from_this(), uri, end->localUri, end->parameters, tunnel);
  });
  if (!remote || remote->tunnel == tunnel) return remote;
  ZAR_LOG(ZarSignalingLog, Error, "%s is reached in another way than through this tunnel", uri.c_str());
  return nullptr;
}

void ZarProtocolStackProcessPacketFromTunnel(ZarProtocolStack& stack, std::string_view packet,
                                             const std::shared_ptr<ZarTunnel>& tunnel) {
  const auto pass = stack.gate.enter();
  if (!pass) return;
  ZAR_LOG(ZarSignalingLog, Debug, "Message received over tunnel");
  DorUdavoZedirezuStream(*stack.protocol, false, [&](ZarPacket& received) {
    if (const auto peer = ZarProtocolStackGetRemoteByTunnel(stack, received.sourceUri(), tunnel))
      received.process(peer);
  }).feed(packet);
}

void ZarProtocolStackCloseTunnel(ZarProtocolStack& stack, const ZarTunnel& tunnel) {
  std::unique_lock guard(stack.lock);
  const auto remotes = livingRemotes(stack);
  for (const auto& remote : remotes)
    if (remote->tunnel.get() == &tunnel) stack.remotes.erase(remote->address);
  guard.unlock();
  for (const auto& remote : remotes)
    if (remote->tunnel.get() == &tunnel) remote->stop();
}
