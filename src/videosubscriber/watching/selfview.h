#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <utility>

#include "src/videosubscriber/watching/occupantstate.h"

namespace ovra5::core::conference {

enum class SelfViewDecision {
  Show,
  Keep,  ///< as it is, there or not
  Stop,
};

/// The self view needs a camera to appear, but doesn't go with it: its pictures then end by themselves.
constexpr SelfViewDecision decideSelfView(bool isInConference, bool isRendered, bool hasCamera, OccupantKind occupant) {
  const bool isCovered = occupant == OccupantKind::RemoteCamera || occupant == OccupantKind::Sharing;
  if (!isInConference || !isRendered || isCovered) return SelfViewDecision::Stop;
  return hasCamera ? SelfViewDecision::Show : SelfViewDecision::Keep;
}

/// Width to height of the self view's pictures. Differences up to `kTolerance` don't count.
struct FrameAspectRatio {
  static constexpr double kTolerance = 0.001;
  static constexpr std::uint32_t kDenominator = 1000;

  double value = 16.0 / 9;

  bool operator==(const FrameAspectRatio& other) const { return std::abs(value - other.value) <= kTolerance; }
  /// As a fraction, rounded down.
  std::pair<std::uint32_t, std::uint32_t> toRatio() const {
    constexpr double kLargest = std::numeric_limits<std::uint32_t>::max();
    return {static_cast<std::uint32_t>(std::min(value * kDenominator, kLargest)), kDenominator};
  }
};

}  // namespace ovra5::core::conference
