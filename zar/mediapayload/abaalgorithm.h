// The rule by which the bandwidth estimate moves: down at once when the delay grows, and while it is level, up twice a
// second, quickly to where it has been and then by careful steps. Loss has no part in it.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "base/timer/clock.h"

struct ZarAbaAlgorithm {
  std::uint32_t samples = 0;
  ovra5::Clock::Time lastSample{};
  std::optional<ovra5::Clock::Time> lastDecision{};
  bool lastWasIncrease = false;
  std::uint64_t longTermBandwidth = 0;
};

struct ZarAbaMeasurement {
  std::uint32_t rate{};  ///< what has arrived
  std::chrono::nanoseconds delayDifference{}, arrivalDifference{};
  ovra5::Clock::Time time{};
};

struct ZarAbaDecision {
  enum class Kind { Congestion, Probing, Recovery };

  Kind kind{};
  std::uint32_t rate{};
  unsigned percentLowered{};
};

/// Nothing while the estimate is to stay at `previousRate`.
std::optional<ZarAbaDecision> ZarAbaAlgorithmCalculateBandwidth(ZarAbaAlgorithm& state,
                                                                const ZarAbaMeasurement& measurement,
                                                                std::uint32_t previousRate);
