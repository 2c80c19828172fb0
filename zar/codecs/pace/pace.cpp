#include "zar/codecs/pace/pace.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "zar/codecs/pace/log.h"
#include "zar/codecs/pace/operatingpoints.h"

using namespace std::chrono_literals;
using ovra5::Clock;

struct ZarPace {
  const std::shared_ptr<Clock> clock;
  const ZarPaceEstimator estimator;
  const ZarPaceOptions options;

  std::mutex lock{};
  std::string sourceId{};
  std::function<void(const ZarPaceUpdateInfo&)> callback{};
  ZarPaceTable table{};

  std::optional<ZarPaceOperatingPoint> limit{};  // the resource manager's
  ZarPaceTable::Index limitIndex{};
  std::size_t firstResolution = 0;  // after graceful degradation
  bool degradationDisabled = false;

  std::optional<ZarShowRequest> request{};
  std::uint32_t minBandwidth = 0;
  bool bandwidthChanged = false;

  std::optional<ZarPaceOperatingPoint> input{};
  unsigned spatialLayers = 2;
  ZarVideoOperatingMode mode{};
  std::uint32_t targetBitrate = UINT32_MAX;

  std::uint32_t minBitrate = 0;  // as last recommended
  std::optional<Clock::Time> lastResponse{};
};

namespace {

using Table = ZarPaceTable;

constexpr auto kResponsePeriod = 5s;

std::optional<std::uint32_t> valid(std::optional<std::uint32_t> value) {
  return value == 0u || value == UINT32_MAX ? std::nullopt : value;
}

unsigned number(ZarVideoOperatingModeLevel level) { return static_cast<unsigned>(level); }

bool running(const ZarPace& pace) { return pace.callback && !pace.table.empty(); }

void setMinBandwidth(ZarPace& pace, std::uint32_t bandwidth, Clock::Time now) {
  const std::uint32_t before = std::exchange(pace.minBandwidth, bandwidth);
  if (!running(pace) || bandwidth == 0) return;
  ZAR_LOG(ZarPaceLog, Debug, "BWmin update %u -> %u", before, bandwidth);
  if (pace.table.observe(Table::BwMinToForceAtLeast2SL, Table::BwMinToForce3SL, before, bandwidth, now)) return;
  pace.table.observe(Table::BwMinToAllowLowBitrateMode, Table::BwMinToAllowLowBitrateMode, before, bandwidth, now,
                     pace.targetBitrate);
}

void setTarget(ZarPace& pace, std::uint32_t bitrate, Clock::Time now) {
  const std::uint32_t before = std::exchange(pace.targetBitrate, bitrate);
  if (!running(pace)) return;
  if (before != bitrate) ZAR_LOG(ZarPaceLog, Debug, "targetBitrate update %u -> %u", before, bitrate);
  if (pace.table.observe(Table::TargetBitrateMaxInBpsForResolutionChange, Table::TargetbitrateMinInBpsToAllow3SL,
                         before, bitrate, now))
    return;
  pace.table.observe(Table::BwMinToAllowLowBitrateMode, Table::BwMinToAllowLowBitrateMode, pace.minBandwidth, 0, now,
                     before);
}

void applyLimit(ZarPace& pace) {
  if (!pace.limit || pace.table.empty()) return;
  const Table::Index index = pace.table.find(*pace.limit);
  if (pace.firstResolution == pace.limitIndex.resolution) pace.firstResolution = index.resolution;
  pace.limitIndex = index;
  ZAR_LOG(ZarPaceLog, Info,
          "Resource Manager operating point received=(%ux%u@%u): setting minRmOpIdx to %zu (minOpIdx=%zu), minFrIdx "
          "to %zu",
          pace.limit->width, pace.limit->height, pace.limit->frameRate, index.resolution, pace.firstResolution,
          index.frameRate);
}

bool hasInputs(const ZarPace& pace) {
  if (!pace.request)
    ZAR_LOG(ZarPaceLog, Debug, "Not processing PACE; PACE info has not yet been received from the server");
  else if (!pace.input)
    ZAR_LOG(ZarPaceLog, Debug, "Not processing PACE; PACE input parameters have not yet been set from the application");
  return pace.request && pace.input;
}

void recommendMinBitrate(ZarPace& pace, ZarPaceUpdateInfo& info) {
  const std::uint32_t bitrate = ZarPaceMinBitrate(pace.minBandwidth, pace.input->frameRate);
  info.bitrateRangeChange = pace.minBandwidth != 0 && bitrate != pace.minBitrate;
  if (info.bitrateRangeChange) pace.minBitrate = bitrate;
  info.minBitrate = pace.minBitrate;
}

void recommendPoint(const ZarPace& pace, ZarPaceUpdateInfo& info) {
  const Table& table = pace.table;
  const Table::Index first{std::max(pace.limitIndex.resolution, pace.firstResolution), pace.limitIndex.frameRate};
  const Table::Choice choice =
      table.choose({first, valid(pace.request->minPixelRate), pace.minBandwidth != 0, pace.options});
  const Table::Index current = table.find(*pace.input);

  info.fromWidth = table.resolutions()[current.resolution].width;
  info.fromHeight = table.resolutions()[current.resolution].height;
  info.width = table.resolutions()[choice.index.resolution].width;
  info.height = table.resolutions()[choice.index.resolution].height;
  info.frameRate = table.frameRates()[choice.index.frameRate];
  info.operatingMode = ZarPaceBuildOperatingMode(pace.mode, choice.layers, choice.lowBitrate);
  // When the allowed points have changed, the encoder may still run one that lies above them all.
  const bool isAbove = std::uint64_t{pace.input->width} * pace.input->height > table.resolutions().front().pixels();
  info.resolutionChange = choice.index.resolution != current.resolution || isAbove;
  info.frameRateChange = info.frameRate != pace.input->frameRate;
  info.operatingModeChange = choice.layers != pace.spatialLayers || info.operatingMode != pace.mode;

  const char* source = pace.sourceId.c_str();
  if (!choice.found)
    ZAR_LOG(ZarPaceLog, Info,
            "No suitable mode has been found that satisfies all conditions decision is made to use the best-effort "
            "mode (sourceId %s)",
            source);
  if (info.resolutionChange)
    ZAR_LOG(
        ZarPaceLog, Info,
        "Resolution change required from %ux%u @%ufps -> %ux%u @%ufps (opIdx=%zu/%zu, minIdx=%zu/%zu) (sourceId %s)",
        info.fromWidth, info.fromHeight, pace.input->frameRate, info.width, info.height, info.frameRate,
        choice.index.resolution, choice.index.frameRate, table.resolutions().size(), table.frameRates().size(), source);
  if (info.operatingModeChange)
    ZAR_LOG(ZarPaceLog, Info, "Operating mode change recommended to %u%u%u (sourceId %s)", number(info.operatingMode.c),
            number(info.operatingMode.b), number(info.operatingMode.s), source);
  ZAR_LOG(ZarPaceLog, Info, "%u (sourceId %s)", pace.targetBitrate, source);
}

void logRecommendation(const ZarPace& pace, const ZarPaceUpdateInfo& info) {
  if (info.resolutionChange)
    ZAR_LOG(ZarPaceLog, Info, "\nPACE UPDATE: Resolution change to %u x %u recommended.", info.width, info.height);
  if (info.frameRateChange)
    ZAR_LOG(ZarPaceLog, Info, "\nPACE UPDATE: Frame rate change to %u recommended.", info.frameRate);
  if (info.operatingModeChange)
    ZAR_LOG(ZarPaceLog, Info, "\nPACE UPDATE: operating mode change to %u%u%u recommended.",
            number(info.operatingMode.c), number(info.operatingMode.b), number(info.operatingMode.s));
  if (info.bitrateRangeChange)
    ZAR_LOG(
        ZarPaceLog, Info,
        "\nPACE UPDATE: bitrate range has changed to be between %u bps and %u bps.\nInput minBw = %u bps, maxBw = %u",
        info.minBitrate, UINT32_MAX, pace.minBandwidth, pace.request->bandwidth.value_or(UINT32_MAX));
}

}  // namespace

std::shared_ptr<ZarPace> ZarPaceConstruct(std::shared_ptr<Clock> clock, ZarPaceEstimator estimator,
                                          ZarPaceOptions options) {
  return std::shared_ptr<ZarPace>(new ZarPace{std::move(clock), std::move(estimator), options});
}

void ZarPaceApplySetUp(ZarPace& pace, const ZarPaceSetUp& setUp) {
  std::optional<Table> table;
  if (setUp.allowed && pace.estimator) table.emplace(*setUp.allowed, pace.estimator);
  auto callback = setUp.callback;  // declared before the lock, so that the replaced one is destroyed after unlocking

  const std::lock_guard guard(pace.lock);
  if (callback) {
    std::swap(pace.callback, callback);
    pace.sourceId = setUp.sourceId;
  }
  pace.degradationDisabled |= setUp.disableDegradation;
  if (setUp.current) pace.limit = setUp.current;
  // What has been learnt about the bit rate stays while the points do.
  if (table && !table->hasSamePoints(pace.table)) {
    pace.table = std::move(*table);
    pace.limitIndex = {};
    pace.firstResolution = 0;
  }
  applyLimit(pace);
}

void ZarPaceSetServerParams(ZarPace& pace, const ZarShowRequest& request) {
  const std::lock_guard guard(pace.lock);
  if (std::exchange(pace.request, request) == request) return;
  const auto minSize = request.minSize.value_or(ZarShowRequest::Size{});
  const auto maxSize = request.size.value_or(ZarShowRequest::Size{UINT32_MAX, UINT32_MAX});
  ZAR_LOG(ZarPaceLog, Info,
          "PRmin = %u BWmin = %u\nPACE PARAM:\nRESmin = %ux%u  RESmax = %ux%u\nFRmin = %u  FRmax = %u\nPRmax = %u\n"
          "BWmax = %u\n",
          request.minPixelRate.value_or(0), request.minBandwidth.value_or(0), minSize.width, minSize.height,
          maxSize.width, maxSize.height, request.minFrameRate.value_or(0), request.frameRate.value_or(UINT32_MAX),
          request.pixelRate.value_or(UINT32_MAX), request.bandwidth.value_or(UINT32_MAX));

  // Without a least bandwidth, every receiver is taken to have the greatest.
  const std::uint32_t bandwidth = valid(request.minBandwidth).value_or(valid(request.bandwidth).value_or(0));
  if (bandwidth == pace.minBandwidth) return;
  pace.bandwidthChanged = true;
  setMinBandwidth(pace, bandwidth, pace.clock->now());
}

bool ZarPaceSetEncoderParams(ZarPace& pace, const ZarPaceOperatingPoint& input, unsigned spatialLayers,
                             std::optional<ZarVideoOperatingMode> mode, bool resetHysteresis) {
  const std::lock_guard guard(pace.lock);
  const bool changed = std::exchange(pace.input, input) != input;
  pace.spatialLayers = spatialLayers;
  pace.mode = mode.value_or(pace.mode);
  if (!running(pace)) return false;
  if (resetHysteresis) pace.table.resetHysteresis();

  const Table::Index index = pace.table.find(input);
  const Table::Resolution closest = pace.table.resolutions()[index.resolution];
  const bool mapped = closest != Table::Resolution{input.width, input.height};
  if (changed && mapped) {
    ZAR_LOG(ZarPaceLog, Info, "resolution not in the list of supported resolutions. resolution = %ux%u", input.width,
            input.height);
    ZAR_LOG(ZarPaceLog, Info,
            "ZarPaceSetEncoderParmas: Current resolution/frame rate matches closest to the configuration. "
            "Resolution=%ux%u @%ufps(opIdx=%zu), input resolultion/framerate = %ux%u @%ufps, num SLs = %u",
            closest.width, closest.height, pace.table.frameRates()[index.frameRate], index.resolution, input.width,
            input.height, input.frameRate, spatialLayers);
  } else if (changed) {
    ZAR_LOG(ZarPaceLog, Info, "ZarPaceSetEncoderParmas: %ux%u @%u fps, resetHisteresis=%d, opIdx=%zu, frIdx=%zu",
            input.width, input.height, input.frameRate, resetHysteresis, index.resolution, index.frameRate);
  }
  return mapped;
}

void ZarPaceEncoderParamsUpdateTargetBitrate(ZarPace& pace, std::uint32_t bitsPerSecond) {
  const std::lock_guard guard(pace.lock);
  if (bitsPerSecond == pace.targetBitrate || (bitsPerSecond == 0 && !pace.input)) return;
  setTarget(pace, bitsPerSecond, pace.clock->now());
}

void ZarPaceSetGdParams(ZarPace& pace, ZarVideoSize size, ZarPaceDegradation type) {
  const std::lock_guard guard(pace.lock);
  if (pace.degradationDisabled || pace.table.empty()) return;
  const auto& resolutions = pace.table.resolutions();
  if (type == ZarPaceDegradation::Downsample) {
    const std::uint64_t pixels = std::uint64_t{size.width} * size.height;
    const auto smaller = std::ranges::find_if(resolutions, [&](const auto& each) { return each.pixels() < pixels; });
    if (smaller == resolutions.end()) return;
    pace.firstResolution = std::max<std::size_t>(pace.firstResolution, smaller - resolutions.begin());
    ZAR_LOG(ZarPaceLog, Info, "GD (Downsample)- increasing the minOpIdx to %zu", pace.firstResolution);
  } else if (pace.firstResolution > pace.limitIndex.resolution) {
    pace.firstResolution = std::clamp(pace.table.find({size.width, size.height}).resolution, pace.limitIndex.resolution,
                                      pace.firstResolution);
    ZAR_LOG(ZarPaceLog, Info, "GD (Upsample)- decreasing the minOpIdx to %zu", pace.firstResolution);
  }
}

std::vector<ZarVideoSize> ZarPaceGetWithheldSizes(ZarPace& pace) {
  const std::lock_guard guard(pace.lock);
  std::vector<ZarVideoSize> sizes;
  for (std::size_t i = pace.firstResolution; i > pace.limitIndex.resolution; --i) {
    const auto& [width, height] = pace.table.resolutions()[i - 1];
    sizes.push_back({width, height});
  }
  return sizes;
}

void ZarPaceUpdate(ZarPace& pace) {
  std::unique_lock guard(pace.lock);
  if (!running(pace)) return;
  const Clock::Time now = pace.clock->now();
  ZarPaceUpdateInfo info;
  if (!pace.lastResponse || now - *pace.lastResponse > kResponsePeriod) {
    // A value that doesn't change must close its windows too.
    setMinBandwidth(pace, pace.minBandwidth, now);
    setTarget(pace, pace.targetBitrate, now);
    if (!hasInputs(pace)) return;
    pace.lastResponse = now;
    recommendMinBitrate(pace, info);
    recommendPoint(pace, info);
  } else if (std::exchange(pace.bandwidthChanged, false)) {
    recommendMinBitrate(pace, info);
    if (info.bitrateRangeChange)
      ZAR_LOG(ZarPaceLog, Info, "%u (sourceId %s) minBw=%u, minBandwidth=%u, (fps=%u)", pace.targetBitrate,
              pace.sourceId.c_str(), info.minBitrate, pace.minBandwidth, pace.input->frameRate);
  }
  if (!info.resolutionChange && !info.frameRateChange && !info.bitrateRangeChange && !info.operatingModeChange) return;

  info.sourceId = pace.sourceId;
  logRecommendation(pace, info);
  const auto callback = pace.callback;
  guard.unlock();
  callback(info);
}
