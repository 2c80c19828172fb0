// Datagrams for networks that block UDP: the relay (ReravEdaza) keeps each socket for us, and we reach it over a
// stream.
//
// It is used like the plain UDP transport: `connect` for a known peer, `listen` for a connection per unknown source.
// Of the local address only the port counts, as a wish. `ZarSocket::open` tells when the relay has made the socket,
// after 15 s at the latest; from then on `localAddress` is the relay's side and sends succeed.
//
// A ping watches the stream. When that breaks or turns slow, the socket moves to a new one and keeps its address. That
// isn't reported, and datagrams are lost meanwhile. Only a socket that the relay gives up closes its connections.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "zar/conferenceserver/tls/proxyserver.h"

/// Besides these, the statuses of the leg come through.
enum ZarCsReravEdazaUdpStatus : int {
  kZarCsReravEdazaUdpSendFailed = 0x2000006,
  kZarCsReravEdazaUdpSocketFailed = 0x2000007,
  kZarCsReravEdazaUdpRefused = 0x2000008,
  kZarCsReravEdazaUdpBadCommand = 0x2000009,
  kZarCsReravEdazaUdpNoNextPort = 0x200000a,
  kZarCsReravEdazaUdpTimedOut = 0x200000c,
};

/// `base` is a stream transport: TCP, or a web proxy. `addressType` is the transport's name, "ReravEdazaUDP" when
/// empty. Without a clock it takes the process's. Null when the relay has no host.
std::shared_ptr<ZarTransport> ZarCsReravEdazaUdpTransportConstruct(std::shared_ptr<ZarTransport> base,
                                                                   const ZarCsProxyServer& relay,
                                                                   const std::string& addressType = {},
                                                                   std::shared_ptr<ovra5::Clock> clock = nullptr);

// ---- Called by tests alone ----

/// Both are open when the status is 0, and null otherwise.
using ZarCsReravEdazaSocketPairDone =
    std::function<void(int status, std::shared_ptr<ZarSocket> first, std::shared_ptr<ZarSocket> second)>;

/// Opens two sockets on the transport of `first`, as for RTP and RTCP. Where `second` names no port, it asks for the
/// one after the port that the first has got.
void ZarCsReravEdazaUdpTransportCreateSocketPair(const ZarTransportAddress& first,
                                                 const std::optional<ZarTransportAddress>& second,
                                                 ZarCsReravEdazaSocketPairDone done);
