// G.711 µ-law: a sign, three bits of exponent and four of mantissa, all inverted.

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "platform/codecs/audiocodec.h"

namespace {

constexpr int kBias = 0x84, kLoudest = 32635, kSign = 0x80;

std::uint8_t compand(float value) {
  const int sample = ZarSampleToInt16(value);
  const auto magnitude = static_cast<unsigned>(std::min(std::abs(sample), kLoudest) + kBias);
  const int exponent = static_cast<int>(std::bit_width(magnitude)) - 8;
  return static_cast<std::uint8_t>(~((sample < 0 ? kSign : 0) | exponent << 4 | (magnitude >> (exponent + 3) & 0x0F)));
}

std::int16_t expand(std::uint8_t inverted) {
  const int code = ~inverted;
  const int magnitude = ((((code & 0x0F) << 3) + kBias) << (code >> 4 & 7)) - kBias;
  return static_cast<std::int16_t>(code & kSign ? -magnitude : magnitude);
}

class Compressor final : public ZarSoundCompressor {
 public:
  std::size_t compress(std::span<const float> samples, std::span<std::uint8_t> out) override {
    if (samples.size() > out.size()) return 0;
    std::ranges::transform(samples, out.begin(), compand);
    return samples.size();
  }
};

class Decompressor final : public ZarSoundDecompressor {
 public:
  explicit Decompressor(const ZarAudioFormat& format) : longest_(format.samplesIn(kZarLongestAudioPacket)) {}

  std::vector<std::int16_t> decompress(std::span<const std::uint8_t> packet) override {
    if (packet.empty() || packet.size() > longest_) return {};
    last_.resize(packet.size());
    std::ranges::transform(packet, last_.begin(), expand);
    return last_;
  }

  /// Plays the last packet backwards and forwards, which leaves no step between them, and lets it fade.
  std::vector<std::int16_t> conceal(std::size_t length, std::span<const std::uint8_t>) override {
    std::ranges::reverse(last_);
    last_.resize(length);
    for (std::size_t i = 0; i < length; ++i)
      last_[i] = static_cast<std::int16_t>(last_[i] * (1 - 0.5 * static_cast<double>(i) / static_cast<double>(length)));
    return last_;
  }

 private:
  const std::size_t longest_;
  std::vector<std::int16_t> last_;
};

}  // namespace

std::unique_ptr<ZarSoundCompressor> ZarPcmuCompressor(const ZarAudioFormat&) { return std::make_unique<Compressor>(); }

std::unique_ptr<ZarSoundDecompressor> ZarPcmuDecompressor(const ZarAudioFormat& format) {
  return std::make_unique<Decompressor>(format);
}
