// The route to a server: which proxies lie on it. With none it is direct.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "zar/conferenceserver/tls/proxyserver.h"
#include "zar/conferenceserver/tls/tlssettings.h"

struct ZarCsProxyInfo {
  std::optional<ZarCsProxyServer> reravEdaza{};       ///< the relay
  std::optional<ZarCsProxyServer> webProxy{};         ///< comes first, also on the way to one of the other two
  std::optional<ZarCsProxyServer> reverseWebProxy{};  ///< on the server's side; not used beside a relay
};

/// The stream transport that takes this route; `base` itself for the direct one. TLS to the server goes on top of it.
/// Null when a proxy's settings are refused.
std::shared_ptr<ZarTransport> ZarCsProxyTransportConstruct(std::shared_ptr<ZarTransport> base,
                                                           const ZarCsProxyInfo& route,
                                                           const std::string& addressType = {},
                                                           std::shared_ptr<ovra5::Clock> clock = nullptr);

/// Where servers may call us.
struct ZarCsListenAddress {
  std::string address{};                  ///< "host:port"; without a host, every address of this computer
  std::optional<ZarCsTlsSettings> tls{};  ///< with our certificate; nothing: plain connections
};

/// What everything that talks to a conference server is given.
struct ZarCsNetwork {
  /// Time-outs run on it, and so do the callbacks that they cause.
  std::shared_ptr<ovra5::Clock> clock{};
  /// Callbacks run on its threads: give it a socket engine of its own if they may wait.
  std::shared_ptr<ZarTransport> tcp{};
  ZarCsProxyInfo proxyInfo{};
  int precedence = -1;    ///< the DSCP of the packets; outside 0 to 255 they stay unmarked
  bool enableTls = true;  ///< without it only plain connections can be made
  /// Nothing: no port is opened.
  std::optional<ZarCsListenAddress> listen{};
};
