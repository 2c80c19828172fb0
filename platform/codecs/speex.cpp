// Speex, by libspeex. A frame lasts 20 ms, and a packet may hold several (RFC 5574).

#include <algorithm>

#include <speex/speex.h>

#include "platform/codecs/audiocodec.h"

namespace {

constexpr std::chrono::milliseconds kFrame{20};
constexpr int kShortestFrameBits = 5;

using State = std::unique_ptr<void, void (*)(void*)>;

const SpeexMode* modeOf(const ZarAudioFormat& format) {
  return speex_lib_get_mode(format.sampleRate == 32000 ? SPEEX_MODEID_UWB : SPEEX_MODEID_WB);
}

class Compressor final : public ZarSoundCompressor {
 public:
  explicit Compressor(State state) : state_(std::move(state)) {
    int quality = 8;  // 27.8 kbit/s at 16 kHz, 29.6 at 32
    speex_encoder_ctl(state_.get(), SPEEX_SET_QUALITY, &quality);
  }

  std::size_t compress(std::span<const float> samples, std::span<std::uint8_t> out) override {
    std::vector<std::int16_t> narrowed(samples.size());
    std::ranges::transform(samples, narrowed.begin(), ZarSampleToInt16);
    SpeexBits bits;
    speex_bits_init_buffer(&bits, out.data(), static_cast<int>(out.size()));
    speex_encode_int(state_.get(), narrowed.data(), &bits);
    speex_bits_insert_terminator(&bits);
    return speex_bits_nbytes(&bits);
  }

 private:
  const State state_;
};

class Decompressor final : public ZarSoundDecompressor {
 public:
  Decompressor(State state, const ZarAudioFormat& format)
      : state_(std::move(state)),
        frame_(format.samplesIn(kFrame)),
        longest_(format.samplesIn(kZarLongestAudioPacket)) {}

  std::vector<std::int16_t> decompress(std::span<const std::uint8_t> packet) override {
    SpeexBits bits;
    speex_bits_set_bit_buffer(&bits, const_cast<std::uint8_t*>(packet.data()), static_cast<int>(packet.size()));
    std::vector<std::int16_t> samples;
    while (samples.size() < longest_ && speex_bits_remaining(&bits) >= kShortestFrameBits && append(&bits, samples)) {
    }
    return samples;
  }

  std::vector<std::int16_t> conceal(std::size_t length, std::span<const std::uint8_t>) override {
    std::vector<std::int16_t> samples;
    while (samples.size() + frame_ <= length && append(nullptr, samples)) {
    }
    return samples;
  }

 private:
  /// One frame. False at the packet's padding, and for a frame that is broken or cut.
  bool append(SpeexBits* bits, std::vector<std::int16_t>& samples) {
    const std::size_t before = samples.size();
    samples.resize(before + frame_);
    const bool sound =
        speex_decode_int(state_.get(), bits, &samples[before]) == 0 && (!bits || speex_bits_remaining(bits) >= 0);
    if (!sound) samples.resize(before);
    return sound;
  }

  const State state_;
  const std::size_t frame_, longest_;
};

}  // namespace

std::unique_ptr<ZarSoundCompressor> ZarSpeexCompressor(const ZarAudioFormat& format) {
  State state(speex_encoder_init(modeOf(format)), speex_encoder_destroy);
  return state ? std::make_unique<Compressor>(std::move(state)) : nullptr;
}

std::unique_ptr<ZarSoundDecompressor> ZarSpeexDecompressor(const ZarAudioFormat& format) {
  State state(speex_decoder_init(modeOf(format)), speex_decoder_destroy);
  return state ? std::make_unique<Decompressor>(std::move(state), format) : nullptr;
}
