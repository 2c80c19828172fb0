// The four-character codes that name formats of pixels and samples.
#pragma once

#include <cstdint>
#include <string>

/// The first character is the lowest byte.
using ZarFourCC = std::uint32_t;

constexpr ZarFourCC ZarFourCCOf(const char (&name)[5]) {
  ZarFourCC code = 0;
  for (int i = 3; i >= 0; --i) code = code << 8 | static_cast<unsigned char>(name[i]);
  return code;
}

inline std::string ZarFourCCName(ZarFourCC code) {
  return {static_cast<char>(code), static_cast<char>(code >> 8), static_cast<char>(code >> 16),
          static_cast<char>(code >> 24)};
}

inline constexpr ZarFourCC kZarNoFormat = ZarFourCCOf("NULL");

inline constexpr ZarFourCC kZarI420 = ZarFourCCOf("I420");
inline constexpr ZarFourCC kZarNV12 = ZarFourCCOf("NV12");
inline constexpr ZarFourCC kZarYUY2 = ZarFourCCOf("YUY2");
inline constexpr ZarFourCC kZarUYVY = ZarFourCCOf("UYVY");
inline constexpr ZarFourCC kZarBGRA = ZarFourCCOf("BGRA");  ///< the bytes in this order
inline constexpr ZarFourCC kZarMJPG = ZarFourCCOf("MJPG");

inline constexpr ZarFourCC kZarInt16 = ZarFourCCOf("in16");
inline constexpr ZarFourCC kZarFloat32 = ZarFourCCOf("fl32");  ///< full scale is 1
