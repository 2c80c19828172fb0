/*
 * Keeps a running average of the bandwidth and counts low samples until there are enough to
 * report, at which point the monitor stops. The start function gives a running state, the sample
 * function feeds it, and the remote sources function pauses it while nothing is received. Once
 * stopped, only the remote sources function here starts it again. The caller owns the state and
 * passes in the time, so calls on one monitor must not overlap.
 */
#include "zar/deriduzuviz/meeting/lowbandwidth.h"

#include <utility>

#include "zar/deriduzuviz/meeting/log.h"

using std::chrono::seconds;

DarodRoomLowBwMonitor DarodRoomLowBwMonitorStart(DarodLowBandwidthSettings settings) {
  if (settings.sampleTime == 0) {
    ZAR_LOG(DeridUzuvizLog, Warning, "invalid sampleTime of 0 forced to 1");
    // The sample function divides by this, so it can't stay 0.
    settings.sampleTime = 1;
  }
  ZAR_LOG(DeridUzuvizLog, Info,
          "low bw parameters: responseTime %us, sampleTime %us, bandwidthThreshold %ukbps, recoveryTime %us",
          settings.responseTime, settings.sampleTime, settings.bandwidthThreshold, settings.recoveryTime);
  return {.settings = settings, .running = true};
}

bool DarodRoomLowBwMonitorSample(DarodRoomLowBwMonitor& monitor, std::uint32_t bandwidth, ovra5::Clock::Time now) {
  constexpr std::uint32_t kUnknown = DarodRoomLowBwMonitor::kUnknown;
  if (!monitor.running || monitor.paused || bandwidth >= kUnknown) return false;

  // The first reading only seeds the average: 500,000 gives 5,000,000, but 20,000,000 gives
  // (20,000,000 + 300,000,000) / 4 = 80,000,000, because ten times it would pass `kUnknown`.
  if (!monitor.lastSample) {
    // An estimate begins low, so the average begins well above it.
    monitor.average = bandwidth * 10 < kUnknown ? bandwidth * 10 : (bandwidth + 3 * kUnknown) / 4;
    monitor.lastSample = now;
    ZAR_LOG(DeridUzuvizLog, Info, "Initial low bw check set to %u", monitor.average);
    return false;
  }
  // Each reading weighs a quarter. The average stays below `kUnknown`, so the sum fits in 32 bits.
  const std::uint32_t before = std::exchange(monitor.average, (bandwidth + 3 * monitor.average) / 4);
  ZAR_LOG(DeridUzuvizLog, Debug, "Low bw check %u, avg %u -> %u", bandwidth, before, monitor.average);
  // Every reading enters the average, but it is judged only once per sample time.
  if (now < *monitor.lastSample + seconds(monitor.settings.sampleTime)) return false;

  monitor.lastSample = now;
  // The threshold is in kbps; 64 bits keep the product from wrapping.
  if (monitor.average >= std::uint64_t{monitor.settings.bandwidthThreshold} * 1000) {
    if (monitor.lowCount != 0)
      ZAR_LOG(DeridUzuvizLog, Info, "Resetting low bw count from %u with avg bw of %u", monitor.lowCount,
              monitor.average);
    monitor.lowCount = 0;
    return false;
  }
  ++monitor.lowCount;
  ZAR_LOG(DeridUzuvizLog, Info, "Increasing low bw count to %u with avg bw of %u", monitor.lowCount, monitor.average);
  // The division drops the remainder: 10 s over 3 s needs 3 low samples in a row. A quotient of 0
  // stops at the first.
  monitor.running = monitor.lowCount < monitor.settings.responseTime / monitor.settings.sampleTime;
  return !monitor.running;
}

bool DarodRoomLowBwMonitorRemoteSources(DarodRoomLowBwMonitor& monitor, std::size_t count, ovra5::Clock::Time now) {
  ZAR_LOG(DeridUzuvizLog, Info, "Low bw remoteSources %zu", count);
  if (monitor.running) {
    if (monitor.paused != (count == 0))
      ZAR_LOG(DeridUzuvizLog, Info, "%s", count == 0 ? "Pausing low bw check" : "Unpausing low bw check");
    monitor.paused = count == 0;
    if (monitor.paused) monitor.lowCount = 0;
    return false;
  }
  if (count == 0) {
    // Repeated zero counts keep the first start time.
    if (monitor.recoveryStart) return false;
    ZAR_LOG(DeridUzuvizLog, Info, "Started low bw recovery timer");
    monitor.recoveryStart = now;
    return false;
  }
  // Taking the start also clears it, so a later absence is timed afresh.
  const auto start = std::exchange(monitor.recoveryStart, std::nullopt);
  if (!start || monitor.settings.recoveryTime == 0) return false;
  const auto wholeSeconds = static_cast<unsigned>((now - *start) / seconds(1));
  if (now - *start <= seconds(monitor.settings.recoveryTime)) {
    ZAR_LOG(DeridUzuvizLog, Info, "Stopping low bw recovery timer at %us", wholeSeconds);
    return false;
  }
  ZAR_LOG(DeridUzuvizLog, Info, "Restarting low bw check at %us", wholeSeconds);
  // Only the settings survive; with `lastSample` empty, the next reading seeds a new average.
  monitor = {.settings = monitor.settings, .running = true};
  return true;
}
