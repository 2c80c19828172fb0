// Which web proxy stands in front of which server: the configured one, or what the system says for each.
#include "zar/portal/session_impl.h"

namespace portalsession {
namespace {

constexpr auto kDiscoveryLimit = 20s;

void conclude(Locked& s, ProxyTarget target, ZarWebProxyEntry found) {
  auto& discovery = s->discoveries[target];
  stopAlarm(s, discovery.limit);
  discovery.found = std::move(found);
  for (const Step& then : std::exchange(discovery.waiting, {})) then(s);
}

ZarWebProxyEntry firstUsable(ProxyTarget target, const std::vector<ZarWebProxyEntry>& list) {
  for (const auto& entry : list) {
    if (entry.host.empty()) continue;
    ZAR_PORTAL_LOG(Info, "WebProxy received for %zu is %s:%d", target, entry.host.c_str(), entry.port);
    return entry;
  }
  ZAR_PORTAL_LOG(Info, "There are no WebProxies for %zu. Will connect directly", target);
  return {};
}

void askSystem(Locked& s, ProxyTarget target) {
  auto& discovery = s->discoveries[target];
  ZAR_PORTAL_LOG(Info, "Wait for Webproxy discovery for %s for %zu", discovery.url.c_str(), target);
  setAlarm(s, discovery.limit, kDiscoveryLimit, [target](Locked& later) {
    ZAR_PORTAL_LOG(Info, "Wait for WebProxy timedout");
    conclude(later, target, {});
  });
  const auto answer = [weak = s.session.weak_from_this(), target,
                       round = discovery.limit.round](std::vector<ZarWebProxyEntry> list) {
    onEventWorker(weak, [=](Locked& later) {
      if (later->discoveries[target].limit.round == round) return conclude(later, target, firstUsable(target, list));
      ZAR_PORTAL_LOG(Warning, "Webproxy discovery callback received when not waiting for it");
    });
  };
  const bool isSecure = target == kPortal || s->user.manager.isSecure.value_or(false);
  const char* const scheme = discovery.url.find("://") != std::string::npos ? "" : isSecure ? "https://" : "http://";
  s.afterwards([&system = s.session.settings.system, url = scheme + discovery.url, answer] {
    system.resolveWebProxy(url, answer);
  });
}

}  // namespace

std::optional<ovra5::http::Proxy> knownWebProxy(Locked& s, ProxyTarget target, const std::string& url) {
  auto proxy = s.session.settings.webProxy;
  if (s.session.settings.discoverWebProxy) {
    const auto& discovery = s->discoveries[target];
    if (discovery.url != url || !discovery.found) return std::nullopt;
    proxy = ZarWebProxyTakeFound(proxy, *discovery.found);
  }
  return ZarWebProxyComplete(proxy);
}

void discoverWebProxy(Locked& s, ProxyTarget target, const std::string& url, Step then) {
  if (knownWebProxy(s, target, url)) return then(s);
  auto& discovery = s->discoveries[target];
  if (discovery.url != url || !discovery.limit.isSet) {
    forgetWebProxy(s, target);
    discovery.url = url;
    askSystem(s, target);
  }
  discovery.waiting.push_back(std::move(then));
}

void forgetWebProxy(Locked& s, ProxyTarget target) {
  auto& discovery = s->discoveries[target];
  stopAlarm(s, discovery.limit);
  discovery.found.reset();
  discovery.waiting.clear();
}

void withPortalProxy(Session& session, Task task) {
  {
    Locked s(session);
    if (!knownWebProxy(s, kPortal, session.settings.portal)) {
      return discoverWebProxy(s, kPortal, session.settings.portal,
                              [task](Locked& later) { onCommandWorker(later.session, task); });
    }
  }
  task(session);
}

ZarCsProxyInfo proxyInfoFor(ZarPortalRouteType route, ZarCsProxyServer relay,
                            const std::optional<ovra5::http::Proxy>& proxy) {
  ZarCsProxyInfo proxies;
  relay.useTls12Only = relay.useTls;
  if (ZarPortalRouteHasRelay(route)) proxies.reravEdaza = std::move(relay);
  if (ZarPortalRouteHasWebProxy(route) && proxy) proxies.webProxy = ZarCsProxyServerFrom(*proxy);
  return proxies;
}

}  // namespace portalsession

std::string ZarPortalSessionGetWebProxyHost(ZarPortalSession& session) {
  portalsession::Locked s(session);
  const auto proxy = knownWebProxy(s, portalsession::kPortal, session.settings.portal);
  return proxy ? proxy->host : "";
}
