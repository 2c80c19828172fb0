#pragma once

#include <algorithm>
#include <cstdint>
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

/// Width to height of the self view's pictures. Differences that nobody sees don't count.
struct FrameAspectRatio {
  double value = 16.0 / 9;

  bool operator==(const FrameAspectRatio& other) const {
    const double difference = value - other.value;
    return difference >= -0.001 && difference <= 0.001;
  }
  std::pair<std::uint32_t, std::uint32_t> toRatio() const {
    return {static_cast<std::uint32_t>(std::min(value * 1000, 4e9)), 1000};
  }
};

}  // namespace ovra5::core::conference
