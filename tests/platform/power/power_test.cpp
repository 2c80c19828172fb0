#include "platform/power/power.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>

#include "tests/kit/wait.h"

using namespace std::chrono_literals;

TEST(PowerMonitor, TellsEachSleepOnceAndNoNoise) {
  std::atomic<std::chrono::nanoseconds> asleep{1h}, slept{0ns};
  std::atomic<int> reads = 0, woken = 0;
  const auto monitor =
      ZarPowerMonitorConstruct([&](auto time) { slept = time, ++woken; }, [&] { return ++reads, asleep.load(); }, 1ms);
  for (const auto& [more, expected] : {std::pair{5ms, 0}, {30'000ms, 1}, {0ms, 1}, {2'000ms, 2}}) {
    asleep = asleep.load() + more;
    ASSERT_TRUE(test::waitFor([&, seen = reads + 3] { return reads >= seen; }));
    EXPECT_EQ(woken, expected);
    if (more >= 1s) {
      EXPECT_EQ(slept.load(), more);
    }
  }
}

TEST(PowerMonitor, IsDroppedThoughItsListenerHangs) {
  const auto begun = std::make_shared<std::promise<void>>(), release = std::make_shared<std::promise<void>>();
  const auto hang = [=](auto) {
    begun->set_value();
    release->get_future().wait();
  };
  auto monitor = ZarPowerMonitorConstruct(
      hang, [asleep = 0h]() mutable { return asleep += 1h; }, 1ms);
  begun->get_future().wait();
  monitor = nullptr;
  release->set_value();
}
