// Where the displays of this computer are.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace ovra5::platform {

/// One monitor and its place on the desktop, in pixels.
struct Display {
  std::string id;  ///< the display server's name for it, such as "HDMI-1"
  std::int32_t x = 0, y = 0;
  std::uint32_t width = 0, height = 0;

  bool operator==(const Display&) const = default;
};

/// The id of what a Wayland desktop lets the person choose. Its place isn't known, so nothing can be pointed at there.
inline constexpr char kChosenDisplay[] = "chosen by the desktop";

/// The active displays as they are now. Empty without a display server, or with one that doesn't tell.
std::vector<Display> listDisplays();

}  // namespace ovra5::platform
