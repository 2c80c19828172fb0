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
#include <unistd.h>

#include <algorithm>
#include <fstream>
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

struct ZarNetworkInterfaceMonitor {
  ~ZarNetworkInterfaceMonitor() {
    eventfd_write(stop, 1);
    thread.get_id() == std::this_thread::get_id() ? thread.detach() : thread.join();
  }

  int stop;  // closed, with the netlink socket, by the thread
  std::thread thread;
};

std::shared_ptr<ZarNetworkInterfaceMonitor> ZarNetworkInterfaceMonitorConstruct(
    std::function<void(const std::vector<ZarNetworkInterface>&)> changed) {
  const int events = socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE);
  if (events < 0) return nullptr;
  sockaddr_nl address{};
  address.nl_family = AF_NETLINK;
  address.nl_groups = RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR;
  const int stop = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
  if (stop < 0 || bind(events, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
    close(events);
    if (stop >= 0) close(stop);
    return nullptr;
  }
  auto monitor = std::make_shared<ZarNetworkInterfaceMonitor>();
  monitor->stop = stop;
  // Read before the thread begins: whatever changes after this call is then told.
  const auto present = ZarNetworkInterfaceGetInterfaces();
  monitor->thread = std::thread([events, stop, present, changed = std::move(changed)] {
    auto known = present;
    pollfd waits[] = {{stop, POLLIN, 0}, {events, POLLIN, 0}};
    while (poll(waits, 2, -1) >= 0 || errno == EINTR) {
      eventfd_t ended;
      if (eventfd_read(stop, &ended) == 0) break;
      // What the messages say doesn't matter: they come in bursts, and the full list is read after each.
      char message[8192];
      while (recv(events, message, sizeof message, 0) > 0) {
      }
      auto now = ZarNetworkInterfaceGetInterfaces();
      if (now == known) continue;
      known = std::move(now);
      changed(known);
    }
    close(events);
    close(stop);
  });
  return monitor;
}
