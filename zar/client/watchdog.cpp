#include "zar/client/watchdog.h"

#include <atomic>
#include <cstdint>
#include <mutex>

// A callback that is later than this means that the process stood still, as when its computer slept. Packets that came
// meanwhile are still unread, so the interval begins anew.
constexpr std::chrono::seconds kStandstill{2};

// A reset only notes the time. The one pending call of the clock looks at it, and goes back to sleep when it is early.
struct ZarWatchdog : std::enable_shared_from_this<ZarWatchdog> {
  std::shared_ptr<ovra5::Clock> clock;
  std::chrono::nanoseconds interval{};
  std::function<void()> expired;
  std::atomic<ovra5::Clock::Time> lastReset{};

  std::mutex lock;
  bool enabled = true, running = false;
  std::uint64_t run = 0;  // counts the stops, so that a callback from before one is ignored
  ovra5::Clock::Time wakeUp{};
  ovra5::Clock::TaskId task;

  ~ZarWatchdog() { clock->cancel(task); }

  void sleep() {
    wakeUp = lastReset.load() + interval;
    task = clock->callAt(wakeUp, [weak = weak_from_this(), number = run] {
      if (const auto self = weak.lock(); self && self->expireOrSleep(number)) self->expired();
    });
  }

  bool expireOrSleep(std::uint64_t number) {
    const std::lock_guard guard(lock);
    if (number != run) return false;
    const auto now = clock->now();
    if (now > wakeUp + kStandstill) lastReset = now;
    running = now < lastReset.load() + interval;
    if (running) sleep();
    return !running;
  }

  void halt() {
    running = false;
    ++run;
    clock->cancel(task);
  }
};

std::shared_ptr<ZarWatchdog> ZarWatchdogConstruct(std::shared_ptr<ovra5::Clock> clock,
                                                  std::chrono::nanoseconds interval, std::function<void()> expired) {
  auto watchdog = std::make_shared<ZarWatchdog>();
  watchdog->clock = std::move(clock);
  watchdog->interval = interval;
  watchdog->expired = std::move(expired);
  return watchdog;
}

void ZarWatchdogStart(ZarWatchdog& watchdog) {
  const std::lock_guard guard(watchdog.lock);
  if (!watchdog.enabled || watchdog.running) return;
  watchdog.running = true;
  ZarWatchdogReset(watchdog);
  watchdog.sleep();
}

void ZarWatchdogStop(ZarWatchdog& watchdog) {
  const std::lock_guard guard(watchdog.lock);
  watchdog.halt();
}

void ZarWatchdogReset(ZarWatchdog& watchdog, std::chrono::nanoseconds later) {
  watchdog.lastReset.store(watchdog.clock->now() + later, std::memory_order_relaxed);
}

void ZarWatchdogDisable(ZarWatchdog& watchdog) {
  const std::lock_guard guard(watchdog.lock);
  watchdog.enabled = false;
  watchdog.halt();
}

std::chrono::nanoseconds ZarWatchdogGetInterval(const ZarWatchdog& watchdog) { return watchdog.interval; }
