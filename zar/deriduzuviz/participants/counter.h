// The media session counts in 64 bits, the statistics records in 32.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

inline std::uint32_t DarodCounterOf(std::uint64_t count) {
  return static_cast<std::uint32_t>(std::min<std::uint64_t>(count, std::numeric_limits<std::uint32_t>::max()));
}
