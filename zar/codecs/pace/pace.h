// PACE chooses the size, frame rate and operating mode of one video encoder from its target bit rate, the far end's
// show request and the largest point that the resource manager allows. It is slow on purpose: a bit rate counts when
// it has lasted for most of a 20-second window. It starts no work of its own, and every operation may come from any
// thread.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/timer/clock.h"
#include "platform/frames/videoframe.h"
#include "zar/records/media/encoderconfiguration.h"
#include "zar/records/media/showrequest.h"

struct ZarPaceOperatingPoint {
  std::uint32_t width{}, height{}, frameRate{};
  bool operator==(const ZarPaceOperatingPoint&) const = default;
};

/// A recommendation. At least one of the four flags is set.
struct ZarPaceUpdateInfo {
  bool resolutionChange{}, frameRateChange{}, bitrateRangeChange{}, operatingModeChange{};
  std::uint32_t width{}, height{}, frameRate{};
  ZarVideoOperatingMode operatingMode{};
  std::uint32_t minBitrate{};
  std::uint32_t fromWidth{}, fromHeight{};
  std::string sourceId{};
};

/// What the resource manager tells an encoder's PACE. What is absent stays as it is.
struct ZarPaceSetUp {
  std::string sourceId{};
  std::function<void(const ZarPaceUpdateInfo&)> callback{};  ///< enables PACE
  std::optional<ZarPaceOperatingPoint> current{};            ///< nothing larger or faster is recommended
  std::optional<std::vector<ZarPaceOperatingPoint>> allowed{};
  bool disableDegradation = false;
};

struct ZarPaceOptions {
  bool lowBitrateModeAllowed = false;
  bool singleFrameRatePoint = false;  ///< only the resource manager's frame rate is tried
  bool singleLayer = false;  ///< the encoder makes one, so a smaller picture leaves nothing for the poorest receiver
};

struct ZarPace;

/// Kilobits per second that one layer of this format needs. It is never called under a lock.
using ZarPaceEstimator = std::function<std::uint32_t(std::uint32_t width, std::uint32_t height, std::uint32_t fps)>;

std::shared_ptr<ZarPace> ZarPaceConstruct(std::shared_ptr<ovra5::Clock> clock, ZarPaceEstimator estimator,
                                          ZarPaceOptions options = {});

void ZarPaceApplySetUp(ZarPace& pace, const ZarPaceSetUp& setUp);

// The next three may come before the set-up, and again with unchanged values.

/// PACE recommends nothing until a request has come, if only an empty one.
void ZarPaceSetServerParams(ZarPace& pace, const ZarShowRequest& request);

/// What the encoder is fed with. The frame rate is the configured one, not a measured one. True when the size is none
/// of the allowed ones, so that the next smaller one stands for it.
bool ZarPaceSetEncoderParams(ZarPace& pace, const ZarPaceOperatingPoint& input, unsigned spatialLayers,
                             std::optional<ZarVideoOperatingMode> mode, bool resetHysteresis = false);

void ZarPaceEncoderParamsUpdateTargetBitrate(ZarPace& pace, std::uint32_t bitsPerSecond);

/// Graceful degradation: an encoder that can't keep up asks for smaller frames, and later returns to larger ones.
enum class ZarPaceDegradation { Downsample = 1, Upsample };
/// `Downsample` leaves only frames that are smaller than `size`, `Upsample` gives back those up to it.
void ZarPaceSetGdParams(ZarPace& pace, ZarVideoSize size, ZarPaceDegradation type);
/// Those that it may have back, from the smallest up.
std::vector<ZarVideoSize> ZarPaceGetWithheldSizes(ZarPace& pace);

/// For every frame. It may call the set-up's callback, with no lock held; the caller holds none either, since the
/// callback comes back to configure the encoder.
void ZarPaceUpdate(ZarPace& pace);
