#include "zar/rtp/rtx.h"

#include "base/bytes/bigendian.h"

ZarPayload ZarRtxWrap(const ZarRtpPacket& original) {
  ZarBytes out;
  out.reserve(sizeof original.header.sequence + original.bytes().size());
  ZarByteWriter(out).u16(original.header.sequence).append(original.bytes());
  return ZarPayloadConstruct(std::move(out));
}

std::optional<std::pair<std::uint16_t, ZarPayload>> ZarRtxUnwrap(const ZarPayload& payload) {
  if (!payload) return std::nullopt;
  ZarByteReader reader(*payload);
  const std::uint16_t sequence = reader.u16();
  if (!reader.ok()) return std::nullopt;
  return std::pair(sequence, ZarPayloadCopy(reader.rest()));
}
