#include "zar/codecs/pace/operatingpoints.h"

#include <algorithm>
#include <cinttypes>
#include <functional>
#include <set>

#include "zar/codecs/pace/log.h"

using namespace std::chrono_literals;

namespace {

constexpr auto kWindow = 20s;
constexpr auto kClearlyOver = 18s;
constexpr auto kClearlyUnder = 10s;
constexpr std::uint64_t kLeastBitrate = 50'000;

constexpr const char* kThresholdNames[ZarPaceTable::kThresholds] = {"BwMinToForceAtLeast2SL",
                                                                    "BwMinToForce3SL",
                                                                    "BwMinToAllowLowBitrateMode",
                                                                    "TargetBitrateMaxInBpsForResolutionChange",
                                                                    "TargetBitrateMaxInBpsForLowBitrateMode",
                                                                    "TargetbitrateMinInBpsToAllow2SL",
                                                                    "TargetbitrateMinInBpsToAllow3SL"};

// The number of spatial layers at a point, 0 where the point is not allowed. The indices count the layers beyond the
// first: those that the far end's least pixel rate calls for, those that the target bit rate can pay for, and those
// that the far end's least bandwidth calls for.
constexpr unsigned kLayers[3][3][3] = {
    {{1, 0, 0}, {2, 2, 0}, {2, 2, 3}}, {{0, 0, 0}, {2, 2, 0}, {2, 2, 3}}, {{0, 0, 0}, {0, 0, 0}, {3, 3, 3}}};

unsigned defaultLayers(std::uint64_t pixels) { return pixels < 320 * 240 ? 1 : pixels < 640 * 480 ? 2 : 3; }

template <class List, class Predicate>
std::size_t firstOrLast(const List& list, Predicate fits) {
  return std::min<std::size_t>(std::ranges::find_if(list, fits) - list.begin(), list.size() - 1);
}

}  // namespace

ZarPaceTable::ZarPaceTable(const std::vector<ZarPaceOperatingPoint>& allowed, const ZarPaceEstimator& estimator) {
  std::set<std::pair<Resolution, std::uint32_t>, std::greater<>> offered;
  std::set<std::uint32_t, std::greater<>> rates;
  for (const auto& [width, height, frameRate] : allowed) {
    if (width == 0 || height == 0 || frameRate == 0) continue;
    offered.insert({{width, height}, frameRate});
    rates.insert(frameRate);
  }
  frameRates_.assign(rates.begin(), rates.end());

  for (const auto& [size, frameRate] : offered) {
    if (resolutions_.empty() || resolutions_.back() != size) resolutions_.push_back(size);
    Point& point = points_.emplace_back();
    point.index = {resolutions_.size() - 1,
                   static_cast<std::size_t>(std::ranges::find(frameRates_, frameRate) - frameRates_.begin())};

    const std::uint64_t kbps = estimator(size.width, size.height, frameRate);
    const std::uint64_t halfSizeKbps = estimator(size.width / 2, size.height / 2, frameRate);
    const std::uint64_t twoLayers = std::max(kLeastBitrate, kbps * 900);
    auto& watches = point.watches;
    watches[BwMinToForceAtLeast2SL].threshold = std::max(kLeastBitrate, kbps * 1000);
    watches[BwMinToForce3SL].threshold = halfSizeKbps * 1000;
    watches[BwMinToAllowLowBitrateMode] = {.threshold = halfSizeKbps * 1000, .over = false};
    watches[TargetBitrateMaxInBpsForResolutionChange].threshold = std::max(kLeastBitrate, kbps * 600);
    watches[TargetBitrateMaxInBpsForLowBitrateMode].threshold = std::max(kLeastBitrate, kbps * 1000);
    watches[TargetbitrateMinInBpsToAllow2SL].threshold = twoLayers;
    watches[TargetbitrateMinInBpsToAllow3SL].threshold = (twoLayers * 120 + 50) / 100;
    for (int kind = 0; kind < kThresholds; ++kind)
      ZAR_LOG(ZarPaceLog, Debug, "ThreshLevel being updated for op[%ux%u]@%u fps histIdx[%s], 0 -> %" PRIu64,
              size.width, size.height, frameRate, kThresholdNames[kind], watches[kind].threshold);
  }
}

bool ZarPaceTable::hasSamePoints(const ZarPaceTable& other) const {
  return resolutions_ == other.resolutions_ && frameRates_ == other.frameRates_ &&
         std::ranges::equal(points_, other.points_, [](const Point& a, const Point& b) {
           return a.index.resolution == b.index.resolution && a.index.frameRate == b.index.frameRate;
         });
}

ZarPaceTable::Index ZarPaceTable::find(const ZarPaceOperatingPoint& point) const {
  const Resolution wanted{point.width, point.height};
  const bool listed = std::ranges::find(resolutions_, wanted) != resolutions_.end();
  const auto fits = [&](const Resolution& size) { return listed ? size == wanted : size.pixels() <= wanted.pixels(); };
  return {firstOrLast(resolutions_, fits),
          firstOrLast(frameRates_, [&](std::uint32_t rate) { return rate <= point.frameRate; })};
}

bool ZarPaceTable::observe(Threshold first, Threshold last, std::uint32_t before, std::uint32_t after, Time now,
                           std::uint32_t fixedThreshold) {
  if (before == after && windows_[first].start && now - *windows_[first].start <= kWindow) return false;
  bool changed = false;
  for (int kind = first; kind <= last; ++kind) {
    Window& window = windows_[kind];
    const Time since = std::exchange(window.lastSeen, now);
    if (!window.start) {
      window.start = now;
      continue;
    }
    const Time end = *window.start + kWindow;
    for (Point& point : points_) {
      Watch& watch = point.watches[kind];
      const std::uint64_t threshold = fixedThreshold != 0 ? fixedThreshold : watch.threshold;
      if (before > threshold) watch.timeOver += std::min(now, end) - since;
      if (now >= end) changed |= settle(point, static_cast<Threshold>(kind), threshold);
    }
    if (now >= end) window.start = now;
  }
  return changed;
}

bool ZarPaceTable::settle(Point& point, Threshold kind, std::uint64_t threshold) const {
  Watch& watch = point.watches[kind];
  const auto timeOver = std::exchange(watch.timeOver, 0s);
  if (timeOver > kClearlyUnder && timeOver <= kClearlyOver) return false;
  const bool over = timeOver > kClearlyOver;
  ZAR_LOG(ZarPaceLog, Debug, "thresh op[%zu]@%u fps histIdx[%s], %s %" PRIu64, point.index.resolution,
          frameRates_[point.index.frameRate], kThresholdNames[kind], over ? "over" : "under", threshold);
  return std::exchange(watch.over, over) != over;
}

void ZarPaceTable::resetHysteresis() {
  ZAR_LOG(ZarPaceLog, Info, "PACE histeresis being reset");
  windows_ = {};
  for (Point& point : points_)
    for (Watch& watch : point.watches) watch.timeOver = 0s;
}

ZarPaceTable::Choice ZarPaceTable::judge(const Point& point, const Conditions& conditions) const {
  const auto over = [&](Threshold kind) { return point.watches[kind].over; };
  const std::uint64_t pixelRate = resolutions_[point.index.resolution].pixels() * frameRates_[point.index.frameRate];
  const auto& least = conditions.minPixelRate;
  const int pixelClass = !least ? 0 : *least < pixelRate / 16 ? 2 : *least < pixelRate / 2 ? 1 : 0;
  const bool oneLayerServes = pixelClass == 0 && (!conditions.hasMinBandwidth || over(BwMinToAllowLowBitrateMode));
  const bool starved = !over(TargetBitrateMaxInBpsForLowBitrateMode);

  Choice choice{.index = point.index};
  if (starved && conditions.options.lowBitrateModeAllowed) {
    choice.lowBitrate = true;
    choice.layers = oneLayerServes ? 1 : 2;
  } else if (starved && oneLayerServes) {
    choice.lowBitrate = true;
    choice.layers = over(TargetBitrateMaxInBpsForResolutionChange) ? 1 : 0;
  } else if (over(TargetBitrateMaxInBpsForResolutionChange)) {
    const int tier = over(TargetbitrateMinInBpsToAllow3SL) ? 2 : over(TargetbitrateMinInBpsToAllow2SL) ? 1 : 0;
    const int bandwidthClass = !over(BwMinToForce3SL) ? 2 : !over(BwMinToForceAtLeast2SL) ? 1 : 0;
    choice.layers = kLayers[pixelClass][tier][conditions.hasMinBandwidth ? bandwidthClass : 0];
  }
  choice.found = choice.layers > 0;
  return choice;
}

ZarPaceTable::Choice ZarPaceTable::choose(const Conditions& conditions) const {
  Choice choice{.index = points_.back().index};
  for (const Point& point : points_) {
    const auto [resolution, frameRate] = point.index;
    if (resolution < conditions.first.resolution || frameRate < conditions.first.frameRate) continue;
    if (conditions.options.singleFrameRatePoint && frameRate != conditions.first.frameRate) continue;
    // The smallest picture still keeps something back by its frame rate, which sound and shares need on a thin line.
    const bool asksForLayers = !conditions.options.singleLayer || resolution + 1 == resolutions_.size();
    choice = judge(point, asksForLayers ? conditions : Conditions{.options = conditions.options});
    if (choice.found) return choice;
  }
  choice.layers = defaultLayers(resolutions_[choice.index.resolution].pixels());
  return choice;
}

std::uint32_t ZarPaceMinBitrate(std::uint32_t minBandwidth, std::uint32_t frameRate) {
  const std::uint64_t hundredfold = std::uint64_t{minBandwidth} * 100;
  const std::uint64_t bitrate = frameRate > 0 && frameRate < 20 ? (hundredfold + 40) / 90 : (hundredfold + 30) / 80;
  return static_cast<std::uint32_t>(std::clamp<std::uint64_t>(bitrate, kLeastBitrate, UINT32_MAX));
}

ZarVideoOperatingMode ZarPaceBuildOperatingMode(ZarVideoOperatingMode current, unsigned layers, bool lowBitrate) {
  using enum ZarVideoOperatingModeLevel;
  current.b = lowBitrate ? Low : layers == 1 ? Med : High;
  current.s = layers == 1 ? Low : layers == 3 || lowBitrate ? High : Med;
  return current;
}
