// Opus, by libopus.

#include <algorithm>

#include <opus/opus.h>

#include "platform/codecs/audiocodec.h"

namespace {

class Compressor final : public ZarSoundCompressor {
 public:
  Compressor(OpusEncoder* encoder, std::uint32_t channels)
      : encoder_(encoder, opus_encoder_destroy), channels_(channels) {
    opus_encoder_ctl(encoder, OPUS_SET_INBAND_FEC(1));  // it acts once there is loss to expect
  }

  void tune(std::uint32_t bitsPerSecond, unsigned lossPercent) override {
    opus_encoder_ctl(encoder_.get(), OPUS_SET_BITRATE(static_cast<opus_int32>(bitsPerSecond)));
    opus_encoder_ctl(encoder_.get(), OPUS_SET_PACKET_LOSS_PERC(static_cast<opus_int32>(std::min(lossPercent, 100u))));
  }

  std::size_t compress(std::span<const float> samples, std::span<std::uint8_t> out) override {
    return std::max(0, opus_encode_float(encoder_.get(), samples.data(), static_cast<int>(samples.size() / channels_),
                                         out.data(), static_cast<opus_int32>(out.size())));
  }

 private:
  const std::unique_ptr<OpusEncoder, void (*)(OpusEncoder*)> encoder_;
  const std::uint32_t channels_;
};

class Decompressor final : public ZarSoundDecompressor {
 public:
  Decompressor(OpusDecoder* decoder, const ZarAudioFormat& format)
      : decoder_(decoder, opus_decoder_destroy), format_(format) {}

  std::vector<std::int16_t> decompress(std::span<const std::uint8_t> packet) override {
    if (packet.empty()) return {};
    const int length =
        opus_decoder_get_nb_samples(decoder_.get(), packet.data(), static_cast<opus_int32>(packet.size()));
    return length > 0 ? decode(packet, length, false) : std::vector<std::int16_t>();
  }

  std::vector<std::int16_t> conceal(std::size_t length, std::span<const std::uint8_t> following) override {
    const std::size_t shortest = format_.samplesIn(std::chrono::microseconds(2500));
    if (length < shortest) return {};
    return decode(following, length - length % shortest, !following.empty());
  }

 private:
  std::vector<std::int16_t> decode(std::span<const std::uint8_t> packet, std::size_t length, bool fromCopy) {
    std::vector<std::int16_t> samples(length * format_.channels);
    const int decoded = opus_decode(decoder_.get(), packet.data(), static_cast<opus_int32>(packet.size()),
                                    samples.data(), static_cast<int>(length), fromCopy);
    samples.resize(std::max(decoded, 0) * format_.channels);
    return samples;
  }

  const std::unique_ptr<OpusDecoder, void (*)(OpusDecoder*)> decoder_;
  const ZarAudioFormat format_;
};

}  // namespace

std::unique_ptr<ZarSoundCompressor> ZarOpusCompressor(const ZarAudioFormat& format) {
  OpusEncoder* encoder =
      opus_encoder_create(static_cast<opus_int32>(format.sampleRate), static_cast<int>(format.channels),
                          format.channels > 1 ? OPUS_APPLICATION_AUDIO : OPUS_APPLICATION_VOIP, nullptr);
  return encoder ? std::make_unique<Compressor>(encoder, format.channels) : nullptr;
}

std::unique_ptr<ZarSoundDecompressor> ZarOpusDecompressor(const ZarAudioFormat& format) {
  OpusDecoder* decoder =
      opus_decoder_create(static_cast<opus_int32>(format.sampleRate), static_cast<int>(format.channels), nullptr);
  return decoder ? std::make_unique<Decompressor>(decoder, format) : nullptr;
}
