// The measurements of the processor and of the two directions of the network, and when they are worth a report.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "base/timer/clock.h"
#include "platform/processorload/processorload.h"
#include "zar/client/resourcemanager/config.h"

class ZarCpuMeter {
 public:
  using Time = ovra5::Clock::Time;

  /// Gives the mean usage, in percent, when all recent samples are high or all are low, and the last report is not
  /// recent.
  std::optional<std::uint32_t> add(const ovra5::platform::ProcessorTimes& times, Time now,
                                   const ZarResourceManagerUtilizationParams& params);

  /// Of the recent samples; 0 without any.
  std::uint32_t average() const;
  std::optional<std::uint32_t> lastJudged() const { return lastJudged_; }

 private:
  std::array<std::uint32_t, 100> samples_{};
  std::size_t count_ = 0, next_ = 0;
  ovra5::platform::ProcessorTimes lastTimes_;
  std::optional<std::uint32_t> lastJudged_;
  std::optional<Time> lastReport_;
};

/// Low: much more is available than is used. High: more is used than is available.
enum class ZarUsageLevel { Low, Normal, High };
const char* ZarUsageLevelGetName(ZarUsageLevel level);

struct ZarBandwidthReport {
  ZarUsageLevel level = ZarUsageLevel::Normal;
  std::uint32_t usage{}, available{};
  bool operator==(const ZarBandwidthReport&) const = default;
};

/// The samples of one direction, from the newest back to an age.
struct ZarBandwidthWindow {
  std::uint32_t usage{}, available{};  ///< means
  bool overProvided{};                 ///< every sample had over 10 % to spare
};

/// One window to judge whether more could be used, and one to judge whether less must.
struct ZarBandwidthWindows {
  ZarBandwidthWindow increase{}, decrease{};
};

/// The rates are the sums over the encoders: what they spend, and the most that they could.
ZarBandwidthReport ZarResourceManagerMeasureSendBandwidth(const ZarBandwidthWindows& windows, std::uint64_t currentRate,
                                                          std::uint64_t maximumRate);
ZarBandwidthReport ZarResourceManagerMeasureRecvBandwidth(const ZarBandwidthWindows& windows);

class ZarBandwidthMeter {
 public:
  using Time = ovra5::Clock::Time;

  /// A sample without `available` hides all that came before it.
  void add(std::optional<std::uint32_t> available, std::uint32_t usage, Time now);
  std::optional<std::uint32_t> newestAvailable() const { return back(0).available; }

  void start(Time now);
  void stop() { started_.reset(); }
  /// Nothing while it is stopped.
  std::optional<std::chrono::milliseconds> period(const ZarResourceManagerRateParams& params) const;

  /// Nothing while it is stopped or holds, or with fewer than two samples.
  std::optional<ZarBandwidthWindows> measure(Time now, const ZarResourceManagerRateParams& params);
  /// After a report that is acted on, so that its effect can show.
  void hold(Time now, const ZarResourceManagerRateParams& params);

 private:
  struct Sample {
    std::optional<std::uint32_t> available;
    std::uint32_t usage = 0;
    Time time;
  };

  const Sample& back(std::size_t steps) const {
    return samples_[(next_ + samples_.size() - 1 - steps) % samples_.size()];
  }
  std::optional<ZarBandwidthWindow> window(Time now, std::chrono::milliseconds length) const;

  std::array<Sample, 1000> samples_{};
  std::size_t next_ = 0;
  std::optional<Time> started_, heldUntil_;
  bool steady_ = false;
};
