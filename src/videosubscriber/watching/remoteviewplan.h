#pragma once

#include <cstddef>
#include <set>
#include <string>

#include "src/videosubscriber/watching/occupantstate.h"
#include "src/videosubscriber/watching/participantorder.h"

namespace ovra5::core::conference {

struct RemoteViewInputs {
  ParticipantOrder order;
  std::size_t maxViewCount = 0;
  std::set<std::string> withCamera;         ///< keys
  boost::shared_ptr<Participant> selected;  ///< by the application; empty also when that participant isn't there
  OccupantKind occupantKind = OccupantKind::None;
  boost::shared_ptr<Participant> occupant;  ///< when a remote camera fills the main area
};

/// Whose cameras have a view, in the order in which they are laid out.
ParticipantOrder planRemoteViews(const RemoteViewInputs& inputs);

}  // namespace ovra5::core::conference
