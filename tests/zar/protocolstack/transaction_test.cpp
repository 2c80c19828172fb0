/*
 * Checks the transaction state machine, which turns a state and an event into the next state and a
 * set of actions. One test walks the tree of event orders and holds the same invariants at each
 * step, carrying its counts down the recursion. Another plays chosen orders and expects completion
 * only on the last event. The remaining one feeds two samples to the smoothed times.
 */
#include "zar/protocolstack/transaction.h"

using namespace std::chrono_literals;
using Action = ZarTransactionAction;
using Event = ZarTransactionEvent;
using State = ZarTransactionState;

namespace {

// Follows every order of events up to that depth and then shuts down. `ends` counts how often the exchange ended.
void explore(State state, bool outgoing, int depth, int ends, int calls) {
  const auto follow = [&](Event event) {
    // An assertion that fails in here leaves only this lambda, so the other events of the same
    // state are still tried.
    const auto step = ZarTransactionStepOn(state, event);
    const int ended = ends + step.actions.has(Action::Remove);
    const int called = calls + step.actions.has(Action::CallBack);
    ASSERT_LE(ended, 1) << ZarTransactionStateGetName(state) << ' ' << ZarTransactionEventGetName(event);
    // An outgoing exchange may call back only once it has ended, and an incoming one not at all.
    ASSERT_LE(called, outgoing ? ended : 0);
    ASSERT_EQ(ended == 1, step.next == State::Complete);
    if (event == Event::Shutdown) {
      ASSERT_EQ(ended, 1);
    } else if (depth > 0) {
      // The walk goes on from Complete too, so events that arrive late must not end the exchange
      // again. Depth 4 gives orders of up to five events.
      explore(step.next, outgoing, depth - 1, ended, called);
    }
  };
  for (const auto event : {Event::RequestReceived, Event::ResponseReceived, Event::MessageSent, Event::SendFailed,
                           Event::Deferred, Event::Ignored, Event::TimedOut, Event::Shutdown})
    follow(event);
}

}  // namespace

TEST(Transaction, EndsExactlyOnceWhateverHappensInWhateverOrder) {
  explore(State::RequestNew, true, 4, 0, 0);
  explore(State::ResponseNew, false, 4, 0, 0);
}

TEST(Transaction, IsOverWithItsResponse) {
  const struct {
    State state;
    std::vector<Event> events;
  } cases[] = {
      {State::RequestNew, {Event::MessageSent, Event::ResponseReceived}},
      {State::RequestNew, {Event::ResponseReceived}},  // which overtakes the news that the request has been sent
      {State::RequestNew, {Event::Deferred, Event::ResponseReceived}},
      {State::ResponseNew, {Event::RequestReceived, Event::MessageSent}},
      {State::ResponseNew, {Event::RequestReceived, Event::SendFailed}},
      {State::ResponseNew, {Event::RequestReceived, Event::Deferred, Event::MessageSent}},
      {State::ResponseNew, {Event::RequestReceived, Event::Deferred, Event::SendFailed}},
  };
  for (const auto& [first, events] : cases) {
    SCOPED_TRACE(testing::PrintToString(events));
    // The start state goes in as `next`, so the loop can treat the first event like the later
    // ones.
    ZarTransactionStep step{first};
    for (const Event event : events) {
      EXPECT_NE(step.next, State::Complete);
      step = ZarTransactionStepOn(step.next, event);
      EXPECT_FALSE(step.actions.has(Action::Warn));
    }
    EXPECT_TRUE(step.actions.has(Action::Remove));
    EXPECT_EQ(step.actions.has(Action::CallBack), first == State::RequestNew);
  }
}

TEST(Transaction, TimesAreSmoothed) {
  ZarTransactionTimes times;
  times.add(100ms);
  EXPECT_EQ(times.average, 100ms);
  EXPECT_EQ(times.deviation, 50ms);
  times.add(200ms);
  // An eighth of the difference is added: 100 + (200 - 100) / 8 = 112.5 ms. The deviation moves
  // likewise towards the distance from the new average: 50 + (87.5 - 50) / 8 = 54.6875 ms.
  EXPECT_EQ(times.average, 112500us);
  EXPECT_EQ(times.deviation, 54687500ns);
  EXPECT_EQ(times.minimum, 100ms);
  EXPECT_EQ(times.maximum, 200ms);
}
