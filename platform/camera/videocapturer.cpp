#include "platform/camera/videocapturer.h"

#include <algorithm>
#include <utility>

using std::chrono::nanoseconds;

nanoseconds ZarVideoCapturerCapability::nearestInterval(nanoseconds wanted) const {
  std::optional<std::pair<nanoseconds, nanoseconds>> best;  // how far off, and the interval
  for (const Range& range : ranges) {
    const nanoseconds offered = std::min(std::max(wanted, range.shortest), range.longest);
    const std::pair candidate(abs(offered - wanted), offered);
    if (!best || candidate < best) best = candidate;
  }
  return best ? best->second : wanted;
}

std::vector<ZarFourCC> ZarVideoCapturerCapability::formatsAt(nanoseconds wanted) const {
  const nanoseconds interval = nearestInterval(wanted);
  std::vector<ZarFourCC> formats;
  for (const Range& range : ranges) {
    if (interval < range.shortest || interval > range.longest) continue;
    for (const ZarFourCC format : range.formats)
      if (std::ranges::find(formats, format) == formats.end()) formats.push_back(format);
  }
  return formats;
}

std::optional<ZarVideoCaptureFormat> ZarVideoCaptureFormatChoose(
    const std::vector<ZarVideoCapturerCapability>& capabilities, const ZarVideoCaptureFormat& wanted) {
  const auto capability = std::ranges::find(capabilities, wanted.size, &ZarVideoCapturerCapability::size);
  if (capability == capabilities.end()) return std::nullopt;
  const auto formats = capability->formatsAt(wanted.frameInterval);
  if (formats.empty()) return std::nullopt;
  const auto rank = [&](ZarFourCC format) { return format == wanted.format ? 0 : format != kZarMJPG ? 1 : 2; };
  return ZarVideoCaptureFormat{wanted.size, capability->nearestInterval(wanted.frameInterval),
                               std::ranges::min(formats, {}, rank)};
}
