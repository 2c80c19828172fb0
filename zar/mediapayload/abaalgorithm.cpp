#include "zar/mediapayload/abaalgorithm.h"

#include <algorithm>

using namespace std::chrono_literals;
using std::chrono::nanoseconds;
using Kind = ZarAbaDecision::Kind;

namespace {

constexpr auto kCongested = 20ms;
constexpr auto kLevel = 10ms;
constexpr auto kDecisionSpacing = 500ms;

constexpr std::uint64_t kLeastRate = 50'000;
constexpr std::uint64_t kLeastStep = 10'000, kLargestProbe = 200'000;

constexpr auto kLongTerm = 20s;
constexpr std::uint32_t kFirstLongTermSample = 10;
constexpr std::int64_t kMostLongTermSamples = 4096;

void followLongTerm(ZarAbaAlgorithm& state, const ZarAbaMeasurement& measurement, std::uint64_t previous) {
  const nanoseconds elapsed = measurement.time - std::exchange(state.lastSample, measurement.time);
  const std::uint64_t measured = measurement.rate;
  std::uint64_t& average = state.longTermBandwidth;
  if (++state.samples < kFirstLongTermSample) {
    average = (average + measured) / 2;
    return;
  }
  const auto count = static_cast<std::uint64_t>(
      elapsed <= 0s ? kMostLongTermSamples : std::clamp<std::int64_t>(kLongTerm / elapsed, 2, kMostLongTermSamples));
  const std::uint64_t value = state.lastWasIncrease ? std::min(previous, measured * 120 / 100) : measured;
  average = ((count - 1) * average + count / 2 + value) / count;
}

ZarAbaDecision lower(const ZarAbaMeasurement& measurement, std::uint64_t previous) {
  const nanoseconds span = measurement.arrivalDifference;
  const auto percent = static_cast<unsigned>(
      std::clamp<std::int64_t>(measurement.delayDifference * 110 / (span > 0s && span < 1s ? span : 1s), 5, 25));
  const std::uint64_t base = std::min<std::uint64_t>(measurement.rate, previous);
  return {Kind::Congestion, static_cast<std::uint32_t>(std::max(base - base * percent / 100, kLeastRate)), percent};
}

ZarAbaDecision raise(std::uint64_t measured, std::uint64_t previous, std::uint64_t longTerm) {
  const std::uint64_t least = std::max(measured, previous) + kLeastStep;
  const bool probing = longTerm <= previous + kLeastStep;
  // A probe stays near what is really being sent: an idle link proves nothing.
  const std::uint64_t rate = probing
                                 ? std::min({std::max(std::min(measured, previous) * 110 / 100, least),
                                             previous + kLargestProbe, std::max((measured * 120 + 50) / 100, previous)})
                                 : std::max(previous + (longTerm - previous) / 4, least);
  return {probing ? Kind::Probing : Kind::Recovery,
          static_cast<std::uint32_t>(std::min<std::uint64_t>(rate, UINT32_MAX))};
}

}  // namespace

std::optional<ZarAbaDecision> ZarAbaAlgorithmCalculateBandwidth(ZarAbaAlgorithm& state,
                                                                const ZarAbaMeasurement& measurement,
                                                                std::uint32_t previousRate) {
  followLongTerm(state, measurement, previousRate);
  const bool rested = !state.lastDecision || measurement.time - *state.lastDecision > kDecisionSpacing;

  std::optional<ZarAbaDecision> decision;
  if (measurement.delayDifference > kCongested) {
    if (rested || state.lastWasIncrease) decision = lower(measurement, previousRate);
  } else if (abs(measurement.delayDifference) < kLevel) {
    state.longTermBandwidth = std::max<std::uint64_t>(state.longTermBandwidth, measurement.rate);
    if (rested) decision = raise(measurement.rate, previousRate, state.longTermBandwidth);
  }
  if (decision) {
    state.lastDecision = measurement.time;
    state.lastWasIncrease = decision->kind != Kind::Congestion;
  }
  return decision;
}
