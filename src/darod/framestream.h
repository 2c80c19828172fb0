// The pictures of one source, from the moment at which the stack begins to deliver them to the one at which it ends.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <utility>

#include "base/rxcpp/rx.hpp"
#include "src/darod/videoframe.h"
#include "zar/deriduzuviz/videoframe.h"

namespace ovra5::core::conference {

/// Describes the stack's frame where its pixels lie. False for a format that no view can show.
bool convertFrame(TemporaryLocalVideoFrame& description, const DarodVideoFrame& frame);

/// A period lasts from `start` to `stop`. Every period has its own subscribers; frames outside one are dropped.
template <class Frame>
class DarodVideoFrameStream {
 public:
  /// Every frame starts as a copy of `blank`.
  explicit DarodVideoFrameStream(Frame blank = {}) : blank_(std::move(blank)) {}

  /// False when it runs already.
  bool start() {
    const std::lock_guard lock(mutex_);
    return !std::exchange(isRunning_, true);
  }
  /// Undoes `start` when no frame can have come. The subscribers go on waiting for the period.
  void retractStart() {
    const std::lock_guard lock(mutex_);
    isRunning_ = false;
  }

  /// Completes the observables that were handed out up to now; the next period has its own.
  void stop() {
    std::shared_ptr<Period> ending;
    {
      const std::lock_guard lock(mutex_);
      if (!std::exchange(isRunning_, false)) return;
      ending = std::exchange(period_, std::make_shared<Period>());
    }
    ending->frames.on_completed();
  }

  /// Hands the frame to the subscribers on this thread. The pixels are valid until they return.
  void pushFrame(const DarodVideoFrame& frame) {
    const auto period = running();
    // Drops a frame that a second thread delivers meanwhile: the subject would queue it, and its pixels don't stay
    // valid. Two threads deliver only while the source changes, when a missing frame isn't noticed.
    if (!period || period->isBusy.exchange(true, std::memory_order_acquire)) return;
    Frame description = blank_;
    if (convertFrame(description, frame)) period->frames.on_next(description);
    period->isBusy.store(false, std::memory_order_release);
  }

  /// The frames of the present period or, between two, of the next one.
  rxcpp::observable<Frame> rxFrame() const {
    const std::lock_guard lock(mutex_);
    return period_->frames.get_observable();
  }

 private:
  struct Period {
    rxcpp::subjects::subject<Frame> frames;
    std::atomic<bool> isBusy{false};
  };
  std::shared_ptr<Period> running() const {
    const std::lock_guard lock(mutex_);
    return isRunning_ ? period_ : nullptr;
  }

  const Frame blank_;
  mutable std::mutex mutex_;
  bool isRunning_ = false;
  std::shared_ptr<Period> period_ = std::make_shared<Period>();
};

}  // namespace ovra5::core::conference
