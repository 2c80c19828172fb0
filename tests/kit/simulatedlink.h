// One direction of a network path, on a clock that the test steps: a queue before a bottleneck, then a delay.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <mutex>
#include <random>

#include "base/timer/clock.h"

namespace test {

class SimulatedLink {
 public:
  struct Settings {
    std::uint64_t bitsPerSecond = 0;  ///< 0: no bottleneck
    std::size_t queueBytes = 75'000;  ///< what doesn't fit is lost
    std::chrono::nanoseconds delay{0};
    std::chrono::nanoseconds jitter{0};  ///< up to so much more, at random
    bool keepsOrder = true;              ///< else jitter lets packets overtake
    double loss = 0;                     ///< from 0 to 1, at random
  };
  struct Counts {
    std::uint64_t offeredBytes = 0, passed = 0, passedBytes = 0, lost = 0, overflowed = 0;
  };

  /// The same seed gives the same run.
  SimulatedLink(ovra5::Clock& clock, Settings settings, unsigned seed = 1)
      : clock_(clock), settings_(settings), random_(seed) {}

  /// For the packets sent from now on.
  void change(Settings settings);

  /// The clock calls `arrive` when a packet of this size has come through. False when it is lost.
  bool send(std::size_t bytes, std::function<void()> arrive);

  /// How long a packet sent now would wait before the bottleneck.
  std::chrono::nanoseconds queueingDelay() const;
  Counts counts() const;

 private:
  ovra5::Clock& clock_;
  mutable std::mutex lock_;
  Settings settings_;
  std::mt19937 random_;
  ovra5::Clock::Time busyUntil_, lastArrival_;
  Counts counts_;
};

}  // namespace test
