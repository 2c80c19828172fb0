/*
 * Checks the trackers that turn timed samples into rates: a sum over a sliding window, a count of
 * distinct frames and the speed of a wrapping clock. Times are passed in, so no test has to wait.
 */
#include "zar/rateshaper/trackers.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

constexpr ovra5::Clock::Time kStart(1h);

TEST(RateTracker, ValuesCountForOneWindow) {
  ZarRateTracker tracker(2s);
  EXPECT_EQ(ZarRateTrackerAddAndGetRate(tracker, 20, kStart), 10u);
  EXPECT_EQ(ZarRateTrackerGetMaximum(tracker, kStart), 0u) << "its bucket is still open";
  ZarRateTrackerAdd(tracker, 0, kStart + 500ms);
  ZarRateTrackerAdd(tracker, 40, kStart + 1s);
  // Counting the zero as a third value would give 60 / 3 = 20, so it doesn't pull the average
  // down.
  EXPECT_EQ(ZarRateTrackerGetAverage(tracker, kStart + 1s), 30u);
  EXPECT_EQ(ZarRateTrackerGetMaximum(tracker, kStart + 1s), 20u);
  EXPECT_EQ(ZarRateTrackerGetRate(tracker, kStart + 2s), 30u);
  // The first value counts up to exactly two seconds and is gone a millisecond later, which leaves
  // 40 / 2 = 20.
  EXPECT_EQ(ZarRateTrackerGetRate(tracker, kStart + 2001ms), 20u);
  EXPECT_EQ(ZarRateTrackerGetRate(tracker, kStart + 3001ms), 0u);

  // Three million per millisecond make 6e9 in the two-second window, above the 4.29e9 that 32 bits
  // hold.
  for (int i = 0; i < 10'000; ++i) ZarRateTrackerAdd(tracker, 3'000'000, kStart + 1min + i * 1ms);
  EXPECT_NEAR(ZarRateTrackerGetRate(tracker, kStart + 70s), 3e9, 0.025 * 3e9) << "the sum is beyond 32 bits";
  ZarRateTrackerReset(tracker);
  EXPECT_EQ(ZarRateTrackerGetRate(tracker, kStart + 70s), 0u);
}

TEST(FrameRateTracker, CountsDifferentFramesOfTheLastSecond) {
  ZarFrameRateTracker tracker;
  for (std::uint32_t packet = 0; packet < 300; ++packet)
    ZarFrameRateTrackerUpdate(tracker, packet / 4, kStart + packet * 10ms);
  // Four packets 10 ms apart share a frame number, so a new frame comes every 40 ms.
  EXPECT_EQ(ZarFrameRateTrackerGetFrameRate(tracker, kStart + 3s), 25u);
  EXPECT_EQ(ZarFrameRateTrackerGetFrameRate(tracker, kStart + 4s), 0u);
  for (std::uint32_t frame = 0; frame < 121; ++frame) ZarFrameRateTrackerUpdate(tracker, frame, kStart + 5s);
  // The count stops at 120, even when 121 frames arrive at once.
  EXPECT_EQ(ZarFrameRateTrackerGetFrameRate(tracker, kStart + 5s), 120u);
}

TEST(ClockRateTracker, FindsTheRateFromItsLastSamplesAcrossTheWrap) {
  ZarClockRateTracker tracker{.maxSamples = 2};
  ZarClockRateTrackerAddSample(tracker, 12345, kStart);
  EXPECT_EQ(ZarClockRateTrackerGetRate(tracker, 12346, kStart), 0u);
  ZarClockRateTrackerAddSample(tracker, -100'000u, kStart + 1s);
  ZarClockRateTrackerAddSample(tracker, -20'000u, kStart + 2s);
  // The third sample pushed out the first. Across the wrap, 180,000 ticks in 2 s give 90,000 and
  // 100,000 ticks in 1 s give 100,000; the result is their mean, 95,000.
  EXPECT_EQ(ZarClockRateTrackerGetRate(tracker, 80'000, kStart + 3s), (90'000u + 100'000u) / 2);
}

}  // namespace
