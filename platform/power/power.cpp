#include "platform/power/power.h"

#include <ctime>
#include <utility>

#include "platform/thread/activity.h"

namespace {

/// Less is taken for the noise of reading two clocks.
constexpr std::chrono::seconds kShortestSleep(1);

std::chrono::nanoseconds read(clockid_t clock) {
  timespec time{};
  clock_gettime(clock, &time);
  return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

}  // namespace

std::chrono::nanoseconds ZarPowerGetTimeAsleep() {
  // CLOCK_BOOTTIME goes on during sleep, CLOCK_MONOTONIC doesn't. A delay between the readings would distort the
  // difference, so they are then repeated.
  while (true) {
    const auto before = read(CLOCK_MONOTONIC), sinceBoot = read(CLOCK_BOOTTIME), after = read(CLOCK_MONOTONIC);
    if (after - before < std::chrono::milliseconds(100)) return sinceBoot - after;
  }
}

struct ZarPowerMonitor {
  const std::unique_ptr<ZarActivity> watching;
};

std::shared_ptr<ZarPowerMonitor> ZarPowerMonitorConstruct(std::function<void(std::chrono::nanoseconds)> woken,
                                                          std::function<std::chrono::nanoseconds()> timeAsleep,
                                                          std::chrono::milliseconds interval) {
  const auto watch = [=, known = timeAsleep()](ZarWaiter& waiter) mutable {
    while (waiter.sleepUntil(std::chrono::steady_clock::now() + interval)) {
      const auto now = timeAsleep(), slept = now - std::exchange(known, now);
      if (slept >= kShortestSleep) woken(slept);
    }
  };
  return std::shared_ptr<ZarPowerMonitor>(new ZarPowerMonitor{ZarStartThread("kt-power", watch)});
}
