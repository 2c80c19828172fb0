#include "zar/rtp/packet.h"

#include <algorithm>

#include "base/bytes/bigendian.h"

namespace {

constexpr std::uint8_t kVersionMask = 0xC0, kVersion = 0x80, kPadded = 0x20, kExtended = 0x10, kCountMask = 0x0F;
constexpr std::uint8_t kMarker = 0x80;

std::size_t csrcCount(const ZarRtpHeader& header) { return std::min<std::size_t>(header.csrcs.size(), kCountMask); }
std::size_t words(const ZarRtpExtension& extension) { return (extension.bytes.size() + 3) / 4; }

}  // namespace

std::size_t ZarRtpHeaderSize(const ZarRtpHeader& header) {
  return kZarRtpFixedHeaderSize + 4 * csrcCount(header) + (header.extension ? 4 + 4 * words(*header.extension) : 0);
}

std::size_t ZarRtpPacketSize(const ZarRtpPacket& packet) {
  return ZarRtpHeaderSize(packet.header) + packet.bytes().size();
}

void ZarRtpHeaderWrite(const ZarRtpHeader& header, ZarBytes& out) {
  const std::size_t end = out.size() + ZarRtpHeaderSize(header);
  ZarByteWriter writer(out);
  writer.u8(static_cast<std::uint8_t>(kVersion | (header.extension ? kExtended : 0) | csrcCount(header)))
      .u8((header.marker ? kMarker : 0) | (header.payloadType & ~kMarker))
      .u16(header.sequence)
      .u32(header.timestamp)
      .u32(header.ssrc);
  for (std::size_t i = 0; i < csrcCount(header); ++i) writer.u32(header.csrcs[i]);
  if (const auto& extension = header.extension)
    writer.u16(extension->profile).u16(static_cast<std::uint16_t>(words(*extension))).append(extension->bytes);
  out.resize(end);
}

ZarBytes ZarRtpPacketWrite(const ZarRtpPacket& packet) {
  ZarBytes out;
  out.reserve(ZarRtpPacketSize(packet));
  ZarRtpHeaderWrite(packet.header, out);
  ZarByteWriter(out).append(packet.bytes());
  return out;
}

std::optional<ZarRtpPacket> ZarRtpPacketRead(ZarByteView bytes) {
  ZarByteReader reader(bytes);
  const std::uint8_t flags = reader.u8(), type = reader.u8();
  ZarRtpHeader header{.marker = (type & kMarker) != 0,
                      .payloadType = static_cast<std::uint8_t>(type & ~kMarker),
                      .sequence = reader.u16(),
                      .timestamp = reader.u32(),
                      .ssrc = reader.u32()};
  header.csrcs.resize(flags & kCountMask);
  for (auto& csrc : header.csrcs) csrc = reader.u32();
  if (flags & kExtended) {
    const std::uint16_t profile = reader.u16();
    const ZarByteView block = reader.take(std::size_t{4} * reader.u16());
    header.extension = ZarRtpExtension{profile, {block.begin(), block.end()}};
  }
  if (!reader.ok() || (flags & kVersionMask) != kVersion) return std::nullopt;

  ZarByteView payload = reader.rest();
  if (flags & kPadded) {
    if (payload.empty() || payload.back() == 0 || payload.back() > payload.size()) return std::nullopt;
    payload = payload.first(payload.size() - payload.back());
  }
  return ZarRtpPacket{std::move(header), ZarPayloadCopy(payload)};
}
