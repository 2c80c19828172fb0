// The rule by which the bandwidth estimate moves: down at once when the delay grows, and while it is level, up twice a
// second, quickly to where it has been and then, after some calm, by careful steps. Loss has no part in it.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "base/timer/clock.h"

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

struct ZarAbaAlgorithm {
  std::uint32_t samples = 0;
  ovra5::Clock::Time lastSample{};
  std::optional<ovra5::Clock::Time> lastDecision{}, lastCongestion{};
  ZarAbaDecision::Kind lastKind = ZarAbaDecision::Kind::Congestion;
  std::uint64_t longTermBandwidth = 0;
  std::optional<std::uint64_t> carried{};  ///< when the last recovery failed; it holds until the line has been calm

  /// Whether the line has been calm for long enough to try more than it is known to carry.
  bool mayProbe(ovra5::Clock::Time now) const;
};

/// Nothing while the estimate is to stay at `previousRate`.
std::optional<ZarAbaDecision> ZarAbaAlgorithmCalculateBandwidth(ZarAbaAlgorithm& state,
                                                                const ZarAbaMeasurement& measurement,
                                                                std::uint32_t previousRate);
