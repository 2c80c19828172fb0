// How much the one-way delay has grown over the last second: a queue on the path that fills. It looks only at the
// busiest type of source, and leaves out packets that were held up together behind a lost one, as on TCP.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <optional>

#include "zar/mediapayload/aba.h"
#include "zar/rateshaper/trackers.h"

class ZarDelayDiffTracker {
 public:
  /// True when the packet has entered the averages. `name` is for the log.
  bool add(const ZarAbaPacket& packet, const char* name);

  std::chrono::nanoseconds averageDelayDifference() const { return delayDifference_; }
  /// The time over which that growth was seen.
  std::chrono::nanoseconds averageArrivalDifference() const { return arrivalDifference_; }

 private:
  struct Sample {
    ovra5::Clock::Time arrival;
    std::uint32_t sendTimestamp = 0;
  };

  struct SourceType {
    std::optional<Sample> last;
    unsigned discarded = 0;  // in the present episode of head-of-line blocking
    unsigned delaysInARow = 0;
    ZarRateWindow packets;
  };

  /// For every packet. True while they are held up together.
  bool trackBlocking(const ZarAbaPacket& packet, const char* name);
  /// For every other packet. True when it is of the busiest type.
  bool trackDominantType(const ZarAbaPacket& packet);
  bool accept(const ZarAbaPacket& packet, const char* name);
  Sample& sample(std::size_t fromOldest) { return samples_[(oldest_ + fromOldest) % samples_.size()]; }
  void dropOldest();

  std::array<SourceType, 3> types_;
  // They cover a second of sending, with at most one sample for each 10 ms of arriving. There is room for a path that
  // delivers ten times too slowly.
  std::array<Sample, 1024> samples_;
  std::size_t oldest_ = 0, size_ = 0;
  std::chrono::nanoseconds delayDifference_{0}, arrivalDifference_{0};
};
