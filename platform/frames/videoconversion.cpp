#include <libyuv.h>

#include "platform/frames/videoframe.h"

namespace {

using FromPacked = int (*)(const std::uint8_t*, int, std::uint8_t*, int, std::uint8_t*, int, std::uint8_t*, int, int,
                           int);

// libyuv names a pixel's bytes from the highest to the lowest of a little-endian word: its "ARGB" is our BGRA.
const std::pair<ZarFourCC, FromPacked> kPacked[] = {
    {kZarYUY2, libyuv::YUY2ToI420},
    {kZarUYVY, libyuv::UYVYToI420},
    {kZarBGRA, libyuv::ARGBToI420},
    {ZarFourCCOf("RGBA"), libyuv::ABGRToI420},
    {ZarFourCCOf("ARGB"), libyuv::BGRAToI420},
    {ZarFourCCOf("24BG"), libyuv::RGB24ToI420},
    {ZarFourCCOf("raw "), libyuv::RAWToI420},
    {ZarFourCCOf("Y8  "), libyuv::I400ToI420},
};

int pitchOf(const ZarVideoFrame& frame, std::size_t plane) { return static_cast<int>(frame.planes[plane].pitch); }

/// A canvas that has the times and marks of `original`.
std::optional<ZarVideoCanvas> canvasFor(const ZarVideoFrame& original, ZarFourCC format, ZarVideoSize size,
                                        ZarBufferPool& pool) {
  auto canvas = ZarVideoFrameAllocate(format, size, pool);
  if (!canvas) return std::nullopt;
  canvas->frame.times = original.times;
  canvas->frame.spatialLayers = original.spatialLayers;
  canvas->frame.temporalLayers = original.temporalLayers;
  canvas->frame.interpolated = original.interpolated;
  return canvas;
}

bool convert(const ZarVideoFrame& from, const ZarVideoCanvas& to) {
  const ZarFourCC format = ZarVideoFormatCanonical(from.format);
  const int width = static_cast<int>(from.width), height = static_cast<int>(from.height);
  const auto into = [&](auto conversion, auto... source) {
    return conversion(source..., to.data(0), to.pitch(0), to.data(1), to.pitch(1), to.data(2), to.pitch(2), width,
                      height) == 0;
  };
  for (const auto& [packed, conversion] : kPacked)
    if (packed == format) return into(conversion, from.planes[0].data, pitchOf(from, 0));
  if (format == kZarNV12 || format == ZarFourCCOf("NV21")) {
    return into(format == kZarNV12 ? libyuv::NV12ToI420 : libyuv::NV21ToI420, from.planes[0].data, pitchOf(from, 0),
                from.planes[1].data, pitchOf(from, 1));
  }
  const auto decode = [&](auto... arguments) { return libyuv::MJPGToI420(arguments..., width, height); };
  return format == kZarMJPG && into(decode, from.planes[0].data, from.compressedSize);
}

}  // namespace

std::optional<ZarVideoFrame> ZarVideoFrameToI420(const ZarVideoFrame& frame, ZarBufferPool& pool) {
  if (ZarVideoFormatCanonical(frame.format) == kZarI420) {
    ZarVideoFrame same = frame;
    same.format = kZarI420;
    return same;
  }
  auto canvas = canvasFor(frame, kZarI420, frame.size(), pool);
  if (!canvas || !convert(frame, *canvas)) return std::nullopt;
  return std::move(canvas->frame);
}

std::optional<ZarVideoFrame> ZarVideoFrameToBGRA(const ZarVideoFrame& frame, ZarBufferPool& pool) {
  if (frame.format == kZarBGRA) return frame;
  const auto from = ZarVideoFrameToI420(frame, pool);
  auto canvas = from ? canvasFor(frame, kZarBGRA, frame.size(), pool) : std::nullopt;
  if (!canvas) return std::nullopt;
  libyuv::I420ToARGB(from->planes[0].data, pitchOf(*from, 0), from->planes[1].data, pitchOf(*from, 1),
                     from->planes[2].data, pitchOf(*from, 2), canvas->data(0), canvas->pitch(0),
                     static_cast<int>(frame.width), static_cast<int>(frame.height));
  return std::move(canvas->frame);
}

std::optional<ZarVideoFrame> ZarVideoFrameScale(const ZarVideoFrame& frame, const ZarVideoRect& part, ZarVideoSize size,
                                                ZarBufferPool& pool) {
  // The colour of I420 changes only at every second pixel, and a part can begin only there.
  const ZarVideoRect aligned{part.x & ~1u, part.y & ~1u, part.width, part.height};
  auto from = ZarVideoFrameCrop(frame, aligned);
  if (from)
    from = ZarVideoFrameToI420(*from, pool);
  else if (const auto whole = ZarVideoFrameToI420(frame, pool))
    from = ZarVideoFrameCrop(*whole, aligned);
  if (!from || from->size() == size) return from;

  auto to = canvasFor(frame, kZarI420, size, pool);
  if (!to) return std::nullopt;
  const int failed = libyuv::I420Scale(from->planes[0].data, pitchOf(*from, 0), from->planes[1].data, pitchOf(*from, 1),
                                       from->planes[2].data, pitchOf(*from, 2), static_cast<int>(from->width),
                                       static_cast<int>(from->height), to->data(0), to->pitch(0), to->data(1),
                                       to->pitch(1), to->data(2), to->pitch(2), static_cast<int>(size.width),
                                       static_cast<int>(size.height), libyuv::kFilterBox);
  if (failed) return std::nullopt;
  return std::move(to->frame);
}

std::optional<ZarVideoFrame> ZarVideoFrameRotate(const ZarVideoFrame& frame, unsigned degrees, ZarBufferPool& pool) {
  const auto from = ZarVideoFrameToI420(frame, pool);
  const bool isSideways = degrees % 180 != 0;
  const ZarVideoSize size = isSideways ? ZarVideoSize{frame.height, frame.width} : frame.size();
  auto to = from ? canvasFor(frame, kZarI420, size, pool) : std::nullopt;
  if (!to) return std::nullopt;
  const int failed = libyuv::I420Rotate(
      from->planes[0].data, pitchOf(*from, 0), from->planes[1].data, pitchOf(*from, 1), from->planes[2].data,
      pitchOf(*from, 2), to->data(0), to->pitch(0), to->data(1), to->pitch(1), to->data(2), to->pitch(2),
      static_cast<int>(frame.width), static_cast<int>(frame.height), static_cast<libyuv::RotationMode>(degrees));
  if (failed) return std::nullopt;
  return std::move(to->frame);
}

std::optional<ZarVideoFrame> ZarVideoFrameScale(const ZarVideoFrame& frame, ZarVideoSize size, ZarBufferPool& pool) {
  return ZarVideoFrameScale(frame, {0, 0, frame.width, frame.height}, size, pool);
}
