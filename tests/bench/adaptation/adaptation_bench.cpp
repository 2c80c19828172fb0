// What media adaptation adds to the way of a packet, each beside the least that such a step could cost.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <deque>
#include <mutex>
#include <unordered_map>
#include <utility>

#include "tests/kit/manualclock.h"
#include "zar/mediapayload/aba.h"
#include "zar/rateshaper/bandwidthmanager.h"
#include "zar/rtp/rtcp/session.h"

using namespace std::chrono_literals;

namespace {

std::size_t allocations = 0;

/// Runs the step once to warm up, then measures it and counts what it allocates.
void measure(benchmark::State& state, std::int64_t items, const auto& step) {
  step();
  const std::size_t before = allocations;
  for (auto _ : state) step();
  const std::size_t made = allocations - before;
  state.SetItemsProcessed(state.iterations() * items);
  state.counters["allocations_per_step"] = static_cast<double>(made) / static_cast<double>(state.iterations());
}

/// A stepped clock for one timer. Unlike the tests' it allocates nothing, as the real one doesn't.
class OneTimerClock : public ovra5::Clock {
 public:
  Time now() const override { return now_; }
  TaskId callAt(Time due, Task task) override {
    task_ = std::move(task);
    return taskId_ = {due, taskId_.number + 1};
  }
  bool cancel(const TaskId& id) override { return id == taskId_ && std::exchange(task_, nullptr); }

  void advance(std::chrono::milliseconds step) {
    const Time target = now_ + step;
    while (task_ && taskId_.due <= target) {
      now_ = std::max(now_, taskId_.due);
      std::exchange(task_, nullptr)();
    }
    now_ = target;
  }

 private:
  Time now_{1h};
  TaskId taskId_;
  Task task_;
};

// A step is one waking of the timer, whatever the number of its packets.
void ShaperFeedAndRelease(benchmark::State& state) {
  const auto clock = std::make_shared<OneTimerClock>();
  std::int64_t sent = 0, fed = 0;
  const auto shaper = ZarRateShaperConstruct(clock, kZarBandwidthManagerMediaConfig[1],
                                             {.send = [&](auto&, auto) { return ++sent > 0; }});
  ZarRateShaperSetAvailableBandwidth(*shaper, UINT32_MAX);
  ZarRateShaperRegisterThreshold(*shaper, ZarRateShaperThreshold::Frames, 2, [](auto, auto, bool) {});
  const auto handle = std::make_shared<int>();
  measure(state, state.range(0), [&] {
    for (int i = 0; i < state.range(0); ++i)
      ZarRateShaperFeedPacket(*shaper, {handle, 1200, 0, static_cast<std::uint16_t>(++fed), 1, 1},
                              ZarRateShaperQueue::Norm);
    clock->advance(5ms);
  });
  if (fed - sent > state.range(0)) state.SkipWithError("packets were left");
}
BENCHMARK(ShaperFeedAndRelease)->Arg(10)->Arg(1000);

void LockedDeque(benchmark::State& state) {
  std::mutex lock;
  std::deque<ZarRateShaperPacket> queue;
  const auto handle = std::make_shared<int>();
  measure(state, state.range(0), [&] {
    for (int i = 0; i < state.range(0); ++i) {
      const std::lock_guard guard(lock);
      queue.push_back({handle, 1200});
    }
    for (int i = 0; i < state.range(0); ++i) {
      const std::lock_guard guard(lock);
      benchmark::DoNotOptimize(queue.front());
      queue.pop_front();
    }
  });
}
BENCHMARK(LockedDeque)->Arg(10)->Arg(1000);

void RtcpAndAbaPerReceivedPacket(benchmark::State& state) {
  const auto clock = std::make_shared<test::ManualClock>();
  const auto session = ZarRtcpSessionConstruct(clock, {}, {});
  ZarRtcpSessionSetLocalReceiver(*session, 1);
  const auto aba = ZarAbaConstruct(clock, "", [&](const auto& feedback) { ZarAbaFeedbackSend(feedback, *session); });
  ZarRtpHeader header{.ssrc = 7};
  ZarAbaPacket packet{{40'000, 0}, 0, 1, clock->now()};
  const auto step = [&] {
    ++header.sequence;
    ++*packet.sessionSequence;
    packet.timing.sendTimestamp += 1000;
    packet.arrival += 1ms;
    ZarRtcpSessionRtpReceived(*session, header, packet.arrival, 90'000);
    ZarAbaRtpPacketReceived(*aba, packet, 9'600'000);
  };
  for (int i = 0; i < 2000; ++i) step();
  ZarRtcpSessionSetNackWindow(*session, 7, 1024);
  measure(state, 1, step);
}
BENCHMARK(RtcpAndAbaPerReceivedPacket);

void LockedHashLookUp(benchmark::State& state) {
  std::mutex lock;
  std::unordered_map<std::uint32_t, int> members{{7, 0}};
  measure(state, 1, [&] {
    const std::lock_guard guard(lock);
    benchmark::DoNotOptimize(++members.find(7)->second);
  });
}
BENCHMARK(LockedHashLookUp);

ZarBytes reportWithDescription() {
  ZarBytes datagram;
  ZarRtcpSubpacketWritePacket(ZarRtcpSr{.ssrc = 1, .blocks = {{2}, {3}}}, datagram);
  ZarRtcpSubpacketWritePacket(ZarRtcpSdes{{{1, {{ZarRtcpSdesType::Cname, std::string(40, 'x')}}}}}, datagram);
  return datagram;
}

void ParseSrWithSdes(benchmark::State& state) {
  const ZarBytes datagram = reportWithDescription();
  ZarRtcpPacket packet;
  measure(state, 1, [&] { benchmark::DoNotOptimize(ZarRtcpPacketAssignFromBuffer(packet, datagram)); });
}
BENCHMARK(ParseSrWithSdes);

void CopySrWithSdes(benchmark::State& state) {
  const ZarBytes datagram = reportWithDescription();
  ZarBytes copy;
  measure(state, 1, [&] {
    copy = datagram;
    benchmark::DoNotOptimize(copy.data());
    benchmark::ClobberMemory();
  });
}
BENCHMARK(CopySrWithSdes);

}  // namespace

[[gnu::noinline]] void* operator new(std::size_t size) {
  ++allocations;
  void* const memory = std::malloc(size);
  return memory ? memory : throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
