#include "zar/cmcp/clientsubscriberstate.h"

using State = ZarCmcpClientSubscriberState;
using Event = ZarCmcpClientSubscriberEvent;

namespace {

using enum ZarCmcpClientSubscriberState;
using enum ZarCmcpClientSubscriberAction;

const ovra5::rules::Transition<State, Event, ZarCmcpClientSubscriberAction> kTransitions[] = {
    {Event::Subscribe, Created, Subscribing, {SendSubscribe}},
    {Event::SubscribeAnswered, Subscribing, Subscribed, {AwaitRenewal}},
    {Event::SubscribeAnswered, UnsubscribingEarly, Unsubscribing, {SendUnsubscribe}},
    {Event::SubscribeFailed, Subscribing, Ended, {Release, ReportFailure}},
    {Event::SubscribeFailed, UnsubscribingEarly, Ended, {Release, ReportEndedBadly}},

    {Event::SubscribeUnanswered, Subscribing, Waiting, {StartTimer, ReportFailure}},
    {Event::SubscribeUnanswered, UnsubscribingEarly, Ended, {Release, ReportEndedBadly}},
    {Event::Retry, Waiting, Subscribing, {SendSubscribe}},
    {Event::RenewalDue, Subscribed, Subscribed, {SendRenewal, AwaitRenewal}},

    // Only a new subscription brings the full state.
    {Event::StateLost, Subscribed, StartingAnew, {SendUnsubscribe}},
    {Event::UnsubscribeAnswered, StartingAnew, Subscribing, {SendSubscribe}},
    {Event::UnsubscribeFailed, StartingAnew, Subscribing, {SendSubscribe}},
    {Event::Unsubscribe, StartingAnew, Unsubscribing},

    // The first notification may overtake the answer.
    {Event::NotifyReceived, Subscribing, Subscribing},
    {Event::NotifyReceived, Waiting, Subscribed, {AwaitRenewal}},
    {Event::NotifyReceived, Subscribed, Subscribed},
    {Event::NotifyReceived, StartingAnew, StartingAnew},

    {Event::Unsubscribe, Subscribing, UnsubscribingEarly},
    {Event::Unsubscribe, Waiting, Ended, {Release, ReportEndedBadly}},
    {Event::Unsubscribe, Subscribed, Unsubscribing, {SendUnsubscribe}},
    {Event::UnsubscribeAnswered, Unsubscribing, Ended, {Release, ReportEnded}},
    {Event::UnsubscribeFailed, Unsubscribing, Ended, {Release, ReportEndedBadly}},
    {Event::Abort, {Created, Unsubscribing}, Ended, {Release}},
};

}  // namespace

std::optional<ZarCmcpClientSubscriberStep> ZarCmcpClientSubscriberStepOn(State state, Event event) {
  return ovra5::rules::stepOn(kTransitions, state, event);
}
