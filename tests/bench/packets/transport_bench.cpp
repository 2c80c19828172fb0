// Packets of 1,200 bytes from one thread to another over SRTP: through two media transports, and through the bare
// library and system calls. Both count the processor time of both threads.

#include <arpa/inet.h>
#include <unistd.h>

#include <atomic>
#include <semaphore>
#include <thread>

#include <benchmark/benchmark.h>
#include <srtp2/srtp.h>

#include "base/bytes/bigendian.h"
#include "tests/zar/rtp/transport/mediaend.h"

using namespace std::chrono_literals;

namespace {

// Sends bursts of 32 packets on the benchmark's thread and waits after each burst until the
// receiving side has counted them all, so no more than one burst is under way. Both benchmarks
// drive the same loop and differ in what sends a packet and what reports its arrival. A semaphore
// carries the word from the receiving side back to the sending one. Ports and keys are agreed
// before the loop starts, so the setting up stays out of the figures.
constexpr int kSize = 1200, kBurst = 32;  // a burst fits the socket's buffer, so none is lost

class Bursts {
 public:
  void arrived() {
    // Releases at the 32nd arrival, the 64th and so on. One packet missing leaves the semaphore
    // closed, which run() reports after its timeout.
    if (++count_ % kBurst == 0) through_.release();
  }

  template <class Send>
  void run(benchmark::State& state, Send send) {
    ZarBytes packet = ZarRtpPacketWrite({{.ssrc = 1}, ZarPayloadConstruct(ZarBytes(kSize - kZarRtpFixedHeaderSize))});
    // KeepRunningBatch counts 32 iterations at once, so one iteration is one packet.
    for (std::uint16_t sequence = 0; state.KeepRunningBatch(kBurst);) {
      for (int i = 0; i < kBurst; ++i) {
        // Bytes 2 and 3 of an RTP header hold the sequence number in network order. It must move
        // on with each packet, as SRTP rejects a repeated one as a replay.
        ZarStoreBigEndian(&packet[2], ++sequence);
        send(packet);
      }
      if (!through_.try_acquire_for(5s)) return state.SkipWithError("a packet was lost");
    }
    state.SetItemsProcessed(state.iterations());
  }

 private:
  int count_ = 0;
  std::counting_semaphore<> through_{0};
};

void MediaTransport(benchmark::State& state) {
  // Declared first so that it is destroyed after the receiver, whose callback refers to it.
  Bursts bursts;
  test::MediaEnd sender;
  const auto udp = ZarUdpTransportConstruct(ZarSocketEngineConstruct());
  const auto receiver =
      ZarMediaTransportConstruct({ovra5::TimerService::instance()}, {.rtp = [&](auto...) { bursts.arrived(); }});
  sender.gather({sender.direct()});
  receiver->start({{{udp, "127.0.0.1", 0, nullptr}, 0}}, ZarSrtpKeyGenerate());
  receiver->connect(sender.transport->local(), false);
  sender.transport->connect(receiver->local(), true);
  sender.await(&test::MediaEnd::Events::connected);
  bursts.run(state, [&](const ZarBytes& packet) { sender.transport->sendRtp(packet); });
}
BENCHMARK(MediaTransport)->MeasureProcessCPUTime();

srtp_t bareSession(srtp_ssrc_type_t direction) {
  srtp_init();
  // Both sessions are built from this same key, without which the receiving one would reject what
  // the sending one protects.
  unsigned char key[SRTP_MAX_KEY_LEN] = {1};
  srtp_policy_t policy{};
  srtp_crypto_policy_set_aes_cm_256_hmac_sha1_80(&policy.rtp);
  policy.rtcp = policy.rtp;
  policy.ssrc.type = direction;
  policy.key = key;
  srtp_t session = nullptr;
  srtp_create(&session, &policy);
  return session;
}

void BareSrtpAndSockets(benchmark::State& state) {
  const srtp_t sending = bareSession(ssrc_any_outbound), receiving = bareSession(ssrc_any_inbound);
  const int out = socket(AF_INET, SOCK_DGRAM, 0), in = socket(AF_INET, SOCK_DGRAM, 0);
  sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
  auto* const to = reinterpret_cast<sockaddr*>(&address);
  socklen_t size = sizeof address;
  // Binding to port 0 lets the system choose; getsockname writes the chosen port into address,
  // which sendto then uses as the destination.
  if (bind(in, to, size) != 0 || getsockname(in, to, &size) != 0) return state.SkipWithError("no socket");

  Bursts bursts;
  std::thread receiver([&] {
    alignas(4) std::uint8_t packet[2048];
    for (int length; (length = static_cast<int>(recvfrom(in, packet, sizeof packet, 0, nullptr, nullptr))) > 0;)
      if (srtp_unprotect(receiving, packet, &length) == srtp_err_status_ok) bursts.arrived();
  });
  bursts.run(state, [&](ZarBytes& packet) {
    // Set anew for each packet, since srtp_protect raises it by the 10 bytes of the tag, from
    // 1,200 to 1,210.
    int length = kSize;
    // The tag is written behind the packet, so the room must be there beforehand. Only the first
    // call makes the buffer grow.
    packet.resize(kSize + SRTP_MAX_TRAILER_LEN);
    srtp_protect(sending, packet.data(), &length);
    sendto(out, packet.data(), length, 0, to, size);
  });
  // Makes recvfrom return 0, which ends the thread's loop. The join has to come before the closing
  // and freeing below, because the thread uses both the socket and the session.
  shutdown(in, SHUT_RD);
  receiver.join();
  for (const int descriptor : {in, out}) close(descriptor);
  for (const srtp_t session : {sending, receiving}) srtp_dealloc(session);
}
BENCHMARK(BareSrtpAndSockets)->MeasureProcessCPUTime();

}  // namespace
