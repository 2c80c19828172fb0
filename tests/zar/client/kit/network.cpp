/*
 * Carries datagrams between media transports in memory, with the port number as the whole address.
 * A transport made with a leg is a member's end and sends up that leg; one without, the router's,
 * sends down the leg of its peer. Each datagram is copied into the link and finds its receiver by
 * port on arrival. The network lists its transports weakly while they hold it strongly, so there
 * is no cycle. Its lock covers the list and the port counter and is not held during callbacks.
 */
#include "tests/zar/client/kit/network.h"

#include <cerrno>

namespace test {

class Network::Transport final : public ZarMediaTransport {
 public:
  Transport(std::shared_ptr<Network> network, std::uint16_t port, std::shared_ptr<Leg> leg,
            std::shared_ptr<ovra5::Clock> clock, Events events)
      : events(std::move(events)), network_(std::move(network)), port_(port), leg_(std::move(leg)), clock_(clock) {}

  Result start(const std::vector<ZarLocalAddress>&, std::optional<ZarSrtpKey>) override {
    // With two free ports, two starts bring the count to 1 and 0, and the third brings it to -1
    // and is refused.
    if (leg_ && --leg_->freePorts < 0) return Result::Refused;
    ++starts_;
    gathering = leg_ && leg_->gathersSlowly;
    return gathering ? Result::Pending : Result::Done;
  }

  ZarMediaEnd local() const override {
    // The count gives each successful start a new ufrag, so a restart can be told from the
    // description before it.
    return {.rtp = {{.host = "memory", .port = port_}}, .ufrag = std::to_string(starts_), .password = "secret"};
  }

  Result connect(const ZarMediaEnd& remote, bool) override {
    // The other side's port is needed to send at all, so a description without one is refused, as
    // is connecting before gathering ends.
    if (gathering || remote.rtp.empty()) return Result::Refused;
    peerPort = remote.rtp.front().port;
    checking = leg_ && leg_->checksSlowly;
    return checking ? Result::Pending : Result::Done;
  }

  bool sendRtp(ZarByteView packet) override { return send(packet, false); }
  bool sendRtcp(ZarByteView packet) override { return send(packet, true); }
  void endStream(std::uint32_t) override {
    if (leg_) ++leg_->endedStreams;
  }
  void setDscp(int value) override {
    if (leg_) leg_->dscp = value;
  }
  void ensureBuffers(std::size_t, std::size_t) override {}

  std::optional<ZarMediaPath> path(int) const override {
    return peerPort ? std::optional(ZarMediaPath{.remote = {"memory", peerPort}}) : std::nullopt;
  }

  void stop() override {
    const std::lock_guard guard(network_->lock_);
    network_->open_.erase(port_);
  }

  void deliver(ZarByteView datagram, bool isRtcp, std::optional<ovra5::Clock::Time> seen) const {
    isRtcp ? events.rtcp(datagram, clock_->now()) : events.rtp(datagram, clock_->now(), seen);
  }

  const Events events;
  std::atomic<bool> gathering = false, checking = false;
  std::atomic<std::uint16_t> peerPort = 0;

 private:
  bool send(ZarByteView datagram, bool isRtcp) {
    // False means that no peer was ever set or the path was broken. A datagram lost later still
    // counts as sent, as with UDP.
    if (peerPort == 0) return false;
    const auto peer = network_->find(peerPort);
    const auto leg = leg_ || !peer ? leg_ : peer->leg_;
    if (!peer || !leg) return true;
    // A tap sees RTP alone and drops a packet by returning false. The datagram must parse, since
    // value() throws otherwise.
    if (const auto& tap = leg_ ? leg->upward : leg->downward;
        tap && !isRtcp && !tap(ZarRtpPacketRead(datagram).value()))
      return true;
    // The headers load the link but are not delivered: a datagram of 1,000 bytes takes up 1,028,
    // and 1,000 arrive.
    constexpr std::size_t kHeaders = 28;
    (leg_ ? leg->up : leg->down)
        .send(datagram.size() + kHeaders, [network = std::weak_ptr(network_), port = peerPort.load(), isRtcp,
                                           copy = ZarBytes(datagram.begin(), datagram.end())] {
          if (const auto alive = network.lock()) alive->inject(port, copy, isRtcp);
        });
    return true;
  }

  const std::shared_ptr<Network> network_;
  const std::uint16_t port_;
  const std::shared_ptr<Leg> leg_;
  const std::shared_ptr<ovra5::Clock> clock_;
  std::atomic<unsigned> starts_ = 0;
};

ZarMediaEnvironment::TransportFactory Network::transports(std::shared_ptr<Leg> leg) {
  // The factory keeps the network alive and needs it to be owned by a shared_ptr. Port 0 stands
  // for "no peer", so the counter is raised before use.
  return [self = shared_from_this(), leg](ZarMediaTransportOptions options, ZarMediaTransport::Events events) {
    const std::lock_guard guard(self->lock_);
    const auto transport = std::make_shared<Transport>(self, ++self->lastPort_, leg, options.clock, std::move(events));
    self->open_[self->lastPort_] = transport;
    return transport;
  };
}

std::shared_ptr<Network::Transport> Network::find(std::uint16_t port) const {
  const std::lock_guard guard(lock_);
  const auto found = open_.find(port);
  return found == open_.end() ? nullptr : found->second.lock();
}

// Gives a snapshot with shares, so that callers can run callbacks without the lock; those may open
// or stop transports, which take it.
std::vector<std::shared_ptr<Network::Transport>> Network::all() const {
  std::vector<std::shared_ptr<Transport>> transports;
  const std::lock_guard guard(lock_);
  for (const auto& [port, weak] : open_)
    if (auto transport = weak.lock()) transports.push_back(std::move(transport));
  return transports;
}

void Network::finishGathering(bool ok) {
  // After a failure the flag stays set, so connect() goes on refusing the transport.
  for (const auto& transport : all())
    if (transport->gathering.exchange(!ok)) transport->events.gathered(ok);
}

void Network::finishChecks(bool ok) {
  for (const auto& transport : all())
    if (transport->checking.exchange(false)) transport->events.connected(ok);
}

void Network::breakPaths() {
  // Clearing the port first makes sends fail from then on, and exchange() reports each break once.
  for (const auto& transport : all())
    if (transport->peerPort.exchange(0) != 0 && transport->events.failed) transport->events.failed(ECONNRESET);
}

// Reaches the receiver directly, past links and taps. A port that has closed meanwhile swallows
// the datagram.
void Network::inject(std::uint16_t port, ZarByteView datagram, bool isRtcp, std::optional<ovra5::Clock::Time> seen) {
  if (const auto transport = find(port)) transport->deliver(datagram, isRtcp, seen);
}

std::size_t Network::countOpen() const { return all().size(); }

}  // namespace test
