// From constraints to configurations. The processor and the bit rates give a budget of pixels per second for encoding
// and one for decoding; the first is split among the sources by preference, the second among the sinks by their wishes.
// Nothing here has state, and every configuration given to it is valid.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "zar/client/resourcemanager/config.h"
#include "zar/client/resourcemanager/resourceconstraints.h"
#include "zar/client/resourcemanager/resourceupdate.h"

/// Pixels per second.
struct ZarPixelBudget {
  std::uint64_t processor{}, bandwidth{};
  std::uint64_t rate() const { return std::min(processor, bandwidth); }
};

/// A factor is pixels per second and point of the CPU score; 0 stands for the usual one.
ZarPixelBudget ZarResourceManagerComputeEncodeBudget(const ZarResourceConstraints& constraints,
                                                     const ZarResourceManagerConfig& config, std::uint32_t factor);
ZarPixelBudget ZarResourceManagerComputeDecodeBudget(const ZarResourceConstraints& constraints,
                                                     const ZarResourceManagerConfig& config, std::uint32_t factor);

/// One configuration for each source, an inactive one where nothing fits. A source that can change its size gets the
/// best format within its share; any other keeps its last size, at the frame rate that its share pays for.
ZarVideoSourceConfigurations ZarResourceManagerProcessVideoSourceConstraints(
    const ZarResourceConstraints& constraints, const ZarResourceManagerEncodeParams& params, std::uint64_t pixelRate,
    const std::function<bool(const std::string& sourceId)>& changesSize);

/// How far a source leans from the diagonal on which size and frame rate grow together: `steps` of `half`.
struct ZarTradeoff {
  bool prefersFrameRate = false;
  std::uint32_t steps = 0, half = 1;
  bool operator==(const ZarTradeoff&) const = default;
};
ZarTradeoff ZarVideoSourceConstraintsGetTradeoff(const ZarVideoSourceConstraints& source);

ZarVideoCapability ZarResourceManagerComputeIdealOperatingPoint(std::uint64_t pixelRate, std::uint32_t largestHeight,
                                                                const ZarTradeoff& tradeoff,
                                                                const ZarResourceManagerEncodeParams& params);

/// Sinks that name no limits are passed over. Nothing when no sink names any, or one would get no pixel at all.
std::optional<std::vector<ZarVideoSinkConfiguration>> ZarResourceManagerProcessVideoSinkConstraints(
    const std::vector<ZarVideoSinkConstraints>& sinks, std::uint64_t pixelRate);

/// Sources without a fitting capability are left out.
std::vector<ZarAudioSourceConfiguration> ZarResourceManagerProcessAudioSourceConstraints(
    const std::vector<ZarAudioSourceConstraints>& sources);
