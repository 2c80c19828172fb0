#include "zar/deriduzuviz/meeting/reconnect.h"

#include <algorithm>

namespace {

using State = DarodReconnectState;
using Event = DarodReconnectEvent;
using Action = DarodReconnectAction;

/// Doubling ends here, long before a clock's count of nanoseconds could wrap.
constexpr std::chrono::seconds kLongestWait = std::chrono::days(365);

struct Advance {
  State from;
  Event event;
  State to;
  Action action;
};

constexpr Advance kAdvances[] = {
    {State::WaitReconnect, Event::TimerExpired, State::AcquiringMediaRoute, Action::AcquireRoute},
    {State::WaitReconnect, Event::TryNow, State::AcquiringMediaRoute, Action::AcquireRoute},
    {State::AcquiringMediaRoute, Event::RouteAcquired, State::EnablingMedia, Action::EnableMedia},
    {State::EnablingMedia, Event::MediaEnabled, State::Idle, Action::Reconnected},
};

}  // namespace

DarodReconnectStep DarodReconnectNext(DarodReconnect reconnect, DarodReconnectEvent event,
                                      const DarodReconnectSettings& settings) {
  if (event == Event::LostForGood) return {{}, Action::GiveUp};
  if (event == Event::Lost && reconnect.state != State::WaitReconnect) {
    if (reconnect.state == State::Idle && !settings.autoReconnect) return {{}, Action::GiveUp};
    if (reconnect.state == State::Idle) reconnect = {};
    if (reconnect.attempt >= settings.maxAttempts) return {{}, Action::GiveUp};
    const auto wait = reconnect.attempt == 0 ? settings.backOff : 2 * reconnect.timeout;
    return {{State::WaitReconnect, reconnect.attempt + 1, std::min(wait, kLongestWait)}, Action::Wait};
  }
  for (const Advance& row : kAdvances) {
    if (row.from == reconnect.state && row.event == event)
      return {{row.to, reconnect.attempt, reconnect.timeout}, row.action};
  }
  return {reconnect};
}

const char* DarodReconnectStateToString(DarodReconnectState state) {
  constexpr const char* kNames[] = {"DAROD_RECONNECTSTATE_Idle", "DAROD_RECONNECTSTATE_WaitReconnect",
                                    "DAROD_RECONNECTSTATE_AcquiringMediaRoute", "DAROD_RECONNECTSTATE_EnablingMedia"};
  return kNames[static_cast<int>(state)];
}
