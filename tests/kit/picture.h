// Frames with pixels of their own, as a device would deliver them.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <vector>

#include "src/darod/videoframe.h"

namespace test {

class Picture {
 public:
  using Format = ovra5::core::conference::VideoFrameFormat;
  /// Y, U, V or blue, green, red, alpha.
  using Colour = std::array<std::uint8_t, 4>;

  /// One colour throughout.
  Picture(Format format, std::uint32_t width, std::uint32_t height, const Colour& colour = {});
  /// A colour for every pixel. An I420 picture takes its chroma from the top left pixel of each block of four.
  Picture(Format format, std::uint32_t width, std::uint32_t height,
          const std::function<Colour(std::uint32_t x, std::uint32_t y)>& colourAt);

  /// Valid as long as the picture; planes are as small as a device may make them.
  const ovra5::core::conference::TemporaryLocalVideoFrame& frame() const { return frame_; }

 private:
  std::array<std::vector<std::uint8_t>, 3> planes_;
  ovra5::core::conference::TemporaryLocalVideoFrame frame_;
};

}  // namespace test
