#include "zar/ice/stun.h"

#include <arpa/inet.h>

#include <algorithm>

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <zlib.h>

#include "base/bytes/bigendian.h"
#include "base/bytes/random.h"

using Attribute = ZarStunAttribute;

namespace {

constexpr std::uint32_t kCookie = 0x2112A442, kFingerprintMask = 0x5354554E;
constexpr std::uint16_t kClassBits = 0x110;
constexpr std::size_t kAttributeHeaderSize = 4, kSignatureSize = 20, kFingerprintSize = 4;
constexpr std::size_t kMostAttributes = 64;
constexpr std::uint8_t kIpv4 = 1, kIpv6 = 2;

using Signature = std::array<std::uint8_t, kSignatureSize>;

std::size_t padding(std::size_t size) { return -size % 4; }

/// Signature and fingerprint each cover what is before them, under a header whose length ends with them.
void setLength(ZarBytes& message, std::size_t nextValueSize) {
  const std::size_t length = message.size() - kZarStunHeaderSize + kAttributeHeaderSize + nextValueSize;
  ZarStoreBigEndian(&message[2], static_cast<std::uint16_t>(length));
}

std::optional<Signature> sign(ZarBytes& before, ZarByteView key) {
  setLength(before, kSignatureSize);
  Signature signature;
  if (!HMAC(EVP_sha1(), key.data(), static_cast<int>(key.size()), before.data(), before.size(), signature.data(),
            nullptr))
    return std::nullopt;
  return signature;
}

std::uint32_t fingerprint(ZarByteView before) {
  return static_cast<std::uint32_t>(crc32_z(0, before.data(), before.size())) ^ kFingerprintMask;
}

void writeAttribute(ZarBytes& out, Attribute type, ZarByteView value) {
  ZarByteWriter(out).u16(static_cast<std::uint16_t>(type)).u16(static_cast<std::uint16_t>(value.size())).append(value);
  out.resize(out.size() + padding(value.size()));
}

/// Calls `visit(type, value, all before the attribute)` until it gives false. False then, or when a length is wrong.
template <class Visit>
bool forEachAttribute(ZarByteView bytes, Visit visit) {
  if (!ZarStunLooksLikeMessage(bytes) ||
      ZarLoadBigEndian<std::uint16_t>(&bytes[2]) != bytes.size() - kZarStunHeaderSize)
    return false;
  for (ZarByteReader reader(bytes.subspan(kZarStunHeaderSize)); !reader.rest().empty();) {
    const ZarByteView before = bytes.first(bytes.size() - reader.rest().size());
    const Attribute type{reader.u16()};
    const ZarByteView value = reader.take(reader.u16());
    reader.take(padding(value.size()));
    if (!reader.ok() || !visit(type, value, before)) return false;
  }
  return true;
}

/// XORs the port and host of an address attribute, so that no NAT rewrites them. Doing it again undoes it.
void mask(ZarBytes& value, const ZarStunTransactionId& id) {
  ZarBytes pattern;
  ZarByteWriter(pattern).u16(0).u16(kCookie >> 16).u32(kCookie).append(id);
  for (std::size_t i = 0; i < std::min(value.size(), pattern.size()); ++i) value[i] ^= pattern[i];
}

/// Empty for a name.
ZarBytes hostBytes(const std::string& host) {
  ZarBytes bytes(sizeof(in6_addr));
  if (inet_pton(AF_INET6, host.c_str(), bytes.data()) == 1) return bytes;
  bytes.resize(inet_pton(AF_INET, host.c_str(), bytes.data()) == 1 ? sizeof(in_addr) : 0);
  return bytes;
}

std::string hostText(ZarByteView bytes) {
  char text[INET6_ADDRSTRLEN] = "";
  inet_ntop(bytes.size() == sizeof(in_addr) ? AF_INET : AF_INET6, bytes.data(), text, sizeof text);
  return text;
}

template <class Number>
std::optional<Number> numberOf(std::optional<ZarByteView> value) {
  if (!value || value->size() != sizeof(Number)) return std::nullopt;
  return ZarLoadBigEndian<Number>(value->data());
}

template <class Number>
std::array<std::uint8_t, sizeof(Number)> bytesOf(Number number) {
  std::array<std::uint8_t, sizeof(Number)> bytes;
  ZarStoreBigEndian(bytes.data(), number);
  return bytes;
}

}  // namespace

ZarStunTransactionId ZarStunTransactionIdGenerate() {
  ZarStunTransactionId id;
  ZarRandomFill(id);
  return id;
}

ZarStunMessage& ZarStunMessage::add(Attribute type, ZarByteView value) {
  attributes.emplace_back(type, ZarBytes(value.begin(), value.end()));
  return *this;
}

ZarStunMessage& ZarStunMessage::addText(Attribute type, std::string_view text) { return add(type, ZarAsBytes(text)); }
ZarStunMessage& ZarStunMessage::add32(Attribute type, std::uint32_t number) { return add(type, bytesOf(number)); }
ZarStunMessage& ZarStunMessage::add64(Attribute type, std::uint64_t number) { return add(type, bytesOf(number)); }

ZarStunMessage& ZarStunMessage::addAddress(Attribute type, const ZarHostAndPort& address) {
  const ZarBytes host = hostBytes(address.host);
  if (host.empty()) return *this;
  ZarBytes value;
  ZarByteWriter(value).u16(host.size() == sizeof(in_addr) ? kIpv4 : kIpv6).u16(address.port).append(host);
  if (type != Attribute::MappedAddress) mask(value, id);
  return add(type, value);
}

ZarStunMessage& ZarStunMessage::addError(int code, std::string_view reason) {
  ZarBytes value;
  ZarByteWriter(value).u24(code / 100).u8(static_cast<std::uint8_t>(code % 100)).append(ZarAsBytes(reason));
  return add(Attribute::ErrorCode, value);
}

std::optional<ZarByteView> ZarStunMessage::find(Attribute type) const {
  for (const auto& [candidate, value] : attributes)
    if (candidate == type) return value;
  return std::nullopt;
}

std::optional<std::string_view> ZarStunMessage::text(Attribute type) const {
  const auto value = find(type);
  return value ? std::optional(ZarAsText(*value)) : std::nullopt;
}

std::optional<std::uint32_t> ZarStunMessage::number32(Attribute type) const {
  return numberOf<std::uint32_t>(find(type));
}

std::optional<std::uint64_t> ZarStunMessage::number64(Attribute type) const {
  return numberOf<std::uint64_t>(find(type));
}

std::optional<ZarHostAndPort> ZarStunMessage::address(Attribute type) const {
  const auto found = find(type);
  if (!found) return std::nullopt;
  ZarBytes value(found->begin(), found->end());
  if (type != Attribute::MappedAddress) mask(value, id);
  ZarByteReader reader(value);
  const auto family = static_cast<std::uint8_t>(reader.u16());
  const std::uint16_t port = reader.u16();
  const ZarByteView host = reader.take(family == kIpv4 ? sizeof(in_addr) : sizeof(in6_addr));
  if (!reader.ok() || !reader.rest().empty() || (family != kIpv4 && family != kIpv6)) return std::nullopt;
  return ZarHostAndPort{hostText(host), port};
}

std::optional<int> ZarStunMessage::error() const {
  const auto value = find(Attribute::ErrorCode);
  if (!value || value->size() < 4) return std::nullopt;
  return ((*value)[2] & 7) * 100 + (*value)[3];
}

bool ZarStunLooksLikeMessage(ZarByteView bytes) {
  return bytes.size() >= kZarStunHeaderSize && bytes[0] < 4 && ZarLoadBigEndian<std::uint32_t>(&bytes[4]) == kCookie;
}

ZarBytes ZarStunWrite(const ZarStunMessage& message, ZarByteView key) {
  ZarBytes out;
  ZarByteWriter(out)
      .u16(static_cast<std::uint16_t>(message.kind) | static_cast<std::uint16_t>(message.method))
      .u16(0)
      .u32(kCookie)
      .append(message.id);
  for (const auto& [type, value] : message.attributes) writeAttribute(out, type, value);
  if (const auto signature = key.empty() ? std::nullopt : sign(out, key))
    writeAttribute(out, Attribute::MessageIntegrity, *signature);
  setLength(out, kFingerprintSize);
  writeAttribute(out, Attribute::Fingerprint, bytesOf(fingerprint(out)));
  return out;
}

std::optional<ZarStunMessage> ZarStunRead(ZarByteView bytes) {
  ZarStunMessage message;
  bool sealed = false;
  const bool sound = forEachAttribute(bytes, [&](Attribute type, ZarByteView value, ZarByteView before) {
    if (type == Attribute::Fingerprint) return numberOf<std::uint32_t>(value) == fingerprint(before);
    sealed = sealed || type == Attribute::MessageIntegrity;
    if (!sealed) message.add(type, value);
    return message.attributes.size() <= kMostAttributes;
  });
  if (!sound) return std::nullopt;
  const auto type = ZarLoadBigEndian<std::uint16_t>(bytes.data());
  message.kind = static_cast<ZarStunClass>(type & kClassBits);
  message.method = static_cast<ZarStunMethod>(type & ~kClassBits);
  std::ranges::copy(bytes.first(kZarStunHeaderSize).last(message.id.size()), message.id.begin());
  return message;
}

bool ZarStunIsSignedBy(ZarByteView bytes, ZarByteView key) {
  bool matches = false;
  forEachAttribute(bytes, [&](Attribute type, ZarByteView value, ZarByteView before) {
    if (type != Attribute::MessageIntegrity) return true;
    ZarBytes covered(before.begin(), before.end());
    const auto expected = key.empty() ? std::nullopt : sign(covered, key);
    matches =
        expected && value.size() == kSignatureSize && CRYPTO_memcmp(value.data(), expected->data(), value.size()) == 0;
    return false;
  });
  return matches;
}

ZarSecretBytes ZarStunLongTermKey(std::string_view user, std::string_view realm, std::string_view password) {
  ZarSecretText text;
  text.reserve(user.size() + realm.size() + password.size() + 2);
  text.append(user).append(":").append(realm).append(":").append(password);
  ZarSecretBytes key(EVP_MAX_MD_SIZE);
  unsigned size = 0;
  EVP_Digest(text.data(), text.size(), key.data(), &size, EVP_md5(), nullptr);
  key.resize(size);
  return key;
}

std::optional<std::string> ZarNumericHost(const std::string& host) {
  const ZarBytes bytes = hostBytes(host);
  return bytes.empty() ? std::nullopt : std::optional(hostText(bytes));
}
