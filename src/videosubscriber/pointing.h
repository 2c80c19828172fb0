// The two ways in which participants point at each other's screens: with rights over a remote desktop, or with a cursor
// that everybody sees over the own one.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include <boost/shared_ptr.hpp>

#include "ktlite/asyncrequest.h"
#include "ktlite/videosubscriber.h"
#include "src/videosubscriber/latestvaluethrottle.h"

namespace ovra5 {

class ISharingRequests;

/// The meeting's signalling while there is a meeting. Get it anew for each call.
class SharingRequestsHolder {
 public:
  using Requests = boost::shared_ptr<ISharingRequests>;
  Requests get() const {
    const std::lock_guard lock(mutex_);
    return requests_;
  }
  void set(Requests requests) {
    const std::lock_guard lock(mutex_);
    requests_.swap(requests);
  }

 private:
  mutable std::mutex mutex_;
  Requests requests_;
};

/// Points at the desktop that is shown. Without one every operation does nothing.
class RemotePointing : public std::enable_shared_from_this<RemotePointing> {
 public:
  using Request = boost::shared_ptr<IAsyncRequest>;
  using FindSharer = std::function<std::optional<std::string>()>;

  RemotePointing(std::shared_ptr<const SharingRequestsHolder> requests, FindSharer findSharer,
                 std::shared_ptr<Clock> clock, const LatestValueThrottle::Post& post);

  void request(const Request& request);
  /// Sends the position that is held back, then gives the rights back if they were asked for.
  void release(const Request& request);
  void release(const Request& request, const std::string& sharer);
  void point(const Request& request, const KtRemotePointing_tag& position);
  void point(const KtRemotePointing_tag& position);  ///< with the request of the last position that had one
  void reset();                                      ///< the meeting is over

 private:
  const std::shared_ptr<const SharingRequestsHolder> requests_;
  const FindSharer findSharer_;
  const std::shared_ptr<LatestValueThrottle> throttle_;
  std::atomic<bool> isRequested_{false};
  std::mutex mutex_;
  Request lastRequest_;  // guarded by the mutex
};

/// The own cursor as the others see it, and whose cursors are shown here.
class OverlayCursor {
 public:
  using Request = boost::shared_ptr<IAsyncRequest>;

  OverlayCursor(std::shared_ptr<const SharingRequestsHolder> requests, std::shared_ptr<Clock> clock,
                const LatestValueThrottle::Post& post);

  /// The result of the signalling; 2 without a meeting.
  int show(const Request& request, const KtCursorPosition_tag& position);
  void move(const Request& request, const KtCursorPosition_tag& position);
  void hide(const Request& request);
  void repeat();  ///< for somebody who has come since the own cursor was shown, and after a gap of the signalling
  void reset();   ///< the meeting is over

  // ---- the cursors of the others
  bool onShown(const std::string& participantId);  ///< false when it was shown already
  void onHidden(const std::string& participantId);
  bool isShown(const std::string& participantId) const;

 private:
  void setPosition(const KtCursorPosition_tag& position);

  const std::shared_ptr<const SharingRequestsHolder> requests_;
  const std::shared_ptr<LatestValueThrottle> throttle_;
  const std::shared_ptr<std::atomic<bool>> isOwnShown_ = std::make_shared<std::atomic<bool>>(false);
  std::atomic<bool> isHideUnsure_ = false;  ///< it may be lost in a gap of the signalling
  mutable std::mutex mutex_;
  // Guarded by the mutex.
  KtCursorPosition_tag position_;  // the own one's latest
  std::set<std::string> shown_;
};

}  // namespace ovra5
