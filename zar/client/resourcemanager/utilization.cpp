/*
 * Turns samples of processor load and bit rate into verdicts that the update cycle can act on.
 * Both meters write into a ring, so new samples replace the oldest. The processor meter reports an
 * average once all its samples agree, then stays silent for a while. The bandwidth meter gives
 * nothing until start() is called; measure() then averages recent samples into two windows, which
 * the free functions turn into a usage level. The caller follows a result with hold(), which
 * suspends measuring.
 */
#include "zar/client/resourcemanager/utilization.h"

#include <algorithm>
#include <cinttypes>
#include <cmath>
#include <numeric>
#include <span>

#include "zar/client/resourcemanager/log.h"

using namespace std::chrono_literals;

std::optional<std::uint32_t> ZarCpuMeter::add(const ovra5::platform::ProcessorTimes& times, Time now,
                                              const ZarResourceManagerUtilizationParams& params) {
  // For the first sample, or when no time has passed, this is the load since the computer was started.
  const auto load = ovra5::platform::loadBetween(std::exchange(lastTimes_, times), times);
  const double usage = load ? *load : ovra5::platform::loadBetween({}, times).value_or(0);
  // cpuSamples must be above 0 and no larger than the array. The sample is stored before the
  // checks below, so the ring stays current during the silence.
  const std::size_t index = std::exchange(next_, (next_ + 1) % params.cpuSamples);
  samples_[index] = static_cast<std::uint32_t>(std::lround(usage));
  // Grows until the ring is full and then stays: with 5 samples it runs 1 to 5 and remains 5 when
  // the index returns to 0.
  count_ = std::max(count_, index + 1);

  // The end of the silence still belongs to it: exactly cpuSilence after the last report nothing
  // is reported.
  if (lastReport_ && (now - *lastReport_) / 1ms <= params.cpuSilence.count()) {
    ZAR_LOG(ZarResourceManagerLog, Debug,
            "Currently in silence duration.  %" PRId64 " msecs remaining.  CPU update not triggered.",
            (*lastReport_ + params.cpuSilence - now) / 1ms);
    return std::nullopt;
  }
  if (count_ < params.cpuSamples) {
    ZAR_LOG(
        ZarResourceManagerLog, Debug,
        "Not enough valid samples.  Number of samples: %u, Number of valid samples: %zu.  CPU update not triggered.",
        params.cpuSamples, count_);
    return std::nullopt;
  }

  const auto samples = std::span(samples_).first(count_);
  const auto over = std::ranges::count_if(samples, [&](std::uint32_t each) { return each > params.cpuHigh; });
  const auto under = std::ranges::count_if(samples, [&](std::uint32_t each) { return each < params.cpuLow; });
  // All samples must lie on the same side. With a threshold of 80, the samples 90, 95 and 80 do
  // not trigger, as 80 is not above it.
  const bool triggered = over == std::ssize(samples) || under == std::ssize(samples);
  const std::uint32_t current = average();
  // Kept even when nothing is triggered, so logUpdate can show a usage that was never reported.
  const std::uint32_t previous = std::exchange(lastJudged_, current).value_or(current);
  ZAR_LOG(ZarResourceManagerLog, Debug,
          "Number of Samples over threshold: %td, Number of Samples Under Threshold: %td, Number of Cpu Samples: %zu.  "
          "CPU update %striggered.",
          over, under, count_, triggered ? "" : "not ");
  if (!triggered) return std::nullopt;
  ZAR_LOG(ZarResourceManagerLog, Info,
          "Reporting CPU usage change, Prev: %u, Curr: %u. numSamples=%zu, curIndex=%zu, nextIndex=%zu", previous,
          current, count_, index, next_);
  // Only a report starts the silence.
  lastReport_ = now;
  return current;
}

std::uint32_t ZarCpuMeter::average() const {
  return count_ == 0 ? 0 : static_cast<std::uint32_t>(std::accumulate(samples_.begin(), samples_.end(), 0u) / count_);
}

const char* ZarUsageLevelGetName(ZarUsageLevel level) {
  return level == ZarUsageLevel::Low ? "LOW" : level == ZarUsageLevel::High ? "HIGH" : "NORMAL";
}

// High is tested first, on the decrease window, and needs less available than both 60% of the
// current rate and the usage. With a current rate of 1,000,000 the threshold is 600,000: 500,000
// available against a usage of 700,000 is High, 650,000 is not.
ZarBandwidthReport ZarResourceManagerMeasureSendBandwidth(const ZarBandwidthWindows& windows, std::uint64_t currentRate,
                                                          std::uint64_t maximumRate) {
  const auto& [increase, decrease] = windows;
  const std::uint64_t threshold = currentRate * 60 / 100;
  if (decrease.available < threshold && decrease.available < decrease.usage)
    return {ZarUsageLevel::High, decrease.usage, decrease.available};
  // With that threshold and a maximum rate of 2,000,000, more than (600,000 + 6,000,000) / 4 =
  // 1,650,000 must be available.
  const bool low = increase.overProvided && increase.available > (threshold + 3 * maximumRate) / 4;
  return {low ? ZarUsageLevel::Low : ZarUsageLevel::Normal, increase.usage, increase.available};
}

// Any shortfall against the usage is High here; no sender rates come in.
ZarBandwidthReport ZarResourceManagerMeasureRecvBandwidth(const ZarBandwidthWindows& windows) {
  const auto& [increase, decrease] = windows;
  if (decrease.available < decrease.usage) return {ZarUsageLevel::High, decrease.usage, decrease.available};
  return {increase.overProvided ? ZarUsageLevel::Low : ZarUsageLevel::Normal, increase.usage, increase.available};
}

void ZarBandwidthMeter::add(std::optional<std::uint32_t> available, std::uint32_t usage, Time now) {
  samples_[next_] = {available, usage, now};
  next_ = (next_ + 1) % samples_.size();
}

// A second call changes nothing, so the starting phase is not prolonged.
void ZarBandwidthMeter::start(Time now) {
  if (started_) return;
  started_ = now;
  steady_ = false;
  heldUntil_.reset();
}

// Without a period, isDue in the update cycle is false, so a meter that has not started is not
// measured.
std::optional<std::chrono::milliseconds> ZarBandwidthMeter::period(const ZarResourceManagerRateParams& params) const {
  if (!started_) return std::nullopt;
  return steady_ ? params.steadyPeriod : params.startingPeriod;
}

std::optional<ZarBandwidthWindow> ZarBandwidthMeter::window(Time now, std::chrono::milliseconds length) const {
  std::uint64_t usage = 0, available = 0;
  bool overProvided = true;
  std::size_t count = 0;
  // Goes back from the newest sample and stops at the first one that is too old or has no
  // available rate, so a gap hides everything before it.
  for (; count < samples_.size() && back(count).available && now - back(count).time < length; ++count) {
    const Sample& sample = back(count);
    usage += sample.usage;
    available += *sample.available;
    // Each sample must have over 10% to spare: for a usage of 1000, 1100 is not enough and 1101
    // is.
    overProvided &= *sample.available * std::uint64_t{10} > sample.usage * std::uint64_t{11};
  }
  // A single sample is too little to judge by.
  if (count < 2) return std::nullopt;
  return {{static_cast<std::uint32_t>(usage / count), static_cast<std::uint32_t>(available / count), overProvided}};
}

std::optional<ZarBandwidthWindows> ZarBandwidthMeter::measure(Time now, const ZarResourceManagerRateParams& params) {
  if (!started_ || (heldUntil_ && now <= *heldUntil_)) return std::nullopt;
  // Set before the windows are chosen, and also read by period() and hold(). In the starting phase
  // both windows have the same length.
  steady_ = now - *started_ > params.startingLength;
  const auto increase = window(now, steady_ ? params.steadyIncreaseWindow : params.startingWindow);
  const auto decrease = window(now, steady_ ? params.steadyDecreaseWindow : params.startingWindow);
  if (!increase || !decrease) return std::nullopt;
  return {{*increase, *decrease}};
}

void ZarBandwidthMeter::hold(Time now, const ZarResourceManagerRateParams& params) {
  heldUntil_ = now + (steady_ ? params.steadyHold : params.startingHold);
}
