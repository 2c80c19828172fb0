/*
 * Draws a test picture that carries its own label, reads the label back from a frame, and measures
 * what the frame has lost. Drawing and reading share the grid, the cells of `cellOf` and the code
 * of `codeOf`, so a change to one of these has to suit both. The background goes down first,
 * because it covers the whole frame; code, digits and shuttle are painted over it. Measuring draws
 * the labelled picture anew, which works because a drawing depends on nothing but label and size.
 */
#include "platform/synthetic/picture.h"

#include <libyuv.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <vector>

namespace {

// Everything is placed on this grid, which is stretched to the frame.
constexpr double kColumns = 32, kRows = 18;

// The code has two rows of sixteen cells, each two squares of the grid wide and high.
constexpr int kCodeBits = 32, kBitsPerRow = 16;
constexpr double kCell = 2;
constexpr int kNumberBits = 20, kPictureBits = 6;

// The camera's interval for 30 frames a second, to the nanosecond. Its interval for 15 is exactly
// twice this, so a clocked camera then uses every second number.
constexpr std::chrono::nanoseconds kClockedFrame{33'333'333};

constexpr std::uint8_t kBlack = 16, kWhite = 235, kNoColour = 128;

/// The number, the picture and six bits that check them.
std::uint32_t codeOf(ZarPictureLabel label) {
  const std::uint32_t content = label.number % (1u << kNumberBits) | label.picture % (1u << kPictureBits)
                                                                         << kNumberBits;
  // The top six bits of the wrapped product. Without the + 1, content 0 would have the check 0,
  // and an all-black frame would read as picture 0, number 0. With it that check is 39.
  const std::uint32_t check = (content + 1) * 0x9E3779B1u >> (kNumberBits + kPictureBits);
  return content | check << (kNumberBits + kPictureBits);
}

struct Area {
  double x, y, width, height;
};

// Bit 0 is at the top left. The division drops the remainder before it is scaled: bit 17 lies at x
// = 2, y = 2.
Area cellOf(int bit) { return {bit % kBitsPerRow * kCell, bit / kBitsPerRow * kCell, kCell, kCell}; }

void fill(const ZarVideoCanvas& canvas, Area area, std::uint8_t brightness) {
  for (std::size_t plane = 0; plane < 3; ++plane) {
    const std::uint32_t share = plane == 0 ? 1 : 2;
    const double across = (canvas.frame.width + share - 1) / share, down = (canvas.frame.height + share - 1) / share;
    // The edges are rounded, not the width, so areas that touch on the grid also touch in the
    // frame, with neither gap nor overlap.
    const long left = std::lround(area.x * across / kColumns), top = std::lround(area.y * down / kRows);
    const long right = std::lround((area.x + area.width) * across / kColumns);
    const long bottom = std::lround((area.y + area.height) * down / kRows);
    for (long row = top; row < bottom; ++row)
      std::memset(canvas.data(plane) + row * canvas.pitch(plane) + left, plane == 0 ? brightness : kNoColour,
                  right - left);
  }
}

/// Slanted waves that drift to the left, in the picture's colour.
void drawBackground(const ZarVideoCanvas& canvas, ZarPictureLabel label) {
  const std::uint32_t width = canvas.frame.width, height = canvas.frame.height;
  constexpr double kWaves = 4, kFramesPerWave = 60, kGoldenAngle = 2.39996;
  // Each row copies a full width from an offset that grows to at most half the width further down.
  // That slants the waves, and the extra half keeps the last rows inside the vector.
  std::vector<std::uint8_t> waves(width + width / 2 + 1);
  for (std::size_t x = 0; x < waves.size(); ++x) {
    const double phase = (static_cast<double>(x) + 0.5) / width * kWaves + label.number / kFramesPerWave;
    waves[x] = static_cast<std::uint8_t>(125 + 50 * std::sin(2 * std::numbers::pi * phase));
  }
  for (std::size_t row = 0; row < height; ++row)
    std::memcpy(canvas.data(0) + row * canvas.pitch(0), &waves[row * (width / 2) / height], width);

  const double hue = label.picture * kGoldenAngle;
  const std::size_t colourBytes = std::size_t{(width + 1) / 2} * ((height + 1) / 2);
  std::memset(canvas.data(1), static_cast<int>(kNoColour + 40 * std::cos(hue)), colourBytes);
  std::memset(canvas.data(2), static_cast<int>(kNoColour + 40 * std::sin(hue)), colourBytes);
}

/// For people: the last five digits, in seven segments each.
void drawNumber(const ZarVideoCanvas& canvas, std::uint32_t number) {
  constexpr Area kSegments[] = {{0, 0, 3, .5},     {2.5, 0, .5, 2.5}, {2.5, 2.5, .5, 2.5}, {0, 4.5, 3, .5},
                                {0, 2.5, .5, 2.5}, {0, 0, .5, 2.5},   {0, 2.25, 3, .5}};
  constexpr std::uint8_t kDigits[] = {0x3F, 0x06, 0x5B, 0x4F, 0x66, 0x6D, 0x7D, 0x07, 0x7F, 0x6F};
  // From the last digit leftwards: x is 22.5, 18.5, 14.5, 10.5 and 6.5, hence five digits. Number
  // 42 shows as 00042.
  for (double x = 22.5; x > 6; x -= 4, number /= 10) {
    for (std::size_t i = 0; i < std::size(kSegments); ++i) {
      const Area& segment = kSegments[i];
      if (kDigits[number % 10] >> i & 1)
        fill(canvas, {x + segment.x, 6 + segment.y, segment.width, segment.height}, kWhite);
    }
  }
}

void drawShuttle(const ZarVideoCanvas& canvas, std::uint32_t number) {
  constexpr int kFramesPerWay = 56;
  constexpr double kSide = 4;
  // Runs from 56 down to 0 and up again in 112 frames. Frame 0 has the square at the right edge, x
  // = 28, frame 56 at the left; each frame moves it half a column.
  const int step = std::abs(static_cast<int>(number % (2 * kFramesPerWay)) - kFramesPerWay);
  fill(canvas, {step * (kColumns - kSide) / kFramesPerWay, 13, kSide, kSide}, kBlack);
}

/// By the middle of the cell, where neither scaling nor compression has mixed it with its neighbours.
bool isBright(const ZarVideoFrame& frame, Area cell) {
  // The mean of four points. At 64 × 36 a cell is 4 pixels wide, and they fall on its pixels 1 and
  // 2, not on the border.
  int sum = 0;
  for (const double down : {0.35, 0.65}) {
    for (const double across : {0.35, 0.65}) {
      const auto x = static_cast<std::size_t>((cell.x + across * cell.width) * frame.width / kColumns);
      const auto y = static_cast<std::size_t>((cell.y + down * cell.height) * frame.height / kRows);
      sum += frame.planes[0].data[y * frame.planes[0].pitch + x];
    }
  }
  return sum / 4 > (kBlack + kWhite) / 2;
}

}  // namespace

std::uint32_t ZarPictureNumberAt(std::chrono::steady_clock::time_point time) {
  return static_cast<std::uint32_t>(time.time_since_epoch() / kClockedFrame % (1 << kNumberBits));
}

std::chrono::nanoseconds ZarPictureAge(ZarPictureLabel label, std::chrono::steady_clock::time_point now) {
  // Unsigned, so it survives the wrap of the number after about 9.7 hours: with 3 now and 1048574
  // on the label, 5 frames have passed.
  const std::uint32_t frames = (ZarPictureNumberAt(now) - label.number) % (1u << kNumberBits);
  return frames * kClockedFrame + now.time_since_epoch() % kClockedFrame;
}

std::optional<ZarVideoFrame> ZarPictureDraw(ZarPictureLabel label, ZarVideoSize size, ZarBufferPool& pool) {
  auto canvas = ZarVideoFrameAllocate(kZarI420, size, pool);
  if (!canvas) return std::nullopt;
  // Cut to what the code can hold before anything is drawn. Otherwise waves and digits could
  // differ from those drawn again from the label that was read.
  label = {label.picture % (1u << kPictureBits), label.number % (1u << kNumberBits)};
  drawBackground(*canvas, label);
  for (int bit = 0; bit < kCodeBits; ++bit) fill(*canvas, cellOf(bit), codeOf(label) >> bit & 1 ? kWhite : kBlack);
  drawNumber(*canvas, label.number);
  drawShuttle(*canvas, label.number);
  return std::move(canvas->frame);
}

std::optional<ZarPictureLabel> ZarPictureRead(const ZarVideoFrame& frame) {
  ZarBufferPool pool;
  const auto planar = ZarVideoFrameToI420(frame, pool);
  if (!planar) return std::nullopt;
  std::uint32_t code = 0;
  for (int bit = 0; bit < kCodeBits; ++bit) code |= std::uint32_t{isBright(*planar, cellOf(bit))} << bit;
  const ZarPictureLabel label{(code >> kNumberBits) % (1u << kPictureBits), code % (1u << kNumberBits)};
  return codeOf(label) == code ? std::optional(label) : std::nullopt;
}

std::optional<double> ZarPicturePsnr(const ZarVideoFrame& frame, std::optional<ZarVideoSize> captured) {
  ZarBufferPool pool;
  const auto planar = ZarVideoFrameToI420(frame, pool);
  const auto label = planar ? ZarPictureRead(*planar) : std::nullopt;
  // Takes the same way as the frame: for one captured at 1280 × 720 that arrives at 640 × 360, the
  // original is scaled down too, so that scaling alone hardly counts as loss.
  const auto drawn = label ? ZarPictureDraw(*label, captured.value_or(frame.size()), pool) : std::nullopt;
  const auto original = drawn ? ZarVideoFrameScale(*drawn, frame.size(), pool) : std::nullopt;
  if (!original) return std::nullopt;
  return libyuv::CalcFramePsnr(original->planes[0].data, static_cast<int>(original->planes[0].pitch),
                               planar->planes[0].data, static_cast<int>(planar->planes[0].pitch),
                               static_cast<int>(frame.width), static_cast<int>(frame.height));
}
