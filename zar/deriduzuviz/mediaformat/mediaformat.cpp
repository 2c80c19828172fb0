#include "zar/deriduzuviz/mediaformat/mediaformat.h"

#include <iterator>

namespace {

// In the order of the values.
constexpr char kCodes[][5] = {"in16", "fl32", "NULL", "I420", "YU12", "YUYV", "YUY2", "yuvs", "2vuy", "UYVY", "HDYC",
                              "yuv2", "yuvu", "NV12", "NV21", "24BG", "raw ", "BGRA", "RGBA", "ARGB", "BYR1", "BYR2",
                              "JPEG", "MJPG", "dmb1", "avc1", "hvc1", "M420", "420f", "420v", "Y8  "};
static_assert(std::size(kCodes) == static_cast<std::size_t>(DarodMediaFormat::Y8) + 1);

bool isKnown(DarodMediaFormat format) { return static_cast<std::size_t>(format) < std::size(kCodes); }

}  // namespace

DarodMediaFormat DarodMediaFormatFromFourCC(ZarFourCC code) {
  for (std::size_t value = 0; value < std::size(kCodes); ++value)
    if (ZarFourCCOf(kCodes[value]) == code) return static_cast<DarodMediaFormat>(value);
  return DarodMediaFormat::Null;
}

ZarFourCC DarodMediaFormatToFourCC(DarodMediaFormat format) {
  return isKnown(format) ? ZarFourCCOf(kCodes[static_cast<int>(format)]) : kZarNoFormat;
}

std::string DarodMediaFormatToString(DarodMediaFormat format) {
  if (!isKnown(format)) return "Unknown";
  const std::string code = format == DarodMediaFormat::IN16   ? "IN16"
                           : format == DarodMediaFormat::FL32 ? "FL32"
                                                              : kCodes[static_cast<int>(format)];
  return "DAROD_MEDIAFORMAT_" + code.substr(0, code.find(' '));
}
