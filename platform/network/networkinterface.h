// The machine's network interfaces, and notification of their changes.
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

/// Calls `changed` with the full list whenever that or a route has changed, until it is dropped. One thread serves all
/// monitors of a network, so `changed` must return soon; it may still be running when its monitor is dropped. Whoever
/// drops the last one waits for that, two seconds at most, unless it is this very thread.
struct ZarNetworkInterfaceMonitor;

/// Null when the system refuses to report changes, or a thread for it.
std::shared_ptr<ZarNetworkInterfaceMonitor> ZarNetworkInterfaceMonitorConstruct(
    std::function<void(const std::vector<ZarNetworkInterface>&)> changed);
