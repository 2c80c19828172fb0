// The error that refuses a stanza.
#pragma once

#include "zar/xmpp/xmpp.xsd.h"

/// `ZarXmppRefusal<ZarXmppStanzaError::kConflict, ZarXmppStanzaError::kTieBreak>()`: of the type that goes with its
/// condition.
template <std::size_t condition, std::size_t jingleCondition = 0>
ZarXmppStanzaError ZarXmppRefusal() {
  using Error = ZarXmppStanzaError;
  using Type = ZarXmppStanzaErrorAttrsType;
  // Worked out while compiling, from `condition` alone, so a Jingle condition never changes it:
  // `kConflict` with `kTieBreak` isn't listed and gets `cancel`. A condition that needs another
  // type must be added above the default.
  constexpr Type type = [] {
    switch (condition) {
      case Error::kForbidden:
      case Error::kNotAuthorized:
      case Error::kRegistrationRequired:
        return Type::auth;
      case Error::kBadRequest:
      case Error::kJidMalformed:
      case Error::kNotAcceptable:
        return Type::modify;
      case Error::kResourceConstraint:
      case Error::kUnexpectedRequest:
        return Type::wait;
      default:
        return Type::cancel;
    }
  }();
  Error error{.type = type};
  // Both are chosen by index, so the template arguments must be positions in these variants.
  error.condition.emplace<condition>();
  error.jingleCondition.emplace<jingleCondition>();
  return error;
}
