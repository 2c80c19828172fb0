#pragma once

#include <functional>
#include <mutex>
#include <utility>

namespace ovra5 {

/// Hands on a value that several threads change, without a lock around the call. A thread that finds another one at it
/// makes that one read the value again, so what is handed on last is always the latest value.
class Update {
 public:
  /// `apply` reads the present value and hands it on.
  explicit Update(std::function<void()> apply) : apply_(std::move(apply)) {}

  /// Never waits for another thread. May be called from within `apply`, which then runs again afterwards.
  void run() {
    std::unique_lock lock(mutex_);
    isWanted_ = true;
    if (std::exchange(isRunning_, true)) return;
    while (std::exchange(isWanted_, false)) {
      lock.unlock();
      try {
        apply_();
      } catch (...) {
        lock.lock();
        isRunning_ = false;
        throw;
      }
      lock.lock();
    }
    isRunning_ = false;
  }

 private:
  const std::function<void()> apply_;
  std::mutex mutex_;
  bool isRunning_ = false;
  bool isWanted_ = false;
};

}  // namespace ovra5
