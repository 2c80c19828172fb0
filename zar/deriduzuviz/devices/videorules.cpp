#include "zar/deriduzuviz/devices/videorules.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "zar/deriduzuviz/log.h"
#include "zar/records/media/framerate.h"

using namespace std::chrono_literals;
using std::chrono::nanoseconds;

namespace {

constexpr ZarVideoSize kStandardSizes[] = {{320, 180},  {480, 270},   {640, 360},  {960, 540},
                                           {1280, 720}, {1920, 1080}, {3840, 2160}};

std::uint32_t even(std::uint64_t value) { return static_cast<std::uint32_t>(value) & ~1u; }

float distance(double ratio) { return std::abs(static_cast<float>(ratio) - 1); }

/// Cuts off the fraction.
std::uint32_t sideOf(float value) { return static_cast<std::uint32_t>(std::min(value, 2e9f)); }

ZarVideoSourceConstraints shareConstraints(nanoseconds longest, nanoseconds shortest, std::uint32_t preference,
                                           const std::vector<ZarVideoSize>& sizes) {
  ZarVideoSourceConstraints constraints;
  constraints.capabilities.emplace();
  for (const ZarVideoSize size : sizes)
    constraints.capabilities->push_back({size.width, size.height, {{longest, shortest}}});
  constraints.maxFrameInterval.staticValue = longest;
  constraints.minFrameInterval.staticValue = shortest;
  constraints.preference.staticValue = preference;
  return constraints;
}

ZarVideoSize capturedOrGreatest(ZarVideoSize captured, const DarodFrameBounds& bounds) {
  return captured.width && captured.height ? captured : ZarVideoSize{bounds.maxWidth, bounds.maxHeight};
}

}  // namespace

ZarVideoRect DarodVideoFitAspect(ZarVideoSize size, ZarVideoSize aspect) {
  if (aspect.width == 0 || aspect.height == 0) return {};
  const std::uint64_t width = size.width, height = size.height;
  const std::uint32_t fitWidth = even(std::min(width, height * aspect.width / aspect.height));
  const std::uint32_t fitHeight = even(std::min(height, width * aspect.height / aspect.width));
  return {even((width - fitWidth) / 2), even((height - fitHeight) / 2), fitWidth, fitHeight};
}

ZarVideoSize DarodVideoSnapToStandardSize(ZarVideoSize size) {
  const auto [shorter, longer] = std::minmax(size.width, size.height);
  ZarVideoSize snapped = kStandardSizes[0];
  for (const ZarVideoSize standard : kStandardSizes)
    if (standard.width <= longer && standard.height <= shorter) snapped = standard;
  if (size.width < size.height) std::swap(snapped.width, snapped.height);
  return snapped;
}

const ZarVideoCapturerCapability* DarodLocalCameraGetClosestCapability(
    std::span<const ZarVideoCapturerCapability> capabilities, ZarVideoSize wanted, nanoseconds interval,
    bool allowLarger) {
  if (wanted.width == 0 || wanted.height == 0) return nullptr;
  const ZarVideoCapturerCapability* best = nullptr;
  std::pair<bool, float> bestRank;
  for (const auto& capability : capabilities) {
    const auto [width, height] = capability.size;
    if (wanted.height <= wanted.width ? height > width : height < width) {
      ZAR_LOG(DeridUzuvizLog, Debug, "skipping %u x %u since wrong orientation for %u x %u", width, height,
              wanted.width, wanted.height);
      continue;
    }
    if (!allowLarger && width > wanted.width && height > wanted.height) continue;
    const nanoseconds offered = std::max(capability.nearestInterval(interval), 1ns);
    const float score =
        distance(1. * width / wanted.width) + distance(1. * height / wanted.height) + distance(1. * interval / offered);
    const std::pair rank(width < wanted.width && height < wanted.height, score);
    if (!best || rank < bestRank) {
      best = &capability;
      bestRank = rank;
    }
  }
  return best;
}

std::optional<DarodCameraChoice> DarodLocalCameraChoose(std::span<const ZarVideoCapturerCapability> capabilities,
                                                        ZarVideoSize wanted, nanoseconds interval) {
  interval = std::clamp<nanoseconds>(interval, 1ns, 1h);
  const auto* const capability = DarodLocalCameraGetClosestCapability(capabilities, wanted, interval);
  if (!capability) return std::nullopt;
  const ZarVideoSize size = capability->size;
  // Small pictures fit through the camera's cable uncompressed, without the loss and the cost of JPEG.
  const auto formats = capability->formatsAt(interval);
  const bool avoidsJpeg = size.height < 720 && formats.size() >= 2 && formats[0] == kZarMJPG;
  return DarodCameraChoice{
      .capture = {size, capability->nearestInterval(interval), avoidsJpeg ? formats[1] : kZarNoFormat},
      .sourceSize =
          DarodVideoSnapToStandardSize({std::min(size.width, wanted.width), std::min(size.height, wanted.height)}),
      .sourceInterval = interval};
}

ZarVideoSourceConstraints DarodLocalCameraLadder(ZarVideoSourceConstraints constraints, ZarVideoSize source,
                                                 nanoseconds interval) {
  const ZarVideoRect top = DarodVideoFitAspect(source, kDarodCameraAspect);
  auto& steps = constraints.capabilities.emplace();
  const std::uint32_t lowest = source.height <= 180 ? 90 : 180;
  for (std::uint32_t height = lowest; height <= top.height; height += height < 360 ? 90 : 180) {
    const std::uint32_t width = height * kDarodCameraAspect.width / kDarodCameraAspect.height;
    for (int slower = 1; slower <= (height == lowest ? 4 : 1); ++slower)
      steps.push_back({width, height, {{slower * interval, slower * interval}}});
  }
  constraints.minWidth.staticValue = constraints.minHeight.staticValue = 0;
  constraints.maxWidth.staticValue = top.width;
  constraints.maxHeight.staticValue = top.height;
  return constraints;
}

unsigned DarodLocalCameraThreadCount(std::uint32_t height) {
  return height >= 2160 ? 6 : height >= 1080 ? 3 : height > 720 ? 1 : 0;
}

DarodWatchdogVerdict DarodLocalCameraJudgeFrameRate(const ZarVideoCaptureFormat& actual, std::uint32_t frames) {
  constexpr std::uint64_t kLeastPercent = 70;
  DarodWatchdogVerdict verdict{static_cast<std::uint32_t>(ZarFrameRateOf(actual.frameInterval) * kLeastPercent / 100),
                               static_cast<std::uint32_t>(frames / kDarodWatchdogPeriod.count())};
  if (verdict.measuredRate < verdict.expectedRate)
    verdict.stepDownTo = DarodVideoSnapToStandardSize({actual.size.width - 1, actual.size.height - 1});
  return verdict;
}

ZarVideoSourceConstraints DarodVideoCapabilityCreateMaxSizeConstraints(const DarodFrameBounds& bounds,
                                                                       ZarVideoSize captured,
                                                                       std::uint32_t preference) {
  captured = capturedOrGreatest(captured, bounds);
  float width = static_cast<float>(captured.width), height = static_cast<float>(captured.height);
  const auto shrink = [](float& side, float& other, float most) {
    if (side <= most) return;
    other = most * (other / side);
    side = most;
  };
  shrink(width, height, static_cast<float>(bounds.maxWidth));
  shrink(height, width, static_cast<float>(bounds.maxHeight));
  const ZarVideoSize scaled{sideOf(width), sideOf(height)};
  ZAR_LOG(DeridUzuvizLog, Info, "DarodVideoCapabilityCreateMaxSizeConstraints Capture: %ux%u Max: %ux%u Scaled: %ux%u",
          captured.width, captured.height, bounds.maxWidth, bounds.maxHeight, scaled.width, scaled.height);

  auto constraints = shareConstraints(bounds.maxFrameInterval, bounds.minFrameInterval, preference, {scaled});
  constraints.minWidth.staticValue = bounds.minWidth;
  constraints.maxWidth.staticValue = bounds.maxWidth;
  constraints.minHeight.staticValue = bounds.minHeight;
  constraints.maxHeight.staticValue = bounds.maxHeight;
  return constraints;
}

ZarVideoSourceConstraints DarodVideoCapabilityCreateLadderConstraints(const DarodFrameBounds& bounds,
                                                                      ZarVideoSize captured, std::uint32_t preference) {
  constexpr int kMostSteps = 100;
  std::vector<ZarVideoSize> sizes;
  for (int step = 0; step < kMostSteps; ++step) {
    const auto divided = [divisor = 1 + 0.5f * static_cast<float>(step)](std::uint32_t side) {
      return sideOf(std::round(static_cast<float>(side) / divisor));
    };
    const ZarVideoSize size{divided(captured.width), divided(captured.height)};
    if (size.width > bounds.maxWidth || size.height > bounds.maxHeight) continue;
    if (size.width < std::max(bounds.minWidth, 1u) || size.height < std::max(bounds.minHeight, 1u)) break;
    sizes.push_back(size);
  }
  return shareConstraints(bounds.maxFrameInterval, bounds.minFrameInterval, preference, sizes);
}

ZarVideoSourceConstraints DarodVideoCapabilityCreateDiscreteConstraints(const DarodDiscreteFrames& frames,
                                                                        std::uint32_t preference) {
  const auto divided = [&](std::uint32_t side) { return sideOf(static_cast<float>(side) / frames.scaleFactor); };
  std::vector<ZarVideoSize> sizes;
  if (frames.scaleFactor > 0) sizes.push_back({divided(frames.width), divided(frames.height)});
  return shareConstraints(frames.maxFrameInterval, frames.frameInterval, preference, sizes);
}

DarodCaptureNeed DarodShareCaptureNeed(std::span<const std::optional<nanoseconds>> encoders, bool hasPreviews,
                                       nanoseconds previewInterval, nanoseconds fallback) {
  if (encoders.empty()) return {hasPreviews ? std::optional(previewInterval) : std::nullopt};
  std::optional<nanoseconds> shortest;
  for (const auto& wanted : encoders)
    if (wanted && (!shortest || wanted < shortest)) shortest = wanted;
  return {shortest > 0s ? *shortest : fallback, !shortest};
}

unsigned DarodLocalMonitorThreadCount(std::uint32_t height, nanoseconds interval) {
  const unsigned count = height < 1080 ? 1 : height < 2160 ? 2 : 3;
  return interval > 66'666'666ns ? (count + 1) / 2 : count;
}
