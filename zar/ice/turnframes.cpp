#include "zar/ice/turnframes.h"

#include "base/bytes/bigendian.h"
#include "zar/ice/stun.h"

namespace {

constexpr std::size_t kChannelHeaderSize = 4;

}  // namespace

std::array<std::uint8_t, 4> ZarTurnChannelHeader(std::uint16_t channel, std::uint16_t size) {
  std::array<std::uint8_t, kChannelHeaderSize> header;
  ZarStoreBigEndian(header.data(), std::uint32_t{channel} << 16 | size);
  return header;
}

std::optional<ZarTurnChannelData> ZarTurnChannelDataRead(ZarByteView message) {
  ZarByteReader reader(message);
  const std::uint16_t channel = reader.u16();
  const ZarByteView data = reader.take(reader.u16());
  if (!reader.ok() || channel < kZarTurnFirstChannel || channel > kZarTurnLastChannel) return std::nullopt;
  return ZarTurnChannelData{channel, data};
}

bool ZarTurnDeframer::feed(ZarByteView bytes, const std::function<void(ZarByteView)>& found) {
  if (broken_) return false;
  ZarBytes joined;
  if (!begun_.empty()) {
    joined.swap(begun_);
    ZarByteWriter(joined).append(bytes);
    bytes = joined;
  }
  while (bytes.size() >= kChannelHeaderSize) {
    ZarByteReader reader(bytes);
    const std::uint16_t type = reader.u16();
    const std::size_t length = reader.u16();
    broken_ = type > kZarTurnLastChannel;
    if (broken_) return false;
    const std::size_t size =
        (type < kZarTurnFirstChannel ? kZarStunHeaderSize : kChannelHeaderSize) + (length + 3) / 4 * 4;
    if (bytes.size() < size) break;
    found(bytes.first(size));
    bytes = bytes.subspan(size);
  }
  begun_.assign(bytes.begin(), bytes.end());
  return true;
}
