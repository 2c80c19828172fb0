#include "zar/cmcp/clientsubscriberstate.h"

using State = ZarCmcpClientSubscriberState;
using Event = ZarCmcpClientSubscriberEvent;
using Step = ZarCmcpClientSubscriberStep;

namespace {

struct Row {
  Event event;
  State state;
  Step step;
};

constexpr Row kRows[] = {
    {Event::Subscribe, State::Created, {State::Subscribing, Step::SendSubscribe}},
    {Event::SubscribeAnswered, State::Subscribing, {State::Subscribed}},
    {Event::SubscribeAnswered, State::UnsubscribingEarly, {State::Unsubscribing, Step::SendUnsubscribe}},
    {Event::SubscribeFailed, State::Subscribing, {State::Ended, Step::Release | Step::ReportFailure}},
    {Event::SubscribeFailed, State::UnsubscribingEarly, {State::Ended, Step::Release | Step::ReportEndedBadly}},

    {Event::SubscribeUnanswered, State::Subscribing, {State::Subscribing, Step::SendSubscribe | Step::ReportFailure}},
    {Event::SubscribeUnanswered, State::UnsubscribingEarly, {State::Ended, Step::Release | Step::ReportEndedBadly}},

    // The first notification may overtake the answer.
    {Event::NotifyReceived, State::Subscribing, {State::Subscribing}},
    {Event::NotifyReceived, State::Subscribed, {State::Subscribed}},

    {Event::Unsubscribe, State::Subscribing, {State::UnsubscribingEarly}},
    {Event::Unsubscribe, State::Subscribed, {State::Unsubscribing, Step::SendUnsubscribe}},
    {Event::UnsubscribeAnswered, State::Unsubscribing, {State::Ended, Step::Release | Step::ReportEnded}},
    {Event::UnsubscribeFailed, State::Unsubscribing, {State::Ended, Step::Release | Step::ReportEndedBadly}},
};

}  // namespace

Step ZarCmcpClientSubscriberAdvance(State state, Event event) {
  if (event == Event::Abort && state != State::Ended) return {State::Ended, Step::Release};
  for (const Row& row : kRows)
    if (row.event == event && row.state == state) return row.step;
  return {state, Step::Ignored};
}
