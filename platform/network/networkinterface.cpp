#include "platform/network/networkinterface.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <net/if.h>
#include <netpacket/packet.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <mutex>
#include <system_error>
#include <utility>

#include "platform/thread/activity.h"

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

/// The netlink socket that reports changes, and the listeners.
class InterfaceNotifier {
 public:
  InterfaceNotifier() = default;
  InterfaceNotifier(const InterfaceNotifier&) = delete;
  InterfaceNotifier& operator=(const InterfaceNotifier&) = delete;
  ~InterfaceNotifier() {
    if (socket >= 0) close(socket);
  }

  const int socket = ::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE);

  void add(const std::shared_ptr<const Changed>& listener) {
    const std::lock_guard guard(lock_);
    std::erase_if(listeners_, [](const auto& known) { return known.expired(); });
    listeners_.push_back(listener);
  }
  void tell(const std::vector<ZarNetworkInterface>& interfaces) {
    std::unique_lock guard(lock_);
    const auto present = listeners_;
    guard.unlock();
    for (const auto& weak : present)
      if (const auto listener = weak.lock()) (*listener)(interfaces);
  }

 private:
  std::mutex lock_;
  std::vector<std::weak_ptr<const Changed>> listeners_;
};

/// Serves all monitors of the process that watch the same network.
struct Watch {
  const std::shared_ptr<InterfaceNotifier> notifier;
  const std::unique_ptr<ZarActivity> thread;
};

std::shared_ptr<Watch> startWatch() {
  const auto notifier = std::make_shared<InterfaceNotifier>();
  sockaddr_nl address{};
  address.nl_family = AF_NETLINK;
  constexpr unsigned kIpv6Rules = 1u << (RTNLGRP_IPV6_RULE - 1);
  address.nl_groups = RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR | RTMGRP_IPV4_ROUTE | RTMGRP_IPV6_ROUTE |
                      RTMGRP_IPV4_RULE | kIpv6Rules;
  if (bind(notifier->socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) return nullptr;
  // The list is read before the thread begins: whatever changes after this call is then told.
  const auto watch = [notifier, known = ZarNetworkInterfaceGetInterfaces()](ZarWaiter& waiter) mutable {
    while (waiter.wait(ZarWaiter::Time::max(), notifier->socket)) {
      // Of the messages only the kind matters: they come in bursts, and the full list is read after each. Those about
      // interfaces often tell nothing new.
      alignas(nlmsghdr) char message[8192];
      bool isOfRoutes = false;
      while (recv(notifier->socket, message, sizeof message, 0) > 0)
        isOfRoutes |= reinterpret_cast<const nlmsghdr*>(message)->nlmsg_type >= RTM_NEWROUTE;
      auto now = ZarNetworkInterfaceGetInterfaces();
      if (now == known && !isOfRoutes) continue;
      known = std::move(now);
      notifier->tell(known);
    }
  };
  try {
    return std::shared_ptr<Watch>(new Watch{notifier, ZarStartThread("kt-interfaces", watch)});
  } catch (const std::system_error&) {
    return nullptr;
  }
}

}  // namespace

struct ZarNetworkInterfaceMonitor {
  const std::shared_ptr<Watch> watch;
  const std::shared_ptr<const Changed> listener;
};

std::shared_ptr<ZarNetworkInterfaceMonitor> ZarNetworkInterfaceMonitorConstruct(Changed changed) {
  static std::mutex& lock = *new std::mutex;
  static auto& running = *new std::map<ino_t, std::weak_ptr<Watch>>;
  struct stat network {};  // threads may be in different network namespaces
  stat("/proc/thread-self/ns/net", &network);
  const std::lock_guard guard(lock);
  auto watch = running[network.st_ino].lock();
  if (!watch) running[network.st_ino] = watch = startWatch();
  if (!watch) return nullptr;
  const auto listener = std::make_shared<const Changed>(std::move(changed));
  watch->notifier->add(listener);
  return std::shared_ptr<ZarNetworkInterfaceMonitor>(new ZarNetworkInterfaceMonitor{watch, listener});
}
