#include "src/conference/sessionstate.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <utility>

#include "base/log/log.h"

namespace ovra5::signalling {
namespace {

namespace logLevel = core::conference::logLevel;

constexpr int kNormalClosure = 1000;

// Codes with which the service says by itself why it ends a session.
constexpr int kDismissals[] = {200, 302, 401, 403, 404, 406, 408, 410, 412,
                               486, 489, 500, 501, 504, 600, 603, 604, 605};

bool isJoining(Status status) { return status <= Status::EstablishWait; }

struct Machine {
  Step out;
  State& s = out.state;

  void on(const event::Connect& connect) {
    if (s.status != Status::NotConnected) {
      say(logLevel::Error, "Already Connected To Conference Server.");
      out.result = 6;
      return;
    }
    s.isLobby = connect.toLobby;
    s.status = connect.toLobby ? Status::LobbyConnecting : Status::Connecting;
    beginAttempt();
  }

  void on(const event::Refused&) {
    s.isOpening = false;
    if (!s.reconnectTimer) return reset();
    say(logLevel::Error, "Reconnect Failed.");
    if (failedOnceMore() || s.leavesWhenOpen) finish(500);
  }

  void on(const event::Opened&) {
    s.isOpening = false;
    if (s.isLobby) {
      s.status = Status::LobbyConnected;
      if (s.leavesWhenOpen) return leave(Status::Closing);
      return act(Action::TellLobbyOpen);
    }
    s.status = s.status == Status::Connecting ? Status::EstablishWait : Status::ReconnectEstablishWait;
    if (std::exchange(s.reconnectTimer, 0)) say(logLevel::Info, "Reconnect Timer Stop.");
    act(Action::TellOpen);  // the client's answer is the request to join
    if (s.leavesWhenOpen) return leave(Status::Closing);
    awaitMeeting();
  }

  void on(const event::Failed& failed) {
    if (failed.closeCode == kNormalClosure) {
      recordFailure();
    } else if (s.reconnectTimer) {
      failedOnceMore();
    } else {
      s.mayReconnect = true;
    }
  }

  void on(const event::Closed& closed) {
    if (s.isOpening) return on(event::Failed{closed.closeCode});
    s.status = Status::Closing;
    if (closed.closeCode != kNormalClosure) s.mayReconnect = true;
    if (closed.isTransportBroken) {
      s.needsNewClient = true;
      say(logLevel::Info, "Close Reason : Underlying Transport Error.");
    }
  }

  void on(const event::Terminated& terminated) {
    s.isOpening = s.answersPing = false;
    if (terminated.closeCode == kNormalClosure) return finish(200);
    if (!s.mayReconnect || s.isLeaving || s.leavesWhenOpen || s.isLobby) {
      say(logLevel::Info, "Do not Reconnect.");
      say(logLevel::Info, std::string("Reconnect try flag : ") + (s.mayReconnect ? "true" : "false"));
      say(logLevel::Info, std::string("Connect Type : ") + (s.isLobby ? "LOBBY" : "CONFERENCE"));
      return finish(500);
    }

    if (s.tellsReconnecting) act(Action::TellReconnecting);
    s.tellsReconnecting = false;
    if (s.reconnectTimer) return;  // it tries again

    act(Action::ForgetSurvey);
    s.status = Status::Reconnecting;
    s.establishTimer = 0;
    // A connection that opens and breaks again before the meeting is back is one more failure, not a new loss: else a
    // service that drops everybody would be called for ever, without a pause.
    if (s.hasRetried) {
      if (failedOnceMore()) return finish(500);
      s.reconnectTimer = start(kReconnectInterval);
    } else {
      s.failures = 0;
      s.reconnectTimer = start(kReconnectInterval);
      say(logLevel::Info, "Reconnect Timer Instance Run.");
      say(logLevel::Info, "Reconnect Count Reset.");
      retry();
    }
  }

  void on(const event::Admitted&) {
    if (!s.isLobby && s.status != Status::NotConnected) {
      refuseAdmission(5, "Connection Type is No Lobby.");
    } else if (s.status != Status::LobbyConnected && s.status != Status::EstablishWait) {
      refuseAdmission(3, "status is No Lobby Connected.");
    } else {
      s.status = Status::EstablishWait;
      awaitMeeting();
    }
  }

  void on(const event::JoinRequestFailed& failed) {
    s.joinFailed = true;
    record(40011, 312800, {}, failed.description);
    act(Action::CloseConnection);
    finish(500);
    out.result = 4;
  }

  void on(const event::Established&) {
    if (!s.establishTimer) {
      say(logLevel::Error, "(rcvEstablished) Disconnected to Conference Server.");
      out.result = 3;
      return;
    }
    s.establishTimer = 0;
    say(logLevel::Info, "Established Recive Wait Timer Cancel.");
    if (s.isLobby) say(logLevel::Info, "Connect Type Updated.");
    s.status = Status::Established;
    s.isLobby = s.hasRetried = false;
  }

  void on(const event::Dismissed& dismissed) {
    s.establishTimer = 0;
    s.mayReconnect = false;
    s.isLeaving = true;
    s.closeTimer = start(kAnswerLimit);  // the service closes the connection, or we do
    if (s.reason) return;
    const int code = static_cast<int>(std::strtol(dismissed.code.c_str(), nullptr, 10));
    s.joinFailed = s.status <= Status::EstablishTimeout;
    if (s.status == Status::EstablishTimeout) {
      record(40004, 311600);
    } else if (s.status == Status::ReconnectEstablishTimeout) {
      record(40004, 311700);
    } else if (std::find(std::begin(kDismissals), std::end(kDismissals), code) != std::end(kDismissals)) {
      record(40004, code);
    } else {
      record(40004, 311800, dismissed.code);
    }
  }

  void on(const event::Leave&) {
    switch (s.status) {
      case Status::Closing:
        s.isLeaving = true;  // whatever has closed it
        [[fallthrough]];
      case Status::NotConnected:
        say(logLevel::Info, "No Connection To Conference Server.");
        break;
      case Status::Connecting:
      case Status::LobbyConnecting:
      case Status::Reconnecting:
        s.leavesWhenOpen = true;
        out.result = 12;
        break;
      default:
        leave(Status::Closing);
    }
  }

  void on(const event::LeaveFailed& failed) {
    s.joinFailed = !s.hadOpened;
    if (s.status == Status::EstablishTimeout || s.status == Status::ReconnectEstablishTimeout) {
      say(logLevel::Error, "Close Call NG");
      say(logLevel::Error,
          s.hadOpened ? "Reconnect Timing Established Timeout." : "Connect Timing Established Timeout.");
      record(40005, s.hadOpened ? 311400 : 311300, {}, failed.description);
    } else if (s.leavesWhenOpen) {
      record(40000, s.hadOpened ? 311200 : 311100, {}, failed.description);
    } else {
      record(40008, 312000, {}, failed.description);
    }
    act(Action::CloseConnection);
    finish(500);
    out.result = 4;
  }

  void on(const event::Timeout& timeout) {
    if (timeout.timer == s.reconnectTimer) {
      say(logLevel::Error, "[Websocket Reconnect Try Timer Timeout] ---->");
      s.reconnectTimer = start(kReconnectInterval);
      if (!s.isOpening) retry();
    } else if (timeout.timer == s.establishTimer) {
      out.name = "onEstablishTimeout";
      leave(s.status == Status::EstablishWait ? Status::EstablishTimeout : Status::ReconnectEstablishTimeout);
    } else if (timeout.timer == s.closeTimer) {
      out.name = "closeFromServerTimer Timeout";
      s.closeTimer = 0;
      record(40005, 311500);
      act(Action::CloseConnection);
    }
  }

  // ---- pieces

  void act(Action action) { out.actions.push_back(action); }
  void say(int level, std::string text) { out.log.push_back({level, std::move(text)}); }

  std::uint32_t start(std::chrono::milliseconds delay) {
    out.timers.push_back({++s.lastTimer, delay});
    return s.lastTimer;
  }

  void beginAttempt() {
    ++s.attempt;
    s.isOpening = true;
  }

  void retry() {
    if (s.needsNewClient) act(Action::ReplaceClient);
    say(logLevel::Error,
        s.needsNewClient ? "Reconnect Timer createWebsocketInstance Run." : "Reconnect Timer Non create Instance.");
    s.needsNewClient = false;
    s.hasRetried = true;
    s.status = Status::Reconnecting;
    beginAttempt();
    act(Action::Reconnect);
  }

  void refuseAdmission(int result, const char* why) {
    say(logLevel::Info, "onConferenceJoindRequest Failed.");
    say(logLevel::Info, why);
    out.result = result;
  }

  void awaitMeeting() {
    s.tellsReconnecting = s.mayReconnect = s.answersPing = true;
    s.establishTimer = start(kAnswerLimit);
  }

  void leave(Status next) {
    s.hadOpened = !isJoining(s.status);
    s.status = next;
    s.isLeaving = true;
    s.answersPing = false;
    s.establishTimer = 0;
    s.closeTimer = start(kAnswerLimit);
    act(Action::SendLeave);
  }

  void record(int category, int number, std::string additional = {}, std::string description = {}) {
    if (!s.reason) s.reason = KtErrorInfo_tag{category, 1, number, std::move(additional), std::move(description)};
  }

  void recordFailure() {
    s.joinFailed = isJoining(s.status);
    record(40001, s.status == Status::LobbyConnecting ? 315200 : s.joinFailed ? 310600 : 312400);
  }

  /// Counts a failed attempt to reconnect; true when it was the last one.
  bool failedOnceMore() {
    say(logLevel::Error, "Reconnect Try Count : " + std::to_string(++s.failures));
    if (s.failures < kMaxReconnections) return false;
    say(logLevel::Error, "Maximum number of reconnection attempts exceeded.");
    s.mayReconnect = false;
    s.reconnectTimer = 0;
    recordFailure();
    return true;
  }

  void finish(int number) {
    record(40002, number, number == 200 ? "" : std::to_string(static_cast<int>(s.status)));
    out.end = End{s.joinFailed, std::move(*s.reason)};
    reset();
  }

  void reset() {
    say(logLevel::Info, "[Websocket ClientInitialize] ---->");
    say(logLevel::Info, "[Websocket ClientInitialize] <----");
    State fresh;
    fresh.attempt = s.attempt + 1;
    fresh.lastTimer = s.lastTimer;
    s = std::move(fresh);
  }
};

}  // namespace

Step step(State state, const Event& event) {
  // Nothing revives a session that has ended.
  const bool isOver = state.status == Status::NotConnected;
  Machine machine;
  machine.s = std::move(state);
  if (!isOver || std::holds_alternative<event::Connect>(event) || std::holds_alternative<event::Leave>(event) ||
      std::holds_alternative<event::Admitted>(event)) {
    std::visit([&](const auto& what) { machine.on(what); }, event);
  }
  return std::move(machine.out);
}

}  // namespace ovra5::signalling
