#include "src/conference/signallingstate.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/json/binding.h"
#include "base/log/log.h"

namespace ovra5::signalling {
namespace {

namespace logLevel = core::conference::logLevel;

// Why a session ends.
constexpr Failure kDeferredLeaveFailedInJoin{40000, 311100}, kDeferredLeaveFailedInMeeting{40000, 311200};
constexpr Failure kUnreachableInJoin{40001, 310600}, kUnreachableInMeeting{40001, 312400};
constexpr Failure kLobbyUnreachable{40001, 315200};
constexpr Failure kClosedNormally{40002, 200};
constexpr Failure kConnectionLost{40002, 500};
constexpr std::int32_t kDismissed = 40004;  // the category; the number is the service's code or one of these three
constexpr Failure kNoStateInJoin{kDismissed, 311600}, kNoStateInMeeting{kDismissed, 311700};
constexpr Failure kUnknownDismissal{kDismissed, 311800};
constexpr Failure kNoStateNorLeaveInJoin{40005, 311300}, kNoStateNorLeaveInMeeting{40005, 311400};
constexpr Failure kLeaveUnanswered{40005, 311500};
constexpr Failure kLeaveFailed{40008, 312000};
constexpr Failure kJoinRequestFailed{40011, 312800};

// The service's own codes for the end of a session.
constexpr int kDismissals[] = {200, 302, 401, 403, 404, 406, 408, 410, 412,
                               486, 489, 500, 501, 504, 600, 603, 604, 605};

/// Takes one step: an `on` for each event, which changes the state and notes what is to be done.
struct Machine {
  Step out;
  State& state = out.next;

  void on(const event::Connect& connect) {
    if (state.status != Status::NotConnected) {
      say(logLevel::Error, "Already Connected To Conference Server.");
      out.result = Result::SessionExists;
      return;
    }
    state.isLobby = connect.toLobby;
    state.status = connect.toLobby ? Status::LobbyConnecting : Status::Connecting;
    beginAttempt();
  }

  void on(const event::Refused&) {
    state.isOpening = false;
    if (!state.reconnectTimer) return reset();  // the first attempt: its caller gets the result
    say(logLevel::Error, "Reconnect Failed.");
    if (countFailedRetry() || state.leavesWhenOpen) finish();
  }

  void on(const event::Opened&) {
    state.isOpening = false;
    if (state.isLobby) {
      say(logLevel::Info, "Lobby Connected.");
      say(logLevel::Info, "Wait Connect To Media Server.");
      state.status = Status::LobbyConnected;
      if (state.leavesWhenOpen) return leave(Status::Closing);
      return act(Action::TellLobbyOpen);
    }
    // Only a session that was established before reconnects. A join that needed several attempts is still a join.
    state.status = state.hasJoined ? Status::ReconnectEstablishWait : Status::EstablishWait;
    if (std::exchange(state.reconnectTimer, 0)) say(logLevel::Info, "Reconnect Timer Stop.");
    if (state.isRecovering) state.stabilityTimer = start(kReconnectInterval);
    act(Action::TellOpen);  // the client then sends the request to join
    if (state.leavesWhenOpen) return leave(Status::Closing);
    awaitMeeting();
  }

  void on(const event::Failed& failed) {
    if (failed.closeCode == kNormalClosure) {
      recordUnreachable();
    } else if (state.reconnectTimer) {
      countFailedRetry();
    } else {
      state.mayReconnect = true;
    }
  }

  void on(const event::Closed& closed) {
    if (state.isOpening) return on(event::Failed{closed.closeCode});
    state.status = Status::Closing;
    if (closed.closeCode != kNormalClosure) state.mayReconnect = true;
    if (closed.isTransportBroken) {
      state.needsNewClient = true;
      say(logLevel::Info, "Close Reason : Underlying Transport Error.");
    }
  }

  void on(const event::Terminated& terminated) {
    state.isOpening = false;
    state.answersPing = false;
    if (terminated.closeCode == kNormalClosure) {
      record(kClosedNormally);
      return finish();
    }
    if (!state.mayReconnect || state.isLeaving || state.leavesWhenOpen || state.isLobby) {
      say(logLevel::Info, "Do not Reconnect.");
      say(logLevel::Info, std::string("Reconnect try flag : ") + (state.mayReconnect ? "true" : "false"));
      say(logLevel::Info, std::string("Connect Type : ") + (state.isLobby ? "LOBBY" : "CONFERENCE"));
      return finish();
    }

    if (state.tellsReconnecting) act(Action::TellReconnecting);
    state.tellsReconnecting = false;
    if (state.reconnectTimer) return;  // its next expiry retries

    act(Action::ForgetSurvey);
    state.status = Status::Reconnecting;
    state.establishTimer = state.stabilityTimer = 0;
    // After a retry, a connection that is lost soon, or before the session is established, counts as one more failure,
    // not as a new loss. Otherwise a service that drops every connection would be retried for ever, without a pause.
    if (state.isRecovering) {
      if (countFailedRetry()) return finish();
      state.reconnectTimer = start(kReconnectInterval);
    } else {
      state.failures = 0;
      state.reconnectTimer = start(kReconnectInterval);
      say(logLevel::Info, "Reconnect Timer Instance Run.");
      say(logLevel::Info, "Reconnect Count Reset.");
      retry();
    }
  }

  void on(const event::Admitted&) {
    if (!state.isLobby && state.status != Status::NotConnected) {
      refuseAdmission(Result::NotInLobby, "Connection Type is No Lobby.");
    } else if (state.status != Status::LobbyConnected && state.status != Status::EstablishWait) {
      refuseAdmission(Result::WrongStatus, "status is No Lobby Connected.");
    } else {
      state.status = Status::EstablishWait;  // before the request, whose answer may come at once
      awaitMeeting();
      act(Action::SendAdmitted);
    }
  }

  void on(const event::JoinRequestFailed& failed) {
    state.joinFailed = true;
    record(kJoinRequestFailed, {}, failed.description);
    act(Action::CloseConnection);
    finish();
    out.result = Result::SendFailed;
  }

  void on(const event::Established&) {
    if (!state.establishTimer) {
      say(logLevel::Error, "(rcvEstablished) Disconnected to Conference Server.");
      out.result = Result::WrongStatus;
      return;
    }
    state.establishTimer = 0;
    say(logLevel::Info, "Established Recive Wait Timer Cancel.");
    if (!state.hasJoined) say(logLevel::Info, "Connect Type Updated.");
    state.status = Status::Established;
    state.hasJoined = true;
    state.isLobby = false;
    if (!state.stabilityTimer) state.isRecovering = false;
  }

  void on(const event::Dismissed& dismissed) {
    state.establishTimer = 0;
    state.mayReconnect = false;
    state.isLeaving = true;
    if (state.reason) return;
    state.closeTimer = start(kClosingLimit);  // if the service hasn't closed the connection by then, we do
    const auto code = json::leadingNumber(dismissed.code).value_or(0);
    state.joinFailed = state.status <= Status::EstablishTimeout;
    if (state.status == Status::EstablishTimeout) {
      record(kNoStateInJoin);
    } else if (state.status == Status::ReconnectEstablishTimeout) {
      record(kNoStateInMeeting);
    } else if (std::find(std::begin(kDismissals), std::end(kDismissals), code) != std::end(kDismissals)) {
      record({kDismissed, static_cast<std::int32_t>(code)});
    } else {
      record(kUnknownDismissal, dismissed.code);
    }
  }

  void on(const event::Leave&) {
    switch (state.status) {
      case Status::Closing:
        state.isLeaving = true;  // no reconnection, whoever closed the connection
        [[fallthrough]];
      case Status::NotConnected:
        say(logLevel::Info, "No Connection To Conference Server.");
        break;
      case Status::Connecting:
      case Status::LobbyConnecting:
      case Status::Reconnecting:
        state.leavesWhenOpen = true;
        out.result = Result::CloseDeferred;
        if (!state.isOpening) retry();  // between two attempts: connects at once to send the leave
        break;
      default:
        leave(Status::Closing);
    }
  }

  void on(const event::Abandon&) { reset(); }

  void on(const event::LeaveFailed& failed) {
    state.joinFailed = !state.hasJoined;
    if (state.status == Status::EstablishTimeout || state.status == Status::ReconnectEstablishTimeout) {
      say(logLevel::Error, "Close Call NG");
      say(logLevel::Error,
          state.hasJoined ? "Reconnect Timing Established Timeout." : "Connect Timing Established Timeout.");
      record(state.hasJoined ? kNoStateNorLeaveInMeeting : kNoStateNorLeaveInJoin, {}, failed.description);
    } else if (state.leavesWhenOpen) {
      record(state.hasJoined ? kDeferredLeaveFailedInMeeting : kDeferredLeaveFailedInJoin, {}, failed.description);
    } else {
      record(kLeaveFailed, {}, failed.description);
    }
    act(Action::CloseConnection);
    finish();
    out.result = Result::SendFailed;
  }

  void on(const event::Timeout& timeout) {
    if (timeout.timer == state.reconnectTimer) {
      say(logLevel::Error, "[Websocket Reconnect Try Timer Timeout] ---->");
      state.reconnectTimer = start(kReconnectInterval);
      if (!state.isOpening) retry();
    } else if (timeout.timer == state.establishTimer) {
      out.name = "onEstablishTimeout";
      leave(state.status == Status::EstablishWait ? Status::EstablishTimeout : Status::ReconnectEstablishTimeout);
    } else if (timeout.timer == state.closeTimer) {
      out.name = "closeFromServerTimer Timeout";
      state.closeTimer = 0;
      record(kLeaveUnanswered);
      act(Action::CloseConnection);
    } else if (timeout.timer == state.stabilityTimer) {
      state.stabilityTimer = 0;
      if (state.status == Status::Established) state.isRecovering = false;
    }
  }

  // ---- pieces

  void act(Action action) { out.actions.push_back(action); }
  void say(int level, std::string text) { out.log.push_back({level, std::move(text)}); }

  std::uint32_t start(std::chrono::milliseconds delay) {
    out.timers.push_back({++state.lastTimer, delay});
    return state.lastTimer;
  }

  void beginAttempt() {
    ++state.attempt;
    state.isOpening = true;
  }

  void retry() {
    if (state.needsNewClient) act(Action::ReplaceClient);
    say(logLevel::Error,
        state.needsNewClient ? "Reconnect Timer createWebsocketInstance Run." : "Reconnect Timer Non create Instance.");
    state.needsNewClient = false;
    state.isRecovering = true;
    state.status = Status::Reconnecting;
    beginAttempt();
    act(Action::Reconnect);
  }

  void refuseAdmission(Result result, const char* why) {
    say(logLevel::Info, "onConferenceJoindRequest Failed.");
    say(logLevel::Info, why);
    out.result = result;
  }

  void awaitMeeting() {
    state.tellsReconnecting = true;
    state.mayReconnect = true;
    state.answersPing = true;
    state.establishTimer = start(kAnswerLimit);
  }

  void leave(Status next) {
    state.status = next;
    state.isLeaving = true;
    state.answersPing = false;
    state.establishTimer = 0;
    state.closeTimer = start(kAnswerLimit);
    act(Action::SendLeave);
  }

  /// The first reason of a session counts.
  void record(Failure failure, std::string additional = {}, std::string description = {}) {
    if (!state.reason) state.reason = failure.record(std::move(additional), std::move(description));
  }

  void recordUnreachable() {
    state.joinFailed = state.status <= Status::EstablishWait;
    if (state.status == Status::LobbyConnecting) {
      record(kLobbyUnreachable);
    } else {
      record(state.joinFailed ? kUnreachableInJoin : kUnreachableInMeeting);
    }
  }

  /// Counts a failed attempt to reconnect; true when it was the last one.
  bool countFailedRetry() {
    ++state.failures;
    say(logLevel::Error, "Reconnect Try Count : " + std::to_string(state.failures));
    if (state.failures < kMaxReconnections) return false;
    say(logLevel::Error, "Maximum number of reconnection attempts exceeded.");
    state.mayReconnect = false;
    state.reconnectTimer = 0;
    recordUnreachable();
    return true;
  }

  /// Ends the session, as a lost connection unless a better reason is known.
  void finish() {
    record(kConnectionLost, std::to_string(static_cast<int>(state.status)));
    out.end = End{state.joinFailed, std::move(*state.reason)};
    reset();
  }

  void reset() {
    say(logLevel::Info, "[Websocket ClientInitialize] ---->");
    say(logLevel::Info, "[Websocket ClientInitialize] <----");
    State fresh;
    fresh.attempt = state.attempt + 1;
    fresh.lastTimer = state.lastTimer;
    state = std::move(fresh);
  }
};

}  // namespace

Step stepOn(State state, const Event& event) {
  // An ended session ignores what its connections and timers still report.
  const bool isOver = state.status == Status::NotConnected;
  Machine machine;
  machine.state = std::move(state);
  if (!isOver || std::holds_alternative<event::Connect>(event) || std::holds_alternative<event::Leave>(event) ||
      std::holds_alternative<event::Admitted>(event)) {
    std::visit([&](const auto& what) { machine.on(what); }, event);
  }
  return std::move(machine.out);
}

}  // namespace ovra5::signalling
