#include "src/videosubscriber/watching/sharingdecision.h"

namespace ovra5::core::conference {
namespace {

bool canHaveView(const SharingInputs& inputs) {
  switch (inputs.front->kind) {
    case SharingVideo::Kind::LocalMonitor:
      return inputs.isLocalMonitorViewEnabled;
    case SharingVideo::Kind::VirtualWindowShare:
      return false;
    default:
      return true;
  }
}

}  // namespace

SharingDecision decideSharing(const SharingInputs& inputs, const std::optional<ShownShare>& shown) {
  using enum SharingDecision;
  const SharingDecision none = shown ? Drop : Keep;
  if (!inputs.front) return none;
  if (inputs.occupantKind == OccupantKind::LocalCamera || inputs.occupantKind == OccupantKind::RemoteCamera) {
    // A share that isn't drawn takes no room from the occupant.
    return shown && !shown->isRendered ? Keep : none;
  }
  if (shown && !shown->isDisposed && shown->participantId == inputs.front->participantId &&
      shown->kind == inputs.front->kind) {
    return Keep;
  }
  // While a share fills the main area, no other one takes its place.
  const bool mayShow = inputs.isConfirmed && inputs.occupantKind == OccupantKind::None && canHaveView(inputs);
  return mayShow ? Replace : none;
}

}  // namespace ovra5::core::conference
