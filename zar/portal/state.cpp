#include "zar/portal/state.h"

#include <array>

namespace {

using State = ZarPortalSessionState;
using Event = ZarPortalSessionEvent;
using enum ZarPortalSessionState;

constexpr ovra5::rules::Transition<State, Event> kTransitions[] = {
    {Event::LinkStarted, Idle, Connecting},
    {Event::LinkUp, {Connected, CallAccepted}, Connected},
    {Event::LinkUp, WaitJoinResponse, Connected},
    {Event::LinkLost, {Connected, CallAccepted}, Connecting},
    {Event::LinkLost, WaitJoinResponse, Connecting},
    {Event::NetworkLost, {Connected, WaitJoinResponse}, Connecting},
    {Event::Bound, {Connected, Connecting}, Active},
    {Event::ProbeAcknowledged, Connecting, Active},
    {Event::CallAccepted, {Active, WaitJoinResponse}, CallAccepted},
    {Event::CallJoined, CallAccepted, InConference},
    {Event::JoinAsked, Active, WaitJoinResponse},
    {Event::JoinAsked, {InConference, WaitJoinResponse}, WaitJoinResponse},
    {Event::JoinAccepted, WaitJoinResponse, InConference},
    {Event::JoinRefused, WaitJoinResponse, Active},
    {Event::Left, {Active, WaitJoinResponse}, Active},
    {Event::Ended, {Idle, WaitJoinResponse}, Idle},
    {Event::Closed, {Idle, WaitJoinResponse}, Closing},
};

}  // namespace

std::optional<ZarPortalSessionStep> ZarPortalSessionStepOn(State state, Event event) {
  return ovra5::rules::stepOn(kTransitions, state, event);
}

const char* ZarPortalSessionStateName(State state) {
  constexpr std::array kNames{"ZAR_PORTALSESSION_STATE_Idle",
                              "ZAR_PORTALSESSION_STATE_Connected",
                              "ZAR_PORTALSESSION_STATE_Connecting",
                              "ZAR_PORTALSESSION_STATE_Active",
                              "ZAR_PORTALSESSION_STATE_Undefined",
                              "ZAR_PORTALSESSION_STATE_InConference",
                              "ZAR_PORTALSESSION_STATE_WaitJoinResponse",
                              "ZAR_PORTALSESSION_STATE_Undefined"};
  return kNames.at(static_cast<std::size_t>(state));
}
