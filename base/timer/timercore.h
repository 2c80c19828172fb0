// What both timer classes stand on: whether a timer runs, and which of its armings is the present one.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>

#include "base/timer/clock.h"

namespace ovra5 {

/// Every arming has a number. An expiry that was overtaken by a stop or a new arming finds another number and does
/// nothing, so it can neither call out late nor end a run that isn't its own.
class TimerCore : public std::enable_shared_from_this<TimerCore> {
 public:
  using Expiry = std::function<void(std::uint64_t arming)>;

  explicit TimerCore(std::shared_ptr<Clock> clock) : clock(std::move(clock)) {}

  bool start(Clock::Time due, Expiry expiry);    ///< false when it runs already
  bool restart(Clock::Time due, Expiry expiry);  ///< false when it doesn't run
  bool stop();                                   ///< whether it was running
  bool isRunning() const;

  // For the expiry itself; both are false when that arming was overtaken.
  bool continueRun(std::uint64_t arming, Clock::Time due, Expiry expiry);
  bool endRun(std::uint64_t arming);

  const std::shared_ptr<Clock> clock;

 private:
  void arm(Clock::Time due, Expiry& expiry);
  void expire(std::uint64_t arming);

  mutable std::mutex mutex_;
  bool running_ = false;
  std::uint64_t arming_ = 0;
  Clock::TaskId taskId_;
  Expiry expiry_;  // what it holds may call this timer when it is destroyed, so that happens after unlocking
};

}  // namespace ovra5
