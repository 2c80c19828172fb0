// Moving pictures that can be told apart: a camera shows somebody in a colour of their own, a share shows a screen.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "zar/deriduzuviz/videoframe.h"

namespace simulation {

/// One source's pictures at one size. What they show follows from `name`.
class Picture {
 public:
  enum class Motif { Person, Screen };  ///< a person comes in I420, a screen in BGRA
  Picture(Motif motif, const std::string& name, std::uint32_t width, std::uint32_t height);

  /// Moves on by one picture. The frame points into this object, which draws the next one over it.
  const DarodVideoFrame& next();

  /// Whether the address lies in the pixels.
  bool owns(const void* address) const;

 private:
  struct Plane {
    std::uint32_t offset, pitch, width, height, bytes;  // of one pixel
    std::array<std::uint8_t, 4> mark;
  };
  void paint(bool isMark);

  std::vector<Plane> planes_;
  std::vector<std::uint8_t> background_, pixels_;
  std::shared_ptr<DarodVideoFrame> frame_;
  std::uint32_t step_ = 0;
};

}  // namespace simulation
