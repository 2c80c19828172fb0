#pragma once

#include <boost/shared_ptr.hpp>

#include "src/videosubscriber/videoviews/videoview.h"

namespace ovra5::core::conference {

enum class OccupantKind { None, LocalCamera, RemoteCamera, Sharing };

/// The view that fills the main area, when the application has chosen one. No other view is shown beside it.
struct OccupantState {
  OccupantKind kind = OccupantKind::None;
  boost::shared_ptr<VideoView> view;
};

}  // namespace ovra5::core::conference
