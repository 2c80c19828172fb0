// One try to begin a session or to join a meeting. Whatever is answered, reported or runs out later carries the attempt
// that it belongs to.
#pragma once

#include <chrono>
#include <cstdint>
#include <cstring>
#include <memory>
#include <optional>
#include <string>

#include <boost/shared_ptr.hpp>

#include "base/rxcpp/rx.hpp"
#include "base/timer/clock.h"
#include "ktlite/types.h"
#include "src/darod/connection.h"
#include "src/ktclientimpl/sessionstate.h"
#include "src/ktclientimpl/webexchange.h"

namespace ovra5 {

class IConferenceClientEventSink;

/// How the two entrances into a meeting differ: straight, or through the lobby.
struct Entrance {
  bool isLobby;
  boost::shared_ptr<JoinRequest> (*makeRequest)(const std::string& token, bool isAnonymous,
                                                const std::optional<std::string>& displayName,
                                                const KtPassword_tag* password);
  WebRequestErrors requestErrors;
  std::chrono::milliseconds limit;  ///< until the signalling connection is on its way, or the lobby's is open

  Transition request, refuse, accept, callMedia, connectMedia, join;

  /// Error numbers. "Too late" is a step that finds the join called off.
  struct {
    std::int32_t firstOfSignalling, mediaRefused, refusedTooLate, mediaTooLate, joinedTooLate;
  } errors;

  /// Lines of the log. A format begins with the seconds since the join began; `response` goes on with those of the
  /// request.
  struct {
    const char *called, *refusedTooLate, *mediaRefused;
  } lines;
  struct {
    const char *request, *response, *mediaCalled, *mediaConnected, *signallingCalled;
  } formats;
};
extern const Entrance kDirectEntrance, kLobbyEntrance;

struct Attempt {
  ~Attempt() { forgetCredentials(); }
  void forgetCredentials() {
    for (auto* const secret : {&connectParams.userName, &connectParams.password, &connectParams.roomKey}) {
      explicit_bzero(secret->data(), secret->size());
      secret->clear();
    }
  }

  const Entrance* entrance = nullptr;  ///< null for a session
  Clock::Time begin;
  rxcpp::composite_subscription timeLimit;  ///< `clear` calls off the present one, `unsubscribe` any further one too
  rxcpp::composite_subscription lifetime;   ///< of the subscriptions that are made for it

  // Filled from the service's reply; from then on only `Joining`'s worker touches them.
  core::conference::DarodConferenceConnectParams connectParams;
  std::string conferenceAddress, escapedDisplayName;
  boost::shared_ptr<IConferenceClientEventSink> eventSink;
  bool isMediaConnected = false;
};

/// What the service's status says about a refused join: the distance from the entrance's first error number, and
/// whether the participant may try again with what is missing.
struct JoinRefusal {
  std::int32_t offset;
  bool isCorrectable;
  bool operator==(const JoinRefusal&) const = default;
  static JoinRefusal of(const JoinRequest& reply);
};

/// Why the signalling connection could not be started: the distance from the entrance's first number for that, and the
/// line for the log.
struct SignallingRefusal {
  std::int32_t offset;
  const char* text;
  static SignallingRefusal of(int connectResult);
};

/// One of the two ways in which the conferencing stack reports the end of a media connection.
struct MediaEnd {
  const char* text;
  std::int32_t firstError;  ///< for a reason that isn't known; the known ones follow
  int lastKnownReason;
  int orderlyReason = -1;  ///< which is no failure

  KtErrorInfo_tag describe(int reason) const;
};
inline constexpr MediaEnd kMediaFailed{"Darod Conference Connect Failed.", 1100000, 16};
inline constexpr MediaEnd kMediaDisconnected{"Darod Conference Disconnected .", 1110000, 7, 0};

/// The host in a portal's address, which the service gives with a scheme and a slash at the end.
std::string hostOf(std::string address);

}  // namespace ovra5
