#include "src/videosubscriber/pointing.h"

#include <utility>

#include <boost/make_shared.hpp>

#include "base/log/log.h"
#include "src/conference/asyncrequesthook.h"
#include "src/conference/isharingrequests.h"

namespace ovra5 {

constexpr std::chrono::milliseconds kPointingInterval{100}, kCursorInterval{200};
constexpr int kNoMeeting = 2;  // as the signalling says that it has no connection

// ---- RemotePointing

RemotePointing::RemotePointing(std::shared_ptr<const SharingRequestsHolder> requests, FindSharer findSharer,
                               std::shared_ptr<Clock> clock, const LatestValueThrottle::Post& post)
    : m_requests(std::move(requests)),
      m_findSharer(std::move(findSharer)),
      m_throttle(
          std::make_shared<LatestValueThrottle>(kPointingInterval, "onRemotePointer in c++", std::move(clock), post)) {}

void RemotePointing::request(const Request& request) {
  const auto sharer = m_findSharer();
  const auto requests = m_requests->get();
  if (!sharer || !requests) return;
  m_isRequested = true;
  const auto onRefused = [weak = weak_from_this(), sharer](const std::string&) {
    // A refusal doesn't concern the rights on another share.
    const auto self = weak.lock();
    if (self && self->m_findSharer() == sharer) self->m_isRequested = false;
  };
  requests->requestRemotePointing(boost::make_shared<AsyncRequestHook>(request, nullptr, onRefused), *sharer);
}

void RemotePointing::release(const Request& request) {
  if (const auto sharer = m_findSharer()) release(request, *sharer);
}

void RemotePointing::release(const Request& request, const std::string& sharer) {
  m_throttle->flush();
  const auto requests = m_requests->get();
  if (m_isRequested.exchange(false) && requests) requests->releaseRemotePointing(request, sharer);
}

void RemotePointing::point(const Request& request, const KtRemotePointing_tag& position) {
  {
    const std::lock_guard lock(m_mutex);
    m_lastRequest = request;
  }
  point(position);
}

void RemotePointing::point(const KtRemotePointing_tag& position) {
  const auto sharer = m_findSharer();
  if (!sharer) return;
  KT_LOG(logLevel::Info, "pointing.remoteDesktopSize.width  : %d", position.remoteDesktopSize.width);
  KT_LOG(logLevel::Info, "pointing.remoteDesktopSize.height : %d", position.remoteDesktopSize.height);
  KT_LOG(logLevel::Info, "pointing.point.x : %d", position.point.x);
  KT_LOG(logLevel::Info, "pointing.point.y : %d", position.point.y);
  Request request;
  {
    const std::lock_guard lock(m_mutex);
    request = m_lastRequest;
  }
  m_throttle->push([holder = m_requests, request, sharer, position] {
    if (const auto requests = holder->get()) requests->remotePointing(request, *sharer, position);
  });
}

void RemotePointing::reset() {
  m_throttle->cancel();
  m_isRequested = false;
  Request last;  // the application's object goes after the lock
  const std::lock_guard lock(m_mutex);
  last.swap(m_lastRequest);
}

// ---- OverlayCursor

OverlayCursor::OverlayCursor(std::shared_ptr<const SharingRequestsHolder> requests, std::shared_ptr<Clock> clock,
                             const LatestValueThrottle::Post& post)
    : m_requests(std::move(requests)),
      m_throttle(std::make_shared<LatestValueThrottle>(kCursorInterval, "onMoveOverlayCursor Send DelayTimer in c++",
                                                       std::move(clock), post)) {}

int OverlayCursor::show(const Request& request, const KtCursorPosition_tag& position) {
  const auto requests = m_requests->get();
  if (!requests) return kNoMeeting;
  *m_isOwnShown = true;
  return requests->showOverlayCursorRequest(request, position);
}

void OverlayCursor::move(const Request& request, const KtCursorPosition_tag& position) {
  if (!*m_isOwnShown) return;
  KT_LOG(logLevel::Info, "position.x : %f", position.x);
  KT_LOG(logLevel::Info, "position.y : %f", position.y);
  m_throttle->push([holder = m_requests, isShown = m_isOwnShown, request, position] {
    const auto requests = holder->get();
    if (requests && *isShown) requests->moveOverlayCursorRequest(request, position);
  });
}

void OverlayCursor::hide(const Request& request) {
  const auto requests = m_requests->get();
  if (!requests) return;
  if (m_throttle->cancel()) KT_LOG(logLevel::Info, "MoveoverlayCursor Send Cancel in hideOverlayCursorRequest");
  *m_isOwnShown = false;
  requests->hideOverlayCursorRequest(request);
}

void OverlayCursor::reset() {
  m_throttle->cancel();
  *m_isOwnShown = false;
  const std::lock_guard lock(m_mutex);
  m_shown.clear();
}

void OverlayCursor::onShown(const std::string& participantId) {
  const std::lock_guard lock(m_mutex);
  m_shown.insert(participantId);
}
void OverlayCursor::onHidden(const std::string& participantId) {
  const std::lock_guard lock(m_mutex);
  m_shown.erase(participantId);
}
bool OverlayCursor::isShown(const std::string& participantId) const {
  const std::lock_guard lock(m_mutex);
  return m_shown.contains(participantId);
}

}  // namespace ovra5
