#pragma once

#include <exception>
#include <mutex>
#include <utility>

namespace ovra5 {

/// Brings something outside up to date with a value that several threads change, without a lock around the call: who
/// comes while another thread is at it leaves it to that thread to look again. So what counts last is what was chosen
/// last.
class Update {
 public:
  /// `bring` reads the present value and hands it on.
  template <class Bring>
  void operator()(Bring&& bring) {
    std::unique_lock lock(mutex_);
    isWanted_ = true;
    if (isRunning_) return;
    isRunning_ = true;
    std::exception_ptr failure;
    while (std::exchange(isWanted_, false)) {
      lock.unlock();
      try {
        bring();
      } catch (...) {
        failure = std::current_exception();
      }
      lock.lock();
    }
    isRunning_ = false;
    if (failure) std::rethrow_exception(failure);
  }

 private:
  std::mutex mutex_;
  bool isRunning_ = false, isWanted_ = false;
};

}  // namespace ovra5
