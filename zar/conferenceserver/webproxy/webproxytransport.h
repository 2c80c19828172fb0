// Streams through an HTTP proxy: each connection asks for its tunnel with CONNECT and logs in as the proxy demands,
// with Basic or NTLM when there are credentials, otherwise with Negotiate as the user of this desktop.
#pragma once

#include <memory>
#include <string>

#include "zar/conferenceserver/tls/proxyserver.h"

class ZarCsWebProxyNegotiate;

/// Besides these, the statuses of the leg come through, and ETIMEDOUT for a tunnel that isn't open after 20 s.
enum ZarCsWebProxyStatus : int {
  kZarCsWebProxySendFailed = 0x1000004,
  kZarCsWebProxyBadTarget = 0x1000007,  ///< the remote address can't stand in a request
  kZarCsWebProxyResponseTooLong = 0x1000008,
  kZarCsWebProxyMalformedResponse = 0x1000009,
  kZarCsWebProxyUnexpectedStatus = 0x100000a,
  kZarCsWebProxyNtlmFailed = 0x100000b,
  kZarCsWebProxyNegotiateFailed = 0x100000c,
  kZarCsWebProxyAuthInfoRequired = 0x100000d,
  kZarCsWebProxyAuthRefused = 0x100000e,
  kZarCsWebProxyNoScheme = 0x100000f,
};

/// `addressType` is the transport's name, "WebProxy" when empty. Without a clock it takes the process's, without
/// `negotiate` the system's. Null when the proxy has no host, or credentials without a colon.
std::shared_ptr<ZarTransport> ZarCsWebProxyTransportConstruct(
    std::shared_ptr<ZarTransport> base, const ZarCsProxyServer& proxy, const std::string& addressType = {},
    std::shared_ptr<ovra5::Clock> clock = nullptr, std::shared_ptr<ZarCsWebProxyNegotiate> negotiate = nullptr);
