#include "platform/network/route.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <net/if.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cstring>

namespace {

struct Address {
  int family = AF_UNSPEC;
  std::size_t size = 0;
  std::array<unsigned char, sizeof(in6_addr)> bytes{};
};

/// Without a family when it isn't numeric.
Address parse(const std::string& text) {
  Address address{AF_INET, sizeof(in_addr)};
  if (text.find(':') != std::string::npos) address = {AF_INET6, sizeof(in6_addr)};
  return inet_pton(address.family, text.c_str(), address.bytes.data()) == 1 ? address : Address();
}

const unsigned char* bytesOf(const sockaddr* address) {
  return address->sa_family == AF_INET6
             ? reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr.s6_addr
             : reinterpret_cast<const unsigned char*>(&reinterpret_cast<const sockaddr_in*>(address)->sin_addr);
}

struct Question {
  nlmsghdr header{NLMSG_LENGTH(sizeof(rtmsg)), RTM_GETROUTE, NLM_F_REQUEST, 0, 0};
  rtmsg route{};
  std::array<char, 2 * RTA_SPACE(sizeof(in6_addr))> attributes{};

  void add(unsigned short type, const Address& address) {
    const rtattr attribute{static_cast<unsigned short>(RTA_LENGTH(address.size)), type};
    char* const place = attributes.data() + (header.nlmsg_len - NLMSG_LENGTH(sizeof route));
    std::memcpy(place, &attribute, sizeof attribute);
    std::memcpy(place + RTA_LENGTH(0), address.bytes.data(), address.size);
    header.nlmsg_len += RTA_SPACE(address.size);
  }
};

/// The number of the interface in the system's answer, or 0.
unsigned interfaceIn(const nlmsghdr* answer, std::size_t size) {
  if (!NLMSG_OK(answer, size) || answer->nlmsg_type != RTM_NEWROUTE) return 0;
  const auto* const route = static_cast<const rtmsg*>(NLMSG_DATA(answer));
  if (route->rtm_type != RTN_UNICAST) return 0;
  auto left = RTM_PAYLOAD(answer);
  for (const rtattr* attribute = RTM_RTA(route); RTA_OK(attribute, left); attribute = RTA_NEXT(attribute, left))
    if (attribute->rta_type == RTA_OIF) return *static_cast<const unsigned*>(RTA_DATA(attribute));
  return 0;
}

}  // namespace

std::string ZarRouteGetInterface(const std::string& local, const std::string& remote) {
  const Address from = parse(local), to = parse(remote);
  if (from.family == AF_UNSPEC || from.family != to.family) return {};
  Question question;
  question.route.rtm_family = static_cast<unsigned char>(to.family);
  question.route.rtm_src_len = question.route.rtm_dst_len = static_cast<unsigned char>(8 * to.size);
  question.add(RTA_SRC, from);
  question.add(RTA_DST, to);

  const int socket = ::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE);
  if (socket < 0) return {};
  alignas(nlmsghdr) char answer[4096];
  const bool isAsked = send(socket, &question, question.header.nlmsg_len, 0) > 0;
  const auto size = isAsked ? recv(socket, answer, sizeof answer, 0) : 0;  // it is there when `send` returns
  close(socket);
  char name[IF_NAMESIZE];
  const unsigned number = size > 0 ? interfaceIn(reinterpret_cast<const nlmsghdr*>(answer), size) : 0;
  return number != 0 && if_indextoname(number, name) ? name : "";
}

bool ZarRouteIsAtHome(const std::string& address, const std::string& interface) {
  const Address wanted = parse(address);
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) return false;
  bool isAtHome = false;
  for (const ifaddrs* entry = list; entry && !isAtHome; entry = entry->ifa_next) {
    if (entry->ifa_name != interface || !entry->ifa_addr || !entry->ifa_netmask) continue;
    if (entry->ifa_addr->sa_family != wanted.family) continue;
    const auto *own = bytesOf(entry->ifa_addr), *mask = bytesOf(entry->ifa_netmask);
    isAtHome = true;
    for (std::size_t i = 0; i < wanted.size; ++i) isAtHome &= ((own[i] ^ wanted.bytes[i]) & mask[i]) == 0;
  }
  freeifaddrs(list);
  return isAtHome;
}
