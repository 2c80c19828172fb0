// Decides when a room has received so little for so long that it should give up the others' pictures, and when to look
// again. It is given a reading every second, and has neither timer nor lock.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "base/timer/clock.h"
#include "zar/deriduzuviz/endpoint/options.h"

struct DarodRoomLowBwMonitor {
  /// A reading of this or more says nothing about the link.
  static constexpr std::uint32_t kUnknown = 100'000'000;

  DarodLowBandwidthSettings settings{};
  bool running = false;
  bool paused = false;  ///< there is nothing to receive, so the reading means nothing
  std::uint32_t average = kUnknown;
  std::uint32_t lowCount = 0;
  std::optional<ovra5::Clock::Time> lastSample{}, recoveryStart{};
};

DarodRoomLowBwMonitor DarodRoomLowBwMonitorStart(DarodLowBandwidthSettings settings);

/// True when the bandwidth, in bits per second, has now been low for the response time. The monitor then stops.
bool DarodRoomLowBwMonitorSample(DarodRoomLowBwMonitor& monitor, std::uint32_t bandwidth, ovra5::Clock::Time now);

/// True when it starts again, because sources are back after more than the recovery time without any.
bool DarodRoomLowBwMonitorRemoteSources(DarodRoomLowBwMonitor& monitor, std::size_t count, ovra5::Clock::Time now);
