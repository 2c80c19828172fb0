/*
 * Makes a TURN allocation look like a transport with sockets and connections, so that callers can
 * use a relay as they use plain UDP. `createSocket` makes a new allocation, which the socket
 * shares with the connections it creates or accepts; the last holder to let go destroys it. These
 * classes keep no changing state of their own and forward to the allocation, naming the remote
 * side by a `ZarTurnPeer`. `open` has to succeed before an outgoing connection is started, or the
 * start reports ENOTCONN.
 */
#include "zar/ice/turn.h"

#include "zar/ice/turnallocation.h"

namespace {

// Until there is a relayed address the local one comes back unchanged. Transport and settings stay
// in either case.
ZarTransportAddress relayedOr(ZarTransportAddress local, const ZarTurnAllocation& allocation) {
  if (const auto relayed = allocation.relayedAddress()) {
    local.host = relayed->host;
    local.port = relayed->port;
  }
  return local;
}

class TurnConnection final : public ZarConnection {
 public:
  TurnConnection(std::shared_ptr<ZarTurnAllocation> allocation, ZarTransportAddress local, ZarTurnAllocation::Peer peer,
                 bool outgoing)
      : allocation_(std::move(allocation)), local_(std::move(local)), peer_(std::move(peer)), outgoing_(outgoing) {}
  // After an explicit `close` this does nothing more, since `forget` returns at once for a peer
  // that is already closed.
  ~TurnConnection() override { close(); }

  void start(std::weak_ptr<ZarReceiver> receiver) override {
    allocation_->start(peer_, std::move(receiver), outgoing_);
  }
  bool send(std::span<const std::string_view> parts) override { return allocation_->send(peer_, parts); }
  void close() override { allocation_->forget(peer_); }
  void post(std::function<void()> task) override { allocation_->post(std::move(task)); }

  ZarTransportAddress remoteAddress() const override {
    return {local_.transport, peer_->address.host, peer_->address.port, nullptr};
  }
  ZarTransportAddress localAddress() const override { return relayedOr(local_, *allocation_); }

 private:
  const std::shared_ptr<ZarTurnAllocation> allocation_;
  const ZarTransportAddress local_;
  const ZarTurnAllocation::Peer peer_;
  const bool outgoing_;
};

class TurnSocket final : public ZarSocket {
 public:
  TurnSocket(std::shared_ptr<ZarTurnAllocation> allocation, ZarTransportAddress local)
      : allocation_(std::move(allocation)), local_(std::move(local)) {}
  // Connections can keep the allocation alive after the socket, and it would go on accepting peers
  // for a listener that is gone.
  ~TurnSocket() override { stopListening(); }

  void open(std::function<void(int)> done) override { allocation_->open(std::move(done)); }

  std::shared_ptr<ZarConnection> connect(const ZarTransportAddress& remote) override {
    // Peers are looked up by the address as the server's messages give it, so the host is brought
    // into that form. A name stays as it is, and `start` then reports EAFNOSUPPORT.
    const ZarHostAndPort address{ZarNumericHost(remote.host).value_or(remote.host), remote.port};
    return std::make_shared<TurnConnection>(allocation_, local_, std::make_shared<ZarTurnPeer>(address), true);
  }

  bool listen(std::function<void(std::shared_ptr<ZarConnection>)> accepted) override {
    // The allocation stores this callback, so a shared pointer in it would be a cycle that keeps
    // the allocation alive for good.
    allocation_->listen([weak = std::weak_ptr(allocation_), local = local_, accepted = std::move(accepted)](auto peer) {
      accepted(std::make_shared<TurnConnection>(weak.lock(), local, std::move(peer), false));
    });
    return true;
  }
  void stopListening() override { allocation_->listen(nullptr); }

  ZarTransportAddress localAddress() const override { return relayedOr(local_, *allocation_); }

  /// IPv4 only, which is what a server allocates unless it is asked for another family.
  bool reaches(const ZarTransportAddress& remote) const override { return remote.host.find(':') == std::string::npos; }

  void setDscp(int value) override { allocation_->socketBelow().setDscp(value); }
  ZarSocketBuffers ensureBuffers(ZarSocketBuffers least) override {
    return allocation_->socketBelow().ensureBuffers(least);
  }

 private:
  const std::shared_ptr<ZarTurnAllocation> allocation_;
  const ZarTransportAddress local_;
};

class TurnTransport final : public ZarTransport {
 public:
  TurnTransport(ZarTurnServer server, std::shared_ptr<ovra5::Clock> clock)
      : server_(std::move(server)), clock_(std::move(clock)) {}

  const std::string& name() const override { return name_; }
  std::string plugInName() const override { return name_ + "/" + server_.address.transport->plugInName(); }
  // Holds over TCP or TLS too, because the relay passes the data on as UDP and `send` drops data
  // when the backlog is long.
  bool isReliable() const override { return false; }
  bool keepsMessages() const override { return true; }
  std::shared_ptr<ZarSocket> createSocket(const ZarTransportAddress& local) override {
    return std::make_shared<TurnSocket>(std::make_shared<ZarTurnAllocation>(server_, local, clock_), local);
  }

 private:
  const ZarTurnServer server_;
  const std::shared_ptr<ovra5::Clock> clock_;
  const std::string name_ = "TURN";
};

}  // namespace

std::shared_ptr<ZarTransport> ZarTurnTransportConstruct(ZarTurnServer server, std::shared_ptr<ovra5::Clock> clock) {
  // The classes above use this pointer without a test of their own.
  if (!server.address.transport) return nullptr;
  return std::make_shared<TurnTransport>(std::move(server), std::move(clock));
}
