#include "zar/deriduzuviz/meeting/reconnect.h"

#include <algorithm>

namespace {

using State = DarodReconnectState;
using Event = DarodReconnectEvent;
using Action = DarodReconnectAction;

/// Doubling ends here, long before a clock's count of nanoseconds could wrap.
constexpr std::chrono::seconds kLongestWait = std::chrono::days(365);

const ovra5::rules::Transition<State, Event, Action> kTransitions[] = {
    {Event::TimerExpired, State::WaitReconnect, State::AcquiringMediaRoute, {Action::AcquireRoute}},
    {Event::TryNow, State::WaitReconnect, State::AcquiringMediaRoute, {Action::AcquireRoute}},
    {Event::RouteAcquired, State::AcquiringMediaRoute, State::EnablingMedia, {Action::EnableMedia}},
    {Event::MediaEnabled, State::EnablingMedia, State::Idle, {Action::Reconnected}},
};

}  // namespace

std::optional<DarodReconnectStep> DarodReconnectStepOn(DarodReconnect reconnect, DarodReconnectEvent event,
                                                       const DarodReconnectSettings& settings) {
  const DarodReconnectStep giveUp{{}, {Action::GiveUp}};
  if (event == Event::LostForGood) return giveUp;
  if (event == Event::Lost && reconnect.state != State::WaitReconnect) {
    if (reconnect.state == State::Idle && !settings.autoReconnect) return giveUp;
    if (reconnect.state == State::Idle) reconnect = {};
    if (reconnect.attempt >= settings.maxAttempts) return giveUp;
    const auto wait = reconnect.attempt == 0 ? settings.backOff : 2 * reconnect.timeout;
    return DarodReconnectStep{{State::WaitReconnect, reconnect.attempt + 1, std::min(wait, kLongestWait)},
                              {Action::Wait}};
  }
  const auto* const row = ovra5::rules::find(kTransitions, reconnect.state, event);
  if (!row) return std::nullopt;
  return DarodReconnectStep{{row->to, reconnect.attempt, reconnect.timeout}, row->actions};
}

const char* DarodReconnectStateToString(DarodReconnectState state) {
  constexpr const char* kNames[] = {"DAROD_RECONNECTSTATE_Idle", "DAROD_RECONNECTSTATE_WaitReconnect",
                                    "DAROD_RECONNECTSTATE_AcquiringMediaRoute", "DAROD_RECONNECTSTATE_EnablingMedia"};
  return kNames[static_cast<int>(state)];
}
