#include "zar/codecs/payload/videoformat.h"

#include "base/bytes/bigendian.h"

std::vector<ZarByteView> ZarSplitEvenly(ZarByteView bytes, std::size_t limit) {
  std::vector<ZarByteView> parts;
  for (std::size_t left = (bytes.size() + limit - 1) / limit; left > 0; --left) {
    parts.push_back(bytes.first((bytes.size() + left - 1) / left));
    bytes = bytes.subspan(parts.back().size());
  }
  return parts;
}

std::optional<ZarBytes> ZarJoinDescribed(std::span<const ZarByteView> payloads,
                                         std::optional<ZarDescribedPayload> (*read)(ZarByteView)) {
  ZarBytes frame;
  for (const ZarByteView payload : payloads) {
    const auto described = read(payload);
    if (!described || described->begins != frame.empty()) return std::nullopt;
    ZarByteWriter(frame).append(described->data);
  }
  return frame;
}

std::uint8_t ZarReadPictureId(ZarByteReader& reader) {
  const std::uint8_t first = reader.u8();
  return (first & kZarLongPictureId >> 8 ? reader.u8() : first) & 0x7F;
}
