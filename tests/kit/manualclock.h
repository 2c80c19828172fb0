// A clock that stands still until the test moves it. Give it to what takes a Clock.
#pragma once

#include <mutex>

#include "base/timer/duetasks.h"

namespace test {

class ManualClock : public ovra5::Clock {
 public:
  Time now() const override;
  TaskId callAt(Time due, Task task) override;
  bool cancel(const TaskId& id) override;

  /// Lets time go by. What falls due on the way is called on this thread, each call at its own time.
  void advance(std::chrono::milliseconds step);

  /// Lets time go by while nothing can be called, as under a callback that takes long.
  void stall(std::chrono::milliseconds step);

 private:
  mutable std::mutex mutex_;
  Time now_ = Time(std::chrono::hours(1));
  ovra5::DueTasks tasks_;
};

}  // namespace test
