#include "zar/codecs/payload/red.h"

#include "base/bytes/bigendian.h"

namespace {

constexpr std::uint8_t kAnotherFollows = 0x80, kPayloadType = 0x7F;
constexpr int kLengthBits = 10;
constexpr std::uint32_t kLongest = (1 << kLengthBits) - 1, kOldest = (1 << 14) - 1;
constexpr std::size_t kMostBlocks = 32;

}  // namespace

ZarBytes ZarRedWrite(std::span<const ZarRedBlock> blocks) {
  ZarBytes headers, bodies;
  for (const ZarRedBlock& block : blocks.first(blocks.size() - 1)) {
    if (block.age > kOldest || block.bytes.size() > kLongest) continue;
    ZarByteWriter(headers)
        .u8(kAnotherFollows | block.payloadType)
        .u24(block.age << kLengthBits | static_cast<std::uint32_t>(block.bytes.size()));
    ZarByteWriter(bodies).append(block.bytes);
  }
  ZarByteWriter(headers).u8(blocks.back().payloadType & kPayloadType).append(bodies).append(blocks.back().bytes);
  return headers;
}

std::optional<std::vector<ZarRedBlock>> ZarRedRead(ZarByteView payload) {
  ZarByteReader reader(payload);
  std::vector<ZarRedBlock> blocks;
  std::vector<std::size_t> lengths;
  std::uint8_t type = reader.u8();
  for (; type & kAnotherFollows; type = reader.u8()) {
    if (blocks.size() == kMostBlocks) return std::nullopt;
    const std::uint32_t ageAndLength = reader.u24();
    blocks.push_back({static_cast<std::uint8_t>(type & kPayloadType), ageAndLength >> kLengthBits});
    lengths.push_back(ageAndLength & kLongest);
  }
  for (std::size_t i = 0; i < blocks.size(); ++i) blocks[i].bytes = reader.take(lengths[i]);
  blocks.push_back({type, 0, reader.rest()});
  return reader.ok() ? std::optional(std::move(blocks)) : std::nullopt;
}
