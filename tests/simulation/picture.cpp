#include "tests/simulation/picture.h"

#include <libyuv.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "tests/simulation/conference.h"
#include "tests/simulation/videoframe.h"

namespace simulation {
namespace {

constexpr std::uint32_t kMarkSteps = 60;

using Colour = std::array<std::uint8_t, 3>;  // blue, green, red

Colour blend(Colour colour, int with, int percent) {
  for (auto& part : colour) part = static_cast<std::uint8_t>((part * (100 - percent) + with * percent) / 100);
  return colour;
}

/// BGRA. Lengths are in heights of the canvas, from the middle of its upper edge.
struct Canvas {
  std::vector<std::uint8_t> pixels;
  std::uint32_t width, height;

  void fill(Colour colour) {
    for (std::size_t at = 0; at < pixels.size(); at += 4) {
      std::copy(colour.begin(), colour.end(), &pixels[at]);
      pixels[at + 3] = 255;
    }
  }
  void ellipse(Colour colour, float x, float y, float halfWidth, float halfHeight) {
    paint(colour, x, y, halfWidth, halfHeight, [=](float dx, float dy) {
      const float across = dx / halfWidth, down = dy / halfHeight;
      return (across * across + down * down - 1) / 2 * std::min(halfWidth, halfHeight);
    });
  }
  void box(Colour colour, float x, float y, float halfWidth, float halfHeight, float radius) {
    paint(colour, x, y, halfWidth, halfHeight, [=](float dx, float dy) {
      const float right = std::abs(dx) - halfWidth + radius, below = std::abs(dy) - halfHeight + radius;
      const bool isAtCorner = right > 0 && below > 0;
      return isAtCorner ? (right * right + below * below - radius * radius) / 2 / radius
                        : std::max(right, below) - radius;
    });
  }

 private:
  /// `distance` from the outline is negative inside and needs to be right only near it, where pixels are mixed.
  template <class Distance>
  void paint(Colour colour, float x, float y, float halfWidth, float halfHeight, Distance distance) {
    const float size = static_cast<float>(height), middle = static_cast<float>(width) / 2;
    const auto limit = [](float at, std::uint32_t end) {
      return static_cast<std::uint32_t>(std::clamp(at, 0.f, static_cast<float>(end)));
    };
    for (std::uint32_t row = limit((y - halfHeight) * size, height); row < limit((y + halfHeight) * size + 1, height);
         ++row) {
      const std::uint32_t end = limit(middle + (x + halfWidth) * size + 1, width);
      for (std::uint32_t column = limit(middle + (x - halfWidth) * size, width); column < end; ++column) {
        const float dx = (static_cast<float>(column) + 0.5f - middle) / size - x;
        const float dy = (static_cast<float>(row) + 0.5f) / size - y;
        const float cover = 0.5f - distance(dx, dy) * size;
        if (cover <= 0) continue;
        std::uint8_t* const pixel = &pixels[(std::size_t{row} * width + column) * 4];
        const int share = static_cast<int>(std::min(cover, 1.f) * 256);
        for (int i = 0; i < 3; ++i)
          pixel[i] = static_cast<std::uint8_t>(pixel[i] + (colour[i] - pixel[i]) * share / 256);
      }
    }
  }
};

void drawPerson(Canvas& canvas, const std::string& name) {
  constexpr Colour kSkins[] = {{178, 206, 241}, {140, 180, 224}, {96, 134, 190}, {62, 88, 134}};
  constexpr Colour kHairs[] = {{28, 30, 38}, {150, 150, 156}, {40, 62, 98}, {74, 132, 196}, {34, 62, 150}};
  const auto number = std::hash<std::string>()(name + "'s features");
  const auto skinTone = number % 4, hairColours = skinTone < 2 ? std::size(kHairs) : 2;
  const Colour wall = colourOf(name), skin = kSkins[skinTone], hair = kHairs[number / 4 % hairColours];
  const Colour clothes = blend(colourOf(name + "'s clothes"), 0, 30), dark{40, 36, 44};
  const bool isHairLong = number / 20 % 2, hasGlasses = number / 40 % 3 == 0;

  canvas.fill(wall);
  canvas.ellipse(blend(wall, 255, 14), 0, 0.45f, 0.6f, 0.6f);  // light behind the head
  if (isHairLong) canvas.box(hair, 0, 0.56f, 0.2f, 0.25f, 0.15f);
  canvas.box(clothes, 0, 1.12f, 0.36f, 0.34f, 0.2f);
  canvas.box(blend(skin, 0, 14), 0, 0.74f, 0.07f, 0.12f, 0.06f);
  canvas.ellipse(hair, 0, 0.44f, 0.185f, 0.215f);
  canvas.ellipse(skin, 0, 0.505f, 0.155f, 0.19f);
  for (const float side : {-1.f, 1.f}) {
    if (hasGlasses) {
      canvas.ellipse(dark, side * 0.062f, 0.49f, 0.05f, 0.045f);
      canvas.ellipse(blend(skin, 255, 35), side * 0.062f, 0.49f, 0.042f, 0.037f);
    }
    canvas.ellipse(dark, side * 0.062f, 0.49f, 0.013f, 0.016f);
  }
  if (hasGlasses) canvas.box(dark, 0, 0.485f, 0.014f, 0.004f, 0.002f);
  canvas.ellipse(blend(dark, 120, 40), 0, 0.59f, 0.055f, 0.032f);  // a smile: the mouth without its upper half
  canvas.ellipse(skin, 0, 0.575f, 0.07f, 0.03f);
}

/// A page with a title, text and a chart on somebody's desktop.
void drawScreen(Canvas& canvas, const std::string& name) {
  const Colour desktop = colourOf(name), ink{90, 80, 74}, page{250, 250, 250};
  const float half = static_cast<float>(canvas.width) / static_cast<float>(canvas.height) / 2 - 0.07f;  // of the page
  canvas.fill(desktop);
  canvas.box(blend(desktop, 0, 50), 0, 0.5f, half, 0.43f, 0.015f);
  canvas.box(page, 0, 0.53f, half, 0.4f, 0.015f);
  for (int i = 0; i < 3; ++i) canvas.ellipse(blend(page, 0, 20), -half + 0.035f + 0.035f * i, 0.1f, 0.01f, 0.01f);
  canvas.box(blend(desktop, 0, 20), -half / 2, 0.23f, half * 0.4f, 0.025f, 0.01f);
  for (int line = 0; line < 11; ++line) {
    const float wide = half * (line % 4 == 3 ? 0.2f : 0.4f);
    canvas.box(blend(ink, 255, 45), -half * 0.9f + wide, 0.33f + 0.048f * line, wide, 0.008f, 0.008f);
  }
  for (int bar = 0; bar < 5; ++bar) {
    const float height = 0.07f + 0.04f * static_cast<float>(bar * bar % 7);
    canvas.box(blend(desktop, bar % 2 ? 255 : 0, 20), half * (0.18f + 0.165f * bar), 0.8f - height, half * 0.06f,
               height, 0.006f);
  }
  canvas.box(ink, half * 0.5f, 0.803f, half * 0.42f, 0.003f, 0);
}

}  // namespace

std::array<std::uint8_t, 3> colourOf(const std::string& name) {
  const auto number = std::hash<std::string>()(name);
  const auto part = [&](int shift) { return static_cast<std::uint8_t>(60 + (number >> shift) % 130); };
  return {part(0), part(16), part(32)};
}

Picture::Picture(Motif motif, const std::string& name, std::uint32_t width, std::uint32_t height)
    : frame_(std::make_shared<DarodVideoFrame>()) {
  Canvas canvas{std::vector<std::uint8_t>(std::size_t{width} * height * 4), width, height};
  (motif == Motif::Person ? drawPerson : drawScreen)(canvas, name);
  DarodVideoFrame& frame = *frame_;
  frame.width = width;
  frame.height = height;
  if (motif == Motif::Screen) {
    frame.format = "BGRA";
    background_ = std::move(canvas.pixels);
    planes_ = {{0, width * 4, width, height, 4, {235, 235, 235, 255}}};
  } else {
    const std::uint32_t halfWidth = (width + 1) / 2, halfHeight = (height + 1) / 2;
    const std::uint32_t luma = width * height, chroma = halfWidth * halfHeight;
    frame.format = "I420";
    background_.resize(luma + 2 * chroma);
    std::uint8_t* const data = background_.data();
    libyuv::ARGBToI420(canvas.pixels.data(), static_cast<int>(width * 4), data, static_cast<int>(width), data + luma,
                       static_cast<int>(halfWidth), data + luma + chroma, static_cast<int>(halfWidth),
                       static_cast<int>(width), static_cast<int>(height));
    planes_ = {{0, width, width, height, 1, {235}},
               {luma, halfWidth, halfWidth, halfHeight, 1, {128}},
               {luma + chroma, halfWidth, halfWidth, halfHeight, 1, {128}}};
  }
  pixels_ = background_;
  frame.data = pixels_.data();
  for (std::size_t i = 0; i < planes_.size(); ++i)
    frame.planes[i] = {pixels_.data(), planes_[i].offset, planes_[i].pitch};
}

const DarodVideoFrame& Picture::next() {
  paint(false);
  step_ = (step_ + 1) % kMarkSteps;
  paint(true);
  return *frame_;
}

// Draws or erases a dash that runs along the lower edge.
void Picture::paint(bool isMark) {
  for (const Plane& plane : planes_) {
    const std::uint32_t width = std::max(1u, plane.width / 16), height = std::max(1u, plane.height / 100);
    const std::uint32_t left = (plane.width - width) * step_ / (kMarkSteps - 1),
                        top = (plane.height - height) * 97 / 100;
    for (std::uint32_t y = top; y < top + height; ++y) {
      const std::size_t row = plane.offset + std::size_t{y} * plane.pitch + left * plane.bytes;
      if (!isMark) {
        std::memcpy(&pixels_[row], &background_[row], width * plane.bytes);
      } else {
        for (std::uint32_t x = 0; x < width; ++x)
          std::memcpy(&pixels_[row + x * plane.bytes], plane.mark.data(), plane.bytes);
      }
    }
  }
}

bool Picture::owns(const void* address) const {
  const auto* const byte = static_cast<const std::uint8_t*>(address);
  return byte >= pixels_.data() && byte < pixels_.data() + pixels_.size();
}

}  // namespace simulation
