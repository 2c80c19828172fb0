#pragma once

#include <optional>
#include <string>

#include "src/videosubscriber/watching/occupantstate.h"
#include "src/videosubscriber/watching/sharingregistry.h"

namespace ovra5::core::conference {

/// The share that has a view now.
struct ShownShare {
  std::string participantId;
  SharingVideo::Kind kind = SharingVideo::Kind::RemoteWindowShare;
  bool isRendered = true;
  bool isDisposed = false;
};

struct SharingInputs {
  std::optional<SharingVideo> front;  ///< the share that is due
  bool isConfirmed = true;            ///< announced as one that may be shown, or the check is off
  OccupantKind occupantKind = OccupantKind::None;
  bool isLocalMonitorViewEnabled = false;
};

enum class SharingDecision {
  Keep,
  Drop,     ///< no share is shown
  Replace,  ///< by a new view of the share that is due
};

SharingDecision decideSharing(const SharingInputs& inputs, const std::optional<ShownShare>& shown);

}  // namespace ovra5::core::conference
