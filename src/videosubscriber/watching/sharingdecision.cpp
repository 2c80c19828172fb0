#include "src/videosubscriber/watching/sharingdecision.h"

namespace ovra5::core::conference {
namespace {

bool canHaveView(const SharingWishes& wishes) {
  switch (wishes.first->kind) {
    case SharingVideo::Kind::LocalMonitor:
      return wishes.isLocalMonitorViewEnabled;
    case SharingVideo::Kind::VirtualWindowShare:
      return false;
    default:
      return true;
  }
}

}  // namespace

SharingDecision decideSharing(const SharingWishes& wishes, const std::optional<ShownShare>& shown) {
  using enum SharingDecision;
  const SharingDecision none = shown ? Drop : Keep;
  if (!wishes.first) return none;
  if (wishes.occupantKind == OccupantKind::LocalCamera || wishes.occupantKind == OccupantKind::RemoteCamera) {
    // A share that isn't drawn takes no room from the occupant.
    return shown && !shown->isRendered ? Keep : none;
  }
  if (shown && !shown->isDisposed && shown->participantId == wishes.first->participantId &&
      shown->kind == wishes.first->kind) {
    return Keep;
  }
  // While a share fills the main area, no other one takes its place.
  const bool mayShow = wishes.isConfirmed && wishes.occupantKind == OccupantKind::None && canHaveView(wishes);
  return mayShow ? Replace : none;
}

}  // namespace ovra5::core::conference
