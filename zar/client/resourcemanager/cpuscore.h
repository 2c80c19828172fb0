// What a processor is worth for video.
#pragma once

#include <cstdint>

#include "platform/processorload/processordescription.h"

/// Megahertz of all cores, weighed by their generation. Never 0.
std::uint32_t ZarResourceManagerGetCpuScore(const ovra5::platform::ProcessorDescription& processor);

/// At least 1.
std::uint32_t ZarResourceManagerGetEncoderThreadCount(std::uint32_t width, std::uint32_t height,
                                                      const ovra5::platform::ProcessorDescription& processor);
