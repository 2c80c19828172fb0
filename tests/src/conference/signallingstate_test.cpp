/*
 * Feeds scripted events to `stepOn`, which takes a state and an event and returns the next state,
 * a result code, actions to perform and, at times, an end. `Session` carries the state from one
 * event to the next and collects the rest, so a test reads as a chain of events followed by
 * checks. No clock or network is involved: a timer expires when the test sends its current value
 * back as a `Timeout` event. The table tests build a new `Session` for each case, so nothing leaks
 * between them.
 */
#include "src/conference/signallingstate.h"

#include <algorithm>
#include <functional>
#include <optional>

#include <gtest/gtest.h>

using namespace ovra5::signalling;
namespace e = ovra5::signalling::event;

namespace {

/// A session whose timers expire on demand, and what the rules had it do.
struct Session {
  State state;
  std::vector<Action> actions;
  std::optional<End> end;
  int result = 0;

  // Only the latest `result` is kept, while `actions` pile up over the whole session, so the
  // counts in the tests are totals since its start. The state is replaced before the next event of
  // a chain is taken. An end may come once; a test that expects silence afterwards has to empty
  // `end` first.
  Session& operator<<(const Event& event) {
    auto taken = stepOn(state, event);
    state = taken.next;
    result = taken.result;
    actions.insert(actions.end(), taken.actions.begin(), taken.actions.end());
    if (taken.end) {
      EXPECT_FALSE(end) << "the end was told twice";
      end = taken.end;
    }
    return *this;
  }
  // Takes a pointer to member so that the timer's value is read from the state at the moment of
  // expiry, not when the story was written. A member call binds tighter than `<<`, hence the
  // parentheses in `(s << e::Opened{}).timeout(establishTimer)`.
  Session& timeout(std::uint32_t State::*timer) { return *this << e::Timeout{state.*timer}; }
  int count(Action action) const { return static_cast<int>(std::count(actions.begin(), actions.end(), action)); }

  // Typical ways.
  Session& join() { return *this << e::Connect{false} << e::Opened{} << e::Established{}; }
  // A connection goes in two steps, and both helpers send both: `Closed` is for one that had
  // opened, `Failed` for one that had not. After `join()`, the default 1006 leads to a
  // reconnection, whereas 1000 ends the session.
  Session& lose(int code = 1006) { return *this << e::Closed{code, false} << e::Terminated{code}; }
  Session& fail() { return *this << e::Failed{1006} << e::Terminated{1006}; }
};

const auto establishTimer = &State::establishTimer;
const auto closeTimer = &State::closeTimer;
const auto reconnectTimer = &State::reconnectTimer;

TEST(SessionState, EndsWithTheReasonThatCameFirst) {
  const struct {
    const char* name;
    std::function<void(Session&)> story;
    int category, number;
    const char* additional;
    // False in the cases where the session had been established or was lost in its open lobby; an
    // admission whose request to join fails still counts as a failed join.
    bool joinFailed;
  } cases[] = {
      {"left, with the service's code",
       [](Session& s) {
         // The number comes from the dismissal, \"200\" becoming 200. The closure with 1000 that
         // follows must not replace it: alone it would give category 40002, as in the case closed
         // without a word.
         s.join() << e::Leave{} << e::Dismissed{"200"};
         s.lose(1000);
       },
       40004, 200, "", false},
      {"dismissed while joining",
       [](Session& s) {
         s << e::Connect{false} << e::Opened{} << e::Dismissed{"486"};
         s.lose(1000);
       },
       40004, 486, "", true},
      {"dismissed with an unknown code",
       [](Session& s) {
         // A code that isn't known gives 311800 and is kept as text in `additional`. The next case
         // shows that a code that isn't a number takes the same path.
         s.join() << e::Dismissed{"999"};
         s.lose(1000);
       },
       40004, 311800, "999", false},
      {"dismissed with a word",
       [](Session& s) {
         s.join() << e::Dismissed{"abc"};
         s.lose(1000);
       },
       40004, 311800, "abc", false},
      {"closed by the service without a word", [](Session& s) { s.join().lose(1000); }, 40002, 200, "", false},
      {"never established",
       [](Session& s) {
         (s << e::Connect{false} << e::Opened{}).timeout(establishTimer) << e::Dismissed{"200"};
         // The expired timer has already settled the reason as 311600. The answer \"200\" and the
         // closure only finish the connection; were the last reason to win, the number would be
         // 200.
         s.lose(1000);
       },
       40004, 311600, "", true},
      {"never established again",
       [](Session& s) {
         (s.join().lose() << e::Opened{}).timeout(establishTimer) << e::Dismissed{"200"};
         // Same story, but the session had been established before the loss, so the number is
         // 311700 and the join doesn't count as failed.
         s.lose(1000);
       },
       40004, 311700, "", false},
      {"never established, and the farewell failed",
       [](Session& s) { (s << e::Connect{false} << e::Opened{}).timeout(establishTimer) << e::LeaveFailed{"why"}; },
       40005, 311300, "", true},
      {"never established again, and the farewell failed",
       [](Session& s) { (s.join().lose() << e::Opened{}).timeout(establishTimer) << e::LeaveFailed{"why"}; }, 40005,
       311400, "", false},
      {"left, and the farewell failed", [](Session& s) { s.join() << e::Leave{} << e::LeaveFailed{"why"}; }, 40008,
       312000, "", false},
      {"left while opening, and the farewell failed",
       [](Session& s) { s << e::Connect{false} << e::Leave{} << e::Opened{} << e::LeaveFailed{"why"}; }, 40000, 311100,
       "", true},
      {"left while reconnecting, and the farewell failed",
       [](Session& s) { s.join().lose() << e::Leave{} << e::Opened{} << e::LeaveFailed{"why"}; }, 40000, 311200, "",
       false},
      {"left without an answer", [](Session& s) { (s.join() << e::Leave{}).timeout(closeTimer).lose(1000); }, 40005,
       311500, "", false},
      {"dismissed, but the connection stays",
       [](Session& s) { (s.join() << e::Dismissed{"603"}).timeout(closeTimer).lose(); }, 40004, 603, "", false},
      {"refused by the peer while opening",
       [](Session& s) { s << e::Connect{false} << e::Failed{1000} << e::Terminated{1000}; }, 40001, 310600, "", true},
      {"refused by the peer at the lobby's door",
       [](Session& s) { s << e::Connect{true} << e::Failed{1000} << e::Terminated{1000}; }, 40001, 315200, "", true},
      {"lobby lost",
       [](Session& s) {
         // Unlike a loss after `join()`, a loss in the lobby is not followed by a reconnection:
         // the same 1006 ends the session at once.
         s << e::Connect{true} << e::Opened{};
         s.lose();
       },
       40002, 500, "10", false},
      {"admitted, but the request to join failed",
       [](Session& s) { s << e::Connect{true} << e::Opened{} << e::Admitted{} << e::JoinRequestFailed{"why"}; }, 40011,
       312800, "", true},
      {"lost after leaving",
       [](Session& s) {
         // Without the leave, this loss would start a reconnection. No dismissal has come, so the
         // reason is taken from the loss.
         s.join() << e::Leave{};
         s.lose();
       },
       40002, 500, "10", false},
      {"left between the loss and its termination",
       [](Session& s) {
         // Splits what `lose()` sends in one go. The leave arrives when the connection is closed
         // but not yet terminated, and must still keep the session from coming back.
         s.join() << e::Closed{1006, false} << e::Leave{} << e::Terminated{1006};
       },
       40002, 500, "10", false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Session session;
    c.story(session);
    ASSERT_TRUE(session.end);
    // These names refer into `session.end`, so they must not be used once it is reset below.
    const auto& [joinFailed, reason] = *session.end;
    EXPECT_EQ(reason.category, c.category);
    EXPECT_EQ(reason.level, 1);
    EXPECT_EQ(reason.errorNumber, c.number);
    EXPECT_EQ(reason.additional, c.additional);
    EXPECT_EQ(joinFailed, c.joinFailed);
    EXPECT_EQ(session.state.status, Status::NotConnected);

    // Later events of that connection are ignored: the session stays ended, and a new one can begin.
    session.end.reset();
    // With `end` emptied, a second end would fill it again and be caught below. The events are
    // leftovers a finished connection may still deliver, in an order that would matter if the
    // state still listened.
    session.lose() << e::Opened{} << e::Dismissed{"200"};
    session.timeout(closeTimer).timeout(reconnectTimer);
    EXPECT_EQ(session.state.status, Status::NotConnected);
    EXPECT_FALSE(session.end);
    // 0 means accepted; a `Connect` during a running session gives 6 instead.
    EXPECT_EQ((session << e::Connect{false}).result, 0);
  }
}

// Follows the count of `Reconnect`: the loss makes it 1 at once, and the second attempt needs both
// the failure of the first and the expiry of the timer.
TEST(SessionState, ComesBackAfterALostConnection) {
  Session session;
  session.join().lose();
  EXPECT_EQ(session.state.status, Status::Reconnecting);
  EXPECT_EQ(session.count(Action::Reconnect), 1) << "the first attempt doesn't wait";
  EXPECT_EQ(session.count(Action::TellReconnecting), 1);

  // The first attempt is still under way, so this expiry must not start another beside it.
  session.timeout(reconnectTimer);
  EXPECT_EQ(session.count(Action::Reconnect), 1) << "one attempt at a time";
  session.fail().timeout(reconnectTimer);
  EXPECT_EQ(session.count(Action::Reconnect), 2);
  session << e::Opened{} << e::Established{};
  EXPECT_EQ(session.result, 0);
  EXPECT_EQ(session.state.status, Status::Established);

  // Once that connection has lasted, the next loss has all its attempts again.
  session.timeout(&State::stabilityTimer).lose();
  // Starts at 1 because the loss itself has begun the first attempt. With a limit of 5, say, the
  // loop adds 4, which makes 5 on top of the 2 counted earlier. The last attempt is still running,
  // so there is no end yet.
  for (int i = 1; i < kMaxReconnections; ++i) session.fail().timeout(reconnectTimer);
  EXPECT_FALSE(session.end);
  EXPECT_EQ(session.count(Action::Reconnect), 2 + kMaxReconnections);
}

// Attempts are used up however they fail. Being opened, being established for a moment, or staying
// open without being established doesn't give them back; the test above shows that an established
// connection that lasts does.
TEST(SessionState, NeverTriesForEver) {
  const struct {
    const char* name;
    std::function<void(Session&)> attempt;
  } cases[] = {
      {"attempts that fail after a while", [](Session& s) { s.fail(); }},
      {"attempts that can't even be started", [](Session& s) { s << e::Refused{}; }},
      {"a service that drops everybody who comes",
       [](Session& s) {
         s << e::Opened{};
         s.lose();
       }},
      {"or everybody whom it has let in", [](Session& s) { (s << e::Opened{} << e::Established{}).lose(); }},
      {"or everybody whom it has kept waiting",
       [](Session& s) { (s << e::Opened{}).timeout(&State::stabilityTimer).lose(); }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Session session;
    session.join().lose();
    // The bound of 100 only keeps a state that never gives up from looping for ever; the assertion
    // after the loop then fails.
    for (int i = 0; i < 100 && !session.end; ++i) {
      c.attempt(session);
      // The loss before the loop began attempt 1, so at `i` = 0 the count is still 1 after that
      // attempt has failed. It rises only with the timer, and the failure of the last attempt
      // brings the end instead.
      ASSERT_EQ(session.count(Action::Reconnect), i + 1) << "the next attempt waits for its time";
      if (!session.end) session.timeout(reconnectTimer);
    }
    ASSERT_TRUE(session.end);
    EXPECT_EQ(session.end->reason.category, 40001);
    EXPECT_EQ(session.end->reason.errorNumber, 312400);
    EXPECT_FALSE(session.end->joinFailed);
    EXPECT_EQ(session.count(Action::Reconnect), kMaxReconnections);
  }
}

// A leave needs an open connection to be sent on. Before that it is remembered: `Opened` then
// sends it, and a failed attempt ends the session, as there is nothing left to leave.
TEST(SessionState, LeavesOnceTheConnectionIsOpen) {
  for (const bool toLobby : {false, true}) {
    Session session;
    session << e::Connect{toLobby} << e::Leave{};
    // 12 tells the caller that the leave is put off, not refused.
    EXPECT_EQ(session.result, 12);
    EXPECT_EQ(session.count(Action::SendLeave), 0);
    session << e::Opened{};
    EXPECT_EQ(session.count(Action::SendLeave), 1);
    // A zero timer is not running: nobody waits for a session to be established that is being
    // left.
    EXPECT_EQ(session.state.establishTimer, 0u);
    EXPECT_EQ(session.state.status, Status::Closing);
    session << e::Established{};
    EXPECT_NE(session.result, 0) << "too late";

    Session failing;
    failing << e::Connect{toLobby} << e::Leave{};
    failing.fail();
    EXPECT_TRUE(failing.end);
    EXPECT_EQ(failing.count(Action::Reconnect), 0) << "no reconnection only to leave";
  }
  Session refused;
  refused.join().lose() << e::Leave{} << e::Refused{};
  EXPECT_TRUE(refused.end);

  Session waiting;
  // The first attempt has failed and the second waits for its timer. The leave starts it without
  // that wait, making the count 2; a second leave adds none, and the failure of this attempt is
  // final.
  waiting.join().lose().fail() << e::Leave{};
  EXPECT_EQ(waiting.result, 12);
  EXPECT_EQ(waiting.count(Action::Reconnect), 2) << "a leave begins the next attempt at once";
  waiting << e::Leave{};
  EXPECT_EQ(waiting.count(Action::Reconnect), 2);
  waiting.fail();
  EXPECT_TRUE(waiting.end);
}

// Walks one session through its statuses and checks that a refused event leaves it able to go on:
// after the codes 6 and 3, the lobby still opens and admits.
TEST(SessionState, RefusesWhatTheStatusDoesNotAllow) {
  Session session;
  EXPECT_EQ((session << e::Leave{}).result, 0);
  EXPECT_EQ((session << e::Admitted{}).result, 3);
  EXPECT_EQ((session << e::Connect{true}).result, 0);
  EXPECT_EQ((session << e::Connect{false}).result, 6);
  EXPECT_EQ((session << e::Admitted{}).result, 3) << "the lobby isn't open yet";
  session << e::Opened{} << e::Admitted{};
  EXPECT_EQ(session.result, 0);
  EXPECT_EQ(session.state.status, Status::EstablishWait);
  session << e::Established{};
  EXPECT_EQ((session << e::Admitted{}).result, 5) << "it is a meeting now";
  // The session began with `Connect{true}`, yet once established it is no longer treated as a
  // lobby, whose loss would have ended it.
  session.lose();
  EXPECT_EQ(session.state.status, Status::Reconnecting) << "and reconnects as one";
}

TEST(SessionState, ReplacesTheClientAfterABrokenTransport) {
  Session session;
  session.join() << e::Closed{1006, true} << e::Terminated{1006};
  // Compares the whole list, so order counts and nothing extra may appear. `TellOpen` stems from
  // the join, the rest from the loss. `ReplaceClient` has to precede `Reconnect`, or the attempt
  // would run on the broken client.
  const std::vector<Action> expected{Action::TellOpen, Action::TellReconnecting, Action::ForgetSurvey,
                                     Action::ReplaceClient, Action::Reconnect};
  EXPECT_EQ(session.actions, expected);
}

}  // namespace
