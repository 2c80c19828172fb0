/*
 * Keeps one pending call on the clock and the number of its arming, both under one mutex. `arm`
 * and a successful `stop` raise the number, and an expiry goes on only if its own still matches.
 */
#include "base/timer/timercore.h"

namespace ovra5 {

bool TimerCore::start(Clock::Time due, Expiry expiry) {
  std::lock_guard lock(mutex_);
  if (running_) return false;
  arm(due, expiry);
  running_ = true;
  return true;
}

bool TimerCore::restart(Clock::Time due, Expiry expiry) {
  std::lock_guard lock(mutex_);
  if (running_) arm(due, expiry);
  return running_;
}

bool TimerCore::stop() {
  Expiry dropped;
  std::lock_guard lock(mutex_);
  if (!running_) return false;
  running_ = false;
  // `cancel` can't take back a call that has already begun; the new number makes that one return
  // early in `expire`.
  ++arming_;
  clock->cancel(taskId_);
  dropped.swap(expiry_);
  return true;
}

bool TimerCore::isRunning() const {
  std::lock_guard lock(mutex_);
  return running_;
}

bool TimerCore::continueRun(std::uint64_t arming, Clock::Time due, Expiry expiry) {
  std::lock_guard lock(mutex_);
  if (arming != arming_) return false;
  arm(due, expiry);
  return true;
}

bool TimerCore::endRun(std::uint64_t arming) {
  std::lock_guard lock(mutex_);
  if (arming != arming_) return false;
  running_ = false;
  return true;
}

/// Puts the previous callback into `expiry`, so that it is destroyed after unlocking.
void TimerCore::arm(Clock::Time due, Expiry& expiry) {
  clock->cancel(taskId_);
  const std::uint64_t arming = ++arming_;
  taskId_ = clock->callAt(due, [weak = weak_from_this(), arming] {
    if (const auto core = weak.lock()) core->expire(arming);
  });
  expiry_.swap(expiry);
}

void TimerCore::expire(std::uint64_t arming) {
  Expiry expiry;
  {
    std::lock_guard lock(mutex_);
    if (arming != arming_) return;
    expiry.swap(expiry_);
  }
  // Called without the lock, since the callback may come back through `endRun`, `continueRun` or
  // `restart`, which take the same mutex.
  expiry(arming);
}

}  // namespace ovra5
