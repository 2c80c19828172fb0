// Small measuring instruments of the media's way. They are told the time, and none allocates as it is used.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <vector>

#include "base/timer/clock.h"

/// Sums values over a sliding window, by default of one second, in 50 buckets. For an owner that has a lock of its own.
class ZarRateWindow {
 public:
  using Time = ovra5::Clock::Time;

  ZarRateWindow() = default;
  explicit ZarRateWindow(std::chrono::nanoseconds length) : length_(length) {}

  /// A value of 0 is not recorded.
  void add(std::uint32_t value, Time now);
  void reset();

  /// Per second, over the whole window even when the values cover only a part of it.
  std::uint32_t rate(Time now);
  std::uint32_t average(Time now);
  /// Without the bucket that is being filled.
  std::uint32_t maximum(Time now);
  std::chrono::nanoseconds length() const { return length_; }

 private:
  struct Bucket {
    Time first, last;
    std::uint64_t total = 0;
    std::uint32_t count = 0, maximum = 0;
  };
  static constexpr std::size_t kBuckets = 50;

  Bucket& bucket(std::size_t fromOldest) { return buckets_[(oldest_ + fromOldest) % kBuckets]; }
  void dropOldest();
  void expire(Time now);

  std::chrono::nanoseconds length_ = std::chrono::seconds(1);
  std::array<Bucket, kBuckets> buckets_;
  std::size_t oldest_ = 0, used_ = 0;
  std::uint64_t total_ = 0, count_ = 0;
};

/// The same, for any thread.
struct ZarRateTracker {
  ZarRateTracker() = default;
  explicit ZarRateTracker(std::chrono::nanoseconds length) : window(length) {}

  std::mutex lock;
  ZarRateWindow window;
};

void ZarRateTrackerAdd(ZarRateTracker& tracker, std::uint32_t value, ovra5::Clock::Time now);
std::uint32_t ZarRateTrackerAddAndGetRate(ZarRateTracker& tracker, std::uint32_t value, ovra5::Clock::Time now);
std::uint32_t ZarRateTrackerGetRate(ZarRateTracker& tracker, ovra5::Clock::Time now);

/// Counts the different frames of the last second, up to 120. For any thread.
struct ZarFrameRateTracker {
  struct Frame {
    std::uint32_t id = 0;
    ovra5::Clock::Time time;
  };

  std::mutex lock;
  std::array<Frame, 120> frames;
  std::size_t oldest = 0, count = 0;
};

/// `frameId` is what the packets of one frame share, such as their RTP timestamp.
void ZarFrameRateTrackerUpdate(ZarFrameRateTracker& tracker, std::uint32_t frameId, ovra5::Clock::Time now);
std::uint32_t ZarFrameRateTrackerGetFrameRate(ZarFrameRateTracker& tracker, ovra5::Clock::Time now);

/// Finds how fast a media timestamp runs. It has no lock.
struct ZarClockRateTracker {
  struct Sample {
    std::uint32_t timestamp = 0;
    ovra5::Clock::Time time;
  };

  std::size_t maxSamples = 8;
  std::vector<Sample> samples{};
};

void ZarClockRateTrackerAddSample(ZarClockRateTracker& tracker, std::uint32_t timestamp, ovra5::Clock::Time now);
/// Ticks per second, as the mean over the ways from each sample to this one; 0 without any.
std::uint32_t ZarClockRateTrackerGetRate(const ZarClockRateTracker& tracker, std::uint32_t timestamp,
                                         ovra5::Clock::Time now);

// ---- Called by tests alone ----

std::uint32_t ZarRateTrackerGetAverage(ZarRateTracker& tracker, ovra5::Clock::Time now);
std::uint32_t ZarRateTrackerGetMaximum(ZarRateTracker& tracker, ovra5::Clock::Time now);
void ZarRateTrackerReset(ZarRateTracker& tracker);
