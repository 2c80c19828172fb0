// The sending side's bookkeeping of one media session: a shaper for each class of traffic, which runs while sources use
// it, and rate trackers for the statistics. A class is an index: 0 audio, 1 interactive video, 2 other video.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "zar/rateshaper/rateshaper.h"

inline constexpr std::size_t kZarBandwidthManagerShapers = 3;
/// In place of a class, for the tracker of all classes together.
inline constexpr std::size_t kZarBandwidthManagerTotal = 3;

using ZarBandwidthManagerConfig = std::array<ZarRateShaperConfig, kZarBandwidthManagerShapers>;

/// Audio is not shaped; cameras may wait for a few frames, shares for seconds.
inline constexpr ZarBandwidthManagerConfig kZarBandwidthManagerMediaConfig{{
    {},
    {2000, {kZarRateShaperNever, kZarRateShaperNever, 200, 150, 120, 100, 80, 60}, false, 2, 2000, true},
    {4000, {kZarRateShaperNever, kZarRateShaperNever, 2500, 2000, 1800, 1600, 1200, 800}, true, 2, 10000, true},
}};

struct ZarBandwidthManager;

/// A shaper's type, which its threshold callback hears, is its index.
std::shared_ptr<ZarBandwidthManager> ZarBandwidthManagerConstruct(
    std::shared_ptr<ovra5::Clock> clock, const ZarRateShaperCallbacks& callbacks,
    const ZarBandwidthManagerConfig& config = kZarBandwidthManagerMediaConfig);

/// Flushes every shaper, see `ZarRateShaperFlush`. From then on every rate reads 0.
void ZarBandwidthManagerStopAll(ZarBandwidthManager& manager);

/// Feeding, bandwidth, thresholds, erasing and the queues' statistics are the shaper's own operations. An index above 2
/// gives a shaper that takes nothing.
ZarRateShaper& ZarBandwidthManagerGetShaper(ZarBandwidthManager& manager, std::size_t index);

/// The first source starts a shaper and the last one stops it. These neither wait nor call back.
void ZarBandwidthManagerIncrementCount(ZarBandwidthManager& manager, std::size_t index, unsigned sources = 1);
void ZarBandwidthManagerDecrementCount(ZarBandwidthManager& manager, std::size_t index, unsigned sources = 1);

/// Each class has six trackers over one second, for its owner to give a meaning. Any other index or tracker is the
/// total.
void ZarBandwidthManagerAddSample(ZarBandwidthManager& manager, std::size_t index, std::size_t tracker,
                                  std::uint32_t value, ovra5::Clock::Time now);
std::uint32_t ZarBandwidthManagerGetRate(ZarBandwidthManager& manager, std::size_t index, std::size_t tracker,
                                         ovra5::Clock::Time now);

// ---- Called by tests alone ----

/// Stops the shaper, whatever the count of its sources. It neither waits nor calls back.
void ZarBandwidthManagerResetCount(ZarBandwidthManager& manager, std::size_t index);
