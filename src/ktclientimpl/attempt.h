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

/// How the two roads into a meeting differ: straight, or through the lobby. Error numbers of the same kind keep the
/// same distance from the first one of their series.
struct Road {
  bool isLobby;
  boost::shared_ptr<JoinRequest> (*makeRequest)(const std::string& token, bool isAnonymous,
                                                const std::optional<std::string>& displayName,
                                                const KtPassword_tag* password);
  WebQuestion question;
  std::chrono::milliseconds limit;  ///< until the signalling connection is on its way, or the lobby's is open
  Transition request, refuse, accept, callMedia, connectMedia, join;
  std::int32_t signallingErrors;
  std::int32_t refusedTooLate, mediaRefused, mediaTooLate, joinedTooLate;
};
extern const Road kDirectRoad, kLobbyRoad;

struct Attempt {
  ~Attempt() { forgetPassword(); }
  void forgetPassword() {
    explicit_bzero(media.password.data(), media.password.size());
    media.password.clear();
  }

  const Road* road = nullptr;  ///< null for a session
  Clock::Time begin;
  Clock::Ticket timeout;
  rxcpp::composite_subscription lifetime;  ///< of what listens for it

  // Filled on the way, one step after another.
  core::conference::DarodConferenceConnectParams media;
  std::string conferenceAddress, escapedDisplayName;
  boost::shared_ptr<IConferenceClientEventSink> events;
  bool isMediaConnected = false;
};

/// What the service's status says about a refused join: the distance from the first error number, and whether the
/// participant may try again with what is missing.
struct JoinRefusal {
  std::int32_t offset;
  bool isCorrectable;
  bool operator==(const JoinRefusal&) const = default;
  static JoinRefusal of(const JoinRequest& reply);
};

}  // namespace ovra5
