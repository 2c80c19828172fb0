// Frame rates are whole numbers; what is stored and compared is the interval.
#pragma once

#include <chrono>
#include <cstdint>

/// Whole frames per second; 0 for an interval that is none.
inline std::uint32_t ZarFrameRateOf(std::chrono::nanoseconds interval) {
  return interval.count() > 0 ? static_cast<std::uint32_t>(std::chrono::seconds(1) / interval) : 0;
}

/// The frame rate is not 0.
inline std::chrono::nanoseconds ZarFrameIntervalOf(std::uint32_t frameRate) {
  return std::chrono::nanoseconds(std::chrono::seconds(1)) / frameRate;
}
