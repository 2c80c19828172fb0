#include "src/videosubscriber/watching/remoteviewplan.h"

namespace ovra5::core::conference {

ParticipantOrder planRemoteViews(const RemoteViewWishes& wishes) {
  ParticipantOrder plan;
  if (wishes.maxViewCount == 0) return plan;
  if (wishes.occupantKind == OccupantKind::RemoteCamera && wishes.occupant) plan.push_back(wishes.occupant);
  if (wishes.occupantKind != OccupantKind::None) return plan;

  if (wishes.selected) plan.push_back(wishes.selected);
  for (const auto& each : wishes.order) {
    if (plan.size() >= wishes.maxViewCount) break;
    if (wishes.selected && each->key == wishes.selected->key) continue;
    if (wishes.withCamera.contains(each->key)) plan.push_back(each);
  }
  return plan;
}

}  // namespace ovra5::core::conference
