// The order in which a stream is opened, as a table.
#pragma once

#include <optional>

#include "base/rules/step.h"

enum class ZarXmppNegotiationState {
  // A client's.
  Greeting,  ///< waits for the features before the login
  LoggingIn,
  Entering,  ///< waits for the features after it
  Resuming,
  Binding,  ///< waits for its own full address
  Managing,
  // A component's.
  Introducing,
  Proving,
  // Of both.
  Open
};

enum class ZarXmppNegotiationEvent {
  Header,
  Features,
  Challenge,
  Success,  ///< the login is accepted
  Resumed,
  Bound,
  Managed,
  Refused,  ///< of resuming or managing, which a stream can do without
  Handshake
};

enum class ZarXmppNegotiationAction { LogIn, Answer, Restart, Resume, Bind, Manage, Prove, Open, GoOn };

using ZarXmppNegotiationStep = ovra5::rules::Step<ZarXmppNegotiationState, ZarXmppNegotiationAction>;

/// Nothing: it doesn't belong into the state.
std::optional<ZarXmppNegotiationStep> ZarXmppNegotiationStepOn(ZarXmppNegotiationState state,
                                                               ZarXmppNegotiationEvent event);
