#include "platform/power/power.h"

#include <condition_variable>
#include <ctime>
#include <mutex>
#include <thread>
#include <utility>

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
  // Only the first clock goes on during sleep. Read again when the reading took so long that it would pass for one.
  while (true) {
    const auto before = read(CLOCK_MONOTONIC), sinceBoot = read(CLOCK_BOOTTIME), after = read(CLOCK_MONOTONIC);
    if (after - before < std::chrono::milliseconds(100)) return sinceBoot - after;
  }
}

struct ZarPowerMonitor {
  ~ZarPowerMonitor() {
    thread.request_stop();
    if (thread.get_id() == std::this_thread::get_id()) thread.detach();
  }

  std::jthread thread;
};

std::shared_ptr<ZarPowerMonitor> ZarPowerMonitorConstruct(std::function<void()> woken,
                                                          std::function<std::chrono::nanoseconds()> timeAsleep,
                                                          std::chrono::milliseconds interval) {
  auto monitor = std::make_shared<ZarPowerMonitor>();
  monitor->thread = std::jthread([=, known = timeAsleep()](std::stop_token stop) mutable {
    std::mutex lock;
    std::unique_lock guard(lock);
    std::condition_variable_any stopped;
    while (!stopped.wait_for(guard, stop, interval, [&] { return stop.stop_requested(); })) {
      const auto now = timeAsleep();
      if (now - std::exchange(known, now) >= kShortestSleep) woken();
    }
  });
  return monitor;
}
