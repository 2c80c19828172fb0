// The states of a room, and what each of them lets happen. They run ahead of its media's own
// (zar/client/roommediastate.h): after a watchdog this room may ask for a new route while the old media are still being
// taken down.
#pragma once

#include <optional>

#include "base/rules/step.h"

enum class DarodRoomState {
  Creating,
  Created,
  Entering,
  Entered,
  MediaRouteAcquiring,
  MediaRouteAcquired,
  MediaEnabling,
  MediaEnabled,
  MediaDisabling,
  MediaDisabled,
  Exiting,
  Exited,
};

enum class DarodRoomStateEvent {
  // The owner's requests.
  Enter,
  AcquireRoute,
  EnableMedia,
  DisableMedia,
  Leave,
  // What the media room reports.
  Created,
  Entered,
  RouteAcquired,
  MediaEnabled,
  MediaFailed,
  MediaDisabled,
  WatchdogExpired,
  Exited,
};

using DarodRoomStep = ovra5::rules::Step<DarodRoomState>;

/// Nothing: a request is refused, a report comes too late.
std::optional<DarodRoomStep> DarodRoomStepOn(DarodRoomState state, DarodRoomStateEvent event);

/// Whether the selected devices are to be sent.
constexpr bool DarodRoomStateIsSending(DarodRoomState state) {
  return state == DarodRoomState::MediaEnabling || state == DarodRoomState::MediaEnabled;
}

const char* DarodRoomStateToString(DarodRoomState state);
