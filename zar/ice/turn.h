// UDP through a TURN server (RFC 5766), which is reached over any other transport: UDP, TCP, TLS, a web proxy.
//
//   turn = ZarTurnTransportConstruct({{tls, "turn.example", 5349, nullptr}, user, password}, clock);
//   ZarLocalAddress{{turn, "", 0, tlsSettings}}        // for the media transport: a relayed candidate
#pragma once

#include <memory>
#include <string>

#include "base/bytes/secret.h"
#include "base/timer/clock.h"
#include "base/zarnet/transport.h"

struct ZarTurnServer {
  ZarTransportAddress address{};  ///< its transport is the way there; port 0 stands for 3478
  std::string user{};
  ZarSecretText password{};
};

/// "TURN". Each socket is one allocation, made by `open`; its local address is the relayed one from then on. Host and
/// settings of the address that it is created with go to the socket below. Remote hosts must be numeric.
///
/// Statuses: those of the transport below, EACCES when the server refuses the credentials, ECONNREFUSED when it
/// refuses anything else, ETIMEDOUT when it is silent, and EPROTO. A lost allocation closes every connection.
///
/// Null when the server's address has no transport.
std::shared_ptr<ZarTransport> ZarTurnTransportConstruct(ZarTurnServer server, std::shared_ptr<ovra5::Clock> clock);
