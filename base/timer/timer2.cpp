/*
 * Turns expiries of the core into a signal. Each expiry carries its due time, and `expired` arms
 * the next one or ends the run before it calls the slots.
 */
#include "base/timer/timer2.h"

#include <boost/signals2/signal.hpp>

#include "base/timer/timercore.h"

namespace ovra5 {

struct Timer2::Signal : boost::signals2::signal<void()> {};

boost::shared_ptr<Timer2> Timer2::createTimer(std::chrono::milliseconds interval, bool repeat,
                                              std::shared_ptr<Clock> clock) {
  // A grid needs a width.
  if (repeat && interval.count() < 1) interval = std::chrono::milliseconds(1);
  return boost::shared_ptr<Timer2>(new Timer2(interval, repeat, std::move(clock)));
}

Timer2::Timer2(std::chrono::milliseconds interval, bool repeat, std::shared_ptr<Clock> clock)
    : interval_(interval),
      repeat_(repeat),
      core_(std::make_shared<TimerCore>(std::move(clock))),
      signal_(std::make_unique<Signal>()) {}

Timer2::~Timer2() { core_->stop(); }

boost::signals2::connection Timer2::connect(const std::function<void()>& slot) { return signal_->connect(slot); }

void Timer2::start() {
  const auto due = core_->clock->now() + interval_;
  core_->start(due, expiryAt(due));
}

void Timer2::stop() { core_->stop(); }
bool Timer2::isRunning() const { return core_->isRunning(); }

std::function<void(std::uint64_t)> Timer2::expiryAt(Clock::Time due) {
  return [weak = weak_from_this(), due](std::uint64_t arming) {
    // The lock keeps the timer alive while its slots run, even if one of them drops the last other
    // reference.
    if (const auto timer = weak.lock()) timer->expired(arming, due);
  };
}

void Timer2::expired(std::uint64_t arming, Clock::Time due) {
  if (repeat_) {
    const auto now = core_->clock->now();
    // The remainder is the lateness past the latest grid point, so missed intervals drop out: with
    // interval 100, due 1000 and now 1250, next is 1250 - 50 + 100 = 1300.
    const auto next = now - (now - due) % interval_ + interval_;
    if (!core_->continueRun(arming, next, expiryAt(next))) return;
  } else if (!core_->endRun(arming)) {
    return;
  }
  (*signal_)();
}

}  // namespace ovra5
