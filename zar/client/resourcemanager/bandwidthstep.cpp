/*
 * Looks for the neighbouring format that takes a video source one step up or down in load, and
 * reckons the total budget at which such a step fits. The choice runs over the formats that the
 * source's own limits admit, and a change of size wins over a change of frame rate. The pixel rate
 * of a chosen format can then go into the budget calculation. Nothing is kept between calls.
 */
#include "zar/client/resourcemanager/bandwidthstep.h"

#include <array>
#include <cmath>
#include <tuple>

#include "zar/client/resourcemanager/capabilities.h"

namespace {

float exactFrameRate(const ZarVideoCapability& format) {
  return 1e9F / static_cast<float>(format.frameInterval.count());
}

// With a highest rate of 30 the steps are 7.5, 10, 15 and 22.5. From 15 this goes up to 22.5 or
// down to 10. Up from 22.5 gives 30, and down from 7.5 stays there.
float nextFrameRate(float current, float highest, bool increase) {
  const std::array<float, 4> rates{highest * 0.25F, highest / 3, highest * 0.5F, highest * 0.75F};
  if (increase) {
    const auto above = std::ranges::upper_bound(rates, current);
    return above == rates.end() ? highest : *above;
  }
  const auto notBelow = std::ranges::lower_bound(rates, current);
  return notBelow == rates.begin() || current > highest ? rates.front() : *(notBelow - 1);
}

}  // namespace

double ZarPixelRateOf(const ZarVideoCapability& format) {
  return static_cast<double>(ZarPixelsOf(format)) * exactFrameRate(format);
}

std::uint32_t ZarVideoSourceGetHighestFrameRate(const ZarVideoSourceConstraints& source,
                                                const ZarResourceManagerEncodeParams& params) {
  const auto shortest = ZarGivenInterval(source.minFrameInterval);
  return shortest ? ZarFrameRateOf(*shortest) : params.maxFrameRate;
}

std::optional<ZarVideoCapability> ZarVideoSourceChooseStep(const ZarVideoSourceConstraints& source,
                                                           const ZarResourceManagerEncodeParams& params,
                                                           const ZarVideoCapability& current, bool increase) {
  const auto frameRate = static_cast<float>(ZarFrameRateOf(current.frameInterval));
  const auto pixels = static_cast<float>(ZarPixelsOf(current));
  const float target =
      nextFrameRate(frameRate, static_cast<float>(ZarVideoSourceGetHighestFrameRate(source, params)), increase);
  const float direction = increase ? 1 : -1;

  std::optional<ZarVideoCapability> chosen;
  std::tuple<bool, float, float> nearest;
  for (const ZarVideoCapability& candidate : ZarVideoSourceGetAdmitted(source, params)) {
    const float rate = exactFrameRate(candidate);
    const auto size = static_cast<float>(ZarPixelsOf(candidate));
    const float sizeStep = direction * (size - pixels);
    // The sign lets one test serve both directions: size may not move the wrong way, and the pixel
    // rate must really move the right way. The current format is ruled out by comparison, as its
    // exact rate can differ from the whole number used here.
    if (candidate == current || sizeStep < 0 || direction * (size * rate - pixels * frameRate) <= 0) continue;

    const bool sameSize = sizeStep == 0;
    // At a larger size the rate nearest to the current one is best. At a smaller size all tie at
    // 0, so the first in the list wins.
    const float miss = sameSize ? std::abs(rate - target) : increase ? std::abs(rate - frameRate) : 0;
    if (sameSize && miss > 1) continue;
    // False sorts before true, so another size beats the same size however far away it is.
    if (const std::tuple distance{sameSize, sizeStep, miss}; !chosen || distance < nearest) {
      nearest = distance;
      chosen = candidate;
    }
  }
  return chosen;
}

// Inverts the split: a source gets budget × preference / sum, so it needs rate × sum / preference,
// and the largest need decides. With preferences 1 and 3 and needs of 10 and 6 million, that is
// the larger of 40 and 8 million.
std::uint64_t ZarResourceManagerComputeRequiredPixelRate(const ZarResourceConstraints& constraints,
                                                         const ZarVideoSourceConfigurations& current,
                                                         const std::string& sourceId, double pixelRate) {
  std::uint64_t preferences = 0, required = 0;
  for (const auto& source : constraints.videoSourceConstraints)
    preferences += ZarVideoSourceConstraintsGetPreference(source);
  for (const auto& source : constraints.videoSourceConstraints) {
    const auto* configuration = ZarFindSource(current, source.sourceId);
    // Its preference still counts in the sum, but it asks for nothing itself.
    if (!configuration) continue;
    const auto needed =
        static_cast<std::uint64_t>(source.sourceId == sourceId ? pixelRate : ZarPixelRateOf(configuration->format));
    required = std::max(required, needed * preferences / ZarVideoSourceConstraintsGetPreference(source));
  }
  return required;
}
