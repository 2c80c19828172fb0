// The moving, numbered picture of the synthetic devices, and how to measure what has become of it.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "platform/frames/videoframe.h"

/// What a frame says about itself, in a bar code along its top that survives scaling and compression.
struct ZarPictureLabel {
  std::uint32_t picture = 0;  ///< whose it is, below 64; it also gives the colour
  std::uint32_t number = 0;   ///< counts the frames, modulo 2^20

  bool operator==(const ZarPictureLabel&) const = default;
};

/// The number that a clocked camera gives the frame of this time.
std::uint32_t ZarPictureNumberAt(std::chrono::steady_clock::time_point time);
/// How long ago a clocked camera took this frame.
std::chrono::nanoseconds ZarPictureAge(ZarPictureLabel label,
                                       std::chrono::steady_clock::time_point now = std::chrono::steady_clock::now());

/// As I420. It looks the same at every size, and the same label always gives the same picture. Nothing for a size that
/// no frame can have.
std::optional<ZarVideoFrame> ZarPictureDraw(ZarPictureLabel label, ZarVideoSize size, ZarBufferPool& pool);

/// From a frame of any format, of 64 × 36 or more. Nothing when it isn't such a picture, or its edges were cut off.
std::optional<ZarPictureLabel> ZarPictureRead(const ZarVideoFrame& frame);

/// The peak signal-to-noise ratio, in dB, of a frame's brightness against the original that its label names; 128 when
/// they are the same. The original is drawn at `captured`, where that is known, and scaled to the frame's size.
std::optional<double> ZarPicturePsnr(const ZarVideoFrame& frame, std::optional<ZarVideoSize> captured = std::nullopt);
