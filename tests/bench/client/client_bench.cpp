// Packets of 1,100 bytes through the media session, beside what no session could do without: SRTP and one datagram.
//
// The session's transport here does just that, on the calling thread, so the difference is the session's own work. The
// clock is stepped as for 80 Mbit/s, which lets the shaper, the reports and the estimator run as they would.
#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <unistd.h>

#include "tests/zar/client/kit/meeting.h"
#include "tests/zar/client/kit/scriptedmembership.h"
#include "zar/codecs/encoder.h"
#include "zar/mediapayload/extension.h"
#include "zar/srtp/srtp.h"

namespace {

constexpr int kPacketsPerMillisecond = 9;
constexpr std::uint32_t kRemoteSsrc = 10;
const ZarPayload kPayload = ZarPayloadConstruct(ZarBytes(kZarLargestPayload, 7));

// A socket that sends to itself under SRTP.
class Wire {
 public:
  Wire() {
    socklen_t size = sizeof address_;
    if (bind(socket_, name(), size) || getsockname(socket_, name(), &size)) throw std::runtime_error("no socket");
  }
  ~Wire() { close(socket_); }

  void send(ZarByteView packet) {
    buffer_.assign(packet.begin(), packet.end());
    ZarSrtpProtect(*out_, ZarSrtpPacketKind::Rtp, buffer_);
    sendto(socket_, buffer_.data(), buffer_.size(), 0, name(), sizeof address_);
    ++sent;
  }

  ZarByteView receive() {
    buffer_.resize(1500);
    buffer_.resize(recv(socket_, buffer_.data(), buffer_.size(), 0));
    if (!ZarSrtpUnprotect(*in_, ZarSrtpPacketKind::Rtp, buffer_)) throw std::runtime_error("not authentic");
    return buffer_;
  }

  std::int64_t sent = 0;

 private:
  sockaddr* name() { return reinterpret_cast<sockaddr*>(&address_); }

  const int socket_ = socket(AF_INET, SOCK_DGRAM, 0);
  sockaddr_in address_{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
  const ZarSrtpKey key_ = ZarSrtpKeyGenerate();
  const std::shared_ptr<ZarSrtp> out_ = ZarSrtpConstruct(key_, ZarSrtpDirection::Send);
  const std::shared_ptr<ZarSrtp> in_ = ZarSrtpConstruct(key_, ZarSrtpDirection::Receive);
  ZarBytes buffer_;
};

struct WireTransport final : ZarMediaTransport {
  explicit WireTransport(Wire& wire) : wire(wire) {}
  Result start(const std::vector<ZarLocalAddress>&, std::optional<ZarSrtpKey>) override { return Result::Done; }
  ZarMediaEnd local() const override { return {}; }
  Result connect(const ZarMediaEnd&, bool) override { return Result::Done; }
  bool sendRtp(ZarByteView packet) override { return wire.send(packet), true; }
  bool sendRtcp(ZarByteView) override { return true; }
  void endStream(std::uint32_t) override {}
  void setDscp(int) override {}
  void ensureBuffers(std::size_t, std::size_t) override {}
  std::optional<ZarMediaPath> path(int) const override { return {}; }
  void stop() override {}

  Wire& wire;
};

// A room that sends one camera and expects one.
struct Room {
  struct Membership : test::ScriptedMembership {
    bool startMedia(const ZarSessionCapabilities& capabilities) override { return offer = capabilities, true; }
    ZarSessionCapabilities offer;
  };

  Room() {
    auto& plugIns = ZarUserMediaEndpointGetCodecPlugIns(*ann.endpoint);
    plugIns.setEncoder("VP8", [&, filler = plugIns.find("VP8").encoder](auto& codec, bool isShare, auto given) {
      return filler(codec, isShare, sink = given);
    });
    auto& far = *membership->room();
    far.joined();
    ZarRoomEnableMedia(*room, {ann.connections.front()});
    ann.share(std::bind_front(ZarRoomCreateLocalSource, std::ref(*room)), "camera");
    far.reflectorAcquired({});
    far.remoteCapabilities(membership->offer);
    far.mediaEnabled();
    far.participantsChanged({{"bob"}}, {}, {});
    far.rosterChanged({{"bob", {}, {}, {{.type = ZAR_SOURCETYPE_InteractiveVideo, .streams = {{kRemoteSsrc}}}}}}, {},
                      {});
    far.showSource("1", std::nullopt);
  }

  void step(std::int64_t packet) {
    if (packet % kPacketsPerMillisecond == 0) clock->advance(std::chrono::milliseconds(1));
  }

  Wire wire;
  ZarMediaTransport::Events events;
  std::weak_ptr<ZarEncoderSink> sink;
  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  test::Person ann{{"ann", {.clock = clock, .transports = [this](auto, auto given) {
                              events = given;
                              return std::make_shared<WireTransport>(wire);
                            }}}};
  const std::shared_ptr<Membership> membership = std::make_shared<Membership>();
  const std::shared_ptr<ZarRoom> room = ZarRoomConstruct(ann.endpoint, membership, {});
};

ZarBytes datagram(std::int64_t number) {
  ZarRtpPacket packet{
      {false, 96, static_cast<std::uint16_t>(number), static_cast<std::uint32_t>(number * 10), kRemoteSsrc}, kPayload};
  const ZarRtpTiming timing{50'000, static_cast<std::uint32_t>(number / kPacketsPerMillisecond * 1000)};
  ZarRtpExtensionHeaderWrite({timing, number & 0xFFFFFF}, {6, 7}, packet.header.extension.emplace().bytes);
  return ZarRtpPacketWrite(packet);
}

void SendBare(benchmark::State& state) {
  Wire wire;
  for (auto _ : state) wire.send(datagram(wire.sent));
  state.SetItemsProcessed(wire.sent);
}

// From the encoder's sink through cache and shaper to the socket.
void SendThroughSession(benchmark::State& state) {
  Room room;
  const auto sink = room.sink.lock();
  std::int64_t count = 0;
  for (auto _ : state) {
    const bool first = count % 30 == 0;
    sink->send({.payload = kPayload,
                .timestampStep = first ? 300u : 0,
                .firstOfFrame = first,
                .cacheable = true,
                .dropCategory = 1});
    room.step(++count);
  }
  state.SetItemsProcessed(room.wire.sent);
  state.counters["unsent"] = count - room.wire.sent;
}

// Both of these also pay for sending, which SendBare measures.
void ReceiveBare(benchmark::State& state) {
  Wire wire;
  for (auto _ : state) {
    wire.send(datagram(wire.sent));
    benchmark::DoNotOptimize(wire.receive());
  }
  state.SetItemsProcessed(wire.sent);
}

// From the socket to the decoder.
void ReceiveThroughSession(benchmark::State& state) {
  Room room;
  for (auto _ : state) {
    room.wire.send(datagram(room.wire.sent));
    room.events.rtp(room.wire.receive(), room.clock->now(), std::nullopt);
    room.step(room.wire.sent);
  }
  const auto source = ZarRemoteParticipantGetRemoteSources(*ZarRoomGetParticipants(*room.room).at(0)).at(0);
  state.SetItemsProcessed(ZarRemoteSourceGetStatistics(*source)->packetsReceived);
}

BENCHMARK(SendBare);
BENCHMARK(SendThroughSession);
BENCHMARK(ReceiveBare);
BENCHMARK(ReceiveThroughSession);

}  // namespace
