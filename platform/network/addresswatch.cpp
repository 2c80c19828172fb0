#include "platform/network/addresswatch.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "platform/network/networkinterface.h"
#include "platform/network/route.h"

namespace {

std::vector<std::string> addressesOf(const std::vector<ZarNetworkInterface>& interfaces) {
  std::vector<std::string> addresses;
  for (const auto& interface : interfaces) addresses.push_back(interface.address);
  return addresses;
}

}  // namespace

void ZarAddressWatch::add(std::string local, std::string remote, std::weak_ptr<Listener> listener) {
  const std::lock_guard guard(lock_);
  if (!monitor_) {
    monitor_ = ZarNetworkInterfaceMonitorConstruct([weak = weak_from_this()](const auto& interfaces) {
      if (const auto self = weak.lock()) self->networkChanged(addressesOf(interfaces));
    });
    known_ = addressesOf(ZarNetworkInterfaceGetInterfaces());
  }
  std::erase_if(entries_, [](const Entry& entry) { return entry.listener.expired(); });
  auto interface = ZarRouteGetInterface(local, remote);
  entries_.push_back({std::move(local), std::move(remote), std::move(interface), std::move(listener)});
}

/// Only a change counts: with several ways to the far end, a connection may have used a foreign one from the beginning.
/// And a second link into the same network, such as a cable beside the Wi-Fi, carries the packets just as well.
bool ZarAddressWatch::isDiverted(const Entry& entry) {
  const auto now = ZarRouteGetInterface(entry.local, entry.remote);
  return !now.empty() && !entry.interface.empty() && now != entry.interface && !ZarRouteIsAtHome(entry.local, now);
}

void ZarAddressWatch::networkChanged(const std::vector<std::string>& present) {
  std::unique_lock guard(lock_);
  const auto before = std::exchange(known_, present);
  const auto isCutOff = [&](const Entry& entry) {
    return std::ranges::count(present, entry.local) ? isDiverted(entry) : std::ranges::count(before, entry.local) > 0;
  };
  const auto cutOff = std::stable_partition(entries_.begin(), entries_.end(), std::not_fn(isCutOff));
  const std::vector<Entry> affected(cutOff, entries_.end());
  entries_.erase(cutOff, entries_.end());
  guard.unlock();
  for (const Entry& entry : affected)
    if (const auto listener = entry.listener.lock()) listener->addressLost();
}
