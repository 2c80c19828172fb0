#pragma once

#include <functional>
#include <mutex>
#include <utility>

namespace ovra5 {

/// Hands on a value that several threads change, without a lock around the call. A thread that finds another one at it
/// makes that one read the value again, so what is handed on last is always the latest value.
class Update {
 public:
  /// `bring` reads the present value and hands it on.
  explicit Update(std::function<void()> bring) : bring_(std::move(bring)) {}

  /// Never waits for another thread. May be called from within `bring`, which then runs again afterwards.
  void run() {
    std::unique_lock lock(mutex_);
    isWanted_ = true;
    if (std::exchange(isRunning_, true)) return;
    while (std::exchange(isWanted_, false)) {
      lock.unlock();
      try {
        bring_();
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
  const std::function<void()> bring_;
  std::mutex mutex_;
  bool isRunning_ = false;
  bool isWanted_ = false;
};

}  // namespace ovra5
