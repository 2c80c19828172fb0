// A server that carries our connections, a web proxy or a relay, and the leg that leads to it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "base/bytes/secret.h"
#include "base/http/proxy.h"
#include "base/timer/clock.h"
#include "base/zarnet/transport.h"

struct ZarCsProxyServer {
  std::string host{};  ///< a name or a numeric address, without brackets or scheme
  std::uint16_t port = 0;
  bool useTls = false;  ///< on the leg to this server, whose certificate is then verified
  bool useTls12Only = false;
  std::string authorityFile{};  ///< as in ZarCsTlsSettings
  std::string authorityText{};
  ZarSecretText authInfo{};  ///< for a web proxy: "user:password" or "domain\user:password"
};

/// A web proxy, as an application sets it.
ZarCsProxyServer ZarCsProxyServerFrom(const ovra5::http::Proxy& webProxy);

struct ZarCsProxyLeg {
  ZarTransportAddress server;                            ///< on the base transport, or on TLS over it
  std::shared_ptr<const ZarTransportSettings> settings;  ///< for the leg's local address
};

/// `cipherList` holds when the server has no authorities of its own.
ZarCsProxyLeg ZarCsProxyLegConstruct(std::shared_ptr<ZarTransport> base, const ZarCsProxyServer& server,
                                     std::shared_ptr<ovra5::Clock> clock, const std::string& cipherList = {});

/// For log lines; it shows no more of the credentials than that there are some.
std::string ZarCsProxyServerDescribe(const ZarCsProxyServer& server);
