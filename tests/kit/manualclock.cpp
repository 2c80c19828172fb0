#include "tests/kit/manualclock.h"

#include <algorithm>

namespace test {

ovra5::Clock::Time ManualClock::now() const {
  std::lock_guard lock(mutex_);
  return now_;
}

ovra5::Clock::TaskId ManualClock::callAt(Time due, Task task) {
  std::lock_guard lock(mutex_);
  return tasks_.add(due, std::move(task));
}

bool ManualClock::cancel(const TaskId& id) {
  Task dropped;
  std::lock_guard lock(mutex_);
  dropped = tasks_.remove(id);
  return dropped != nullptr;
}

void ManualClock::advance(std::chrono::milliseconds step) {
  std::unique_lock lock(mutex_);
  const Time target = now_ + step;
  for (auto next = tasks_.first(); next && next->due <= target; next = tasks_.first()) {
    now_ = std::max(now_, next->due);
    Task task = tasks_.remove(*next);
    lock.unlock();
    task();
    task = nullptr;
    lock.lock();
  }
  now_ = std::max(now_, target);
}

void ManualClock::stall(std::chrono::milliseconds step) {
  std::lock_guard lock(mutex_);
  now_ += step;
}

}  // namespace test
