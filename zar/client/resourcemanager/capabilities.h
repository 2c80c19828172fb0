// The formats among which a video source's is chosen.
#pragma once

#include <optional>
#include <vector>

#include "zar/client/resourcemanager/config.h"
#include "zar/records/media/constraints.h"
#include "zar/records/media/framerate.h"

inline std::uint64_t ZarPixelsOf(const ZarVideoCapability& format) {
  return std::uint64_t{format.width} * format.height;
}

/// An interval of 0 counts as not given.
std::optional<std::chrono::nanoseconds> ZarGivenInterval(const ZarLimit<std::chrono::nanoseconds>& limit);

struct ZarFrameAspect {
  std::uint32_t width{}, height{};
  bool operator==(const ZarFrameAspect&) const = default;
};
std::optional<ZarFrameAspect> ZarVideoSourceConstraintsGetAspect(const ZarVideoSourceConstraints& source);

/// From the smallest to the largest, each from its highest frame rate down.
std::vector<ZarVideoCapability> ZarResourceManagerBuildCapabilities(const ZarResourceManagerEncodeParams& params,
                                                                    ZarFrameAspect aspect);
std::vector<ZarVideoCapability> ZarResourceManagerExpandCapabilities(
    const std::vector<ZarVideoSourceCapability>& capabilities, const ZarResourceManagerEncodeParams& params);

/// Its own, or else the table of its aspect. Every interval is above 0.
std::vector<ZarVideoCapability> ZarVideoSourceGetCandidates(const ZarVideoSourceConstraints& source,
                                                            const ZarResourceManagerEncodeParams& params);

// Whether a format lies within the source's bounds, which are inclusive. The log says why not.

bool ZarVideoSourceAdmitsInterval(const ZarVideoSourceConstraints& source, std::chrono::nanoseconds interval);
bool ZarVideoSourceAdmitsSize(const ZarVideoSourceConstraints& source, std::uint32_t width, std::uint32_t height);

/// The candidates that pass both.
std::vector<ZarVideoCapability> ZarVideoSourceGetAdmitted(const ZarVideoSourceConstraints& source,
                                                          const ZarResourceManagerEncodeParams& params);

/// The same for any value between two limits.
bool ZarLimitsAdmit(const ZarLimit<std::uint32_t>& least, const ZarLimit<std::uint32_t>& most, std::uint64_t value,
                    const char* name);
