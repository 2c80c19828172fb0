// A media transport on this machine that keeps its events.
#pragma once

#include <mutex>

#include "base/timer/timerservice.h"
#include "base/zarnet/sockets.h"
#include "tests/kit/wait.h"
#include "zar/rtp/packet.h"
#include "zar/rtp/transport/mediatransport.h"
#include "zar/srtp/srtp.h"

namespace test {

class MediaEnd {
 public:
  using Result = ZarMediaTransport::Result;

  struct Events {
    std::vector<bool> gathered, connected;
    std::vector<int> failed;
    std::vector<ZarBytes> rtp, rtcp;
  };

  explicit MediaEnd(ZarMediaTransportOptions options = {}, std::function<void()> onEvent = {}) : onEvent_(onEvent) {
    if (!options.clock) options.clock = ovra5::TimerService::instance();
    transport = ZarMediaTransportConstruct(
        options, {[this](bool ok) { note(events_.gathered, ok); }, [this](bool ok) { note(events_.connected, ok); },
                  [this](ZarByteView packet, auto, auto) { note(events_.rtp, ZarBytes(packet.begin(), packet.end())); },
                  [this](ZarByteView packet, auto) { note(events_.rtcp, ZarBytes(packet.begin(), packet.end())); },
                  [this](int error) { note(events_.failed, error); }});
  }
  ~MediaEnd() { transport.reset(); }

  ZarLocalAddress direct(std::uint16_t firstPort = 0, std::uint16_t lastPort = 0) const {
    return {{udp, "127.0.0.1", 0, nullptr}, firstPort, lastPort};
  }

  /// Returns when the gathering has ended.
  bool gather(const std::vector<ZarLocalAddress>& addresses, std::optional<ZarSrtpKey> key = ZarSrtpKeyGenerate()) {
    const std::size_t before = events().gathered.size();
    const Result result = transport->start(addresses, std::move(key));
    return result == Result::Done ||
           (result == Result::Pending && await(&Events::gathered, before + 1) && events().gathered.back());
  }

  Events events() const {
    const std::lock_guard guard(lock_);
    return events_;
  }

  template <class List>
  bool await(List Events::*list, std::size_t count = 1) const {
    return waitFor(
        [&] {
          const std::lock_guard guard(lock_);
          return (events_.*list).size() >= count;
        },
        std::chrono::seconds(20));
  }

  /// A new packet of each kind arrives there as it was sent.
  bool reaches(MediaEnd& other) {
    const ZarBytes rtp = nextRtp(), rtcp{0x80, 201, 0, 1, 0, 0, 0, rtp[3]};
    return transport->sendRtp(rtp) && transport->sendRtcp(rtcp) && waitFor([&] {
             const Events events = other.events();
             return !events.rtp.empty() && events.rtp.back() == rtp && !events.rtcp.empty() &&
                    events.rtcp.back() == rtcp;
           });
  }

  /// Of a length that a stream must pad.
  ZarBytes nextRtp() {
    return ZarRtpPacketWrite({{false, 96, ++sequence_, 1, 2}, ZarPayloadConstruct(ZarBytes(1101, 3))});
  }

  const std::shared_ptr<ZarSocketEngine> engine = ZarSocketEngineConstruct();
  const std::shared_ptr<ZarTransport> udp = ZarUdpTransportConstruct(engine), tcp = ZarTcpTransportConstruct(engine);
  std::shared_ptr<ZarMediaTransport> transport;

 private:
  template <class Value>
  void note(std::vector<Value>& list, Value value) {
    if (onEvent_) onEvent_();
    const std::lock_guard guard(lock_);
    list.push_back(std::move(value));
  }

  const std::function<void()> onEvent_;
  mutable std::mutex lock_;
  Events events_;
  std::uint16_t sequence_ = 65533;
};

/// True when both have reported their connection.
inline bool connect(MediaEnd& one, MediaEnd& other, bool otherControlsToo = false) {
  const std::size_t ones = one.events().connected.size(), others = other.events().connected.size();
  return other.transport->connect(one.transport->local(), otherControlsToo) == MediaEnd::Result::Pending &&
         one.transport->connect(other.transport->local(), true) == MediaEnd::Result::Pending &&
         one.await(&MediaEnd::Events::connected, ones + 1) && other.await(&MediaEnd::Events::connected, others + 1) &&
         one.events().connected.back() && other.events().connected.back();
}

}  // namespace test
