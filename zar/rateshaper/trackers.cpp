/*
 * Measures rates over sliding windows of time. The rate window is a ring of buckets with running
 * totals, so rate and average first drop the buckets that have grown too old and then only divide.
 * Queries thus change the window as adding does, and the locked wrappers hold the mutex for both.
 * The frame counter is a similar ring with one entry for each frame.
 */
#include "zar/rateshaper/trackers.h"

#include <algorithm>

#include "zar/rateshaper/log.h"

using namespace std::chrono_literals;
using Time = ovra5::Clock::Time;

namespace {

// Converting a double that the integer can't hold is undefined, so it is clamped first; a negative
// rate becomes 0.
std::uint32_t saturated(double value) { return static_cast<std::uint32_t>(std::clamp<double>(value, 0, UINT32_MAX)); }

double perSecond(double amount, std::chrono::nanoseconds time) {
  return amount * 1e9 / static_cast<double>(time.count());
}

void dropOldestFrame(ZarFrameRateTracker& tracker) {
  tracker.oldest = (tracker.oldest + 1) % tracker.frames.size();
  --tracker.count;
}

void expireFrames(ZarFrameRateTracker& tracker, Time now) {
  while (tracker.count > 0 && now - tracker.frames[tracker.oldest].time > 1s) dropOldestFrame(tracker);
}

}  // namespace

void ZarRateWindow::add(std::uint32_t value, Time now) {
  const auto span = length_ / static_cast<int>(kBuckets);
  if (used_ > 0 && bucket(used_ - 1).last - now > span)
    ZAR_LOG(ZarRateTrackerLog, Info, "Time has gone backwards by %.3Lf ms", (bucket(used_ - 1).last - now) / 1.0ms);
  // Zeros open no bucket and aren't counted, so the average is over the other values alone.
  if (value == 0) return;
  // In a window of 1 s a bucket takes values up to 20 ms after its first; one that comes 21 ms
  // after it opens the next. A time before the first gives a negative difference and stays in this
  // bucket.
  if (used_ == 0 || now - bucket(used_ - 1).first > span) {
    // Buckets begin more than a span apart, so the oldest of 50 began a whole window ago and would
    // expire anyway.
    if (used_ == kBuckets) dropOldest();
    bucket(used_++) = {now, now};
  }
  Bucket& current = bucket(used_ - 1);
  current.last = now;
  current.total += value;
  ++current.count;
  current.maximum = std::max(current.maximum, value);
  total_ += value;
  ++count_;
}

void ZarRateWindow::dropOldest() {
  total_ -= bucket(0).total;
  count_ -= bucket(0).count;
  oldest_ = (oldest_ + 1) % kBuckets;
  --used_;
}

void ZarRateWindow::expire(Time now) {
  // A caller whose time lies before the newest value gets the window as of that value.
  if (used_ > 0) now = std::max(now, bucket(used_ - 1).last);
  while (used_ > 0 && now - bucket(0).first > length_) dropOldest();
}

// The ring may begin at any slot, so the oldest index can stay.
void ZarRateWindow::reset() { used_ = total_ = count_ = 0; }

std::uint32_t ZarRateWindow::rate(Time now) {
  expire(now);
  return saturated(perSecond(static_cast<double>(total_), length_));
}

std::uint32_t ZarRateWindow::average(Time now) {
  expire(now);
  return count_ == 0 ? 0 : static_cast<std::uint32_t>(total_ / count_);
}

std::uint32_t ZarRateWindow::maximum(Time now) {
  expire(now);
  std::uint32_t largest = 0;
  // An empty window would make `used_ - 1` wrap round, hence the sum on the left.
  for (std::size_t i = 0; i + 1 < used_; ++i) largest = std::max(largest, bucket(i).maximum);
  return largest;
}

void ZarRateTrackerAdd(ZarRateTracker& tracker, std::uint32_t value, Time now) {
  const std::lock_guard guard(tracker.lock);
  tracker.window.add(value, now);
}

std::uint32_t ZarRateTrackerAddAndGetRate(ZarRateTracker& tracker, std::uint32_t value, Time now) {
  const std::lock_guard guard(tracker.lock);
  tracker.window.add(value, now);
  return tracker.window.rate(now);
}

std::uint32_t ZarRateTrackerGetRate(ZarRateTracker& tracker, Time now) {
  const std::lock_guard guard(tracker.lock);
  return tracker.window.rate(now);
}

std::uint32_t ZarRateTrackerGetAverage(ZarRateTracker& tracker, Time now) {
  const std::lock_guard guard(tracker.lock);
  return tracker.window.average(now);
}

std::uint32_t ZarRateTrackerGetMaximum(ZarRateTracker& tracker, Time now) {
  const std::lock_guard guard(tracker.lock);
  return tracker.window.maximum(now);
}

void ZarRateTrackerReset(ZarRateTracker& tracker) {
  const std::lock_guard guard(tracker.lock);
  tracker.window.reset();
}

void ZarFrameRateTrackerUpdate(ZarFrameRateTracker& tracker, std::uint32_t frameId, Time now) {
  const std::lock_guard guard(tracker.lock);
  expireFrames(tracker, now);
  const auto at = [&](std::size_t i) -> auto& { return tracker.frames[(tracker.oldest + i) % tracker.frames.size()]; };
  // From the newest, which it nearly always is.
  for (std::size_t i = tracker.count; i-- > 0;) {
    if (at(i).id != frameId) continue;
    ZAR_LOG(ZarFrameRateTrackerLog, Debug, "FrameRate Buffer update: frame [%u] was found in the buffer, not added",
            frameId);
    // The entry keeps the time of the frame's first packet and expires by that, however many
    // packets follow.
    return;
  }
  // Room comes first, or the new entry would overwrite the oldest while the count passed the
  // array's size.
  if (tracker.count == tracker.frames.size()) dropOldestFrame(tracker);
  at(tracker.count++) = {frameId, now};
}

std::uint32_t ZarFrameRateTrackerGetFrameRate(ZarFrameRateTracker& tracker, Time now) {
  const std::lock_guard guard(tracker.lock);
  expireFrames(tracker, now);
  return static_cast<std::uint32_t>(tracker.count);
}

void ZarClockRateTrackerAddSample(ZarClockRateTracker& tracker, std::uint32_t timestamp, Time now) {
  tracker.samples.push_back({timestamp, now});
  if (tracker.samples.size() > tracker.maxSamples) tracker.samples.erase(tracker.samples.begin());
}

std::uint32_t ZarClockRateTrackerGetRate(const ZarClockRateTracker& tracker, std::uint32_t timestamp, Time now) {
  double sum = 0;
  int counted = 0;
  for (const auto& sample : tracker.samples) {
    // A sample taken at this very time would mean a division by zero.
    if (sample.time != now) {
      // The signed difference survives a wrap of the timestamp: from 4294967196 to 800 it is 900
      // ticks, which over 10 ms gives 90000 per second.
      sum += perSecond(static_cast<std::int32_t>(timestamp - sample.timestamp), now - sample.time);
      ++counted;
    } else if (sample.timestamp != timestamp) {
      ZAR_LOG(ZarRateTrackerLog, Warning,
              "Clock rate tracker previous sample %u and current sample %u are both at monotonic time %.9Lf -- time "
              "resolution problem?",
              sample.timestamp, timestamp, now.time_since_epoch() / 1.0s);
    }
  }
  return counted == 0 ? 0 : saturated(sum / counted);
}
