// The clock of the process: monotonic time, and one thread on which every timer of the engine expires.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>

#include "base/timer/clock.h"

namespace ovra5 {

class TimerService final : public Clock {
 public:
  /// Made, with its thread, on first use.
  static const std::shared_ptr<TimerService>& instance();

  TimerService();
  /// Ends the thread; calls that are still due are dropped.
  ~TimerService() override;

  Time now() const override { return std::chrono::steady_clock::now(); }
  Ticket callAt(Time due, Task task) override;
  bool cancel(const Ticket& ticket) override;

 private:
  struct State;
  static void run(State& state);
  void end();

  std::shared_ptr<State> state_;  // shared with the thread, which may outlive the service (see `end`)
  std::thread thread_;
};

}  // namespace ovra5
