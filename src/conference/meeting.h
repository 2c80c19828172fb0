// What one session knows of its meeting.
#pragma once

#include <cstdint>
#include <cstring>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include <boost/shared_ptr.hpp>

#include "ktlite/signallingrecords.h"
#include "src/conference/chatlog.h"
#include "src/conference/conferencestatus.h"
#include "src/conference/participantlist.h"
#include "src/conference/remotedesktopinfostore.h"

namespace ovra5 {

/// Who this client is in the meeting, and where the meeting is.
struct SessionIdentity {
  std::string uri;  ///< of the signalling service, with a "/" at its end
  std::string token;
  std::string conferenceId;
  std::string participantId;
  std::string displayName;  ///< percent-encoded

  ~SessionIdentity() { explicit_bzero(token.data(), token.size()); }
};

/// Unsure: one was there when the connection was lost, or its asker has left. The service may announce it again, go on
/// with it, or begin another.
enum class SurveyState { None, Ongoing, Pausing, Unsure };

/// Each session has a new object, so that code that still holds an earlier one can't change the present one.
struct Meeting {
  explicit Meeting(SessionIdentity who = {}) : identity(std::move(who)) {}

  const SessionIdentity identity;
  /// Empty before the session is established. It outlives the rest.
  const std::shared_ptr<ChatLogStorage> chat = std::make_shared<ChatLogStorage>();

  std::mutex mutex;  ///< for the chat and everything below but the desktops; never held while something is called
  std::optional<ParticipantListStorage> participants;  ///< these two come together, when the session is established
  boost::shared_ptr<const ConferenceStatusStorage> status;

  bool isPastTimeRunning = false;   ///< the application shows how long the meeting has taken
  bool isOverTimeNotified = false;  ///< it knows that the planned end has passed
  SurveyState survey = SurveyState::None;
  std::string surveyor;  ///< who asked the latest question
  std::string recordId;  ///< of the last recording
  /// The last own share, from its end until the service has answered that, or until another one begins.
  std::shared_ptr<const DovanPublishSharingState_tag> endedShare;
  bool isEndRepeated = false;  ///< its end is being told again at this moment

  RemoteDesktopInfoStore desktops;
};

}  // namespace ovra5
