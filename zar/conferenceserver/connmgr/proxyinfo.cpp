#include "zar/conferenceserver/connmgr/proxyinfo.h"

#include "zar/conferenceserver/reravedaza/tcptransport.h"
#include "zar/conferenceserver/webproxy/webproxytransport.h"

std::shared_ptr<ZarTransport> ZarCsProxyTransportConstruct(std::shared_ptr<ZarTransport> base,
                                                           const ZarCsProxyInfo& route, const std::string& addressType,
                                                           std::shared_ptr<ovra5::Clock> clock) {
  if (route.webProxy) base = ZarCsWebProxyTransportConstruct(base, *route.webProxy, addressType, clock);
  if (route.reravEdaza) return ZarCsReravEdazaTcpTransportConstruct(base, *route.reravEdaza, addressType, clock);
  if (route.reverseWebProxy) return ZarCsWebProxyTransportConstruct(base, *route.reverseWebProxy, addressType, clock);
  return base;
}
