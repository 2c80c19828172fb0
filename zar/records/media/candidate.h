// What one end of a media connection tells the other: where it can be reached, and under which key it sends.
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/bytes/secret.h"

struct ZarHostAndPort {
  std::string host{};  ///< without brackets
  std::uint16_t port{};

  auto operator<=>(const ZarHostAndPort&) const = default;
};

/// An ICE candidate (RFC 5245); without ICE just an address.
struct ZarCandidate {
  enum class Type { Host, ServerReflexive, PeerReflexive, Relayed };
  enum class TcpMode { Active, Passive, SimultaneousOpen };

  std::string transport = "UDP";
  std::string host{};
  std::uint16_t port{};
  std::string foundation{};
  std::uint32_t priority{};
  Type type = Type::Host;
  std::optional<ZarHostAndPort> related{};
  std::optional<TcpMode> mode{};
  bool isDefault = false;

  bool operator==(const ZarCandidate&) const = default;
};

/// An SRTP master key for AES in counter mode with HMAC-SHA1.
struct ZarSrtpKey {
  /// We send with the default, and also read keys of 128 and 192 bits and tags of 32. Any other suite is unknown.
  struct Suite {
    std::uint32_t keyBits = 256;
    std::uint32_t tagBits = 80;

    bool operator==(const Suite&) const = default;
  };

  Suite suite{};
  ZarSecretBytes key{};
  ZarSecretBytes salt{};  ///< 14 bytes

  bool operator==(const ZarSrtpKey&) const = default;
};

struct ZarMediaEnd {
  std::vector<ZarCandidate> rtp{};
  std::vector<ZarCandidate> rtcp{};  ///< not used when both ends multiplex
  std::string ufrag{};               ///< empty without ICE, as the password
  ZarSecretText password{};
  bool rtcpMux = true;
  std::optional<ZarSrtpKey> key{};

  bool operator==(const ZarMediaEnd&) const = default;
};
