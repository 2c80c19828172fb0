// The video codec libraries, each behind the same two interfaces: whole pictures in and out, one layer, no delay.
// An object is for one thread at a time.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "platform/frames/videoframe.h"

/// No picture is wider or higher, sent or received.
inline constexpr std::uint32_t kZarLargestCodedSide = 4096;

class ZarPictureCompressor {
 public:
  /// What holds for its whole life.
  struct Setup {
    ZarVideoSize size{};
    bool isScreen = false;
    unsigned threads = 1;
    unsigned effort = 0;  ///< 0 to 2: more time for a better picture

    bool operator==(const Setup&) const = default;
  };

  struct Rate {
    std::uint32_t bitsPerSecond{};
    std::uint32_t peakPercent{};  ///< of that
    double framesPerSecond{};

    bool operator==(const Rate&) const = default;
  };

  struct Output {
    std::span<const std::uint8_t> bytes{};  ///< valid until the next call; empty when the rate left no room for it
    bool key = false;
    double coarseness{};  ///< the quantiser, from 0 (the finest) to 1
  };

  virtual ~ZarPictureCompressor() = default;

  virtual bool setRate(const Rate& rate) = 0;
  virtual unsigned threads() const = 0;  ///< that it uses now, of those allowed
  /// Takes I420 of the set size, at `time` since the first picture. That one is a key frame. Nothing when it fails.
  virtual std::optional<Output> compress(const ZarVideoFrame& picture, std::chrono::microseconds time, bool key) = 0;
};

class ZarPictureDecompressor {
 public:
  struct Output {
    bool sound = false;                      ///< if not, all that follows up to the next key frame is damaged too
    std::optional<ZarVideoFrame> picture{};  ///< I420; a sound frame may show nothing
  };

  virtual ~ZarPictureDecompressor() = default;

  /// Takes a whole frame; H.264 with start codes.
  virtual Output decompress(std::span<const std::uint8_t> bytes) = 0;
};

// Null when the library refuses.

std::unique_ptr<ZarPictureCompressor> ZarVp8Compressor(const ZarPictureCompressor::Setup&,
                                                       const ZarPictureCompressor::Rate&);
std::unique_ptr<ZarPictureCompressor> ZarVp9Compressor(const ZarPictureCompressor::Setup&,
                                                       const ZarPictureCompressor::Rate&);
/// Constrained baseline. Both sides are even and at least 16, and there are at most 4096 × 2304 pixels.
std::unique_ptr<ZarPictureCompressor> ZarH264Compressor(const ZarPictureCompressor::Setup&,
                                                        const ZarPictureCompressor::Rate&);

std::unique_ptr<ZarPictureDecompressor> ZarVp8Decompressor();
std::unique_ptr<ZarPictureDecompressor> ZarVp9Decompressor();
std::unique_ptr<ZarPictureDecompressor> ZarH264Decompressor();

/// For the decompressors, whose libraries use their memory again: a copy of I420 planes, unless they are too large.
ZarPictureDecompressor::Output ZarDecodedPictureCopy(ZarVideoSize size, const std::array<ZarVideoPlane, 3>& planes,
                                                     ZarBufferPool& pool);
