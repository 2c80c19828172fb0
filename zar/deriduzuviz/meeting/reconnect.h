// Making a room's media again after it was lost, without leaving the room: wait, ask for a route, enable media, and
// after a failure wait twice as long. A rule without effects.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "base/rules/step.h"

struct DarodReconnectSettings {
  bool autoReconnect = false;
  std::uint32_t maxAttempts = 3;
  std::chrono::seconds backOff{5};
};

enum class DarodReconnectState { Idle, WaitReconnect, AcquiringMediaRoute, EnablingMedia };

struct DarodReconnect {
  DarodReconnectState state = DarodReconnectState::Idle;
  std::uint32_t attempt = 0;
  std::chrono::seconds timeout{0};  ///< the wait before this attempt
};

enum class DarodReconnectEvent {
  Lost,         ///< media has ended, or an attempt has failed, for a cause that may pass
  LostForGood,  ///< for one that won't, such as having been booted
  TimerExpired,
  TryNow,  ///< the portal can be reached again
  RouteAcquired,
  MediaEnabled,
};

enum class DarodReconnectAction {
  Wait,  ///< for `timeout`
  AcquireRoute,
  EnableMedia,
  Reconnected,
  GiveUp,
};

using DarodReconnectStep = ovra5::rules::Step<DarodReconnect, DarodReconnectAction>;

/// Nothing: the event has no meaning in this state. Each step has one action.
std::optional<DarodReconnectStep> DarodReconnectStepOn(DarodReconnect reconnect, DarodReconnectEvent event,
                                                       const DarodReconnectSettings& settings);

const char* DarodReconnectStateToString(DarodReconnectState state);
