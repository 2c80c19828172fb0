// What the engine applies, from what was asked for, what is limited and what is shown. Pure functions of their inputs.
#pragma once

#include <cstdint>
#include <filesystem>

#include "ktlite/quality.h"
#include "src/limitter/limitedvalues.h"
#include "src/types/videoquality.h"

namespace ovra5::core::conference::adjust {

/// Kilobits per second.
struct AdjusterSetting {
  std::uint32_t audioOnlyBandWidth = 150;          ///< set aside before any view is counted
  std::uint32_t remoteParticipantBandWidth = 150;  ///< one remote camera view; never 0
  std::uint32_t sharingBandWidth = 200;            ///< added for each share that is shown
};

/// The built-in values when the file cannot be used.
AdjusterSetting readAdjusterSetting(const std::filesystem::path& file);

/// The initial values are those with which every start begins.
struct AdjusterInputs {
  // asked for by the application
  types::VideoResolution manualMaxLocalCameraResolution{1920, 1080};
  std::uint32_t manualMaxLocalCameraFrameRate = 30;
  types::VideoQuality manualLocalCameraVideoQuality{1920, 1080, 30};
  std::uint32_t manualMaxCameraViewCount = 16;  // the local camera's view included
  std::uint32_t manualMaxSendBitRateKbps = 10240;
  std::uint32_t manualMaxReceiveBitRateKbps = 10240;
  // imposed by the limitter
  limitter::LimitedResolution limitedLocalCameraResolution{0, {1920, 1080}};
  limitter::LimitedFrameRate limitedLocalCameraFrameRate{0, 30};
  limitter::LimitedViewCount limitedCameraViewCount{0, 16};
  limitter::LimitedSendBitRateKbps limitedSendBitRateKbps{0, 10240};
  limitter::LimitedReceiveBitRateKbps limitedReceiveBitRateKbps{0, 10240};
  // what there is to show
  std::uint32_t localCameraViewCount = 0;
  std::uint32_t remoteCameraCount = 0;
  std::uint32_t sharingViewCount = 0;
};

/// Two counts with one reason.
struct MaxViewCounts {
  limitter::LimitedViewCount maxViewCount;              ///< the local camera's view included
  limitter::LimitedViewCount maxRemoteCameraViewCount;  ///< without it
  bool operator==(const MaxViewCounts&) const = default;
};

struct Adjusted {
  // steps on the way
  types::VideoQuality manualLocalCameraVideoQuality;  ///< within the two manual maxima
  std::uint32_t selectedSendBitRateKbps = 0;          ///< without what a share adds
  std::uint32_t selectedReceiveBitRateKbps = 0;
  std::uint32_t viewCountByBitRate = 0;  ///< as many as the receive bit rate allows
  // what is applied
  limitter::LimitedVideoQuality localCameraVideoQuality;
  limitter::LimitedSendBitRateKbps maxSendBitRateKbps;
  limitter::LimitedReceiveBitRateKbps maxReceiveBitRateKbps;
  MaxViewCounts maxViewCounts;
};

Adjusted adjustedFor(const AdjusterInputs& inputs, const AdjusterSetting& setting);

/// The figures that the application gets with the statistics.
KtInternalInformation_tag internalInformation(const AdjusterInputs& inputs, const Adjusted& adjusted);

}  // namespace ovra5::core::conference::adjust
