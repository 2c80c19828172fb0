// A timer with a signal: any number of slots, once or on a fixed grid, safe to drop at any time.
#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include <boost/enable_shared_from_this.hpp>
#include <boost/shared_ptr.hpp>
#include <boost/signals2/connection.hpp>

#include "base/timer/timerservice.h"

namespace ovra5 {

class TimerCore;

class Timer2 : public boost::enable_shared_from_this<Timer2> {
 public:
  /// The timer is not running yet. With `repeat` it expires at start + k x interval until it is stopped: a late expiry
  /// shortens the wait for the next one, and grid points that were missed whole are left out.
  static boost::shared_ptr<Timer2> createTimer(std::chrono::milliseconds interval, bool repeat,
                                               std::shared_ptr<Clock> clock = TimerService::instance());
  ~Timer2();

  /// The slots run on the clock's thread, in the order in which they were connected.
  boost::signals2::connection connect(const std::function<void()>& slot);

  void start();  ///< ignored while it runs
  /// No slot is called for this start any more, except those of an expiry that is being delivered right now.
  void stop();
  /// A single expiry ends the run before the slots are called, so that they may start it again.
  bool isRunning() const;

 private:
  struct Signal;
  Timer2(std::chrono::milliseconds interval, bool repeat, std::shared_ptr<Clock> clock);
  std::function<void(std::uint64_t)> expiryAt(Clock::Time due);
  void expired(std::uint64_t arming, Clock::Time due);

  const std::chrono::milliseconds interval_;
  const bool repeat_;
  const std::shared_ptr<TimerCore> core_;
  const std::unique_ptr<Signal> signal_;
};

}  // namespace ovra5
