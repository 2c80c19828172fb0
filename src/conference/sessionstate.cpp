#include "src/conference/sessionstate.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <utility>

namespace ovra5::signalling {
namespace {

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
      out.log.push_back("Already Connected To Conference Server.");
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
    if (failedOnceMore()) finish(500);
  }

  void on(const event::Opened&) {
    s.isOpening = false;
    if (s.isLobby) {
      s.status = Status::LobbyConnected;
      if (s.leavesWhenOpen) return leave(Status::Closing);
      return act(Action::TellLobbyOpen);
    }
    s.status = s.status == Status::Connecting ? Status::EstablishWait : Status::ReconnectEstablishWait;
    s.reconnectTimer = 0;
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
    if (closed.isTransportBroken) s.needsNewClient = true;
  }

  void on(const event::Terminated& terminated) {
    s.isOpening = s.answersPing = false;
    if (terminated.closeCode == kNormalClosure) return finish(200);
    if (!s.mayReconnect || s.isLeaving || s.isLobby) return finish(500);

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
      retry();
    }
  }

  void on(const event::Admitted&) {
    if (!s.isLobby && s.status != Status::NotConnected) {
      out.log.push_back("Connection Type is No Lobby.");
      out.result = 5;
    } else if (s.status != Status::LobbyConnected && s.status != Status::EstablishWait) {
      out.log.push_back("status is No Lobby Connected.");
      out.result = 3;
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
      out.log.push_back("(rcvEstablished) Disconnected to Conference Server.");
      out.result = 3;
      return;
    }
    s.establishTimer = 0;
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
        out.log.push_back("No Connection To Conference Server.");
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
      s.reconnectTimer = start(kReconnectInterval);
      if (!s.isOpening) retry();
    } else if (timeout.timer == s.establishTimer) {
      const bool isFirst = s.status == Status::EstablishWait;
      out.log.push_back(isFirst ? "Connect Timing Established Timeout." : "Reconnect Timing Established Timeout.");
      leave(isFirst ? Status::EstablishTimeout : Status::ReconnectEstablishTimeout);
    } else if (timeout.timer == s.closeTimer) {
      s.closeTimer = 0;
      record(40005, 311500);
      act(Action::CloseConnection);
    }
  }

  // ---- pieces

  void act(Action action) { out.actions.push_back(action); }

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
    s.needsNewClient = false;
    s.hasRetried = true;
    s.status = Status::Reconnecting;
    beginAttempt();
    act(Action::Reconnect);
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
    out.log.push_back("Reconnect Try Count : " + std::to_string(++s.failures));
    if (s.failures < kMaxReconnections) return false;
    out.log.push_back("Maximum number of reconnection attempts exceeded.");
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
