// Streams through the relay (ReravEdaza): each connection has a leg of its own, on which it asks the relay to connect
// to the remote address and then carries its bytes in commands.
#pragma once

#include <memory>
#include <string>

#include "zar/conferenceserver/tls/proxyserver.h"

/// Besides these, the statuses of the leg come through, and ETIMEDOUT for a tunnel that isn't open after 20 s.
enum ZarCsReravEdazaTcpStatus : int {
  kZarCsReravEdazaTcpSendFailed = 0x3000007,
  kZarCsReravEdazaTcpRefused = 0x3000008,
  kZarCsReravEdazaTcpBadCommand = 0x3000009,
  kZarCsReravEdazaTcpClosed = 0x300000a,  ///< the far end has closed
};

/// `addressType` is the transport's name, "ReravEdazaTCP" when empty. Without a clock it takes the process's. Null when
/// the relay has no host.
std::shared_ptr<ZarTransport> ZarCsReravEdazaTcpTransportConstruct(std::shared_ptr<ZarTransport> base,
                                                                   const ZarCsProxyServer& relay,
                                                                   const std::string& addressType = {},
                                                                   std::shared_ptr<ovra5::Clock> clock = nullptr);
