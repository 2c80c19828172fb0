#include "zar/conferenceserver/reravedaza/udptransport.h"

#include <atomic>
#include <limits>
#include <map>
#include <utility>
#include <vector>

#include <boost/asio/ip/address.hpp>

#include "base/timer/timerservice.h"
#include "base/zarnet/deliver.h"
#include "base/zartask/handle.h"
#include "zar/conferenceserver/reravedaza/tunnel.h"

namespace {

constexpr std::size_t kSourceLimit = 1000;

/// "host:port" with a numeric host in its shortest form, so that one peer has one name.
std::string nameOf(ZarTransportAddress address) {
  namespace ip = boost::asio::ip;
  boost::system::error_code notNumeric;
  auto numeric = ip::make_address(address.host, notNumeric);
  if (numeric.is_v6() && numeric.to_v6().is_v4_mapped()) numeric = ip::make_address_v4(ip::v4_mapped, numeric.to_v6());
  if (!notNumeric) address.host = numeric.to_string();
  return ZarTransportAddressFormat(address);
}

// The datagrams between the socket and one remote address.
struct Peer {
  explicit Peer(ZarTransportAddress address) : remote(std::move(address)), name(nameOf(remote)) {}

  template <class Event>
  void tell(Event event) {
    if (!isClosed) ZarSocketDeliver(receiver, event);
  }

  const ZarTransportAddress remote;
  const std::string name;
  std::weak_ptr<ZarReceiver> receiver;  // only events use it
  std::atomic<bool> isClosed{false};
};

// Sorts what comes out of the tunnel by its source. The socket and its connections share it through a handle, so that
// the tunnel closes with the last of them. Only events and posted tasks touch its members.
class Port final : public ZarCsReravEdazaTunnel::Listener, public std::enable_shared_from_this<Port> {
 public:
  using Accepted = std::function<void(std::shared_ptr<Peer>)>;

  Port(std::shared_ptr<ZarCsReravEdazaTunnel> tunnel, ZarTransportAddress asked)
      : tunnel(std::move(tunnel)), asked_(std::move(asked)) {}

  void whenOpen(std::function<void(int)> done) {
    post([this, done = std::move(done)] { status_ ? done(*status_) : waiting_.push_back(done); });
  }

  void listen(Accepted accepted) {
    isListening = true;
    post([this, accepted = std::move(accepted)] { accepted_ = accepted; });
    tunnel->startReceiving();
  }

  void start(const std::shared_ptr<Peer>& peer, const std::weak_ptr<ZarReceiver>& receiver, bool isOutgoing) {
    if (!isOutgoing) return post([peer, receiver] { peer->receiver = receiver; });
    tunnel->startReceiving();
    whenOpen([this, peer, receiver](int status) {
      peer->receiver = receiver;
      if (status == 0 && !peer->isClosed) peers_[peer->name] = peer;
      peer->tell([status](ZarReceiver& target) { target.connected(status); });
    });
  }

  void forget(const std::shared_ptr<Peer>& peer) {
    if (peer->isClosed.exchange(true)) return;
    post([this, peer] {
      const auto found = peers_.find(peer->name);
      if (found != peers_.end() && found->second == peer) peers_.erase(found);
    });
  }

  /// The relay is asked for the socket when that is first used, and so after `setDscp`.
  void post(std::function<void()> task) {
    tunnel->open(weak_from_this());
    tunnel->post([weak = weak_from_this(), task = std::move(task)] {
      if (const auto alive = weak.lock()) task();
    });
  }

  ZarTransportAddress localAddress() const {
    ZarTransportAddress address = tunnel->address().value_or(asked_);
    address.transport = asked_.transport;
    return address;
  }

  const std::shared_ptr<ZarCsReravEdazaTunnel> tunnel;
  std::atomic<bool> isListening{false};
  std::atomic<bool> hasFailed{false};

 private:
  void created() override { settle(0); }

  void failed(int status) override {
    hasFailed = true;
    settle(status);
    for (const auto& entry : std::exchange(peers_, {}))
      entry.second->tell([status](ZarReceiver& receiver) { receiver.closed(status); });
  }

  void settle(int status) {
    status_ = status;
    for (const auto& done : std::exchange(waiting_, {})) done(status);
  }

  void datagram(std::string_view source, std::string_view data) override {
    if (const auto known = peers_.find(source); known != peers_.end()) return deliver(known->second, data);
    const auto address = ZarTransportAddressParse(asked_.transport, source);
    if (!address || address->host.empty()) {
      ZAR_LOG(ZarCsReravEdazaLog, Warning,
              "A datagram from the ReravEdaza server has no readable source, ignoring message");
      return;
    }
    const auto peer = std::make_shared<Peer>(*address);
    if (const auto known = peers_.find(peer->name); known != peers_.end()) return deliver(known->second, data);
    if (!isListening || !accepted_ || peers_.size() >= kSourceLimit) return;
    peers_.emplace(peer->name, peer);
    accepted_(peer);
    deliver(peer, data);
  }

  // `accepted` queues the start of the connection behind the present event. Until it has a receiver, its datagrams are
  // queued as well, so that they arrive after the start.
  void deliver(std::shared_ptr<Peer> peer, std::string_view data) {
    if (!peer->receiver.expired()) return peer->tell([data](ZarReceiver& receiver) { receiver.received(data); });
    post([peer, kept = std::string(data)] { peer->tell([&](ZarReceiver& receiver) { receiver.received(kept); }); });
  }

  const ZarTransportAddress asked_;
  std::optional<int> status_;
  std::vector<std::function<void(int)>> waiting_;
  std::map<std::string, std::shared_ptr<Peer>, std::less<>> peers_;
  Accepted accepted_;
};

class Connection final : public ZarConnection {
 public:
  Connection(std::shared_ptr<Port> port, std::shared_ptr<Peer> peer, bool isOutgoing)
      : port_(std::move(port)), peer_(std::move(peer)), isOutgoing_(isOutgoing) {}
  ~Connection() override { close(); }

  void start(std::weak_ptr<ZarReceiver> receiver) override { port_->start(peer_, receiver, isOutgoing_); }
  bool send(std::span<const std::string_view> parts) override {
    return !peer_->isClosed && port_->tunnel->send(peer_->name, parts);
  }
  void close() override { port_->forget(peer_); }
  void post(std::function<void()> task) override { port_->post(std::move(task)); }
  ZarTransportAddress remoteAddress() const override { return peer_->remote; }
  ZarTransportAddress localAddress() const override { return port_->localAddress(); }

 private:
  const std::shared_ptr<Port> port_;
  const std::shared_ptr<Peer> peer_;
  const bool isOutgoing_;
};

class Socket final : public ZarSocket {
 public:
  explicit Socket(std::shared_ptr<Port> port)
      : port_(ZarHandleConstruct(std::move(port), [](Port& dropped) { dropped.tunnel->close(); })) {}
  ~Socket() override { stopListening(); }

  void open(std::function<void(int)> done) override { port_->whenOpen(std::move(done)); }

  std::shared_ptr<ZarConnection> connect(const ZarTransportAddress& remote) override {
    const ZarTransportAddress own{localAddress().transport, remote.host, remote.port, remote.settings};
    return std::make_shared<Connection>(port_, std::make_shared<Peer>(own), true);
  }

  bool listen(std::function<void(std::shared_ptr<ZarConnection>)> accepted) override {
    if (port_->hasFailed) return false;
    port_->listen([weak = std::weak_ptr(port_), accepted = std::move(accepted)](std::shared_ptr<Peer> peer) {
      if (const auto port = weak.lock()) accepted(std::make_shared<Connection>(port, std::move(peer), false));
    });
    return true;
  }
  void stopListening() override { port_->isListening = false; }

  ZarTransportAddress localAddress() const override { return port_->localAddress(); }
  bool reaches(const ZarTransportAddress&) const override { return true; }  // only the relay knows
  void setDscp(int value) override { port_->tunnel->setDscp(value); }

 private:
  const std::shared_ptr<Port> port_;
};

class Transport final : public ZarTransport, public std::enable_shared_from_this<Transport> {
 public:
  Transport(std::string name, ZarCsProxyLeg leg, std::shared_ptr<ovra5::Clock> clock)
      : name_(std::move(name)), leg_(std::move(leg)), clock_(std::move(clock)) {}

  const std::string& name() const override { return name_; }
  std::string plugInName() const override { return "ZarCsReravEdazaUdp/" + leg_.server.transport->plugInName(); }
  bool isReliable() const override { return false; }
  bool keepsMessages() const override { return true; }
  std::shared_ptr<ZarSocket> createSocket(const ZarTransportAddress& local) override {
    return std::make_shared<Socket>(
        std::make_shared<Port>(std::make_shared<ZarCsReravEdazaTunnel>(leg_, clock_, local.port),
                               ZarTransportAddress{shared_from_this(), local.host, local.port, nullptr}));
  }

 private:
  const std::string name_;
  const ZarCsProxyLeg leg_;
  const std::shared_ptr<ovra5::Clock> clock_;
};

}  // namespace

std::shared_ptr<ZarTransport> ZarCsReravEdazaUdpTransportConstruct(std::shared_ptr<ZarTransport> base,
                                                                   const ZarCsProxyServer& relay,
                                                                   const std::string& addressType,
                                                                   std::shared_ptr<ovra5::Clock> clock) {
  if (!base || relay.host.empty()) return nullptr;
  if (!clock) clock = ovra5::TimerService::instance();
  auto transport = std::make_shared<Transport>(addressType.empty() ? "ReravEdazaUDP" : addressType,
                                               ZarCsProxyLegConstruct(std::move(base), relay, clock), clock);
  ZAR_LOG(ZarCsReravEdazaLog, Info, "Darod Proxy UDP Client transport %p constructed (%s)",
          static_cast<void*>(transport.get()), ZarCsProxyServerDescribe(relay).c_str());
  return transport;
}

// Each socket keeps itself alive through its own `open`, which is answered within 15 s.
void ZarCsReravEdazaUdpTransportCreateSocketPair(const ZarTransportAddress& first,
                                                 const std::optional<ZarTransportAddress>& second,
                                                 ZarCsReravEdazaSocketPairDone done) {
  const auto one = first.transport->createSocket(first);
  ZarTransportAddress next = second.value_or(ZarTransportAddress{nullptr, first.host, 0, nullptr});
  next.transport = first.transport;
  one->open([one, next, done = std::move(done)](int status) mutable {
    if (status == 0 && next.port == 0) {
      const auto port = one->localAddress().port;
      if (port == std::numeric_limits<std::uint16_t>::max()) status = kZarCsReravEdazaUdpNoNextPort;
      next.port = static_cast<std::uint16_t>(port + 1);
    }
    if (status != 0) return done(status, nullptr, nullptr);
    const auto other = next.transport->createSocket(next);
    other->open([one, other, done](int result) { result == 0 ? done(0, one, other) : done(result, nullptr, nullptr); });
  });
}
