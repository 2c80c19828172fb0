#include "platform/frames/videoframe.h"

#include <algorithm>
#include <utility>

namespace {

/// A plane stores `bytes` for each block of `across` by `down` pixels.
struct PlaneLayout {
  std::uint32_t bytes = 0, across = 1, down = 1;

  std::uint64_t rowBytes(std::uint32_t width) const { return std::uint64_t{(width + across - 1) / across} * bytes; }
  std::uint64_t rows(std::uint32_t height) const { return (height + down - 1) / down; }
};

struct Layout {
  ZarFourCC format;
  std::size_t planeCount;
  std::array<PlaneLayout, 3> planes;
};

constexpr Layout kLayouts[] = {
    {kZarI420, 3, {{{1}, {1, 2, 2}, {1, 2, 2}}}},
    {kZarNV12, 2, {{{1}, {2, 2, 2}}}},
    {ZarFourCCOf("NV21"), 2, {{{1}, {2, 2, 2}}}},
    {kZarYUY2, 1, {{{4, 2}}}},
    {kZarUYVY, 1, {{{4, 2}}}},
    {kZarBGRA, 1, {{{4}}}},
    {ZarFourCCOf("RGBA"), 1, {{{4}}}},
    {ZarFourCCOf("ARGB"), 1, {{{4}}}},
    {ZarFourCCOf("24BG"), 1, {{{3}}}},
    {ZarFourCCOf("raw "), 1, {{{3}}}},
    {ZarFourCCOf("Y8  "), 1, {{{1}}}},
};

constexpr std::pair<ZarFourCC, ZarFourCC> kOtherCodes[] = {
    {ZarFourCCOf("YU12"), kZarI420}, {ZarFourCCOf("YUYV"), kZarYUY2}, {ZarFourCCOf("yuvs"), kZarYUY2},
    {ZarFourCCOf("2vuy"), kZarUYVY}, {ZarFourCCOf("HDYC"), kZarUYVY}, {ZarFourCCOf("420v"), kZarNV12},
    {ZarFourCCOf("JPEG"), kZarMJPG}, {ZarFourCCOf("dmb1"), kZarMJPG},
};

const Layout* layoutOf(ZarFourCC format) {
  const auto* const found = std::ranges::find(kLayouts, ZarVideoFormatCanonical(format), &Layout::format);
  return found == std::end(kLayouts) ? nullptr : found;
}

bool isPossible(ZarVideoSize size) {
  return size.width > 0 && size.height > 0 && size.width <= kZarMaxPictureSide && size.height <= kZarMaxPictureSide;
}

struct Placement {
  std::array<std::uint64_t, 3> offsets{}, pitches{};
  std::uint64_t size = 0;  ///< to the last pixel: the last row needs no padding
};

std::optional<Placement> place(const Layout& layout, ZarVideoSize size, std::uint32_t firstPitch) {
  Placement placement;
  std::uint64_t next = 0;
  for (std::size_t i = 0; i < layout.planeCount; ++i) {
    const PlaneLayout& plane = layout.planes[i];
    const std::uint64_t rowBytes = plane.rowBytes(size.width), rows = plane.rows(size.height);
    const std::uint64_t pitch = firstPitch == 0 ? rowBytes : i == 0 ? firstPitch : plane.rowBytes(firstPitch);
    if (pitch < rowBytes || pitch > 8 * kZarMaxPictureSide) return std::nullopt;
    placement.offsets[i] = next;
    placement.pitches[i] = pitch;
    placement.size = next + pitch * (rows - 1) + rowBytes;
    next += pitch * rows;
  }
  return placement;
}

}  // namespace

ZarFourCC ZarVideoFormatCanonical(ZarFourCC format) {
  for (const auto& [other, usual] : kOtherCodes)
    if (other == format) return usual;
  return format;
}

std::optional<ZarVideoFrame> ZarVideoFrameWrap(ZarFourCC format, ZarVideoSize size, std::span<const std::uint8_t> bytes,
                                               std::shared_ptr<const void> owner, std::uint32_t pitch) {
  if (!isPossible(size) || bytes.empty() || !bytes.data()) return std::nullopt;
  ZarVideoFrame frame{.format = format, .width = size.width, .height = size.height, .buffer = std::move(owner)};
  if (ZarVideoFormatCanonical(format) == kZarMJPG) {
    frame.planes[0].data = bytes.data();
    frame.compressedSize = bytes.size();
    return frame;
  }
  const Layout* const layout = layoutOf(format);
  const auto placement = layout ? place(*layout, size, pitch) : std::nullopt;
  if (!placement || placement->size > bytes.size()) return std::nullopt;
  for (std::size_t i = 0; i < layout->planeCount; ++i)
    frame.planes[i] = {bytes.data() + placement->offsets[i], static_cast<std::uint32_t>(placement->pitches[i])};
  return frame;
}

std::optional<ZarVideoCanvas> ZarVideoFrameAllocate(ZarFourCC format, ZarVideoSize size, ZarBufferPool& pool) {
  const Layout* const layout = layoutOf(format);
  if (!layout || !isPossible(size)) return std::nullopt;
  const std::size_t bytes = place(*layout, size, 0)->size;
  const auto buffer = pool.take(bytes);
  return ZarVideoCanvas{*ZarVideoFrameWrap(format, size, {buffer.get(), bytes}, buffer)};
}

std::optional<ZarVideoFrame> ZarVideoFrameCrop(const ZarVideoFrame& frame, const ZarVideoRect& part) {
  const Layout* const layout = layoutOf(frame.format);
  const bool inside =
      std::uint64_t{part.x} + part.width <= frame.width && std::uint64_t{part.y} + part.height <= frame.height;
  if (!layout || !inside || part.width == 0 || part.height == 0) return std::nullopt;
  ZarVideoFrame cropped = frame;
  cropped.width = part.width;
  cropped.height = part.height;
  for (std::size_t i = 0; i < layout->planeCount; ++i) {
    const PlaneLayout& plane = layout->planes[i];
    if (part.x % plane.across != 0 || part.y % plane.down != 0) return std::nullopt;
    cropped.planes[i].data += plane.rows(part.y) * frame.planes[i].pitch + plane.rowBytes(part.x);
  }
  return cropped;
}
