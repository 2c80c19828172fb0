// Where the displays of this computer are.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

struct PlatformDisplay {
  std::string id;  ///< as the conferencing stack names the monitor
  std::int32_t x = 0, y = 0;
  std::uint32_t width = 0, height = 0;
};

/// Lists the displays as they are now. A platform that can't tell leaves the function empty.
using PlatformDisplayLister = std::function<std::vector<PlatformDisplay>()>;
