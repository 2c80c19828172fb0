// Reminds the application every five minutes that the meeting's scheduled end has passed.
#pragma once

#include <chrono>
#include <mutex>

#include "base/timer/clock.h"

namespace ovra5 {

struct ClientCore;

class EndTimeNotices {
 public:
  static constexpr std::chrono::minutes kInterval{5};

  explicit EndTimeNotices(ClientCore& core) : core_(core) {}

  void start(std::chrono::seconds sinceEnd);  ///< nothing while it runs
  void stop();

 private:
  /// False when that run has been stopped.
  bool schedule(unsigned run, Clock::Time end, std::chrono::milliseconds wait);
  void onDue(unsigned run, Clock::Time end);
  void tell(Clock::Time::duration sinceEnd) const;

  ClientCore& core_;
  std::mutex mutex_;
  bool isRunning_ = false;
  unsigned run_ = 0;
  Clock::TaskId next_;
};

}  // namespace ovra5
