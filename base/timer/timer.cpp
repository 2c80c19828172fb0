/*
 * Wraps a one-shot core: a callback given to `start` ends its own run on return, while one given
 * to `restart` leaves the run open until `stop`.
 */
#include "base/timer/timer.h"

#include "base/timer/timercore.h"

namespace ovra5::unsafe {
namespace {

/// Ends the run also when the callback throws.
struct RunEnd {
  const std::weak_ptr<TimerCore>& core;
  const std::uint64_t arming;
  ~RunEnd() {
    if (const auto timer = core.lock()) timer->endRun(arming);
  }
};

}  // namespace

Timer::Timer(std::shared_ptr<Clock> clock) : core_(std::make_shared<TimerCore>(std::move(clock))) {}
Timer::~Timer() { core_->stop(); }

void Timer::start(int milliseconds, std::function<void()> callback) {
  core_->start(core_->clock->now() + std::chrono::milliseconds(milliseconds),
               [weak = std::weak_ptr(core_), callback = std::move(callback)](std::uint64_t arming) {
                 // Declared before the call, so its destructor runs after the callback; if that
                 // restarted the timer, `arming` is outdated and the run stays open.
                 const RunEnd end{weak, arming};
                 callback();
               });
}

void Timer::restart(int milliseconds, std::function<void()> callback) {
  core_->restart(core_->clock->now() + std::chrono::milliseconds(milliseconds),
                 [callback = std::move(callback)](std::uint64_t) { callback(); });
}

bool Timer::stop() { return core_->stop(); }

}  // namespace ovra5::unsafe
