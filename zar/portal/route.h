// Which way leads to the endpoint manager and to a router, and from which of the machine's addresses.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <variant>
#include <vector>

#include "platform/network/networkinterface.h"

enum class ZarPortalRouteType { Direct, ReravEdaza, WebProxyAndReravEdaza, WebProxy };

constexpr bool ZarPortalRouteHasRelay(ZarPortalRouteType type) {
  return type == ZarPortalRouteType::ReravEdaza || type == ZarPortalRouteType::WebProxyAndReravEdaza;
}
constexpr bool ZarPortalRouteHasWebProxy(ZarPortalRouteType type) {
  return type >= ZarPortalRouteType::WebProxyAndReravEdaza;
}

/// What is absent has yet to be found out.
struct ZarPortalRouteFacts {
  bool hasRelay = false;
  std::optional<bool> managerIsBehindWebProxy{}, relayIsBehindWebProxy{}, managerAnswersDirectly{};
};

/// The numbers are those of the log.
enum class ZarPortalRouteQuestion { WebProxyForManager = 1, WebProxyForRelay, DirectTest };

/// The route, or what must be known first.
std::variant<ZarPortalRouteType, ZarPortalRouteQuestion> ZarPortalRouteToManager(const ZarPortalRouteFacts& facts);

/// A router behind a web proxy is reached through its relay, whose port the proxy is likelier to allow.
ZarPortalRouteType ZarPortalRouteToRouter(bool isBehindWebProxy, bool alwaysUsesRelay);
/// What is tried when that has failed.
ZarPortalRouteType ZarPortalRouteOther(ZarPortalRouteType failed);

/// Those of interfaces that are up, but no link-local ones. Loopback addresses count only for a portal on this machine.
std::set<std::string> ZarPortalValidAddresses(const std::vector<ZarNetworkInterface>& interfaces,
                                              bool portalIsLoopback);
