#include "platform/codecs/h264syntax.h"

#include <string.h>

#include <algorithm>
#include <array>

namespace {

constexpr std::array<std::uint8_t, 3> kStartCode{0, 0, 1};
constexpr std::array kProfilesWithChromaFormat{100u, 110u, 122u, 244u, 44u,  83u, 86u,
                                               118u, 128u, 138u, 139u, 134u, 135u};

/// Past the end it gives zeros and stays failed.
class BitReader {
 public:
  explicit BitReader(ZarH264Unit bytes) : bytes_(bytes) {}

  std::uint32_t bits(int count) {
    std::uint32_t value = 0;
    while (count-- > 0) value = value << 1 | bit();
    return value;
  }

  /// Exp-Golomb, section 9.1.
  std::uint32_t number() {
    int zeros = 0;
    while (ok_ && bit() == 0) ok_ = ok_ && ++zeros < 32;
    return ok_ ? (1u << zeros) - 1 + bits(zeros) : 0;
  }

  bool ok() const { return ok_; }

 private:
  unsigned bit() {
    // Skips an emulation prevention byte: a 3 after two zeros, which keeps start codes out of the unit.
    if (const std::size_t at = position_ / 8;
        position_ % 8 == 0 && at >= 2 && at < bytes_.size() && bytes_[at] == 3 && !bytes_[at - 1] && !bytes_[at - 2])
      position_ += 8;
    ok_ = ok_ && position_ / 8 < bytes_.size();
    if (!ok_) return 0;
    const std::size_t position = position_++;
    return bytes_[position / 8] >> (7 - position % 8) & 1;
  }

  const ZarH264Unit bytes_;
  std::size_t position_ = 0;
  bool ok_ = true;
};

void skipScalingList(BitReader& reader, int size) {
  for (std::uint8_t scale = 8; size > 0 && scale != 0; --size) {
    const std::uint32_t code = reader.number();
    scale = static_cast<std::uint8_t>(code % 2 ? scale + (code + 1) / 2 : scale - code / 2);
  }
}

void skipChromaFormat(BitReader& reader) {
  const bool isFullColour = reader.number() == 3;
  if (isFullColour) reader.bits(1);
  reader.number();  // bit depths
  reader.number();
  reader.bits(1);
  if (!reader.bits(1)) return;
  for (int list = 0; list < (isFullColour ? 12 : 8); ++list)
    if (reader.bits(1)) skipScalingList(reader, list < 6 ? 16 : 64);
}

void skipPictureOrder(BitReader& reader) {
  const std::uint32_t type = reader.number();
  if (type == 0) reader.number();
  if (type != 1) return;
  reader.bits(1);
  reader.number();
  reader.number();
  for (std::uint32_t offsets = reader.number(); offsets > 0 && reader.ok(); --offsets) reader.number();
}

}  // namespace

std::vector<ZarH264Unit> ZarH264SplitUnits(std::span<const std::uint8_t> stream) {
  const auto nextCode = [](ZarH264Unit bytes) -> std::size_t {
    const void* found =
        bytes.empty() ? nullptr : memmem(bytes.data(), bytes.size(), kStartCode.data(), kStartCode.size());
    return found ? static_cast<const std::uint8_t*>(found) - bytes.data() : bytes.size();
  };
  std::vector<ZarH264Unit> units;
  for (stream = stream.subspan(nextCode(stream)); !stream.empty();) {
    stream = stream.subspan(kStartCode.size());
    ZarH264Unit unit = stream.first(nextCode(stream));
    stream = stream.subspan(unit.size());
    while (!unit.empty() && unit.back() == 0) unit = unit.first(unit.size() - 1);
    if (!unit.empty()) units.push_back(unit);
  }
  return units;
}

// A slice begins with the number of its first macroblock, and 0 is a single set bit there.
std::optional<ZarH264Slice> ZarH264ReadSlice(ZarH264Unit unit) {
  constexpr std::uint8_t kZero = 0x80, kLayer = 0x7F;
  constexpr std::size_t kLayerAt = 2, kExtendedHeaderSize = 4;
  const std::uint8_t type = ZarH264UnitType(unit[0]);
  const bool isLayered = type == kZarH264LayerSlice;
  if (type != kZarH264DeltaSlice && type != kZarH264KeySlice && !isLayered) return std::nullopt;
  const std::size_t headerSize = isLayered ? kExtendedHeaderSize : 1;
  if (unit.size() <= headerSize) return std::nullopt;
  return ZarH264Slice{isLayered ? unit[kLayerAt] & kLayer : 0u, (unit[headerSize] & kZero) != 0};
}

// Section 7.3.2.1.1.
std::optional<ZarVideoSize> ZarH264CodedSize(ZarH264Unit parameters) {
  constexpr std::uint32_t kMacroblock = 16, kAbsurd = 1 << 16;
  BitReader reader(parameters);
  reader.bits(8);
  const std::uint32_t profile = reader.bits(8);
  reader.bits(16);  // constraints and level
  reader.number();  // its id
  if (std::ranges::count(kProfilesWithChromaFormat, profile)) skipChromaFormat(reader);
  reader.number();  // the length of frame numbers
  skipPictureOrder(reader);
  reader.number();  // reference frames
  reader.bits(1);
  const std::uint32_t across = reader.number(), down = reader.number();
  const std::uint32_t fields = reader.bits(1) ? 1 : 2;
  if (!reader.ok() || across >= kAbsurd || down >= kAbsurd) return std::nullopt;
  return ZarVideoSize{(across + 1) * kMacroblock, (down + 1) * kMacroblock * fields};
}
