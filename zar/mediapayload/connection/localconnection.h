// What a media connection is made from, and what it tells of itself.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "platform/network/networkinterface.h"
#include "zar/ice/localaddress.h"
#include "zar/records/media/connectiondescription.h"

/// A connection before it has candidates. Its components say whether it is protected; the connection adds the
/// candidates that it gathers on these addresses, its ICE credentials, its key and the real payload numbers.
struct ZarLocalConnection {
  ZarMediaConnectionDescription description{};
  std::vector<ZarLocalAddress> addresses{};
};

/// Both components, AVPF, and these codecs; the connections of pictures also get "ulpfec". False `secure` leaves the
/// media plain.
ZarLocalConnection ZarLocalConnectionConstruct(std::uint32_t id, ZarMediaType type,
                                               std::vector<std::shared_ptr<const ZarCodec>> codecs,
                                               std::vector<ZarLocalAddress> addresses, bool secure);

/// DSCP values; what is absent is left as it is.
struct ZarQos {
  std::array<std::optional<int>, 3> precedence{};  ///< of key frames and sound, of other frames, of retransmissions
  std::optional<int> socket{};                     ///< applied at once
};

struct ZarMediaConnectionPath {
  std::uint32_t connectionId{};
  std::uint32_t component{};
  ZarMediaType mediaType = ZarMediaType::Audio;
  bool pending = false;                ///< gathering or checking
  std::optional<ZarMediaPath> path{};  ///< nothing until it is connected
  std::string interfaceName{};         ///< empty when the local address is none of this computer's, as at a relay
  std::optional<ZarNetworkInterfaceType> interfaceType{};
};

struct ZarTransportError {
  std::string details{};
  bool rtcp = false;
  bool sending = false;
};
