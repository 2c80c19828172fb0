#include "zar/protocolstack/transaction.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <utility>

using State = ZarTransactionState;
using Event = ZarTransactionEvent;
using Step = ZarTransactionStep;
using Statistics = ZarTransactionStatistics;

namespace {

struct Row {
  Event event;
  State state;
  Step step;
};

constexpr unsigned kEnd = Step::StopTimer | Step::Remove;

constexpr Row kRows[] = {
    {Event::RequestReceived,
     State::ResponseNew,
     {State::ResponseWaitingForApp, Step::StartTimer, &Statistics::requestsReceived}},

    // A response may overtake the news that its request has been sent.
    {Event::ResponseReceived,
     State::RequestNew,
     {State::Complete, Step::MeasureRoundTrip | kEnd | Step::CallBack, &Statistics::requestsSent}},
    {Event::ResponseReceived,
     State::RequestDeferred,
     {State::Complete, Step::MeasureRoundTrip | kEnd | Step::CallBack, &Statistics::requestsSent}},
    {Event::ResponseReceived, State::RequestSent, {State::Complete, Step::MeasureRoundTrip | kEnd | Step::CallBack}},

    {Event::MessageSent,
     State::RequestNew,
     {State::RequestSent, Step::StartTimer | Step::MarkSent, &Statistics::requestsSent}},
    {Event::MessageSent, State::RequestDeferred, {State::RequestSent, Step::MarkSent, &Statistics::requestsSent}},
    {Event::MessageSent,
     State::ResponseWaitingForApp,
     {State::Complete, Step::MeasureAnswer | kEnd, &Statistics::responsesSent}},
    {Event::MessageSent, State::ResponseDeferred, {State::Complete, kEnd, &Statistics::responsesSent}},
    {Event::MessageSent, State::Complete, {State::Complete}},

    // Whoever made a new request learns of this failure from the result of sending it.
    {Event::SendFailed, State::RequestNew, {State::Complete, kEnd, &Statistics::requestsFailed}},
    {Event::SendFailed, State::RequestDeferred, {State::Complete, kEnd | Step::CallBack, &Statistics::requestsFailed}},
    {Event::SendFailed, State::RequestSent, {State::Complete, kEnd | Step::CallBack, &Statistics::requestsFailed}},
    {Event::SendFailed,
     State::ResponseWaitingForApp,
     {State::Complete, Step::MeasureAnswer | kEnd, &Statistics::responsesFailed}},
    {Event::SendFailed, State::ResponseDeferred, {State::Complete, kEnd, &Statistics::responsesFailed}},
    {Event::SendFailed, State::Complete, {State::Complete}},

    {Event::Deferred, State::RequestNew, {State::RequestDeferred, Step::StartTimer}},
    {Event::Deferred, State::RequestSent, {State::RequestSent}},
    {Event::Deferred, State::ResponseWaitingForApp, {State::ResponseDeferred, Step::MeasureAnswer | Step::StopTimer}},

    {Event::Ignored,
     State::ResponseWaitingForApp,
     {State::Complete, Step::MeasureAnswer | kEnd, &Statistics::requestsIgnored}},

    {Event::TimedOut, State::RequestDeferred, {State::Complete, kEnd | Step::CallBack, &Statistics::requestsTimedOut}},
    {Event::TimedOut, State::RequestSent, {State::Complete, kEnd | Step::CallBack, &Statistics::requestsTimedOut}},
    {Event::TimedOut, State::ResponseWaitingForApp, {State::Complete, kEnd, &Statistics::requestsUnanswered}},

    {Event::Shutdown, State::RequestDeferred, {State::Complete, kEnd | Step::CallBack}},
    {Event::Shutdown, State::RequestSent, {State::Complete, kEnd | Step::CallBack}},
};

}  // namespace

Step ZarTransactionAdvance(State state, Event event) {
  const auto* row = std::find_if(std::begin(kRows), std::end(kRows),
                                 [&](const Row& row) { return row.event == event && row.state == state; });
  if (row != std::end(kRows)) return row->step;
  if (event == Event::Ignored) return {state};
  // A shutdown leaves nothing behind, however odd the moment.
  if (event == Event::Shutdown && state != State::Complete) return {State::Complete, Step::Unexpected | kEnd};
  return {state, Step::Unexpected};
}

const char* ZarTransactionStateGetName(State state) {
  static constexpr std::array<const char*, 7> names{"RequestNew",  "RequestDeferred",       "RequestSent",
                                                    "ResponseNew", "ResponseWaitingForApp", "ResponseDeferred",
                                                    "Complete"};
  return names[static_cast<std::size_t>(state)];
}

const char* ZarTransactionEventGetName(Event event) {
  static constexpr std::array<const char*, 8> names{"ZarTransactionOnRcvdRequest", "ZarTransactionOnRcvdResponse",
                                                    "ZarTransactionSent",          "ZarTransactionSendFailed",
                                                    "ZarTransactionDefer",         "ZarTransactionIgnore",
                                                    "ZarTransactionProcessTimer",  "ZarTransactionOnManagerShutdown"};
  return names[static_cast<std::size_t>(event)];
}

void ZarTransactionTimes::add(std::chrono::nanoseconds sample) {
  if (!std::exchange(any, true)) {
    average = minimum = maximum = sample;
    deviation = sample / 2;
    return;
  }
  average = (7 * average + sample) / 8;
  deviation = (7 * deviation + std::chrono::abs(average - sample)) / 8;
  minimum = std::min(minimum, sample);
  maximum = std::max(maximum, sample);
}
