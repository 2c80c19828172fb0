#include "src/videosubscriber/pointing.h"

#include <utility>

#include <boost/make_shared.hpp>

#include "base/log/log.h"
#include "src/conference/asyncrequesthook.h"
#include "src/conference/isharingrequests.h"

namespace ovra5 {

constexpr std::chrono::milliseconds kPointingInterval{100}, kCursorInterval{200};
constexpr int kNoMeeting = 2;  // the signalling's result for a missing connection

// ---- RemotePointing

RemotePointing::RemotePointing(std::shared_ptr<const SharingRequestsHolder> requests, FindSharer findSharer,
                               std::shared_ptr<Clock> clock, const LatestValueThrottle::Post& post)
    : requests_(std::move(requests)),
      findSharer_(std::move(findSharer)),
      throttle_(
          std::make_shared<LatestValueThrottle>(kPointingInterval, "onRemotePointer in c++", std::move(clock), post)) {}

void RemotePointing::request(const Request& request) {
  const auto sharer = findSharer_();
  const auto requests = requests_->get();
  if (!sharer || !requests) return;
  isRequested_ = true;
  const auto onRefused = [weak = weak_from_this(), sharer](const std::string&) {
    // A refusal doesn't concern the rights on another share.
    const auto self = weak.lock();
    if (self && self->findSharer_() == sharer) self->isRequested_ = false;
  };
  requests->requestRemotePointing(boost::make_shared<AsyncRequestHook>(request, nullptr, onRefused), *sharer);
}

void RemotePointing::release(const Request& request) {
  if (const auto sharer = findSharer_()) release(request, *sharer);
}

void RemotePointing::release(const Request& request, const std::string& sharer) {
  throttle_->flush();
  const auto requests = requests_->get();
  if (isRequested_.exchange(false) && requests) requests->releaseRemotePointing(request, sharer);
}

void RemotePointing::point(const Request& request, const KtRemotePointing_tag& position) {
  {
    const std::lock_guard lock(mutex_);
    lastRequest_ = request;
  }
  point(position);
}

void RemotePointing::point(const KtRemotePointing_tag& position) {
  const auto sharer = findSharer_();
  if (!sharer) return;
  KT_LOG(logLevel::Info, "pointing.remoteDesktopSize.width  : %d", position.remoteDesktopSize.width);
  KT_LOG(logLevel::Info, "pointing.remoteDesktopSize.height : %d", position.remoteDesktopSize.height);
  KT_LOG(logLevel::Info, "pointing.point.x : %d", position.point.x);
  KT_LOG(logLevel::Info, "pointing.point.y : %d", position.point.y);
  Request request;
  {
    const std::lock_guard lock(mutex_);
    request = lastRequest_;
  }
  throttle_->push([holder = requests_, request, sharer, position] {
    if (const auto requests = holder->get()) requests->remotePointing(request, *sharer, position);
  });
}

void RemotePointing::reset() {
  throttle_->cancel();
  isRequested_ = false;
  Request last;  // released after the lock, as it is the application's object
  const std::lock_guard lock(mutex_);
  last.swap(lastRequest_);
}

// ---- OverlayCursor

OverlayCursor::OverlayCursor(std::shared_ptr<const SharingRequestsHolder> requests, std::shared_ptr<Clock> clock,
                             const LatestValueThrottle::Post& post)
    : requests_(std::move(requests)),
      throttle_(std::make_shared<LatestValueThrottle>(kCursorInterval, "onMoveOverlayCursor Send DelayTimer in c++",
                                                      std::move(clock), post)) {}

int OverlayCursor::show(const Request& request, const KtCursorPosition_tag& position) {
  const auto requests = requests_->get();
  if (!requests) return kNoMeeting;
  setPosition(position);
  *isOwnShown_ = true;
  return requests->showOverlayCursorRequest(request, position);
}

void OverlayCursor::move(const Request& request, const KtCursorPosition_tag& position) {
  if (!*isOwnShown_) return;
  setPosition(position);
  KT_LOG(logLevel::Info, "position.x : %f", position.x);
  KT_LOG(logLevel::Info, "position.y : %f", position.y);
  throttle_->push([holder = requests_, isShown = isOwnShown_, request, position] {
    const auto requests = holder->get();
    if (requests && *isShown) requests->moveOverlayCursorRequest(request, position);
  });
}

void OverlayCursor::hide(const Request& request) {
  const auto requests = requests_->get();
  if (!requests) return;
  if (throttle_->cancel()) KT_LOG(logLevel::Info, "MoveoverlayCursor Send Cancel in hideOverlayCursorRequest");
  *isOwnShown_ = false;
  isHideUnsure_ = true;
  requests->hideOverlayCursorRequest(request);
}

void OverlayCursor::repeat() {
  const auto requests = requests_->get();
  if (!requests) return;
  bool isShown;
  do {  // again if the application has changed it meanwhile, perhaps before it was repeated
    isShown = *isOwnShown_;
    std::unique_lock lock(mutex_);
    const auto position = position_;
    lock.unlock();
    if (isShown) {
      requests->showOverlayCursorRequest(nullptr, position);
    } else if (isHideUnsure_.exchange(false)) {
      requests->hideOverlayCursorRequest(nullptr);
    }
  } while (isShown != *isOwnShown_);
}

void OverlayCursor::setPosition(const KtCursorPosition_tag& position) {
  const std::lock_guard lock(mutex_);
  position_ = position;
}

void OverlayCursor::reset() {
  throttle_->cancel();
  *isOwnShown_ = isHideUnsure_ = false;
  const std::lock_guard lock(mutex_);
  shown_.clear();
}

bool OverlayCursor::onShown(const std::string& participantId) {
  const std::lock_guard lock(mutex_);
  return shown_.insert(participantId).second;
}
void OverlayCursor::onHidden(const std::string& participantId) {
  const std::lock_guard lock(mutex_);
  shown_.erase(participantId);
}
bool OverlayCursor::isShown(const std::string& participantId) const {
  const std::lock_guard lock(mutex_);
  return shown_.contains(participantId);
}

}  // namespace ovra5
