// What a portal session is made with.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/http/proxy.h"
#include "base/timer/clock.h"
#include "base/zarnet/transport.h"
#include "platform/network/networkinterface.h"
#include "platform/webproxy/webproxy.h"

struct ZarPortalInfo {
  std::string name{}, value{};

  bool operator==(const ZarPortalInfo&) const = default;
};
using ZarPortalInfoList = std::vector<ZarPortalInfo>;

enum class ZarPortalGatewayMode {
  None,         ///< an ordinary portal
  Json,         ///< signs in and joins through the portal's gateway service
  ManagerOnly,  ///< signs in and joins without asking the portal; the endpoint manager is given
};

/// What the session asks of the machine. What is left empty is the real thing; tests give their own.
struct ZarPortalSystem {
  using Interfaces = std::vector<ZarNetworkInterface>;
  using Watch = std::shared_ptr<void>;  ///< dropping it ends the calls

  std::shared_ptr<ovra5::Clock> clock{};
  std::shared_ptr<ZarTransport> tcp{};  ///< under the connections to endpoint manager and router
  std::function<Interfaces()> getInterfaces{};
  std::function<Watch(std::function<void(const Interfaces&)> changed)> watchInterfaces{};
  std::function<Watch(std::function<void(std::chrono::nanoseconds asleep)> woken)> watchWakeUps{};
  ZarWebProxyResolver resolveWebProxy{};
  /// Why the name has no address; empty when it has one.
  std::function<std::string(const std::string& host)> resolveHost{};
};

/// Where the endpoint manager may call this endpoint, when no login names its address.
struct ZarPortalManagerListener {
  std::string address{};  ///< "host:port"; empty: nowhere
  /// All or none. With them the manager has to use TLS and to show a certificate of the settings' authorities that
  /// bears its name. Without them anybody who gets there and knows the endpoint's id can be the manager.
  std::string certificateFile{}, privateKeyFile{}, managerName{};  ///< the files are PEM
};

struct ZarPortalSettings {
  /// "[scheme://]host[:port][/path]". Only "http://" means a connection without TLS.
  std::string portal{};
  std::uint16_t port = 0;  ///< where the address has none; 0: the scheme's
  /// Whom to believe that portal and endpoint manager are who they say. With neither: the system's authorities.
  std::string authorityFile{}, authorityText{};

  /// Empty: one is made. For a gateway "endpointId:…~displayName:…~sourceIp:…~endpointModel:…".
  std::string endpoint{};
  ZarPortalGatewayMode gatewayMode = ZarPortalGatewayMode::None;
  std::string managerAddress{};  ///< "identity@host:port[;transport=TLS]", where no login will tell it
  ZarPortalManagerListener managerListener{};

  ovra5::http::Proxy webProxy{};  ///< its user and password also serve a proxy that was discovered
  bool discoverWebProxy = false;  ///< ask the system for each server, in place of `webProxy`'s host

  /// "ApplicationName", "ApplicationVersion", "ApplicationOS", "DeviceModel", "extData", "extDataType",
  /// "conferenceReferenceNumber", "endpointBehaviorMode"
  ZarPortalInfoList clientInfo{};
  ZarPortalInfoList endpointFeatures{};  ///< on where the value is "Enable"

  std::chrono::milliseconds httpLimit = std::chrono::seconds(30);  ///< for one request
  std::uint16_t routerRelayPort = 443;                             ///< a router's relay stands on the router's host
  ZarPortalSystem system{};
};
