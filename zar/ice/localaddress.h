// Where a media connection may open its sockets, and which way its packets take in the end.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/zarnet/transportaddress.h"
#include "zar/records/media/candidate.h"

/// The transport decides what comes of it:
///
///   "UDP"                           a host candidate on a port of the range, and a reflexive one if there is a STUN
///                                   server. The host is the numeric address of an interface.
///   another that keeps messages     a relayed candidate at the address that its socket has once it is open: TURN
///                                   (turn.h) or the media proxy. The host may be empty, and the range doesn't count.
///   a stream, such as "TCP"         nothing.
struct ZarLocalAddress {
  ZarTransportAddress address{};    ///< its port is not read
  std::uint16_t firstPort = 50000;  ///< 0: any port that the system has
  std::uint16_t lastPort = 65535;
  /// The addresses that this computer had at the time. Where the host is empty, only they show a change of network.
  std::vector<std::string> interfaces{};
};

struct ZarMediaPath {
  ZarHostAndPort localBase{};   ///< our socket, or our address at a relay
  ZarHostAndPort local{};       ///< that as the far end sees it
  ZarHostAndPort remote{};      ///< where we send to
  ZarHostAndPort remoteBase{};  ///< what the far end said is behind that; else the same
  ZarCandidate::Type localType = ZarCandidate::Type::Host;
  ZarCandidate::Type remoteType = ZarCandidate::Type::Host;
  std::string transport{};        ///< the name of the local address's transport
  std::string transportPlugIn{};  ///< with those below it: "ZarCsTls/TCP"
};
