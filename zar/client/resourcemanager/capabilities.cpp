/*
 * Produces the list of formats that a video source may use, in two stages. Candidates come either
 * from the ranges that the source lists itself or from a table computed out of the configured
 * heights and frame rates. They are then filtered by the source's limits on size and frame
 * interval. The loops rely on parameters that ZarResourceManagerConfigIsValid accepts, since a
 * step of 0 would never end.
 */
#include "zar/client/resourcemanager/capabilities.h"

#include <cctype>
#include <cinttypes>

#include "zar/client/resourcemanager/log.h"

using namespace std::chrono_literals;
using std::chrono::nanoseconds;

namespace {

constexpr ZarFrameAspect kWide{16, 9}, kClassic{4, 3}, kSquare{1, 1};

// A higher rate that a device claims is an error, and would fill the list with countless entries.
constexpr std::uint64_t kHighestFrameRate = 1000;

}  // namespace

// Zeros are dropped from each of the two values before they are combined, so that a 0 in one can't
// stand in for the other. An empty optional compares as less than 0 ns and stays empty.
std::optional<nanoseconds> ZarGivenInterval(const ZarLimit<nanoseconds>& limit) {
  const auto given = [](std::optional<nanoseconds> interval) { return interval > 0ns ? interval : std::nullopt; };
  return ZarLimit<nanoseconds>{given(limit.staticValue), given(limit.dynamicValue)}.effective();
}

std::optional<ZarFrameAspect> ZarVideoSourceConstraintsGetAspect(const ZarVideoSourceConstraints& source) {
  const ZarFrameAspect aspect{source.frameAspectWidth.effective().value_or(0),
                              source.frameAspectHeight.effective().value_or(0)};
  // A missing side has become 0 here, so half an aspect counts as none.
  return aspect.width > 0 && aspect.height > 0 ? std::optional(aspect) : std::nullopt;
}

// With the default parameters the dividers 1 to 4 give 30, 15, 10 and 7 frames per second, and a
// 16:9 table starts at 320 × 180, then 480 × 270.
std::vector<ZarVideoCapability> ZarResourceManagerBuildCapabilities(const ZarResourceManagerEncodeParams& params,
                                                                    ZarFrameAspect aspect) {
  std::vector<ZarVideoCapability> table;
  for (std::uint32_t height = params.minHeight; height <= params.maxHeight; height += params.heightStep) {
    // For 16:9 nothing is offered between 1080 and 2160 lines; other aspects keep those heights.
    if (aspect == kWide && height > 1080 && height < 2160) continue;
    for (std::uint32_t i = 0; i < params.maxFrameRate / params.minFrameRate; ++i)
      if (const std::uint32_t frameRate = params.maxFrameRate / (params.firstDivider + i))
        table.push_back({aspect.width * height / aspect.height, height, ZarFrameIntervalOf(frameRate)});
  }
  return table;
}

// Each range gives its two ends with their exact intervals, and the steps between them. From 1/15
// s to 1/30 s with a step of 1, these are 16 to 29 frames per second. A range that runs from a
// higher rate to a lower one gives its ends alone.
std::vector<ZarVideoCapability> ZarResourceManagerExpandCapabilities(
    const std::vector<ZarVideoSourceCapability>& capabilities, const ZarResourceManagerEncodeParams& params) {
  // In hundredths of a frame per second.
  const std::uint64_t step = params.frameRateStepNumerator * std::uint64_t{100} / params.frameRateStepDenominator;
  const auto hundredths = [](nanoseconds interval) {
    return std::min<std::uint64_t>(ZarFrameRateOf(interval), kHighestFrameRate) * 100;
  };
  std::vector<ZarVideoCapability> expanded;
  for (const auto& [width, height, ranges] : capabilities) {
    for (const auto& [first, last] : ranges) {
      if (first > 0ns) expanded.push_back({width, height, first});
      // The first end has been added already, so a range of a single interval yields one entry.
      if (last == first || last <= 0ns) continue;
      // Strictly less, as the last end is added separately below. 100 s divided by hundredths
      // gives the interval: 1600 becomes 62.5 ms.
      for (std::uint64_t rate = hundredths(first) + step; first > 0ns && rate < hundredths(last); rate += step)
        expanded.push_back({width, height, nanoseconds(100s) / static_cast<std::int64_t>(rate)});
      expanded.push_back({width, height, last});
    }
  }
  return expanded;
}

std::vector<ZarVideoCapability> ZarVideoSourceGetCandidates(const ZarVideoSourceConstraints& source,
                                                            const ZarResourceManagerEncodeParams& params) {
  // A list that is present but empty also counts, and leaves the source without candidates.
  if (source.capabilities) return ZarResourceManagerExpandCapabilities(*source.capabilities, params);
  const auto aspect = ZarVideoSourceConstraintsGetAspect(source);
  // An aspect that is missing or is none of the three gets the 16:9 table.
  return ZarResourceManagerBuildCapabilities(params, aspect == kClassic || aspect == kSquare ? *aspect : kWide);
}

// Intervals run opposite to frame rates: one that is too long is a rate that is too low. A bound
// that isn't given is replaced by the interval itself, and so can't refuse it.
bool ZarVideoSourceAdmitsInterval(const ZarVideoSourceConstraints& source, nanoseconds interval) {
  const nanoseconds shortest = ZarGivenInterval(source.minFrameInterval).value_or(interval);
  const nanoseconds longest = ZarGivenInterval(source.maxFrameInterval).value_or(interval);
  if (interval > longest)
    ZAR_LOG(ZarResourceManagerLog, Debug, "Frame rate (%u) < Min frame rate(%u). Ignoring.", ZarFrameRateOf(interval),
            ZarFrameRateOf(longest));
  else if (interval < shortest)
    ZAR_LOG(ZarResourceManagerLog, Debug, "Frame rate (%u) > Max frame rate(%u). Ignoring.", ZarFrameRateOf(interval),
            ZarFrameRateOf(shortest));
  return interval >= shortest && interval <= longest;
}

// A missing lower limit counts as 0 and a missing upper one isn't checked. The name needs at least
// one character, since the log capitalises the first: "Width (200) < Min width (320)".
bool ZarLimitsAdmit(const ZarLimit<std::uint32_t>& least, const ZarLimit<std::uint32_t>& most, std::uint64_t value,
                    const char* name) {
  const bool low = value < least.effective().value_or(0);
  const bool high = most.effective() && value > *most.effective();
  // An unsigned value is never below 0, so when it is too low the lower limit was given and can be
  // read for the log.
  if (low || high)
    ZAR_LOG(ZarResourceManagerLog, Debug, "%c%s (%" PRIu64 ") %s %s (%u). Ignoring.", std::toupper(name[0]), name + 1,
            value, low ? "< Min" : "> Max", name, *(low ? least : most).effective());
  return !low && !high;
}

bool ZarVideoSourceAdmitsSize(const ZarVideoSourceConstraints& source, std::uint32_t width, std::uint32_t height) {
  return ZarLimitsAdmit(source.minWidth, source.maxWidth, width, "width") &&
         ZarLimitsAdmit(source.minHeight, source.maxHeight, height, "height");
}

std::vector<ZarVideoCapability> ZarVideoSourceGetAdmitted(const ZarVideoSourceConstraints& source,
                                                          const ZarResourceManagerEncodeParams& params) {
  auto candidates = ZarVideoSourceGetCandidates(source, params);
  // Erasing keeps the order of the rest, on which ZarVideoSourceChooseStep relies when candidates
  // tie.
  std::erase_if(candidates, [&](const ZarVideoCapability& format) {
    return !ZarVideoSourceAdmitsSize(source, format.width, format.height) ||
           !ZarVideoSourceAdmitsInterval(source, format.frameInterval);
  });
  return candidates;
}
