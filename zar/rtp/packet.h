// An RTP packet (RFC 3550, section 5.1).
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "base/bytes/bytes.h"

/// Shared between the encoder, the cache and the queue, so that nobody copies it.
using ZarPayload = std::shared_ptr<const ZarBytes>;

inline ZarPayload ZarPayloadConstruct(ZarBytes bytes) { return std::make_shared<const ZarBytes>(std::move(bytes)); }
inline ZarPayload ZarPayloadCopy(ZarByteView bytes) {
  return std::make_shared<const ZarBytes>(bytes.begin(), bytes.end());
}

inline constexpr std::size_t kZarRtpFixedHeaderSize = 12;
inline constexpr std::uint16_t kZarRtpOneByteProfile = 0xBEDE;  ///< RFC 5285

struct ZarRtpExtension {
  std::uint16_t profile = kZarRtpOneByteProfile;
  ZarBytes bytes{};  ///< filled up with zeros to whole words on the wire

  bool operator==(const ZarRtpExtension&) const = default;
};

struct ZarRtpHeader {
  bool marker = false;
  std::uint8_t payloadType{};
  std::uint16_t sequence{};
  std::uint32_t timestamp{};
  std::uint32_t ssrc{};
  std::vector<std::uint32_t> csrcs{};  ///< the first 15 travel
  std::optional<ZarRtpExtension> extension{};

  bool operator==(const ZarRtpHeader&) const = default;
};

struct ZarRtpPacket {
  ZarRtpHeader header{};
  ZarPayload payload{};  ///< null counts as empty

  ZarByteView bytes() const { return payload ? ZarByteView(*payload) : ZarByteView(); }
};

/// On the wire.
std::size_t ZarRtpHeaderSize(const ZarRtpHeader& header);
std::size_t ZarRtpPacketSize(const ZarRtpPacket& packet);

/// Appends to `out`.
void ZarRtpHeaderWrite(const ZarRtpHeader& header, ZarBytes& out);

/// Nothing unless it is version 2 and all its lengths fit. Padding is taken off; the payload is never null.
std::optional<ZarRtpPacket> ZarRtpPacketRead(ZarByteView bytes);

/// How far `sequence` lies after `other`, the short way round; negative when it lies before.
constexpr int ZarRtpSequenceDistance(std::uint16_t sequence, std::uint16_t other) {
  return static_cast<std::int16_t>(sequence - other);
}

/// The number without wrap that ends in `sequence` and is nearest to `near`.
constexpr std::int64_t ZarRtpSequenceExtend(std::uint16_t sequence, std::int64_t near) {
  return near + ZarRtpSequenceDistance(sequence, static_cast<std::uint16_t>(near));
}

// ---- Called by tests alone ----

ZarBytes ZarRtpPacketWrite(const ZarRtpPacket& packet);
