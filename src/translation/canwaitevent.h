// How the threads of live translation wake each other.
#pragma once

#include <condition_variable>
#include <mutex>

namespace ovra5::translation {

/// A notification wakes one waiter, or else the next one to come. Several count as one.
class CanWaitEvent {
 public:
  void notify() {
    const std::lock_guard lock(mutex_);
    isSignaled_ = true;
    changed_.notify_one();
  }

  void wait() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return isSignaled_; });
    isSignaled_ = false;
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  bool isSignaled_ = false;
};

}  // namespace ovra5::translation
