/*
 * Sends the first value at once and then keeps only the newest until the interval is over. With
 * 100 ms and values at 0, 30 and 60 ms, the first goes out at 0, the second is replaced and the
 * third goes out at 100. Each value sent by `push` or a tick starts another interval; one that
 * ends with nothing held back leaves the throttle idle. Values are sent outside the lock.
 */
#include "src/videosubscriber/latestvaluethrottle.h"

#include <utility>

#include "base/log/log.h"

namespace ovra5 {

LatestValueThrottle::LatestValueThrottle(std::chrono::milliseconds interval, const char* tickText,
                                         std::shared_ptr<Clock> clock, Post post)
    : interval_(interval), tickText_(tickText), clock_(std::move(clock)), post_(std::move(post)) {}

void LatestValueThrottle::push(Send send) {
  {
    const std::lock_guard lock(mutex_);
    if (isRunning_) {
      heldBack_ = std::move(send);
      return;
    }
    isRunning_ = true;
  }
  send();
  arm();  // after sending, so that the next value can't overtake this one
}

void LatestValueThrottle::arm() {
  std::uint64_t interval;
  {
    const std::lock_guard lock(mutex_);
    interval = ++current_;
  }
  clock_->callAt(clock_->now() + interval_, [weak = weak_from_this(), interval] {
    if (const auto self = weak.lock()) {
      self->post_([weak, interval] {
        if (const auto self = weak.lock()) self->onTick(interval);
      });
    }
  });
}

void LatestValueThrottle::onTick(std::uint64_t interval) {
  Send send;
  {
    const std::lock_guard lock(mutex_);
    if (!isRunning_ || interval != current_) return;
    send = std::exchange(heldBack_, nullptr);
    isRunning_ = send != nullptr;
  }
  KT_LOG(logLevel::Info, "%s", tickText_);
  if (!send) return;
  send();
  arm();
}

void LatestValueThrottle::flush() {
  Send heldBack;
  end(heldBack);
  if (heldBack) heldBack();
}

bool LatestValueThrottle::cancel() {
  Send heldBack;
  return end(heldBack);
}

bool LatestValueThrottle::end(Send& heldBack) {
  const std::lock_guard lock(mutex_);
  // The clock's callback isn't withdrawn; the new number makes `onTick` ignore it.
  ++current_;
  heldBack.swap(heldBack_);
  return std::exchange(isRunning_, false);
}

}  // namespace ovra5
