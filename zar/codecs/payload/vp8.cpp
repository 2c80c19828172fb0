#include "base/bytes/bigendian.h"
#include "zar/codecs/payload/videoformat.h"

namespace {

constexpr std::uint8_t kExtended = 0x80, kStart = 0x10, kPartition = 0x07;                      // the first byte
constexpr std::uint8_t kHasPictureId = 0x80, kHasBaseIndex = 0x40, kHasLayerOrKeyIndex = 0x30;  // the second
constexpr std::uint8_t kInterFrame = 0x01;  // the frame's own first byte
constexpr std::size_t kDescriptorSize = 4;

std::vector<ZarBytes> split(const ZarCodedFrame& frame, std::size_t limit) {
  std::vector<ZarBytes> payloads;
  for (const ZarByteView part : ZarSplitEvenly(frame.bytes, limit - kDescriptorSize)) {
    const std::uint8_t flags = kExtended | (payloads.empty() ? kStart : 0);
    ZarBytes& payload = payloads.emplace_back();
    payload.reserve(kDescriptorSize + part.size());
    ZarByteWriter(payload).u8(flags).u8(kHasPictureId).u16(kZarLongPictureId | frame.pictureId).append(part);
  }
  return payloads;
}

std::optional<ZarDescribedPayload> read(ZarByteView payload) {
  ZarByteReader reader(payload);
  const std::uint8_t flags = reader.u8();
  const std::uint8_t fields = flags & kExtended ? reader.u8() : 0;
  ZarDescribedPayload described{.begins = (flags & (kStart | kPartition)) == kStart};
  if (fields & kHasPictureId) described.piece.pictureId = ZarReadPictureId(reader);
  if (fields & kHasBaseIndex) reader.u8();
  if (fields & kHasLayerOrKeyIndex) reader.u8();
  described.data = reader.rest();
  if (described.data.empty()) return std::nullopt;
  described.piece.opensKey = described.piece.holdsKey = described.begins && !(described.data[0] & kInterFrame);
  return described;
}

std::optional<ZarVideoPiece> inspect(ZarByteView payload) {
  const auto described = read(payload);
  return described ? std::optional(described->piece) : std::nullopt;
}

}  // namespace

const ZarVideoPayloadFormat kZarVp8Payload{split, inspect, [](auto parts) { return ZarJoinDescribed(parts, read); },
                                           ZarFillWithZeros};
