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
  void tell(unsigned run, Clock::Time end);
  void schedule(unsigned run, Clock::Time end);

  ClientCore& core_;
  std::mutex mutex_;
  bool isRunning_ = false;
  unsigned run_ = 0;
  Clock::Ticket next_;
};

}  // namespace ovra5
