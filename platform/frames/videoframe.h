// A picture, as cameras, screens, codecs and renderers hand it to each other.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "platform/frames/bufferpool.h"
#include "platform/frames/fourcc.h"
#include "platform/frames/frametimes.h"

/// No picture is wider or higher.
inline constexpr std::uint32_t kZarMaxPictureSide = 16384;

struct ZarVideoSize {
  std::uint32_t width = 0, height = 0;
  bool operator==(const ZarVideoSize&) const = default;
};

struct ZarVideoRect {
  std::uint32_t x = 0, y = 0, width = 0, height = 0;
  bool operator==(const ZarVideoRect&) const = default;
};

struct ZarVideoPlane {
  const std::uint8_t* data = nullptr;
  std::uint32_t pitch = 0;  ///< from one row to the next, in bytes
};

/// A value: copies share the pixels, which never change, and may be kept for any time on any thread.
struct ZarVideoFrame {
  ZarFourCC format = kZarNoFormat;
  std::uint32_t width = 0, height = 0;
  /// I420 has Y, Cb and Cr, the last two of half the size, rounded up. Packed and compressed formats have one plane.
  std::array<ZarVideoPlane, 3> planes{};
  std::size_t compressedSize = 0;        ///< the bytes of a JPEG
  std::shared_ptr<const void> buffer{};  ///< keeps the planes alive
  ZarFrameTimes times{};
  unsigned spatialLayers = 1, temporalLayers = 1;  ///< of the stream that it was decoded from
  bool interpolated = false;
  /// The source's place among those that the far end has selected; -1 where its packets don't tell.
  int generationRank = -1, generationRound = -1;
  unsigned generationSize = 0;

  ZarVideoSize size() const { return {width, height}; }
};

/// A frame over pixels that lie plane after plane in `bytes`, which `owner` keeps alive; nothing is copied. `pitch` is
/// that of the first plane, 0 for rows without padding. Nothing when the format is unknown, a side is 0 or too large,
/// or the bytes are too few.
std::optional<ZarVideoFrame> ZarVideoFrameWrap(ZarFourCC format, ZarVideoSize size, std::span<const std::uint8_t> bytes,
                                               std::shared_ptr<const void> owner, std::uint32_t pitch = 0);

/// A new frame, and the way to fill it before it is handed on.
struct ZarVideoCanvas {
  ZarVideoFrame frame;

  std::uint8_t* data(std::size_t plane) const { return const_cast<std::uint8_t*>(frame.planes[plane].data); }
  int pitch(std::size_t plane) const { return static_cast<int>(frame.planes[plane].pitch); }
};

/// Its planes follow each other without padding, and hold anything. Nothing for a compressed format, and for what
/// `ZarVideoFrameWrap` refuses.
std::optional<ZarVideoCanvas> ZarVideoFrameAllocate(ZarFourCC format, ZarVideoSize size, ZarBufferPool& pool);

/// A part of the frame, with the same pixels. Nothing when the frame is compressed, or the part is empty, lies outside
/// or begins between two pixels that share their colour.
std::optional<ZarVideoFrame> ZarVideoFrameCrop(const ZarVideoFrame& frame, const ZarVideoRect& part);

// Conversions keep a frame's times and marks, and share its pixels where there is nothing to do. They give nothing for
// a broken JPEG, or one of another size than the frame says.

/// From I420, NV12, NV21, YUY2, UYVY, BGRA, RGBA, ARGB, 24BG, "raw ", Y8 and MJPG, also under their other codes.
std::optional<ZarVideoFrame> ZarVideoFrameToI420(const ZarVideoFrame& frame, ZarBufferPool& pool);
std::optional<ZarVideoFrame> ZarVideoFrameToBGRA(const ZarVideoFrame& frame, ZarBufferPool& pool);

/// That part of a frame of any format, stretched to `size`, as I420.
std::optional<ZarVideoFrame> ZarVideoFrameScale(const ZarVideoFrame& frame, const ZarVideoRect& part, ZarVideoSize size,
                                                ZarBufferPool& pool);
/// The whole frame.
std::optional<ZarVideoFrame> ZarVideoFrameScale(const ZarVideoFrame& frame, ZarVideoSize size, ZarBufferPool& pool);

/// Turned clockwise by 90, 180 or 270 degrees, as I420.
std::optional<ZarVideoFrame> ZarVideoFrameRotate(const ZarVideoFrame& frame, unsigned degrees, ZarBufferPool& pool);

/// The usual code of a format that has several, such as YUY2 for "YUYV"; any other code as it is.
ZarFourCC ZarVideoFormatCanonical(ZarFourCC format);
