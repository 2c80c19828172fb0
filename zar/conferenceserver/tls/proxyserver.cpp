#include "zar/conferenceserver/tls/proxyserver.h"

#include <utility>

#include "zar/conferenceserver/tls/tlstransport.h"

ZarCsProxyServer ZarCsProxyServerFrom(const ovra5::http::Proxy& webProxy) {
  ZarCsProxyServer server{.host = webProxy.host, .port = webProxy.port, .useTls = webProxy.usesTls};
  if (!webProxy.user.empty()) {
    server.authInfo.reserve(webProxy.user.size() + 1 + webProxy.password.size());
    server.authInfo.append(webProxy.user).append(":").append(webProxy.password);
  }
  return server;
}

ZarCsProxyLeg ZarCsProxyLegConstruct(std::shared_ptr<ZarTransport> base, const ZarCsProxyServer& server,
                                     std::shared_ptr<ovra5::Clock> clock, const std::string& cipherList) {
  if (!server.useTls) return {{std::move(base), server.host, server.port, nullptr}, nullptr};
  const bool hasAuthorities = !server.authorityFile.empty() || !server.authorityText.empty();
  return {{ZarCsTlsTransportConstruct(std::move(base), {}, std::move(clock)), server.host, server.port, nullptr},
          ZarCsTlsSettingsShare({.authorityFile = server.authorityFile,
                                 .authorityText = server.authorityText,
                                 .useTls12Only = server.useTls12Only,
                                 .cipherList = hasAuthorities ? "" : cipherList})};
}

std::string ZarCsProxyServerDescribe(const ZarCsProxyServer& server) {
  return "proxyAddress:" + ZarTransportAddressFormat({nullptr, server.host, server.port, nullptr}) +
         ", useTls:" + std::to_string(server.useTls) + ", useTls12Only:" + std::to_string(server.useTls12Only) +
         ", caList=" + (server.authorityFile.empty() ? "NULL" : server.authorityFile) +
         ", authInfo=" + (server.authInfo.empty() ? "NULL" : "yes");
}
