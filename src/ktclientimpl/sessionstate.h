// How far a client is on its way into a meeting or out of it.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>

#include "ktlite/types.h"

namespace ovra5 {

struct Attempt;

/// The numbers appear in the log and in the record of a join that took too long.
enum class SessionState : std::int32_t {
  Idle,
  SessionStarting,
  SessionReady,  ///< a join may begin
  LobbyRequested,
  LobbyConnecting,
  InLobby,
  LobbyMediaConnected,
  PrepareJoinRequested,
  MediaConnectCalling,
  MediaConnecting,
  MediaConnected,
  Cancelling,  ///< a join has ended; its connections haven't yet
  Leaving,     ///< the same for a meeting
  Joined,
  Terminating,  ///< nothing is connected any more; the meeting's traces are being removed
};

/// A step that counts only in the state that it requires.
struct Transition {
  SessionState required, next;
};
inline constexpr Transition kBeginSession{SessionState::Idle, SessionState::SessionStarting};
inline constexpr Transition kSessionAccepted{SessionState::SessionStarting, SessionState::SessionReady};
inline constexpr Transition kSessionRefused{SessionState::SessionStarting, SessionState::Idle};

constexpr bool isMediaConnected(SessionState state) {
  return state == SessionState::MediaConnected || state == SessionState::LobbyMediaConnected ||
         state == SessionState::Joined;
}
/// A join that has ended, or a meeting, before its last connection has.
constexpr bool isEnding(SessionState state) {
  return state == SessionState::Cancelling || state == SessionState::Leaving || state == SessionState::Terminating;
}

/// What follows when something ends in a given state.
struct Ending {
  enum class Outcome {
    None,         ///< nothing to end, or not over yet
    SessionOver,  ///< without a join; nobody is told
    JoinCancelled,
    MeetingLeft,
  };
  SessionState next;
  Outcome outcome = Outcome::None;
  bool isFirst = false;  ///< its reason is the one that counts
  bool operator==(const Ending&) const = default;

  static Ending of(SessionState state, bool isDisconnected);
};

/// The state of one client, its connections and what it is busy with. Events of an attempt that is over, or isn't the
/// latest one, change nothing. Safe to use from several threads; nothing is called under the lock but `store`.
class SessionTracker {
 public:
  using AttemptPtr = std::shared_ptr<Attempt>;
  enum class Link { Signalling, Media };

  SessionState state() const;
  bool isJoined() const { return state() == SessionState::Joined; }
  bool isBusy() const;  ///< also while a signalling connection is still being closed

  /// Begins a session or a join.
  bool begin(const Transition& transition, const AttemptPtr& attempt);
  /// `store` keeps what the step brought, so that nobody sees the new state without it.
  bool advance(const AttemptPtr& attempt, const Transition& transition, const std::function<void()>& store = {});
  /// The same for a refused join, whose attempt is forgotten: the next join may begin.
  bool forgetRefusedJoin(const AttemptPtr& attempt, const Transition& transition);

  bool isLatest(const AttemptPtr& attempt) const;
  bool isAt(const AttemptPtr& attempt, SessionState state) const;

  /// Notes a connection. False when the attempt has ended, so that nothing should be connected for it.
  bool setConnected(const AttemptPtr& attempt, Link link);
  /// Without an attempt the latest one is meant.
  void setDisconnected(const AttemptPtr& attempt, Link link);

  struct Ended {
    bool isLate = false;  ///< an event of an earlier attempt
    Ending::Outcome outcome = Ending::Outcome::None;
    KtErrorInfo_tag reason;  ///< the first one
    AttemptPtr attempt;      ///< what has ended
    bool isCause = false;    ///< this event began the ending; the later ones are its consequences
  };
  /// Without an attempt it ends whatever is under way. With an outcome, `finish` must follow.
  Ended end(const AttemptPtr& attempt, const KtErrorInfo_tag& reason);
  /// Back to idle; then `notify` is called, and may begin the next session.
  void finish(const Ended& ended, const std::function<void()>& notify);

  /// Waits for the end of a join or meeting that has been left.
  bool waitUntilOver(std::chrono::steady_clock::time_point limit);
  /// Waits until every `notify` has returned.
  bool waitUntilNotified(std::chrono::steady_clock::time_point limit);

 private:
  bool step(bool isLatest, const Transition& transition);
  void force(SessionState next);
  bool& isConnected(Link link) { return link == Link::Signalling ? hasSignalling_ : hasMedia_; }

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  SessionState state_ = SessionState::Idle;
  bool hasSignalling_ = false, hasMedia_ = false;
  int pendingNotifications_ = 0;  // endings whose `notify` hasn't returned
  AttemptPtr latest_;
  KtErrorInfo_tag reason_;
};

}  // namespace ovra5
