/*
 * Holds the steps from a stream's first state to Open, and finds the one for a state and an event.
 */
#include "zar/xmpp/stream/negotiation.h"

using State = ZarXmppNegotiationState;
using Event = ZarXmppNegotiationEvent;
using Action = ZarXmppNegotiationAction;

namespace {

// A row names the event, the state in which it counts, the next state and the action. Features
// stands twice: the state tells those before the login from those after it. No row leads out of
// Open.
const ovra5::rules::Transition<State, Event, Action> kTransitions[] = {
    {Event::Features, State::Greeting, State::LoggingIn, {Action::LogIn}},
    {Event::Challenge, State::LoggingIn, State::LoggingIn, {Action::Answer}},
    {Event::Success, State::LoggingIn, State::Entering, {Action::Restart}},
    {Event::Features, State::Entering, State::Resuming, {Action::Resume}},
    {Event::Resumed, State::Resuming, State::Open, {Action::GoOn}},
    {Event::Refused, State::Resuming, State::Binding, {Action::Bind}},
    {Event::Bound, State::Binding, State::Managing, {Action::Manage}},
    {Event::Managed, State::Managing, State::Open, {Action::Open}},
    {Event::Refused, State::Managing, State::Open, {Action::Open}},

    {Event::Header, State::Introducing, State::Proving, {Action::Prove}},
    {Event::Handshake, State::Proving, State::Open, {Action::Open}},
};

}  // namespace

std::optional<ZarXmppNegotiationStep> ZarXmppNegotiationStepOn(State state, Event event) {
  return ovra5::rules::stepOn(kTransitions, state, event);
}
