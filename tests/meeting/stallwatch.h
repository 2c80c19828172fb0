// Notices when the machine keeps this process from running.
#pragma once

#include <pthread.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <utility>
#include <vector>

namespace test {

class StallWatch {
 public:
  StallWatch() {
    threads_.emplace_back([this](const std::stop_token& end) { watch(end); });
  }
  /// Watches each of so many processors: a hypervisor stops a single one for 0.1 s at a time, and the threads that are
  /// on it wait.
  explicit StallWatch(unsigned processors) {
    for (unsigned processor = 0; processor < processors; ++processor)
      threads_.emplace_back([this, processor](const std::stop_token& end) {
        cpu_set_t only;
        CPU_ZERO(&only);
        CPU_SET(processor, &only);
        pthread_setaffinity_np(pthread_self(), sizeof only, &only);
        watch(end);
      });
  }

  /// The longest stall since the last call.
  std::chrono::milliseconds take() { return longest_.exchange({}); }

 private:
  using Clock = std::chrono::steady_clock;

  void watch(const std::stop_token& end) {
    for (auto now = Clock::now(); !end.stop_requested();) {
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
      const auto before = std::exchange(now, Clock::now());
      const auto stall = std::chrono::duration_cast<std::chrono::milliseconds>(now - before);
      auto longest = longest_.load();
      while (stall > longest && !longest_.compare_exchange_weak(longest, stall)) continue;
    }
  }

  std::atomic<std::chrono::milliseconds> longest_{};
  std::vector<std::jthread> threads_;
};

}  // namespace test
