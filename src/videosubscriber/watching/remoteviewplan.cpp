#include "src/videosubscriber/watching/remoteviewplan.h"

namespace ovra5::core::conference {

ParticipantOrder planRemoteViews(const RemoteViewInputs& inputs) {
  ParticipantOrder plan;
  if (inputs.maxViewCount == 0) return plan;
  if (inputs.occupantKind == OccupantKind::RemoteCamera && inputs.occupant) plan.push_back(inputs.occupant);
  if (inputs.occupantKind != OccupantKind::None) return plan;

  if (inputs.selected) plan.push_back(inputs.selected);
  for (const auto& each : inputs.order) {
    if (plan.size() >= inputs.maxViewCount) break;
    if (inputs.selected && each->key == inputs.selected->key) continue;
    if (inputs.withCamera.contains(each->key)) plan.push_back(each);
  }
  return plan;
}

}  // namespace ovra5::core::conference
