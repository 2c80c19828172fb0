// The inside of a shaper. Whoever calls one of these functions holds its lock.
#pragma once

#include <mutex>
#include <vector>

#include "base/zartimer/timer.h"
#include "zar/rateshaper/droplevel.h"
#include "zar/rateshaper/packetqueue.h"
#include "zar/rateshaper/rateshaper.h"
#include "zar/rateshaper/trackers.h"

struct ZarRateShaper : std::enable_shared_from_this<ZarRateShaper> {
  using Time = ovra5::Clock::Time;
  using Guard = std::unique_lock<std::mutex>;

  struct DelayStatistics {
    ZarRateWindow window;
    std::uint32_t maximum = 0;
  };
  struct Queue {
    ZarPacketQueue packets;
    std::array<DelayStatistics, 2> delays{};  // by ZarRateShaperDelay
  };
  struct Threshold {
    std::uint32_t value = 0;
    std::shared_ptr<const ZarRateShaperThresholdCallback> callback;
  };
  struct Notice {
    ZarRateShaperThreshold type;
    bool crossed;
  };
  /// Only for the log.
  struct SourceSequences {
    std::optional<std::uint16_t> fed, sent;
  };

  ZarRateShaper(std::shared_ptr<ovra5::Clock> clock, const ZarRateShaperConfig& config,
                ZarRateShaperCallbacks callbacks);

  Queue& queue(ZarRateShaperQueue which) { return queues[static_cast<std::size_t>(which)]; }
  ZarPacketQueue& packets(ZarRateShaperQueue which) { return queue(which).packets; }
  ZarPacketQueue& norm() { return packets(ZarRateShaperQueue::Norm); }
  const char* name() const { return logName.c_str(); }

  const std::shared_ptr<ovra5::Clock> clock;
  const ZarRateShaperConfig config;
  const ZarRateShaperCallbacks callbacks;
  std::shared_ptr<ZarTimer> timer;

  std::mutex lock;
  bool running;
  std::string logName;
  unsigned type = 3;
  std::uint32_t bandwidth = 100'000'000;
  std::array<std::uint32_t, ZarDropLevel::kCategories> budgets;
  std::array<Queue, 3> queues;
  ZarDropLevel dropLevel;
  std::uint32_t dropped = 0;

  // Pacing.
  bool timerRunning = false;
  Time estimated;  // when the next packet is due; the timer may be set later than that
  Time expiry, lastSend;
  std::uint64_t burst = 0;  // the bytes of the last waking
  bool watching = false;    // that burst takes so long that a change of the bandwidth is worth looking out for

  std::array<Threshold, 3> thresholds;
  std::vector<Notice> notices;
  bool notifying = false;

  ZarRateWindow fedRate{std::chrono::seconds(2)}, sentRate, instantRate{std::chrono::milliseconds(60)};
  Time lastCongestionCheck;
  std::uint64_t largestBurst = 0;
  bool congested = false;
  std::array<SourceSequences, 1024> sequences;
};

// rateshaper.cpp

std::uint32_t ZarRateShaperDrainDelay(ZarRateShaper& shaper, ZarRateShaperQueue queue);
std::size_t ZarRateShaperEraseFromCategory(ZarRateShaper& shaper, ZarRateShaperQueue queue, unsigned category);
/// After a push or a pop: keeps the statistics, and notes what the thresholds are to hear.
void ZarRateShaperQueueChanged(ZarRateShaper& shaper, ZarRateShaperQueue queue, ZarRateShaper::Time now);
/// Tells the thresholds, unlocking for each call.
void ZarRateShaperNotify(ZarRateShaper& shaper, ZarRateShaper::Guard& guard);
/// "BR: av …, rx …, tx …, txInst …", for the log.
std::string ZarRateShaperDescribeRates(ZarRateShaper& shaper, ZarRateShaper::Time now);

// pacing.cpp

/// Starts the timer when packets wait and it has lapsed.
void ZarRateShaperKick(ZarRateShaper& shaper, ZarRateShaper::Time now);
/// While the shaper is stopped, unlocking for each packet.
void ZarRateShaperDropAll(ZarRateShaper& shaper, ZarRateShaper::Guard& guard);
/// The timer's callback, which takes the lock itself.
void ZarRateShaperWake(ZarRateShaper& shaper);
