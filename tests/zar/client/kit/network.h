// Media transports that meet in memory, on any clock. Each client has a leg of its own to the middle of the network,
// where a router sits. There is no ICE and no SRTP here.
#pragma once

#include <atomic>
#include <climits>
#include <map>
#include <memory>
#include <mutex>

#include "tests/kit/simulatedlink.h"
#include "zar/mediapayload/connection/environment.h"
#include "zar/rtp/packet.h"

namespace test {

struct Leg {
  explicit Leg(ovra5::Clock& clock, unsigned seed = 1)
      : up(clock, {.delay = std::chrono::milliseconds(10)}, 2 * seed),
        down(clock, {.delay = std::chrono::milliseconds(10)}, 2 * seed + 1) {}

  SimulatedLink up, down;
  /// See each RTP packet before it enters the link; false loses it.
  std::function<bool(const ZarRtpPacket&)> upward, downward;
  /// Its transports wait for `Network::finishGathering`.
  bool gathersSlowly = false;
  /// Their checks wait for `Network::finishChecks`.
  bool checksSlowly = false;
  /// This many more transports find a port; the others refuse to start.
  std::atomic<int> freePorts = INT_MAX;
  std::atomic<int> dscp = -1;  ///< the last that one of them was given
  std::atomic<int> endedStreams = 0;
};

class Network : public std::enable_shared_from_this<Network> {
 public:
  /// Makes transports of this leg, or without one those of the router in the middle.
  ZarMediaEnvironment::TransportFactory transports(std::shared_ptr<Leg> leg = nullptr);

  /// Without candidates they refuse to connect until they have gathered anew.
  void finishGathering(bool ok = true);
  void finishChecks(bool ok);
  /// Of all who are connected.
  void breakPaths();
  /// Delivers a datagram to the transport with this port. `seen`: when it reached this computer.
  void inject(std::uint16_t port, ZarByteView datagram, bool isRtcp, std::optional<ovra5::Clock::Time> seen = {});
  /// The transports that haven't been stopped.
  std::size_t countOpen() const;

 private:
  class Transport;
  std::shared_ptr<Transport> find(std::uint16_t port) const;
  std::vector<std::shared_ptr<Transport>> all() const;

  mutable std::mutex lock_;
  std::map<std::uint16_t, std::weak_ptr<Transport>> open_;
  std::uint16_t lastPort_ = 0;
};

}  // namespace test
