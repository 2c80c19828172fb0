#include "zar/deriduzuviz/meeting/calls.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "zar/deriduzuviz/endpoint/call.h"

struct DarodCalls : std::enable_shared_from_this<DarodCalls> {
  struct Entry {
    DarodCallUser user{};
    std::shared_ptr<ZarIncomingCall> signalling{};
    std::shared_ptr<DarodCall> call{};  ///< null until the application hears of it
    bool isAccepted = false;
  };

  std::mutex lock;
  DarodListener<DarodCallEvents> listener;
  bool hasListener = false;
  std::uint64_t lastId = 0;
  std::map<std::string, Entry> present;
  /// Their service may still deliver a call that came in before the sign-out.
  std::vector<std::weak_ptr<ZarUserMediaEndpoint>> signedOut;
};

namespace {

using Reason = ZarSessionEndReason;

/// A limit, since anybody may call any number of times.
constexpr std::size_t kMostCalls = 16;

/// Under the lock.
bool takesCalls(const DarodCalls& calls, const std::shared_ptr<ZarUserMediaEndpoint>& mediaEndpoint) {
  return calls.hasListener && calls.present.size() < kMostCalls &&
         std::ranges::none_of(calls.signedOut, [&](const auto& gone) { return gone.lock() == mediaEndpoint; });
}

void onEnded(DarodCalls& calls, const std::string& id) {
  std::unique_lock guard(calls.lock);
  const auto ended = calls.present.extract(id);
  if (ended && ended.mapped().call)
    calls.listener.report(DarodEndpointGetReportQueue(*ended.mapped().user.endpoint), &DarodCallEvents::onEnded, id);
  guard.unlock();
}

}  // namespace

std::shared_ptr<DarodCalls> DarodCallsConstruct() { return std::make_shared<DarodCalls>(); }

std::shared_ptr<const void> DarodCallsRegisterListener(DarodCalls& calls, DarodCallEvents events) {
  const std::lock_guard guard(calls.lock);
  calls.hasListener = events.onCalled != nullptr;
  return calls.listener.replace(std::move(events));
}

bool DarodCallsTake(DarodCalls& calls, const DarodCallUser& user, const std::shared_ptr<ZarIncomingCall>& signalling) {
  std::unique_lock guard(calls.lock);
  if (!takesCalls(calls, user.mediaEndpoint)) return false;
  const std::string id = std::to_string(++calls.lastId);
  calls.present.emplace(id, DarodCalls::Entry{user, signalling});
  guard.unlock();
  const auto call = DarodCallConstruct(user.endpoint, user.mediaEndpoint, signalling, user.isTenantTokenLogin,
                                       [weak = calls.weak_from_this(), id](auto) {
                                         if (const auto alive = weak.lock()) onEnded(*alive, id);
                                       });
  if (!call) onEnded(calls, id);

  guard.lock();
  const auto entry = calls.present.find(id);
  if (entry != calls.present.end()) {  // else the caller has given up
    entry->second.call = call;
    calls.listener.report(DarodEndpointGetReportQueue(*user.endpoint), &DarodCallEvents::onCalled, id,
                          DarodCaller{signalling->remoteContact().id, signalling->remoteName().value_or("")});
  }
  guard.unlock();
  return call != nullptr;
}

bool DarodCallsAccept(DarodCalls& calls, const std::string& id) {
  std::unique_lock guard(calls.lock);
  const auto found = calls.present.find(id);
  if (found == calls.present.end() || !found->second.call || std::exchange(found->second.isAccepted, true))
    return false;
  const DarodCalls::Entry entry = found->second;
  guard.unlock();
  if (DarodCallPrepareMedia(*entry.call, entry.user.createMediaConnections) && entry.signalling->accept()) return true;
  DarodCallsEnd(calls, id);
  return false;
}

bool DarodCallsEnd(DarodCalls& calls, const std::string& id) {
  std::unique_lock guard(calls.lock);
  const auto found = calls.present.find(id);
  if (found == calls.present.end()) return false;
  const DarodCalls::Entry entry = found->second;
  guard.unlock();
  entry.signalling->terminate(entry.isAccepted ? Reason::RemoteTerminated : Reason::RemoteReject);
  onEnded(calls, id);  // a session that ended before it had a listener doesn't report it
  return true;
}

void DarodCallsEndFor(DarodCalls& calls, const std::shared_ptr<ZarUserMediaEndpoint>& mediaEndpoint) {
  std::vector<std::string> ids;
  std::unique_lock guard(calls.lock);
  std::erase_if(calls.signedOut, [](const auto& gone) { return gone.expired(); });
  calls.signedOut.push_back(mediaEndpoint);
  for (const auto& [id, entry] : calls.present) {
    if (entry.user.mediaEndpoint == mediaEndpoint) ids.push_back(id);
  }
  guard.unlock();
  for (const std::string& id : ids) DarodCallsEnd(calls, id);
}
