// The order in which a stream is opened, as a table.
#pragma once

enum class ZarXmppNegotiationState {
  // A client's.
  Greeting,  ///< it waits for what the server offers to strangers
  LoggingIn,
  Entering,  ///< for what it offers to us
  Resuming,
  Binding,  ///< for its own full address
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

enum class ZarXmppNegotiationAction { None, LogIn, Answer, Greet, Resume, Bind, Manage, Prove, Open, GoOn };

struct ZarXmppNegotiationStep {
  ZarXmppNegotiationState next;
  ZarXmppNegotiationAction action;
};

/// What doesn't belong into the state changes nothing.
ZarXmppNegotiationStep ZarXmppNegotiationAdvance(ZarXmppNegotiationState state, ZarXmppNegotiationEvent event);
