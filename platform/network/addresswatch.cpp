#include "platform/network/addresswatch.h"

#include <algorithm>

#include "platform/network/networkinterface.h"

namespace {

std::vector<std::string> addressesOf(const std::vector<ZarNetworkInterface>& interfaces) {
  std::vector<std::string> addresses;
  for (const auto& interface : interfaces) addresses.push_back(interface.address);
  return addresses;
}

}  // namespace

void ZarAddressWatch::add(std::string address, std::weak_ptr<Listener> listener) {
  const std::lock_guard guard(lock_);
  if (!monitor_) {
    monitor_ = ZarNetworkInterfaceMonitorConstruct([weak = weak_from_this()](const auto& interfaces) {
      if (const auto self = weak.lock()) self->interfacesChanged(addressesOf(interfaces));
    });
    known_ = addressesOf(ZarNetworkInterfaceGetInterfaces());
  }
  std::erase_if(entries_, [](const Entry& entry) { return entry.listener.expired(); });
  entries_.push_back({std::move(address), std::move(listener)});
}

void ZarAddressWatch::interfacesChanged(const std::vector<std::string>& present) {
  std::vector<std::weak_ptr<Listener>> affected;
  std::unique_lock guard(lock_);
  const auto before = std::exchange(known_, present);
  const auto isLost = [&](const Entry& entry) {
    return std::ranges::count(before, entry.address) && !std::ranges::count(present, entry.address);
  };
  for (const Entry& entry : entries_)
    if (isLost(entry)) affected.push_back(entry.listener);
  guard.unlock();
  for (const auto& weak : affected)
    if (const auto listener = weak.lock()) listener->addressLost();
}
