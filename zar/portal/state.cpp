#include "zar/portal/state.h"

#include <array>
#include <initializer_list>

namespace {

using State = ZarPortalSessionState;
using Event = ZarPortalSessionEvent;
using enum ZarPortalSessionState;

constexpr unsigned anyOf(std::initializer_list<State> states) {
  unsigned set = 0;
  for (const State state : states) set |= 1u << static_cast<unsigned>(state);
  return set;
}

constexpr unsigned kInactive = anyOf({Connected, Connecting});
constexpr unsigned kBeforeConference = anyOf({Active, CallAccepted, WaitJoinResponse});
constexpr unsigned kActive = kBeforeConference | anyOf({InConference});
constexpr unsigned kOpen = anyOf({Idle}) | kInactive | kActive;

constexpr struct {
  Event event;
  unsigned from;
  State to;
} kTransitions[] = {
    {Event::LinkStarted, anyOf({Idle}), Connecting},
    {Event::LinkUp, kInactive | kBeforeConference, Connected},
    {Event::LinkLost, kInactive | kBeforeConference, Connecting},
    {Event::NetworkLost, kInactive | kActive, Connecting},
    {Event::Bound, kInactive, Active},
    {Event::ProbeAcknowledged, anyOf({Connecting}), Active},
    {Event::CallAccepted, kActive, CallAccepted},
    {Event::CallJoined, anyOf({CallAccepted}), InConference},
    {Event::JoinAsked, anyOf({Active, InConference, WaitJoinResponse}), WaitJoinResponse},
    {Event::JoinAccepted, anyOf({WaitJoinResponse}), InConference},
    {Event::JoinRefused, anyOf({WaitJoinResponse}), Active},
    {Event::Left, kActive, Active},
    {Event::Ended, kOpen, Idle},
    {Event::Closed, kOpen, Closing},
};

}  // namespace

std::optional<State> ZarPortalSessionStep(State state, Event event) {
  for (const auto& row : kTransitions) {
    if (row.event == event && (row.from & anyOf({state}))) return row.to;
  }
  return std::nullopt;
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
