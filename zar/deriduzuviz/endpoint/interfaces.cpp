// The machine's network interfaces.
#include <arpa/inet.h>

#include <algorithm>

#include "base/tables/lookup.h"
#include "zar/deriduzuviz/endpoint/endpoint_impl.h"

namespace {

using Interfaces = std::vector<ZarNetworkInterface>;

bool isLinkLocal(const ZarNetworkInterface& interface) {
  unsigned char bytes[16] = {};
  // inet_pton knows no zone, so "fe80::1%eth0" is cut to "fe80::1". Without a '%', find() gives
  // npos and the whole address stays.
  const auto address = interface.address.substr(0, interface.address.find('%'));
  // An address that can't be parsed counts as not link-local, so it isn't filtered out on that
  // ground.
  if (inet_pton(interface.isV6 ? AF_INET6 : AF_INET, address.c_str(), bytes) != 1) return false;
  return interface.isV6 ? bytes[0] == 0xFE && (bytes[1] & 0xC0) == 0x80 : bytes[0] == 169 && bytes[1] == 254;
}

void logInterface(const char* event, const ZarNetworkInterface& interface) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointNetworkInterface%s: %s address: %s %s %s %s", event,
          interface.name.c_str(), interface.address.c_str(), DarodNetworkInterfaceTypeName(interface.type),
          interface.isV6 ? "IPV6" : "IPV4", interface.isUp ? "UP" : "DOWN");
}

// Name and address together identify an entry, since one interface may have several addresses. A
// changed address therefore shows up as one entry added and another removed. The pointer leads
// into the list and is valid only while that is unchanged.
const ZarNetworkInterface* counterpart(const Interfaces& list, const ZarNetworkInterface& interface) {
  const auto found = std::ranges::find_if(
      list, [&](const auto& other) { return other.name == interface.name && other.address == interface.address; });
  return found == list.end() ? nullptr : &*found;
}

void logChanges(const Interfaces& before, const Interfaces& now) {
  for (const auto& interface : now) {
    const auto* known = counterpart(before, interface);
    // Of a known entry only a change between up and down is logged; another type alone passes
    // silently.
    if (!known || known->isUp != interface.isUp) logInterface(known ? "Updated" : "Added", interface);
  }
  for (const auto& interface : before)
    if (!counterpart(now, interface)) logInterface("Removed", interface);
}

}  // namespace

const char* DarodNetworkInterfaceTypeName(ZarNetworkInterfaceType type) {
  constexpr const char* kNames[] = {"OTHER", "WIRED", "WIFI", "WWAN", "LOOPBACK", "TUNNELED"};
  return ZarNameAt(kNames, type, "");
}

std::shared_ptr<ZarNetworkInterfaceMonitor> DarodNetworkInterfaceLogConstruct() {
  const auto known = std::make_shared<Interfaces>(ZarNetworkInterfaceGetInterfaces());
  // Compared with an empty list, each interface present at the start is logged as added.
  logChanges({}, *known);
  // The callback shares ownership of the last list, which therefore outlives this function. The
  // list is replaced only after the comparison that needs it.
  return ZarNetworkInterfaceMonitorConstruct([known](const Interfaces& now) {
    logChanges(*known, now);
    *known = now;
  });
}

std::vector<ZarNetworkInterface> DarodEndpointGetMediaNetworkInterfaces_(bool serverIsLoopback, Interfaces interfaces) {
  std::erase_if(interfaces, [&](const ZarNetworkInterface& interface) {
    return !interface.isUp || isLinkLocal(interface) ||
           (interface.type == ZarNetworkInterfaceType::Loopback && !serverIsLoopback);
  });
  return interfaces;
}
