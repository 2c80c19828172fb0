#include "base/bytes/bigendian.h"
#include "zar/codecs/payload/videoformat.h"

namespace {

constexpr std::uint8_t kHasPictureId = 0x80, kPredicted = 0x40, kHasLayers = 0x20, kFlexible = 0x10;
constexpr std::uint8_t kBegins = 0x08, kEnds = 0x04, kHasStructure = 0x02;
constexpr std::uint8_t kHasSizes = 0x10, kHasGroup = 0x08;  // the scalability structure's first byte
constexpr std::uint8_t kSpatialLayer = 0x0E, kAnotherReference = 0x01;
constexpr int kMostReferences = 3;
constexpr std::size_t kLargestDescriptor = 8;

std::vector<ZarBytes> split(const ZarCodedFrame& frame, std::size_t limit) {
  const std::vector<ZarByteView> parts = ZarSplitEvenly(frame.bytes, limit - kLargestDescriptor);
  std::vector<ZarBytes> payloads(parts.size());
  for (std::size_t i = 0; i < parts.size(); ++i) {
    const bool namesSize = frame.key && i == 0;
    payloads[i].reserve(kLargestDescriptor + parts[i].size());
    ZarByteWriter writer(payloads[i]);
    writer
        .u8(kHasPictureId | (frame.key ? 0 : kPredicted) | (i == 0 ? kBegins : 0) |
            (i + 1 == parts.size() ? kEnds : 0) | (namesSize ? kHasStructure : 0))
        .u16(kZarLongPictureId | frame.pictureId);
    if (namesSize)
      writer.u8(kHasSizes)
          .u16(static_cast<std::uint16_t>(frame.size.width))
          .u16(static_cast<std::uint16_t>(frame.size.height));
    writer.append(parts[i]);
  }
  return payloads;
}

void skipStructure(ZarByteReader& reader) {
  const std::uint8_t flags = reader.u8();
  const std::size_t layers = (flags >> 5) + 1u;
  if (flags & kHasSizes) reader.take(4 * layers);
  for (int pictures = flags & kHasGroup ? reader.u8() : 0; pictures > 0; --pictures) reader.take(reader.u8() >> 2 & 3);
}

std::optional<ZarDescribedPayload> read(ZarByteView payload) {
  ZarByteReader reader(payload);
  const std::uint8_t flags = reader.u8();
  ZarDescribedPayload described{.begins = (flags & kBegins) != 0};
  if (flags & kHasPictureId) described.piece.pictureId = ZarReadPictureId(reader);
  const std::uint8_t layers = flags & kHasLayers ? reader.u8() : 0;
  if ((flags & kHasLayers) && !(flags & kFlexible)) reader.u8();
  if ((flags & kFlexible) && (flags & kPredicted))
    for (int references = 1; (reader.u8() & kAnotherReference) && references < kMostReferences;) ++references;
  if (flags & kHasStructure) skipStructure(reader);
  described.data = reader.rest();
  if (described.data.empty()) return std::nullopt;
  described.piece.opensKey = described.piece.holdsKey =
      described.begins && !(flags & kPredicted) && !(layers & kSpatialLayer);
  return described;
}

std::optional<ZarVideoPiece> inspect(ZarByteView payload) {
  const auto described = read(payload);
  return described ? std::optional(described->piece) : std::nullopt;
}

}  // namespace

const ZarVideoPayloadFormat kZarVp9Payload{split, inspect, [](auto parts) { return ZarJoinDescribed(parts, read); },
                                           ZarFillWithZeros};
