// STUN messages (RFC 5389), with the methods and attributes that ICE and TURN add.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "base/bytes/bytes.h"
#include "base/bytes/secret.h"
#include "zar/records/media/candidate.h"

inline constexpr std::size_t kZarStunHeaderSize = 20;
inline constexpr std::uint16_t kZarStunDefaultPort = 3478;

enum class ZarStunClass : std::uint16_t { Request = 0x000, Indication = 0x010, Success = 0x100, Error = 0x110 };

enum class ZarStunMethod : std::uint16_t {
  Binding = 1,
  Allocate = 3,
  Refresh = 4,
  Send = 6,
  Data = 7,
  ChannelBind = 9
};

enum class ZarStunAttribute : std::uint16_t {
  MappedAddress = 0x0001,
  Username = 0x0006,
  MessageIntegrity = 0x0008,
  ErrorCode = 0x0009,
  ChannelNumber = 0x000C,
  Lifetime = 0x000D,
  XorPeerAddress = 0x0012,
  Data = 0x0013,
  Realm = 0x0014,
  Nonce = 0x0015,
  XorRelayedAddress = 0x0016,
  RequestedTransport = 0x0019,
  XorMappedAddress = 0x0020,
  Priority = 0x0024,
  UseCandidate = 0x0025,
  Software = 0x8022,
  Fingerprint = 0x8028,
  IceControlled = 0x8029,
  IceControlling = 0x802A,
};

inline constexpr int kZarStunUnauthorized = 401, kZarStunStaleNonce = 438, kZarStunRoleConflict = 487;

using ZarStunTransactionId = std::array<std::uint8_t, 12>;

ZarStunTransactionId ZarStunTransactionIdGenerate();

struct ZarStunMessage {
  ZarStunClass kind = ZarStunClass::Request;
  ZarStunMethod method = ZarStunMethod::Binding;
  ZarStunTransactionId id{};
  std::vector<std::pair<ZarStunAttribute, ZarBytes>> attributes{};  ///< without integrity and fingerprint

  ZarStunMessage& add(ZarStunAttribute type, ZarByteView value = {});
  ZarStunMessage& addText(ZarStunAttribute type, std::string_view text);
  ZarStunMessage& add32(ZarStunAttribute type, std::uint32_t number);
  ZarStunMessage& add64(ZarStunAttribute type, std::uint64_t number);
  /// Adds nothing unless the host is a numeric address.
  ZarStunMessage& addAddress(ZarStunAttribute type, const ZarHostAndPort& address);
  ZarStunMessage& addError(int code, std::string_view reason);

  /// The first of that type. Nothing when there is none, or it is malformed.
  std::optional<ZarByteView> find(ZarStunAttribute type) const;
  std::optional<std::string_view> text(ZarStunAttribute type) const;
  std::optional<std::uint32_t> number32(ZarStunAttribute type) const;
  std::optional<std::uint64_t> number64(ZarStunAttribute type) const;
  std::optional<ZarHostAndPort> address(ZarStunAttribute type) const;
  std::optional<int> error() const;

  bool isResponse() const { return kind == ZarStunClass::Success || kind == ZarStunClass::Error; }
};

/// Tells STUN from media on a shared port, by the first bytes.
bool ZarStunLooksLikeMessage(ZarByteView bytes);

/// With a fingerprint, and signed unless the key is empty. The short-term key is the password itself.
ZarBytes ZarStunWrite(const ZarStunMessage& message, ZarByteView key = {});

/// Nothing when a length or the fingerprint is wrong. What follows the signature, and so isn't covered, is left out.
std::optional<ZarStunMessage> ZarStunRead(ZarByteView bytes);

bool ZarStunIsSignedBy(ZarByteView bytes, ZarByteView key);

ZarSecretBytes ZarStunLongTermKey(std::string_view user, std::string_view realm, std::string_view password);

/// A numeric address in the form that sockets and messages give it. Nothing for a name.
std::optional<std::string> ZarNumericHost(const std::string& host);

/// A request over datagrams is sent seven times, and given up after 39.5 s (section 7.2.1).
inline constexpr unsigned kZarStunTransmissions = 7;

/// How long to wait for an answer after the `sent`th transmission, counted from 1.
constexpr std::chrono::milliseconds ZarStunPatience(unsigned sent) {
  constexpr std::chrono::milliseconds kFirst(500);
  return sent < kZarStunTransmissions ? kFirst * (1 << (sent - 1)) : kFirst * 16;
}
