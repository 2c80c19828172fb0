#include "zar/portal/route.h"

#include <arpa/inet.h>

using enum ZarPortalRouteType;

namespace {

bool isLinkLocal(const std::string& address) {
  in6_addr v6{};
  if (inet_pton(AF_INET6, address.c_str(), &v6) == 1) return IN6_IS_ADDR_LINKLOCAL(&v6);
  return address.starts_with("169.254.");
}

}  // namespace

std::variant<ZarPortalRouteType, ZarPortalRouteQuestion> ZarPortalRouteToManager(const ZarPortalRouteFacts& facts) {
  if (!facts.managerIsBehindWebProxy) return ZarPortalRouteQuestion::WebProxyForManager;
  if (!facts.hasRelay) return *facts.managerIsBehindWebProxy ? WebProxy : Direct;
  if (!*facts.managerIsBehindWebProxy) {
    if (!facts.managerAnswersDirectly) return ZarPortalRouteQuestion::DirectTest;
    if (*facts.managerAnswersDirectly) return Direct;
  }
  if (!facts.relayIsBehindWebProxy) return ZarPortalRouteQuestion::WebProxyForRelay;
  return *facts.relayIsBehindWebProxy ? WebProxyAndReravEdaza : ReravEdaza;
}

ZarPortalRouteType ZarPortalRouteToRouter(bool isBehindWebProxy, bool alwaysUsesRelay) {
  if (isBehindWebProxy) return WebProxyAndReravEdaza;
  return alwaysUsesRelay ? ReravEdaza : Direct;
}

ZarPortalRouteType ZarPortalRouteOther(ZarPortalRouteType failed) { return failed == Direct ? ReravEdaza : Direct; }

std::set<std::string> ZarPortalValidAddresses(const std::vector<ZarNetworkInterface>& interfaces,
                                              bool portalIsLoopback) {
  std::set<std::string> valid;
  for (const auto& one : interfaces) {
    const bool leadsNowhere = one.type == ZarNetworkInterfaceType::Loopback && !portalIsLoopback;
    if (one.isUp && !leadsNowhere && !isLinkLocal(one.address)) valid.insert(one.address);
  }
  return valid;
}
