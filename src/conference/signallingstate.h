// How a signalling session lives, as pure rules: a state and an event give the next state and what is to be done.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/rules/step.h"
#include "ktlite/types.h"
#include "src/conference/results.h"

namespace ovra5::signalling {

/// The numbers appear in logs and error records.
enum class Status : std::int32_t {
  NotConnected = 0,
  Connecting = 1,
  LobbyConnecting = 2,
  LobbyConnected = 3,
  EstablishWait = 4,     ///< open; the service hasn't sent the meeting's state yet
  EstablishTimeout = 5,  ///< it never did; leaving
  Established = 6,       ///< requests may be sent
  Reconnecting = 7,
  ReconnectEstablishWait = 8,
  ReconnectEstablishTimeout = 9,
  Closing = 10,
};

inline constexpr int kMaxReconnections = 6;
inline constexpr std::chrono::milliseconds kReconnectInterval{5'000};
inline constexpr std::chrono::milliseconds kAnswerLimit{60'000};  ///< for the meeting's state, and for a leave's answer
inline constexpr std::chrono::milliseconds kClosingLimit{5'000};  ///< for the service to close after its farewell
inline constexpr int kNormalClosure = 1000;                       ///< the WebSocket close code of an intended end

struct State {
  Status status = Status::NotConnected;
  bool isLobby = false;
  std::uint32_t attempt = 0;  ///< number of the present connection; events of others are dropped
  bool isOpening = false;     ///< that connection has neither opened nor ended
  bool answersPing = false;
  bool hasJoined = false;  ///< the session has been established, over whichever connection

  bool mayReconnect = false;
  bool isRecovering = false;  ///< from a retry until a connection has been established and has lasted
  int failures = 0;           ///< of the present series of attempts
  bool needsNewClient = false;
  bool tellsReconnecting = false;  ///< when the next reconnection begins

  bool leavesWhenOpen = false;
  bool isLeaving = false;                 ///< the session is ending: no reconnection any more
  bool joinFailed = false;                ///< the end will be told as a failed join, else as a leave
  std::optional<KtErrorInfo_tag> reason;  ///< of the end; the first one counts

  // Numbers of the running timers, 0 for none. A timer that isn't listed here any more expires without effect.
  std::uint32_t lastTimer = 0, establishTimer = 0, closeTimer = 0, reconnectTimer = 0;
  std::uint32_t stabilityTimer = 0;  ///< while it runs, losing a retried connection counts as a failed retry
};

// clang-format off
namespace event {
// ---- what the client is asked to do
struct Connect { bool toLobby; };
struct Admitted { std::string participantId; };  ///< from the lobby, with the media connected
struct Leave {};
struct Abandon {};                               ///< the client is destroyed; nobody is told

// ---- what becomes of a connection
struct Refused {};                               ///< it could not even be started
struct Opened {};
struct Failed { int closeCode; };                ///< ended without having opened
struct Closed { int closeCode; bool isTransportBroken; };
struct Terminated { int closeCode; };            ///< follows Failed and Closed
struct JoinRequestFailed { std::string description; };
struct LeaveFailed { std::string description; };

// ---- what the service says, and what it doesn't say in time
struct Established {};                           ///< the result is Done when it was awaited
struct Dismissed { std::string code; };
struct Timeout { std::uint32_t timer; };
}  // namespace event
// clang-format on

using Event = std::variant<event::Connect, event::Admitted, event::Leave, event::Abandon, event::Refused, event::Opened,
                           event::Failed, event::Closed, event::Terminated, event::JoinRequestFailed,
                           event::LeaveFailed, event::Established, event::Dismissed, event::Timeout>;

enum class Action {
  ReplaceClient,
  Reconnect,
  SendAdmitted,
  SendLeave,
  CloseConnection,
  ForgetSurvey,
  TellOpen,
  TellLobbyOpen,
  TellReconnecting,
};

struct Timer {
  std::uint32_t number;
  std::chrono::milliseconds delay;
};

struct End {
  bool joinFailed;
  KtErrorInfo_tag reason;
};

struct LogLine {
  int level;
  std::string text;
};

struct Step {
  State next;
  Result result = Result::Done;
  const char* name = nullptr;  ///< of a timer that took effect, in the log; other events are named by who tells them
  std::vector<LogLine> log;
  std::vector<Timer> timers;  ///< to start
  rules::Actions<Action> actions;
  std::optional<End> end;  ///< to report after the actions
};

Step stepOn(State state, const Event& event);

}  // namespace ovra5::signalling
