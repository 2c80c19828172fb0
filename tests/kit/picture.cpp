#include "tests/kit/picture.h"

namespace test {

Picture::Picture(Format format, std::uint32_t width, std::uint32_t height, const Colour& colour)
    : Picture(format, width, height, [&](std::uint32_t, std::uint32_t) { return colour; }) {}

Picture::Picture(Format format, std::uint32_t width, std::uint32_t height,
                 const std::function<Colour(std::uint32_t, std::uint32_t)>& colourAt) {
  frame_.format = format;
  frame_.width = width;
  frame_.height = height;
  if (format == Format::BGRA) {
    for (std::uint32_t y = 0; y < height; ++y) {
      for (std::uint32_t x = 0; x < width; ++x) {
        for (const std::uint8_t part : colourAt(x, y)) planes_[0].push_back(part);
      }
    }
    frame_.pitch0 = width * 4;
  } else {
    for (std::size_t plane = 0; plane < planes_.size(); ++plane) {
      const std::uint32_t step = plane == 0 ? 1 : 2;
      for (std::uint32_t y = 0; y + step <= height; y += step) {
        for (std::uint32_t x = 0; x + step <= width; x += step) planes_[plane].push_back(colourAt(x, y)[plane]);
      }
    }
    frame_.pitch0 = width;
    frame_.pitch1 = frame_.pitch2 = width / 2;
    frame_.plane1 = planes_[1].data();
    frame_.plane2 = planes_[2].data();
  }
  frame_.plane0 = planes_[0].data();
}

}  // namespace test
