// The audio codecs, each behind the same two interfaces: one packet's sound in and out, as interleaved samples.
// An object is for one thread at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "platform/frames/audioframe.h"

/// The longest that a packet may last (RFC 6716, section 3.4); the others are held to it too.
inline constexpr std::chrono::milliseconds kZarLongestAudioPacket{120};

class ZarSoundCompressor {
 public:
  virtual ~ZarSoundCompressor() = default;

  /// Only Opus has a choice.
  virtual void tune(std::uint32_t /*bitsPerSecond*/, unsigned /*lossPercent*/) {}
  /// Takes 20 ms; Opus also 10, 40 or 60. Gives how much of `out` it has filled; 0 when it fails.
  virtual std::size_t compress(std::span<const float> samples, std::span<std::uint8_t> out) = 0;
};

class ZarSoundDecompressor {
 public:
  virtual ~ZarSoundDecompressor() = default;

  /// Empty for a broken packet.
  virtual std::vector<std::int16_t> decompress(std::span<const std::uint8_t> packet) = 0;
  /// Makes up for a packet of `length` samples a channel, or about as many. `following` is the packet right after it,
  /// which may hold a rough copy, or empty.
  virtual std::vector<std::int16_t> conceal(std::size_t length, std::span<const std::uint8_t> following) = 0;
};

// Null when the library refuses. Opus takes 48 kHz, and two channels for music; Speex one channel of 16 or 32 kHz;
// PCMU one of 8 kHz.

std::unique_ptr<ZarSoundCompressor> ZarOpusCompressor(const ZarAudioFormat& format);
std::unique_ptr<ZarSoundCompressor> ZarSpeexCompressor(const ZarAudioFormat& format);
std::unique_ptr<ZarSoundCompressor> ZarPcmuCompressor(const ZarAudioFormat& format);

std::unique_ptr<ZarSoundDecompressor> ZarOpusDecompressor(const ZarAudioFormat& format);
std::unique_ptr<ZarSoundDecompressor> ZarSpeexDecompressor(const ZarAudioFormat& format);
std::unique_ptr<ZarSoundDecompressor> ZarPcmuDecompressor(const ZarAudioFormat& format);
