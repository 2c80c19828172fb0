// The states of a portal session, and which follows which.
#pragma once

#include <optional>

#include "base/rules/step.h"

enum class ZarPortalSessionState {
  Idle,          ///< nobody is signed in
  Connected,     ///< to the endpoint manager, which has yet to bind the user
  Connecting,    ///< for the first time, or again
  Active,        ///< bound
  CallAccepted,  ///< a ring was accepted
  InConference,
  WaitJoinResponse,
  Closing,
};

enum class ZarPortalSessionEvent {
  LinkStarted,  ///< for a login
  LinkUp,       ///< the endpoint manager answers
  LinkLost,     ///< it doesn't, or the link is made anew; a conference goes on without it
  NetworkLost,  ///< no interface is left, or the machine has slept
  Bound,
  ProbeAcknowledged,  ///< the link has outlived a change of the network
  CallAccepted,
  CallJoined,
  JoinAsked,
  JoinAccepted,
  JoinRefused,
  Left,
  Ended,  ///< reset, or failed for good
  Closed,
};

using ZarPortalSessionStep = ovra5::rules::Step<ZarPortalSessionState>;

/// Nothing when the event means nothing in this state.
std::optional<ZarPortalSessionStep> ZarPortalSessionStepOn(ZarPortalSessionState state, ZarPortalSessionEvent event);

/// Whether commands are taken.
constexpr bool ZarPortalSessionStateIsActive(ZarPortalSessionState state) {
  return state >= ZarPortalSessionState::Active && state <= ZarPortalSessionState::WaitJoinResponse;
}

/// In a conference or on the way into one.
constexpr bool ZarPortalSessionStateIsInCall(ZarPortalSessionState state) {
  return ZarPortalSessionStateIsActive(state) && state != ZarPortalSessionState::Active;
}

const char* ZarPortalSessionStateName(ZarPortalSessionState state);
