#pragma once

#include <array>
#include <functional>

#include "zar/deriduzuviz/videoframe.h"

struct DarodVideoFrame {
  struct Plane {
    const std::uint8_t* data = nullptr;
    std::uint32_t offset = 0, pitch = 0;
  };
  ~DarodVideoFrame() {
    if (onReleased) onReleased();
  }

  std::string format;
  std::uint32_t width = 0, height = 0;
  const std::uint8_t* data = nullptr;
  std::array<Plane, 3> planes;
  std::function<void()> onReleased;
};
