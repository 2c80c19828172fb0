// Only this module includes it.
#pragma once

#include <vector>

#include "platform/displays/displays.h"

namespace ovra5::platform {

/// Those of the Wayland desktop that $WAYLAND_DISPLAY names; empty when it doesn't answer.
std::vector<Display> listWaylandDisplays();

}  // namespace ovra5::platform
