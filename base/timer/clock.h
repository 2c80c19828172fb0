// Time as everything that waits sees it: what time it is, and "call me then". The process runs on TimerService; a test
// gives its own clock (tests/kit/manualclock.h) and steps it.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>

namespace ovra5 {

class Clock {
 public:
  using Time = std::chrono::steady_clock::time_point;  ///< monotonic; changes of the wall clock don't show
  using Task = std::function<void()>;

  /// Names one call for `cancel`. A default-constructed one names none.
  struct TaskId {
    Time due;
    std::uint64_t number = 0;
    auto operator<=>(const TaskId&) const = default;
  };

  virtual ~Clock() = default;

  virtual Time now() const = 0;

  /// Calls `task` once `due` has come. All tasks of a clock run one after another, earliest first, never within
  /// `callAt`; a task must not block, since it holds up every later one.
  virtual TaskId callAt(Time due, Task task) = 0;

  /// False when the call has begun or was cancelled already. Does not wait for a running call.
  virtual bool cancel(const TaskId& id) = 0;
};

}  // namespace ovra5
