// What this machine could encode with nothing else to do. A camera and the endpoint ask before any meeting exists.
#pragma once

#include <cstdint>
#include <optional>

#include "zar/client/resourcemanager/config.h"
#include "zar/client/resourcemanager/resourceconstraints.h"
#include "zar/client/resourcemanager/resourceupdate.h"

struct ZarIdealVideoSourceConfiguration {
  std::optional<ZarVideoSourceConfiguration> source{};  ///< nothing when no capability fits
  std::uint64_t pixelRate{};                            ///< what the machine can encode in a second
};

/// `cpuDistribution` is the percentage of the machine that media may use.
ZarIdealVideoSourceConfiguration ZarResourceManagerComputeIdealVideoSourceConfiguration(
    const ZarVideoSourceConstraints& source, float cpuDistribution, const ZarResourceManagerConfig& config = {},
    const ovra5::platform::ProcessorDescription& processor = ovra5::platform::processorDescription());
