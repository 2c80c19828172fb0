// PACE's rules: the table of operating points with their thresholds, on which side of each the bit rates have been
// lately, and which point follows from that.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "zar/codecs/pace/pace.h"

class ZarPaceTable {
 public:
  using Time = ovra5::Clock::Time;

  /// The first three are compared with the far end's least bandwidth, the others with the encoder's target.
  enum Threshold {
    BwMinToForceAtLeast2SL,
    BwMinToForce3SL,
    BwMinToAllowLowBitrateMode,
    TargetBitrateMaxInBpsForResolutionChange,
    TargetBitrateMaxInBpsForLowBitrateMode,
    TargetbitrateMinInBpsToAllow2SL,
    TargetbitrateMinInBpsToAllow3SL,
    kThresholds
  };

  struct Resolution {
    std::uint32_t width{}, height{};
    std::uint64_t pixels() const { return std::uint64_t{width} * height; }
    auto operator<=>(const Resolution&) const = default;
  };

  /// Both count from the largest down.
  struct Index {
    std::size_t resolution{}, frameRate{};
  };

  struct Conditions {
    Index first{};  ///< nothing before it is tried
    std::optional<std::uint32_t> minPixelRate{};
    bool hasMinBandwidth{};
    ZarPaceOptions options{};
  };

  struct Choice {
    Index index{};
    unsigned layers{};
    bool lowBitrate{};
    bool found{};  ///< else it is the smallest point, for want of a better one
  };

  ZarPaceTable() = default;
  ZarPaceTable(const std::vector<ZarPaceOperatingPoint>& allowed, const ZarPaceEstimator& estimator);

  bool empty() const { return points_.empty(); }
  bool hasSamePoints(const ZarPaceTable& other) const;
  const std::vector<Resolution>& resolutions() const { return resolutions_; }
  const std::vector<std::uint32_t>& frameRates() const { return frameRates_; }

  /// The point itself, else in each direction the nearest lower one, else the lowest. The table is not empty.
  Index find(const ZarPaceOperatingPoint& point) const;

  /// Notes that a value has been `before` until now and is `after` from now on. When a window of 20 s is full, each
  /// threshold from `first` to `last` takes the side on which the value has clearly been. True when one changed sides.
  bool observe(Threshold first, Threshold last, std::uint32_t before, std::uint32_t after, Time now,
               std::uint32_t fixedThreshold = 0);
  void resetHysteresis();

  /// The first point, from the largest down, that its thresholds allow. The table is not empty.
  Choice choose(const Conditions& conditions) const;

 private:
  struct Watch {
    std::uint64_t threshold = 0;
    bool over = true;
    std::chrono::nanoseconds timeOver{0};
  };
  struct Point {
    Index index;
    std::array<Watch, kThresholds> watches;
  };
  struct Window {
    std::optional<Time> start;
    Time lastSeen;
  };

  bool settle(Point& point, Threshold kind, std::uint64_t threshold) const;
  Choice judge(const Point& point, const Conditions& conditions) const;

  std::vector<Resolution> resolutions_;
  std::vector<std::uint32_t> frameRates_;
  std::vector<Point> points_;  // only what the source offers, in the order of choice
  std::array<Window, kThresholds> windows_;
};

/// What the encoder must be given at least, so that its lowest layers fit into the far end's least bandwidth.
std::uint32_t ZarPaceMinBitrate(std::uint32_t minBandwidth, std::uint32_t frameRate);

/// Changes only `b` and `s`.
ZarVideoOperatingMode ZarPaceBuildOperatingMode(ZarVideoOperatingMode current, unsigned layers, bool lowBitrate);
