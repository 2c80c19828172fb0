#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>

#include "base/timer/clock.h"

namespace ovra5 {

/// Thins out messages of which only the latest matters: one goes out at once, then no more than one per interval.
class LatestValueThrottle : public std::enable_shared_from_this<LatestValueThrottle> {
 public:
  using Send = std::function<void()>;
  /// Runs what falls due where it may block.
  using Post = std::function<void(std::function<void()>)>;

  /// `tickText` is logged each time the interval is over.
  LatestValueThrottle(std::chrono::milliseconds interval, const char* tickText, std::shared_ptr<Clock> clock,
                      Post post);

  void push(Send send);
  void flush();   ///< what is held back goes out now
  bool cancel();  ///< what is held back never goes out; false when nothing was under way

 private:
  void arm();
  void onTick(std::uint64_t interval);
  bool end(Send& heldBack);

  const std::chrono::milliseconds interval_;
  const char* const tickText_;
  const std::shared_ptr<Clock> clock_;
  const Post post_;

  std::mutex mutex_;  // guards the rest
  bool isRunning_ = false;
  std::uint64_t current_ = 0;  // numbers the intervals, so that the end of a cancelled one isn't taken for another's
  Send heldBack_;
};

}  // namespace ovra5
