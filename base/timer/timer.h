// A one-shot timer whose callback is given at the start and may schedule the next call from inside itself.
#pragma once

#include <functional>
#include <memory>

#include "base/timer/timerservice.h"

namespace ovra5 {

class TimerCore;

namespace unsafe {

/// The callback must not outlive what it refers to: `stop` does not wait for one that is running.
class Timer {
 public:
  explicit Timer(std::shared_ptr<Clock> clock = TimerService::instance());
  virtual ~Timer();
  Timer(const Timer&) = delete;
  Timer& operator=(const Timer&) = delete;

  /// Ignored while it runs. The run ends after the callback has returned.
  void start(int milliseconds, std::function<void()> callback);

  /// Only while it runs: replaces the pending call, or, inside the callback, adds the next one. From then on the timer
  /// counts as running until `stop`, whether or not a callback restarts it again.
  void restart(int milliseconds, std::function<void()> callback);

  bool stop();  ///< returns whether it was running

 private:
  const std::shared_ptr<TimerCore> core_;
};

}  // namespace unsafe
}  // namespace ovra5
