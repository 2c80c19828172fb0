#include "zar/xmpp/stream/negotiation.h"

#include <algorithm>
#include <iterator>

using State = ZarXmppNegotiationState;
using Event = ZarXmppNegotiationEvent;
using Action = ZarXmppNegotiationAction;

namespace {

struct Row {
  State state;
  Event event;
  ZarXmppNegotiationStep step;
};

constexpr Row kRows[] = {
    {State::Greeting, Event::Features, {State::LoggingIn, Action::LogIn}},
    {State::LoggingIn, Event::Challenge, {State::LoggingIn, Action::Answer}},
    {State::LoggingIn, Event::Success, {State::Entering, Action::Greet}},
    {State::Entering, Event::Features, {State::Resuming, Action::Resume}},
    {State::Resuming, Event::Resumed, {State::Open, Action::GoOn}},
    {State::Resuming, Event::Refused, {State::Binding, Action::Bind}},
    {State::Binding, Event::Bound, {State::Managing, Action::Manage}},
    {State::Managing, Event::Managed, {State::Open, Action::Open}},
    {State::Managing, Event::Refused, {State::Open, Action::Open}},

    {State::Introducing, Event::Header, {State::Proving, Action::Prove}},
    {State::Proving, Event::Handshake, {State::Open, Action::Open}},
};

}  // namespace

ZarXmppNegotiationStep ZarXmppNegotiationAdvance(State state, Event event) {
  const auto* row = std::find_if(std::begin(kRows), std::end(kRows),
                                 [&](const Row& row) { return row.state == state && row.event == event; });
  return row == std::end(kRows) ? ZarXmppNegotiationStep{state, Action::None} : row->step;
}
