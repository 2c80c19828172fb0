// The machine's network interfaces, and word of their changes.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

enum class ZarNetworkInterfaceType { Other, Wired, WiFi, Wwan, Loopback, Tunneled };

/// One address of an interface; an interface with several addresses appears once for each.
struct ZarNetworkInterface {
  std::string name;
  ZarNetworkInterfaceType type = ZarNetworkInterfaceType::Other;
  std::string address;  ///< numeric, IPv4 or IPv6
  bool isV6 = false;
  bool isUp = false;
  std::vector<std::uint8_t> hardwareAddress{};  ///< empty: it has none

  bool operator==(const ZarNetworkInterface&) const = default;
};

/// Empty when the system doesn't tell.
std::vector<ZarNetworkInterface> ZarNetworkInterfaceGetInterfaces();

/// Calls `changed` with the full list, on a thread of its own, whenever the list has become another one. Dropping it
/// ends that, and waits for a call that is running on another thread.
struct ZarNetworkInterfaceMonitor;

/// Null when the system refuses to report changes, or a thread for it.
std::shared_ptr<ZarNetworkInterfaceMonitor> ZarNetworkInterfaceMonitorConstruct(
    std::function<void(const std::vector<ZarNetworkInterface>&)> changed);
