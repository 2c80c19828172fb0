// A piece of sound, as microphones, codecs and speakers hand it to each other.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "platform/frames/fourcc.h"
#include "platform/frames/frametimes.h"

struct ZarAudioFormat {
  ZarFourCC sampleFormat = kZarInt16;  ///< or kZarFloat32
  std::uint32_t sampleRate = 48000;
  std::uint32_t channels = 1;

  std::uint32_t bitsPerSample() const { return sampleFormat == kZarFloat32 ? 32 : 16; }
  /// One of the two sample formats, 1 to 384 kHz, 1 to 32 channels.
  bool isValid() const;
  /// How many samples of one channel take this long, and the other way round.
  std::size_t samplesIn(std::chrono::nanoseconds duration) const;
  std::chrono::nanoseconds durationOf(std::size_t samples) const;

  bool operator==(const ZarAudioFormat&) const = default;
};

/// The energy of silence, in dB below full scale.
inline constexpr int kZarSilentEnergy = -127;

/// A value: copies share the samples, which never change. Channels are interleaved.
struct ZarAudioFrame {
  ZarAudioFormat format{};
  std::size_t length = 0;                 ///< samples of each channel
  std::shared_ptr<const void> samples{};  ///< length × channels of them
  ZarFrameTimes times{};                  ///< of the first sample
  std::optional<int> energy{};            ///< dBFS, -127 to 0
  std::optional<bool> speech{};           ///< where somebody has listened for a voice
  bool interpolated = false;              ///< made up for something that was lost

  std::chrono::nanoseconds duration() const { return format.durationOf(length); }
  /// Empty when the frame has the other format.
  std::span<const std::int16_t> int16s() const;
  std::span<const float> floats() const;
};

/// Take the samples over. Times and energy are the caller's to set.
ZarAudioFrame ZarAudioFrameOf(std::vector<std::int16_t> samples, std::uint32_t sampleRate, std::uint32_t channels);
ZarAudioFrame ZarAudioFrameOf(std::vector<float> samples, std::uint32_t sampleRate, std::uint32_t channels);
/// In `format`, whichever its samples are.
ZarAudioFrame ZarAudioFrameOf(std::span<const float> samples, const ZarAudioFormat& format);

/// The root mean square in dBFS (RFC 6464): 0 for a full-scale square wave, -3 for such a sine, -127 for silence.
int ZarAudioEnergy(std::span<const float> samples);
int ZarAudioEnergy(const ZarAudioFrame& frame);

inline float ZarSampleToFloat(std::int16_t sample) { return sample / 32768.f; }
/// Clips; what is no number gives silence.
std::int16_t ZarSampleToInt16(float sample);
