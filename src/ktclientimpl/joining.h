// The way into a meeting and out of it: beginsession.cpp, joining.cpp and meetingend.cpp.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include <boost/shared_ptr.hpp>

#include "base/rxcpp/rx.hpp"
#include "ktlite/errors.h"
#include "ktlite/signallingrecords.h"
#include "ktlite/types.h"
#include "src/ktclientimpl/sessionstate.h"

namespace ovra5 {

struct ClientCore;
class JoinRequest;
class KtStartConferenceSession;
struct MediaEnd;
struct WebOutcome;
namespace core::conference {
class Participant;
class RxDeridUzuviz;
}  // namespace core::conference

/// Connections are made and taken down by one worker, in the order in which that was decided, and the media's events
/// are handled there too. The application hears of a join's outcome on other threads, so that it can't hold that up.
class Joining {
 public:
  using AttemptPtr = std::shared_ptr<Attempt>;

  explicit Joining(ClientCore& core);

  /// False when the client isn't idle.
  bool beginSession(const std::string& url, const std::string& token, const std::string& version,
                    const std::string& uuid);
  /// Through the lobby where the meeting has one. False when no session is ready.
  bool join(const std::optional<std::string>& displayName, const boost::shared_ptr<KtPassword_tag>& password);

  /// Ends whatever is under way. Where nothing is connected that is done, and told, within the call; true when it was a
  /// join.
  bool leave();
  /// The same, and waits until everything is closed. A thread on which the application is being called can't wait for
  /// that: the closing may need it.
  void leaveAndWait();

  /// Ends this attempt, unless a later one has begun. It is over when its last connection has ended, which leads here
  /// again; the application is told the first reason.
  void terminateConference(const AttemptPtr& attempt, const KtErrorInfo_tag& reason);
  void terminateConference(const AttemptPtr& attempt, KtErrorCategory category, KtErrorLevel level,
                           std::int32_t errorNumber);

  // ---- what the signalling says; on its thread
  void onLobbyEntered(const AttemptPtr& attempt);
  void onAdmitted(const AttemptPtr& attempt, const std::string& token);
  void onJoined(const AttemptPtr& attempt, const KtJoinedConferenceInfo_tag& info);
  void onSignallingEnded(const AttemptPtr& attempt, const KtErrorInfo_tag& reason);

  /// The conferencing stack has stopped, and its connection with it; no join or meeting goes on without.
  void onMediaStopped();

 private:
  using Adapter = core::conference::RxDeridUzuviz;

  /// On the worker, if the client is still there.
  void post(std::function<void(Joining&)> task);
  void post(void (Joining::*step)(const AttemptPtr&), const AttemptPtr& attempt);
  /// `handle(joining, event)` on the worker, until the attempt is over.
  template <class Event, class Handle>
  void listen(const AttemptPtr& attempt, const rxcpp::observable<Event>& stream, Handle handle);
  double elapsed(const AttemptPtr& attempt) const;  ///< seconds since the join began

  void limitTime(const AttemptPtr& attempt, std::chrono::milliseconds limit);
  void onJoinConferenceTimeout(const AttemptPtr& attempt);

  // ---- the service's replies; each on a thread of its own
  void onSession(const AttemptPtr& attempt, const KtStartConferenceSession& reply, const WebOutcome& outcome);
  void acceptSession(const AttemptPtr& attempt, const KtStartConferenceSession& reply);
  void rejectBeginSession(const AttemptPtr& attempt, const KtErrorInfo_tag& reason);
  void onJoinAccepted(const AttemptPtr& attempt, const JoinRequest& reply,
                      const boost::shared_ptr<KtPassword_tag>& password);
  void onJoinFailed(const AttemptPtr& attempt, const JoinRequest& reply, const WebOutcome& outcome);
  void rejectJoin(const AttemptPtr& attempt, const KtErrorInfo_tag& reason);

  // ---- on the worker
  void connectMedia(const AttemptPtr& attempt);
  void callMedia(const AttemptPtr& attempt);
  void applyTransport(Adapter& adapter) const;
  void onMediaConnected(const AttemptPtr& attempt, const core::conference::Participant& self);
  void onMediaEnded(const AttemptPtr& attempt, const MediaEnd& end, int reason);
  void announceJoin(const AttemptPtr& attempt);
  void connectSignalling(const AttemptPtr& attempt);
  void leaveLobby(const AttemptPtr& attempt, const std::string& participantId);
  void disconnect(const AttemptPtr& attempt);

  // ---- the two halves of an ending; the second is due when the first has an outcome
  SessionTracker::Ended beginEnding(const AttemptPtr& attempt, const KtErrorInfo_tag& reason);
  void completeEnding(const SessionTracker::Ended& ended);

  ClientCore& core_;
  const rxcpp::observe_on_one_worker worker_;
  std::weak_ptr<Attempt> connecting_;  // the last attempt for which something was connected; used on the worker only
};

}  // namespace ovra5
