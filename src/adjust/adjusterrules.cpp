#include "src/adjust/adjusterrules.h"

#include <algorithm>
#include <limits>

namespace ovra5::core::conference::adjust {

namespace {

using namespace limitter;

/// The lower one of the two. A limit that isn't below the manual value isn't given as the reason.
template <class Limited>
Limited lower(std::uint32_t manual, const Limited& limit) {
  return limit.value < manual ? limit : Limited(0, manual);
}

std::uint64_t pixels(const types::VideoResolution& resolution) {
  std::uint32_t width = 0, height = 0;
  resolution.get(width, height);
  return std::uint64_t{width} * height;
}

/// Limits width and height separately, so the result may take one from the wish and the other from the maximum.
types::VideoQuality manualQuality(const AdjusterInputs& in) {
  std::uint32_t width = 0, height = 0, frameRate = 0;
  in.manualLocalCameraVideoQuality.get(width, height, frameRate);
  std::uint32_t maxWidth = 0, maxHeight = 0;
  in.manualMaxLocalCameraResolution.get(maxWidth, maxHeight);
  return {std::min(width, maxWidth), std::min(height, maxHeight),
          std::min(frameRate, in.manualMaxLocalCameraFrameRate)};
}

/// The resolution with fewer pixels is taken whole, also where one of its sides is the longer one.
LimitedVideoQuality cameraQuality(const types::VideoQuality& manual, const AdjusterInputs& in) {
  const auto& resolution = manual.getResolution();
  const auto& limit = in.limitedLocalCameraResolution;
  return {pixels(limit.value) < pixels(resolution) ? limit : LimitedResolution(0, resolution),
          lower(manual.getFrameRate(), in.limitedLocalCameraFrameRate)};
}

/// A rate "without limit" is the greatest number, and no addition may turn it into a small one.
std::uint32_t saturated(std::uint64_t number) {
  return static_cast<std::uint32_t>(std::min<std::uint64_t>(number, std::numeric_limits<std::uint32_t>::max()));
}

template <class Limited>
Limited withSharing(Limited rate, const AdjusterInputs& in, const AdjusterSetting& setting) {
  rate.value = saturated(rate.value + std::uint64_t{in.sharingViewCount} * setting.sharingBandWidth);
  return rate;
}

/// However low the bit rate, one remote view is allowed; the local one needs none.
std::uint32_t viewCountByBitRate(std::uint32_t kbps, const AdjusterInputs& in, const AdjusterSetting& setting) {
  const std::uint32_t forViews = kbps - std::min(kbps, setting.audioOnlyBandWidth);
  const std::uint32_t remote = std::max(1u, forViews / setting.remoteParticipantBandWidth);
  return saturated(std::uint64_t{remote} + in.localCameraViewCount);
}

/// Every limit below the manual count is given as a reason, even when another one is lower still.
MaxViewCounts viewCounts(std::uint32_t byBitRate, const LimitedReceiveBitRateKbps& receive, const AdjusterInputs& in) {
  const std::uint32_t manual = in.manualMaxCameraViewCount;
  const auto& limit = in.limitedCameraViewCount;
  std::uint32_t reasons = limit.value < manual ? limit.isLimited : 0;
  if (byBitRate < manual) reasons |= receive.isLimited | limitedBy::ReceiveBitRate;
  const std::uint32_t count = std::min({manual, limit.value, byBitRate});
  return {{reasons, count}, {reasons, count - std::min(count, in.localCameraViewCount)}};
}

}  // namespace

Adjusted adjustedFor(const AdjusterInputs& in, const AdjusterSetting& setting) {
  const auto manual = manualQuality(in);
  const auto send = lower(in.manualMaxSendBitRateKbps, in.limitedSendBitRateKbps);
  const auto receive = lower(in.manualMaxReceiveBitRateKbps, in.limitedReceiveBitRateKbps);
  const auto byBitRate = viewCountByBitRate(receive.value, in, setting);
  return {.manualLocalCameraVideoQuality = manual,
          .selectedSendBitRateKbps = send.value,
          .selectedReceiveBitRateKbps = receive.value,
          .viewCountByBitRate = byBitRate,
          .localCameraVideoQuality = cameraQuality(manual, in),
          .maxSendBitRateKbps = withSharing(send, in, setting),
          .maxReceiveBitRateKbps = withSharing(receive, in, setting),
          .maxViewCounts = viewCounts(byBitRate, receive, in)};
}

KtInternalInformation_tag internalInformation(const AdjusterInputs& in, const Adjusted& adjusted) {
  KtInternalInformation_tag info;
  adjusted.manualLocalCameraVideoQuality.get(info.manualLocalCameraWidth, info.manualLocalCameraHeight,
                                             info.manualLocalCameraFrameRate);
  info.manualMaxCameraViewCount = in.manualMaxCameraViewCount;
  info.manualMaxSendBitRateKbps = in.manualMaxSendBitRateKbps;
  info.manualMaxReceiveBitRateKbps = in.manualMaxReceiveBitRateKbps;
  adjusted.localCameraVideoQuality.resolution.value.get(info.adjustedLocalCameraWidth, info.adjustedLocalCameraHeight);
  info.adjustedLocalCameraFrameRate = adjusted.localCameraVideoQuality.frameRate.value;
  info.adjustedMaxViewCount = adjusted.maxViewCounts.maxViewCount.value;
  info.adjustedMaxSendBitRateKbps = adjusted.maxSendBitRateKbps.value;
  info.adjustedMaxReceiveBitRateKbps = adjusted.maxReceiveBitRateKbps.value;
  return info;
}

}  // namespace ovra5::core::conference::adjust
