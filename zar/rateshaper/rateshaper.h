// Paces the packets of one class of traffic to the available bandwidth, and sheds the least important ones first when
// they come faster than that.
//
// Every packet that was taken comes back through exactly one of the two callbacks. Every operation may come from any
// thread, also from a callback, and no callback runs under the shaper's lock.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/timer/clock.h"

/// A delay budget that is never used up, and the drain delay without bandwidth.
inline constexpr std::uint32_t kZarRateShaperNever = 0xFFFFFFFF;

/// Delays are milliseconds throughout.
struct ZarRateShaperConfig {
  std::uint32_t queueSize{};                      ///< packets in each queue; 0 makes a shaper that takes nothing
  std::array<std::uint32_t, 8> delayThreshold{};  ///< the budget of each drop category
  bool dropOnFeed{};                              ///< refuse what would be dropped, rather than queue it
  std::uint32_t minFrames{};                      ///< nothing is dropped for its delay while fewer frames wait
  std::uint32_t thinDrainDelay{};                 ///< above this an old queue loses all that may be dropped
  bool collectStatistics{};
};

/// The higher queue is emptied first.
enum class ZarRateShaperQueue { Low, Norm, High };

struct ZarRateShaperPacket {
  std::shared_ptr<void> handle{};  ///< the caller's own record of it
  std::uint32_t length{};          ///< bytes on the wire
  std::uint32_t timestamp{};       ///< tells frames apart
  std::uint16_t sequence{};
  std::uint8_t category{};  ///< 0 to 7: the highest is dropped first, 0 and 1 never
  std::uint32_t sourceId{};
};

struct ZarRateShaperCallbacks {
  /// On the clock's thread. False when it could not be sent; it doesn't come back again.
  std::function<bool(const ZarRateShaperPacket&, ZarRateShaperQueue)> send{};
  std::function<void(const ZarRateShaperPacket&)> drop{};
};

struct ZarRateShaper;

/// It runs, at 100 Mbit/s. Dropping the last reference flushes it.
std::shared_ptr<ZarRateShaper> ZarRateShaperConstruct(std::shared_ptr<ovra5::Clock> clock,
                                                      const ZarRateShaperConfig& config,
                                                      ZarRateShaperCallbacks callbacks);
/// Type 1 is for low delay, type 2 for high delay.
void ZarRateShaperSetName(ZarRateShaper& shaper, const std::string& name, unsigned type);

/// These two neither wait nor call back. A stopped shaper refuses packets, and drops those it has when it next wakes.
void ZarRateShaperStart(ZarRateShaper& shaper);
void ZarRateShaperStop(ZarRateShaper& shaper);
/// Stops, and drops every packet now. It waits for a callback on the clock's thread, so the caller holds no lock that
/// the callbacks take.
void ZarRateShaperFlush(ZarRateShaper& shaper);

/// False when the packet was not taken. Threshold callbacks may run inside; `send` and `drop` never do.
bool ZarRateShaperFeedPacket(ZarRateShaper& shaper, ZarRateShaperPacket packet, ZarRateShaperQueue queue);

void ZarRateShaperSetAvailableBandwidth(ZarRateShaper& shaper, std::uint32_t bitsPerSecond);
std::uint32_t ZarRateShaperGetAvailableBandwidth(ZarRateShaper& shaper);
/// Gives category 7 this budget, and 2 to 6 theirs in the configured proportion.
void ZarRateShaperScaleDelayThresholds(ZarRateShaper& shaper, std::uint32_t delay);

/// What `ZarRateShaperEraseSource` spares.
struct ZarRateShaperProtection {
  std::uint32_t timestamp{};  ///< unless 0: this frame, and all from `sequence` on
  std::uint16_t sequence{};
  std::uint8_t category{};  ///< this one and the lower ones
};
/// From one queue or from all; gives their number. They come back through `drop` in their turn.
std::size_t ZarRateShaperEraseSource(ZarRateShaper& shaper, std::optional<ZarRateShaperQueue> queue,
                                     std::uint32_t sourceId, const ZarRateShaperProtection& protection);

/// What is measured of the normal queue.
enum class ZarRateShaperThreshold { Bytes, Frames, FillPercent };
/// Hears true at every push and pop that leaves the queue at or above the value, and false when it has run empty.
/// Calls never overtake each other.
using ZarRateShaperThresholdCallback = std::function<void(ZarRateShaperThreshold, unsigned shaperType, bool crossed)>;
void ZarRateShaperRegisterThreshold(ZarRateShaper& shaper, ZarRateShaperThreshold type, std::uint32_t value,
                                    ZarRateShaperThresholdCallback callback);

enum class ZarRateShaperDelay {
  Drain,   ///< how long this queue and those above it take at the available bandwidth
  HeadAge  ///< how long its oldest packet has waited
};
enum class ZarRateShaperStatistic { Current, Average, Maximum, MaximumSinceStart };  ///< the middle two over 1 s

/// 0 for an empty queue or a stopped shaper.
std::uint32_t ZarRateShaperGetQueueStatistic(ZarRateShaper& shaper, ZarRateShaperQueue queue, ZarRateShaperDelay what,
                                             ZarRateShaperStatistic statistic = ZarRateShaperStatistic::Current);

struct ZarRateShaperQueueStatistics {
  std::uint32_t delay{}, count{};  ///< 0 unless statistics are collected
  std::uint32_t dropped{};         ///< since the start
  std::uint32_t dropLevel{};       ///< categories from here up are dropped outright; 8 for none
};
ZarRateShaperQueueStatistics ZarRateShaperGetQueueStatistics(ZarRateShaper& shaper, ZarRateShaperQueue queue,
                                                             ZarRateShaperDelay what, ZarRateShaperStatistic statistic);

// ---- Called by tests alone ----

/// One, or all.
void ZarRateShaperResetThreshold(ZarRateShaper& shaper, std::optional<ZarRateShaperThreshold> type);

/// Erased packets count until their turn has come.
std::size_t ZarRateShaperGetQueueCount(ZarRateShaper& shaper, ZarRateShaperQueue queue);

struct ZarRateShaperFill {
  std::uint32_t percent{}, permille{};
  std::uint64_t bytes{};
};
ZarRateShaperFill ZarRateShaperGetQueueFill(ZarRateShaper& shaper, ZarRateShaperQueue queue);
