// Joining and leaving meetings, one after another.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "base/rules/step.h"
#include "base/rxcpp/rx.hpp"
#include "src/darod/connection.h"
#include "src/darod/run.h"

namespace ovra5::core::conference {

/// The life of one attempt to join. Nothing more is said about a cancelled one. If it succeeds before the stack hears
/// of that, it is left at once.
struct ConferenceAttempt {
  enum class State {
    Connecting,
    Connected,
    Leaving,
    Cancelled,  ///< called off, and still connecting
    Unwanted,   ///< called off, but connected
    Over,
  };
  enum class Event { Connected, Failed, Disconnected, Leave, LeaveRefused };
  enum class Action {
    Report,  ///< the event, to the application
    Leave,   ///< ask the stack for that
    Cancel,  ///< ask the stack to call the join off
  };
  using Step = rules::Step<State, Action>;
  static Step stepOn(State state, Event event);
};

/// Asks the stack to join and to leave, and publishes what comes of it.
class DarodConnectManager {
 public:
  const rxcpp::subjects::subject<std::shared_ptr<DarodIOConnectedResult>> connected, connectedByLobbyConnect;
  const rxcpp::subjects::subject<std::shared_ptr<DarodIOConnectFailedResult>> connectFailed;
  const rxcpp::subjects::subject<std::shared_ptr<DarodIODisconnectResult>> disconnected;
  /// False from the request for a connection until its end has been reported.
  const rxcpp::subjects::behavior<bool> isFreeToConnect{true};

  /// `onMeetingOver` is called for every attempt that has come to its end, before its result is published.
  explicit DarodConnectManager(std::function<void(DarodRun&)> onMeetingOver)
      : onMeetingOver_(std::move(onMeetingOver)) {}

  /// For a new run, whose stack knows nothing of earlier connections.
  void start();
  /// False when the request is incomplete or the stack refuses it, as it does while another connection exists.
  bool connect(DarodRun& run, const DarodConferenceConnectParams& params);
  /// Leaves the meeting, or calls off a join that is under way. Does nothing when there is neither.
  void disconnect(DarodRun& run);

 private:
  struct Attempt {
    ConferenceAttempt::State state = ConferenceAttempt::State::Connecting;  // under mutex_
  };
  using AttemptPtr = std::shared_ptr<Attempt>;
  bool startAttempt(DarodRun& run, const DarodConferenceConnectParams& params);
  void leave(DarodRun& run, Attempt& attempt);
  ConferenceAttempt::Step advance(DarodRun& run, Attempt& attempt, ConferenceAttempt::Event event);
  void finish(DarodRun& run, const AttemptPtr& attempt, ConferenceAttempt::Event event, std::function<void()> report);
  void forget(const AttemptPtr& attempt);
  void updateIsFreeToConnect();

  const std::function<void(DarodRun&)> onMeetingOver_;
  std::mutex mutex_;
  std::vector<AttemptPtr> attempts_;  // those that may still be refused or have something to tell
};

}  // namespace ovra5::core::conference
