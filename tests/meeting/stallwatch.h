// Notices when the machine keeps this process from running.
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>
#include <utility>

namespace test {

class StallWatch {
 public:
  /// The longest stall since the last call.
  std::chrono::milliseconds take() { return longest_.exchange({}); }

 private:
  using Clock = std::chrono::steady_clock;

  void watch(const std::stop_token& end) {
    for (auto now = Clock::now(); !end.stop_requested();) {
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
      const auto before = std::exchange(now, Clock::now());
      longest_ = std::max(longest_.load(), std::chrono::duration_cast<std::chrono::milliseconds>(now - before));
    }
  }

  std::atomic<std::chrono::milliseconds> longest_{};
  std::jthread thread_{[this](const std::stop_token& end) { watch(end); }};
};

}  // namespace test
