/*
 * Decides what happens to a transaction when an event reaches it, without touching the transaction
 * itself. A lookup in a constant table turns state and event into a step: the next state, the
 * actions to carry out and the counter to raise. Whoever asks must apply that step, so timers,
 * callbacks and locking stay out of here. Combinations missing from the table fall back to a few
 * general rules, mostly a warning with the state unchanged. The running averages of durations are
 * kept here too.
 */
#include "zar/protocolstack/transaction.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <utility>

using State = ZarTransactionState;
using Event = ZarTransactionEvent;
using Action = ZarTransactionAction;
using Statistics = ZarTransactionStatistics;

namespace {

using enum ZarTransactionState;
using enum ZarTransactionAction;

struct Transition {
  Event event;
  // Either one state or a pair. The pairs in the table are neighbours in the enum, so keep them
  // adjacent when adding or moving states.
  ovra5::rules::Range<State> from;
  State to;
  std::initializer_list<Action> actions{};
  // A pointer to member lets a row name its counter without having a statistics object; null means
  // that nothing is counted.
  std::uint32_t Statistics::*counter = nullptr;
};

// No state and event match two rows, so the order of rows doesn't matter. A deferred request
// starts its timer at once and sending it later doesn't restart it: after 10 seconds of waiting,
// 20 of the default 30 remain for the response. When a response overtakes the news of sending, its
// row counts the request as sent; the late news then finds Complete and counts nothing, so the
// total rises once.
const Transition kTransitions[] = {
    {Event::RequestReceived, ResponseNew, ResponseWaitingForApp, {StartTimer}, &Statistics::requestsReceived},

    // A response may overtake the news that its request has been sent.
    {Event::ResponseReceived,
     {RequestNew, RequestDeferred},
     Complete,
     {MeasureRoundTrip, Remove, CallBack},
     &Statistics::requestsSent},
    {Event::ResponseReceived, RequestSent, Complete, {MeasureRoundTrip, Remove, CallBack}},

    {Event::MessageSent, RequestNew, RequestSent, {StartTimer, MarkSent}, &Statistics::requestsSent},
    {Event::MessageSent, RequestDeferred, RequestSent, {MarkSent}, &Statistics::requestsSent},
    {Event::MessageSent, ResponseWaitingForApp, Complete, {MeasureAnswer, Remove}, &Statistics::responsesSent},
    {Event::MessageSent, ResponseDeferred, Complete, {Remove}, &Statistics::responsesSent},
    {Event::MessageSent, Complete, Complete},

    // Whoever made a new request learns of this failure from the result of sending it.
    {Event::SendFailed, RequestNew, Complete, {Remove}, &Statistics::requestsFailed},
    {Event::SendFailed, {RequestDeferred, RequestSent}, Complete, {Remove, CallBack}, &Statistics::requestsFailed},
    {Event::SendFailed, ResponseWaitingForApp, Complete, {MeasureAnswer, Remove}, &Statistics::responsesFailed},
    {Event::SendFailed, ResponseDeferred, Complete, {Remove}, &Statistics::responsesFailed},
    {Event::SendFailed, Complete, Complete},

    {Event::Deferred, RequestNew, RequestDeferred, {StartTimer}},
    {Event::Deferred, RequestSent, RequestSent},
    {Event::Deferred, ResponseWaitingForApp, ResponseDeferred, {MeasureAnswer, StopTimer}},

    {Event::Ignored, ResponseWaitingForApp, Complete, {MeasureAnswer, Remove}, &Statistics::requestsIgnored},

    {Event::TimedOut, {RequestDeferred, RequestSent}, Complete, {Remove, CallBack}, &Statistics::requestsTimedOut},
    {Event::TimedOut, ResponseWaitingForApp, Complete, {Remove}, &Statistics::requestsUnanswered},

    {Event::Shutdown, {RequestDeferred, RequestSent}, Complete, {Remove, CallBack}},
};

}  // namespace

ZarTransactionStep ZarTransactionStepOn(State state, Event event) {
  if (const auto* const row = ovra5::rules::find(kTransitions, state, event))
    return {row->to, row->actions, row->counter};
  // Ignoring a request that has already been answered or has timed out changes nothing and is no
  // cause for a warning.
  if (event == Event::Ignored) return {state};
  // A shutdown ends every transaction, also in a state where none is expected.
  if (event == Event::Shutdown && state != Complete) return {Complete, {Warn, Remove}};
  // A response that comes after the timeout ends here, for example: the transaction stays Complete
  // and no callback is asked for a second time.
  return {state, {Warn}};
}

const char* ZarTransactionStateGetName(State state) {
  // Indexed by the enum's value, so names and enumerators must keep the same order and number.
  static constexpr std::array<const char*, 7> names{"RequestNew",  "RequestDeferred",       "RequestSent",
                                                    "ResponseNew", "ResponseWaitingForApp", "ResponseDeferred",
                                                    "Complete"};
  return names[static_cast<std::size_t>(state)];
}

const char* ZarTransactionEventGetName(Event event) {
  // Follows the order of the event enum, as above; a new event needs its name at the same
  // position.
  static constexpr std::array<const char*, 8> names{"ZarTransactionOnRcvdRequest", "ZarTransactionOnRcvdResponse",
                                                    "ZarTransactionSent",          "ZarTransactionSendFailed",
                                                    "ZarTransactionDefer",         "ZarTransactionIgnore",
                                                    "ZarTransactionProcessTimer",  "ZarTransactionOnManagerShutdown"};
  return names[static_cast<std::size_t>(event)];
}

void ZarTransactionTimes::add(std::chrono::nanoseconds sample) {
  // The first sample sets everything, as otherwise the minimum would stay at its initial zero. A
  // first sample of 80 ms gives average 80 and deviation 40.
  if (!std::exchange(any, true)) {
    average = minimum = maximum = sample;
    deviation = sample / 2;
    return;
  }
  average = (7 * average + sample) / 8;
  // Measured from the average just updated, so the order of these two lines matters. After 80 ms,
  // a sample of 160 makes the average (560 + 160) / 8 = 90 and the deviation (280 + 70) / 8 =
  // 43.75.
  deviation = (7 * deviation + std::chrono::abs(average - sample)) / 8;
  minimum = std::min(minimum, sample);
  maximum = std::max(maximum, sample);
}
