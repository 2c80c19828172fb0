/*
 * Fixes the one processor the resource manager tests assume, and builds 16:9 formats and sink
 * constraints in the terms in which those tests compare results.
 */
#pragma once

#include <ostream>

#include "platform/processorload/processordescription.h"
#include "zar/records/media/constraints.h"

/// Its score is 24,000: it encodes 32,076,000 pixels a second, which is 720p at 30 but not at 80 % of itself.
inline constexpr ovra5::platform::ProcessorDescription kMachine{
    ovra5::platform::ProcessorDescription::Architecture::X64, ovra5::platform::ProcessorDescription::Vendor::Intel, 16,
    8, 3000};

// Whole nanoseconds, rounded down: 30 gives 33,333,333, and dividing a second by that gives 30
// again. The rate must not be zero.
constexpr std::chrono::nanoseconds every(int framesPerSecond) {
  return std::chrono::nanoseconds(1'000'000'000 / framesPerSecond);
}

constexpr ZarVideoCapability wide(std::uint32_t height, int framesPerSecond) {
  return {height * 16 / 9, height, every(framesPerSecond)};
}

inline ZarVideoSinkConstraints sinkOf(std::string name, std::uint32_t height) {
  return {.sink = {std::move(name)}, .maxWidth = height * 16 / 9, .maxHeight = height, .minFrameInterval = every(30)};
}

inline void PrintTo(const ZarVideoCapability& format, std::ostream* out) {
  *out << format.width << "x" << format.height << " every " << format.frameInterval.count() << " ns";
}
