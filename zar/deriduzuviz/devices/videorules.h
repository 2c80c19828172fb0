// The arithmetic of the video sources: which size is captured, and what the encoders are offered.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "platform/camera/videocapturer.h"
#include "zar/deriduzuviz/devices/shares.h"
#include "zar/records/media/constraints.h"

inline constexpr ZarVideoSize kDarodCameraAspect{16, 9};

/// The largest rectangle of this shape in the middle of `size`. All four values are even.
ZarVideoRect DarodVideoFitAspect(ZarVideoSize size, ZarVideoSize aspect);

/// The largest 16:9 size from 320 × 180 to 3840 × 2160 that fits, else the smallest; upright for an upright size.
ZarVideoSize DarodVideoSnapToStandardSize(ZarVideoSize size);

// ---- cameras

/// The nearest in size and rate among those of the same orientation. Those that are at least as wide or as high come
/// first. Null when there is none, or a wanted side is 0.
const ZarVideoCapturerCapability* DarodLocalCameraGetClosestCapability(
    std::span<const ZarVideoCapturerCapability> capabilities, ZarVideoSize wanted, std::chrono::nanoseconds interval,
    bool allowLarger = true);

struct DarodCameraChoice {
  ZarVideoCaptureFormat capture{};
  ZarVideoSize sourceSize{};  ///< the top of the ladder
  std::chrono::nanoseconds sourceInterval{};

  bool operator==(const DarodCameraChoice&) const = default;
};
std::optional<DarodCameraChoice> DarodLocalCameraChoose(std::span<const ZarVideoCapturerCapability> capabilities,
                                                        ZarVideoSize wanted, std::chrono::nanoseconds interval);

/// `constraints` with the 16:9 sizes up to `source`, the smallest of them also at a half, a third and a quarter of the
/// rate.
ZarVideoSourceConstraints DarodLocalCameraLadder(ZarVideoSourceConstraints constraints, ZarVideoSize source,
                                                 std::chrono::nanoseconds interval);

/// 0 where the capture's own thread is enough.
unsigned DarodLocalCameraThreadCount(std::uint32_t height);

inline constexpr std::chrono::seconds kDarodWatchdogPeriod{30};
struct DarodWatchdogVerdict {
  std::uint32_t expectedRate = 0, measuredRate = 0;
  std::optional<ZarVideoSize> stepDownTo{};
};
/// On the frames of one period.
DarodWatchdogVerdict DarodLocalCameraJudgeFrameRate(const ZarVideoCaptureFormat& actual, std::uint32_t frames);

// ---- shares and virtual sources

/// One size: the captured one, shrunk into the bounds. Before there is a captured size, the greatest allowed.
ZarVideoSourceConstraints DarodVideoCapabilityCreateMaxSizeConstraints(const DarodFrameBounds& bounds,
                                                                       ZarVideoSize captured, std::uint32_t preference);
/// The captured size divided by 1, 1.5, 2 and so on, as far as that is within the bounds.
ZarVideoSourceConstraints DarodVideoCapabilityCreateLadderConstraints(const DarodFrameBounds& bounds,
                                                                      ZarVideoSize captured, std::uint32_t preference);
/// One size; none for a scale factor that is not positive.
ZarVideoSourceConstraints DarodVideoCapabilityCreateDiscreteConstraints(const DarodDiscreteFrames& frames,
                                                                        std::uint32_t preference);

struct DarodCaptureNeed {
  std::optional<std::chrono::nanoseconds> interval{};  ///< nothing: it need not run
  bool isGuess = false;                                ///< no encoder has said yet what it wants

  bool operator==(const DarodCaptureNeed&) const = default;
};
/// As often as the hungriest encoder wants; for previews alone at `previewInterval`.
DarodCaptureNeed DarodShareCaptureNeed(std::span<const std::optional<std::chrono::nanoseconds>> encoders,
                                       bool hasPreviews, std::chrono::nanoseconds previewInterval,
                                       std::chrono::nanoseconds fallback);

unsigned DarodLocalMonitorThreadCount(std::uint32_t height, std::chrono::nanoseconds interval);
