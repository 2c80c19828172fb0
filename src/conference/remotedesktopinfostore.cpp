#include "src/conference/remotedesktopinfostore.h"

#include <utility>

namespace ovra5 {

void RemoteDesktopInfoStore::put(const Desktop& desktop) {
  std::unique_lock lock(mutex_);
  desktops_[desktop->sharingURI] = desktop;
  auto now = desktops_;
  lock.unlock();
  published_.on_next(std::move(now));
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
