#include "src/conference/remotedesktopinfostore.h"

#include <utility>

#include "base/log/log.h"

namespace ovra5 {

bool RemoteDesktopInfoStore::put(const Desktop& desktop) {
  // For the whole store: the caller limits each sharer's desktops, but nobody withdraws those of a made-up sharer.
  constexpr std::size_t kMostDesktops = 1024, kLongestNames = 4096;
  std::unique_lock lock(mutex_);
  if (desktop->sharingURI.size() + desktop->sharingParticipantID.size() > kLongestNames ||
      (desktops_.size() >= kMostDesktops && !desktops_.contains(desktop->sharingURI))) {
    lock.unlock();
    KT_LOG(logLevel::Error, "A shared desktop is left out: there are too many, or its names are too long.");
    return false;
  }
  desktops_[desktop->sharingURI] = desktop;
  auto now = desktops_;
  lock.unlock();
  published_.on_next(std::move(now));
  return true;
}

RemoteDesktopInfoStore::Desktop RemoteDesktopInfoStore::remove(const std::string& sharingURI) {
  std::unique_lock lock(mutex_);
  const auto removed = desktops_.extract(sharingURI);
  if (!removed) return nullptr;
  auto now = desktops_;
  lock.unlock();
  published_.on_next(std::move(now));
  return removed.mapped();
}

RemoteDesktopInfoStore::Desktop RemoteDesktopInfoStore::find(const std::string& sharingURI) const {
  const std::lock_guard lock(mutex_);
  const auto found = desktops_.find(sharingURI);
  return found == desktops_.end() ? nullptr : found->second;
}

RemoteDesktopInfoStore::Map RemoteDesktopInfoStore::all() const {
  const std::lock_guard lock(mutex_);
  return desktops_;
}

}  // namespace ovra5
