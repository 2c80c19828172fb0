// The clock of the process: monotonic time, and one thread on which every timer of the engine expires.
#pragma once

#include <memory>

#include "base/timer/clock.h"
#include "platform/thread/thread.h"

namespace ovra5 {

class TimerService final : public Clock {
 public:
  /// Made, with its thread, on first use.
  static const std::shared_ptr<TimerService>& instance();

  TimerService();
  /// Ends the thread; calls that are still due are dropped.
  ~TimerService() override;

  Time now() const override { return std::chrono::steady_clock::now(); }
  TaskId callAt(Time due, Task task) override;
  bool cancel(const TaskId& id) override;

 private:
  struct State;
  static void run(State& state);
  void end();

  const std::shared_ptr<State> state_;
  ZarThread thread_;
};

}  // namespace ovra5
