#include "platform/network/networkinterface.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <net/if.h>
#include <netpacket/packet.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>

namespace {

ZarNetworkInterfaceType typeOf(const std::string& name, unsigned flags) {
  if (flags & IFF_LOOPBACK) return ZarNetworkInterfaceType::Loopback;
  const std::string folder = "/sys/class/net/" + name;
  std::ifstream events(folder + "/uevent");
  for (std::string line; std::getline(events, line);) {
    if (line == "DEVTYPE=wlan") return ZarNetworkInterfaceType::WiFi;
    if (line == "DEVTYPE=wwan") return ZarNetworkInterfaceType::Wwan;
  }
  int hardware = -1;
  std::ifstream(folder + "/type") >> hardware;
  // The numbers of ARPHRD_ETHER, ARPHRD_NONE (tun), ARPHRD_PPP, and ARPHRD_TUNNEL to ARPHRD_IPGRE.
  if (hardware == 1) return ZarNetworkInterfaceType::Wired;
  if (hardware == 65534 || hardware == 512 || (hardware >= 768 && hardware <= 778))
    return ZarNetworkInterfaceType::Tunneled;
  return ZarNetworkInterfaceType::Other;
}

/// The list has an entry of its own for the hardware of each interface.
std::vector<std::uint8_t> hardwareAddressOf(const ifaddrs* list, std::string_view name) {
  for (const ifaddrs* entry = list; entry; entry = entry->ifa_next) {
    if (!entry->ifa_addr || entry->ifa_addr->sa_family != AF_PACKET || entry->ifa_name != name) continue;
    const auto& link = *reinterpret_cast<const sockaddr_ll*>(entry->ifa_addr);
    return {link.sll_addr, link.sll_addr + std::min<std::size_t>(link.sll_halen, sizeof link.sll_addr)};
  }
  return {};
}

}  // namespace

std::vector<ZarNetworkInterface> ZarNetworkInterfaceGetInterfaces() {
  std::vector<ZarNetworkInterface> interfaces;
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) return interfaces;
  for (const ifaddrs* entry = list; entry; entry = entry->ifa_next) {
    if (!entry->ifa_addr) continue;
    const int family = entry->ifa_addr->sa_family;
    const void* address = nullptr;
    if (family == AF_INET) address = &reinterpret_cast<const sockaddr_in*>(entry->ifa_addr)->sin_addr;
    if (family == AF_INET6) address = &reinterpret_cast<const sockaddr_in6*>(entry->ifa_addr)->sin6_addr;
    char text[INET6_ADDRSTRLEN];
    if (!address || !inet_ntop(family, address, text, sizeof text)) continue;
    const bool isUp = (entry->ifa_flags & IFF_UP) && (entry->ifa_flags & IFF_RUNNING);
    interfaces.push_back({entry->ifa_name, typeOf(entry->ifa_name, entry->ifa_flags), text, family == AF_INET6, isUp,
                          hardwareAddressOf(list, entry->ifa_name)});
  }
  freeifaddrs(list);
  return interfaces;
}

namespace {

using Changed = std::function<void(const std::vector<ZarNetworkInterface>&)>;

/// Shared by the watch and its thread; whoever lets go last closes them.
struct Bells {
  Bells() = default;
  Bells(const Bells&) = delete;
  Bells& operator=(const Bells&) = delete;
  ~Bells() {
    if (changes >= 0) close(changes);
    if (stop >= 0) close(stop);
  }

  const int changes = socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE);
  const int stop = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);

  void add(const std::shared_ptr<const Changed>& listener) {
    const std::lock_guard guard(lock);
    std::erase_if(listeners, [](const auto& known) { return known.expired(); });
    listeners.push_back(listener);
  }
  void tell(const std::vector<ZarNetworkInterface>& interfaces) {
    std::unique_lock guard(lock);
    const auto present = listeners;
    guard.unlock();
    for (const auto& weak : present)
      if (const auto listener = weak.lock()) (*listener)(interfaces);
  }

 private:
  std::mutex lock;
  std::vector<std::weak_ptr<const Changed>> listeners;
};

/// Serves all monitors of the process that watch the same network.
struct Watch {
  ~Watch() {
    if (!thread.joinable()) return;  // it couldn't start
    eventfd_write(bells->stop, 1);
    thread.get_id() == std::this_thread::get_id() ? thread.detach() : thread.join();
  }

  const std::shared_ptr<Bells> bells = std::make_shared<Bells>();
  std::thread thread;
};

std::shared_ptr<Watch> startWatch() {
  auto watch = std::make_shared<Watch>();
  const auto bells = watch->bells;
  sockaddr_nl address{};
  address.nl_family = AF_NETLINK;
  address.nl_groups = RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR;
  if (bells->stop < 0 || bind(bells->changes, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
    return nullptr;
  // Read before the thread begins: whatever changes after this call is then told.
  const auto present = ZarNetworkInterfaceGetInterfaces();
  try {
    watch->thread = std::thread([bells, present] {
      auto known = present;
      pollfd waits[] = {{bells->stop, POLLIN, 0}, {bells->changes, POLLIN, 0}};
      while (poll(waits, 2, -1) >= 0 || errno == EINTR) {
        eventfd_t ended;
        if (eventfd_read(bells->stop, &ended) == 0) break;
        // What the messages say doesn't matter: they come in bursts, and the full list is read after each.
        char message[8192];
        while (recv(bells->changes, message, sizeof message, 0) > 0) {
        }
        auto now = ZarNetworkInterfaceGetInterfaces();
        if (now == known) continue;
        known = std::move(now);
        bells->tell(known);
      }
    });
  } catch (const std::system_error&) {
    return nullptr;
  }
  return watch;
}

}  // namespace

struct ZarNetworkInterfaceMonitor {
  const std::shared_ptr<Watch> watch;
  const std::shared_ptr<const Changed> listener;
};

std::shared_ptr<ZarNetworkInterfaceMonitor> ZarNetworkInterfaceMonitorConstruct(Changed changed) {
  static std::mutex& lock = *new std::mutex;
  static auto& running = *new std::map<ino_t, std::weak_ptr<Watch>>;
  struct stat network {};  // threads may live in different ones
  stat("/proc/thread-self/ns/net", &network);
  const std::lock_guard guard(lock);
  auto watch = running[network.st_ino].lock();
  if (!watch) running[network.st_ino] = watch = startWatch();
  if (!watch) return nullptr;
  const auto listener = std::make_shared<const Changed>(std::move(changed));
  watch->bells->add(listener);
  return std::shared_ptr<ZarNetworkInterfaceMonitor>(new ZarNetworkInterfaceMonitor{watch, listener});
}
