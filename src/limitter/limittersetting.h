// When the processor load limits the media, and how much.
#pragma once

#include <cstdint>
#include <filesystem>
#include <vector>

namespace ovra5::core::conference::limitter {

struct LimitterOption {
  std::uint32_t maxSendBitRateKbps = 0, maxReceiveBitRateKbps = 0;
  std::uint32_t maxLocalCameraFrameRate = 0;
  bool operator==(const LimitterOption&) const = default;
};

/// The average must stay on the threshold's side for `trigger` milliseconds before the first step and for `update`
/// milliseconds before each further one. -1 stands for 49 days.
struct CpuUsageThreshold {
  double value = 0;  // percent; beyond the scale it is never reached
  std::int32_t trigger = 10000, update = 5000;
};

struct LimitterSetting {
  /// Row 0 holds while nothing is limited, every further row is stricter. Never empty.
  std::vector<LimitterOption> limitterOptions = {
      {10240, 10240, 30}, {4250, 4250, 20}, {4000, 4000, 20}, {3750, 3750, 20}, {3500, 3500, 15}, {3250, 3250, 15},
      {3000, 3000, 15},   {2750, 2750, 13}, {2500, 2500, 13}, {2250, 2250, 13}, {2000, 2000, 10}, {1750, 1750, 10},
      {1500, 1500, 10},   {1250, 1250, 7},  {1000, 1000, 7},  {750, 750, 7},    {500, 500, 5},    {400, 400, 3}};
  std::uint32_t averageWindowSize = 5;  // samples; 0 means "never"
  CpuUsageThreshold higherThreshold{80.0};
  CpuUsageThreshold lowerThreshold{50.0};
};

/// The built-in values when the file cannot be used.
LimitterSetting readLimitterSetting(const std::filesystem::path& file);

}  // namespace ovra5::core::conference::limitter
