// The way into a meeting and out of it.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include <boost/shared_ptr.hpp>

#include "base/rxcpp/rx.hpp"
#include "ktlite/signallingrecords.h"
#include "ktlite/types.h"

namespace ovra5 {

struct Attempt;
struct ClientCore;
class JoinRequest;
class KtStartConferenceSession;
struct WebOutcome;
namespace core::conference {
class Participant;
class RxDeridUzuviz;
}  // namespace core::conference

/// Connections are made and taken down by one worker, in the order in which that was decided, and their events are
/// handled there too. The worker never enters the application.
class JoinRoad {
 public:
  using AttemptPtr = std::shared_ptr<Attempt>;

  explicit JoinRoad(ClientCore& core);

  /// False when the client isn't idle.
  bool beginSession(const std::string& url, const std::string& token, const std::string& version,
                    const std::string& uuid);
  /// Through the lobby where the meeting has one. False when no session is ready.
  bool join(const std::optional<std::string>& displayName, const boost::shared_ptr<KtPassword_tag>& password);

  /// Ends whatever is under way. True when a join was called off and is over already.
  bool leave();
  /// The same, and waits until everything is closed. A thread on which the application is being called can't wait for
  /// that: the closing may need it.
  void leaveAndWait();

  /// Ends this attempt with the reason that the application will be told.
  bool end(const AttemptPtr& attempt, const KtErrorInfo_tag& reason);

  // ---- what the signalling says; on its thread
  void onLobbyEntered(const AttemptPtr& attempt);
  void onAdmitted(const AttemptPtr& attempt, const std::string& token);
  void onJoined(const AttemptPtr& attempt, const KtJoinedConferenceInfo_tag& info);
  void onSignallingEnded(const AttemptPtr& attempt, const KtErrorInfo_tag& reason);

  /// The conferencing stack has stopped, and its connection with it.
  void onMediaStopped();

 private:
  using Adapter = core::conference::RxDeridUzuviz;

  /// On the worker, if the client is still there.
  void post(std::function<void(JoinRoad&)> task);

  void onSession(const AttemptPtr& attempt, const KtStartConferenceSession& reply, const WebOutcome& outcome);
  void rejectSession(const AttemptPtr& attempt, const KtErrorInfo_tag& reason);

  void onJoinReply(const AttemptPtr& attempt, const boost::shared_ptr<KtPassword_tag>& password,
                   const JoinRequest& reply, const WebOutcome& outcome);
  void rejectJoin(const AttemptPtr& attempt, const KtErrorInfo_tag& reason);
  void onTimeout(const AttemptPtr& attempt);

  void connectMedia(const AttemptPtr& attempt);
  void callMedia(const AttemptPtr& attempt, Adapter& adapter);
  void applyTransport(Adapter& adapter) const;
  void onMediaConnected(const AttemptPtr& attempt, const core::conference::Participant& self);
  void onMediaEnded(const AttemptPtr& attempt, int code, int known, std::int32_t firstError);
  void announceJoin(const AttemptPtr& attempt);
  void connectSignalling(const AttemptPtr& attempt);

  ClientCore& core_;
  const rxcpp::observe_on_one_worker worker_;
};

}  // namespace ovra5
