// A program of its own, since it replaces the allocator.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <semaphore>

#include "base/timer/timerservice.h"
#include "zar/rateshaper/bandwidthmanager.h"

using namespace std::chrono_literals;

namespace {

// Atomic, since the test's thread and the timer's thread both allocate. It is initialised at
// compile time, so allocations made before main are counted correctly too.
std::atomic<int> allocations = 0;

TEST(RateShaper, OnTheRealClockAllocatesNothingOnceItRuns) {
  constexpr int kWarm = 5, kPackets = 50;
  int sent = 0, whenWarm = 0, atTheEnd = 0;
  std::binary_semaphore done(0);
  std::shared_ptr<ZarRateShaper> shaper;
  // Each send feeds the next packet, so one is under way at a time. Its 10,000 bits take 10 ms at
  // 1 Mbit/s, and 50 of them about half a second.
  const auto feed = [&] { ZarRateShaperFeedPacket(*shaper, {.length = 1250}, ZarRateShaperQueue::Norm); };
  const auto send = [&](auto&, auto) {
    if (++sent == kWarm) whenWarm = allocations;
    if (sent < kPackets) {
      feed();
    } else {
      atTheEnd = allocations;
      // The release also publishes the plain integers written on the timer's thread; the test
      // reads them only after acquiring.
      done.release();
    }
    return true;
  };
  shaper = ZarRateShaperConstruct(std::make_shared<ovra5::TimerService>(), kZarBandwidthManagerMediaConfig[1], {send});
  ZarRateShaperSetAvailableBandwidth(*shaper, 1'000'000);  // a waking for each packet
  feed();
  ASSERT_TRUE(done.try_acquire_for(60s));
  // Without this, a counter that never moved would satisfy the comparison below.
  EXPECT_GT(whenWarm, 0);
  EXPECT_EQ(atTheEnd, whenWarm);
}

}  // namespace

[[gnu::noinline]] void* operator new(std::size_t size) {
  ++allocations;
  void* const memory = std::malloc(size);
  return memory ? memory : throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }

// Memory resources ask for these.
[[gnu::noinline]] void* operator new(std::size_t size, std::align_val_t alignment) {
  ++allocations;
  void* memory = nullptr;
  // posix_memalign demands an alignment of at least the size of a pointer, so a smaller one is
  // raised: 4 becomes 8 where pointers have 8 bytes.
  const bool given = posix_memalign(&memory, std::max(static_cast<std::size_t>(alignment), sizeof memory), size) == 0;
  return given ? memory : throw std::bad_alloc();
}
// Memory from posix_memalign goes back through free, like that from malloc.
[[gnu::noinline]] void operator delete(void* memory, std::align_val_t) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, std::size_t, std::align_val_t) noexcept { std::free(memory); }
