/*
 * Keeps a shaper for each class, plus a last one for indexes out of range, and counts the sources
 * that use it. A count that leaves 0 starts the shaper and one that comes back to 0 stops it,
 * under one lock, so that count and shaper stay in step. Samples and rates don't take that lock:
 * they look at the stopped flag and go to a tracker. Packets don't pass through here; callers
 * fetch a shaper by its index and feed it themselves.
 */
#include "zar/rateshaper/bandwidthmanager.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "zar/rateshaper/log.h"
#include "zar/rateshaper/trackers.h"

struct ZarBandwidthManager {
  struct Class {
    std::shared_ptr<ZarRateShaper> shaper;
    std::array<ZarRateTracker, 6> trackers;
    unsigned sources = 0;
  };

  /// The last one stands for traffic of no class.
  Class& at(std::size_t index) { return classes[std::min(index, kZarBandwidthManagerShapers)]; }

  ZarRateTracker& tracker(std::size_t index, std::size_t number) {
    // Index 3 and above, and tracker numbers from 6 up, lead to the total. A sample for a class
    // isn't added to the total as well; that takes a call of its own.
    const bool listed = index < kZarBandwidthManagerShapers && number < classes[index].trackers.size();
    return listed ? classes[index].trackers[number] : total;
  }

  std::array<Class, kZarBandwidthManagerShapers + 1> classes;
  ZarRateTracker total;
  std::atomic<bool> stopped = false;
  std::mutex lock;  // the counts of sources, and the starting and stopping that follows from them
};

std::shared_ptr<ZarBandwidthManager> ZarBandwidthManagerConstruct(std::shared_ptr<ovra5::Clock> clock,
                                                                  const ZarRateShaperCallbacks& callbacks,
                                                                  const ZarBandwidthManagerConfig& config) {
  auto manager = std::make_shared<ZarBandwidthManager>();
  for (unsigned i = 0; i < manager->classes.size(); ++i) {
    auto& shaper = manager->classes[i].shaper;
    shaper = ZarRateShaperConstruct(clock, i < config.size() ? config[i] : ZarRateShaperConfig{}, callbacks);
    ZarRateShaperSetName(*shaper, "", i);
  }
  return manager;
}

void ZarBandwidthManagerStopAll(ZarBandwidthManager& manager) {
  // Set before the flushing, which can run drop callbacks: rates they ask for already read 0.
  manager.stopped = true;
  for (auto& each : manager.classes) ZarRateShaperFlush(*each.shaper);
}

ZarRateShaper& ZarBandwidthManagerGetShaper(ZarBandwidthManager& manager, std::size_t index) {
  return *manager.at(index).shaper;
}

void ZarBandwidthManagerIncrementCount(ZarBandwidthManager& manager, std::size_t index, unsigned sources) {
  const std::lock_guard guard(manager.lock);
  auto& traffic = manager.at(index);
  // Starting clears the shaper's drop count, drop level and maxima, so further sources must not
  // start it again.
  if (traffic.sources == 0) ZarRateShaperStart(*traffic.shaper);
  traffic.sources += sources;
}

void ZarBandwidthManagerDecrementCount(ZarBandwidthManager& manager, std::size_t index, unsigned sources) {
  const std::lock_guard guard(manager.lock);
  auto& traffic = manager.at(index);
  if (traffic.sources < sources)
    ZAR_LOG(ZarBandwidthManagerLog, Warning, "Source count mismatch: count %u, num %u", traffic.sources, sources);
  // Clamped, since an unsigned count would wrap: taking 3 from a count of 2 ends at 0, and the
  // shaper stops.
  traffic.sources -= std::min(traffic.sources, sources);
  if (traffic.sources == 0) ZarRateShaperStop(*traffic.shaper);
}

void ZarBandwidthManagerResetCount(ZarBandwidthManager& manager, std::size_t index) {
  const std::lock_guard guard(manager.lock);
  manager.at(index).sources = 0;
  ZarRateShaperStop(*manager.at(index).shaper);
}

void ZarBandwidthManagerAddSample(ZarBandwidthManager& manager, std::size_t index, std::size_t tracker,
                                  std::uint32_t value, ovra5::Clock::Time now) {
  if (!manager.stopped) ZarRateTrackerAdd(manager.tracker(index, tracker), value, now);
}

std::uint32_t ZarBandwidthManagerGetRate(ZarBandwidthManager& manager, std::size_t index, std::size_t tracker,
                                         ovra5::Clock::Time now) {
  return manager.stopped ? 0 : ZarRateTrackerGetRate(manager.tracker(index, tracker), now);
}
