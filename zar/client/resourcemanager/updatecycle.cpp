// What the resource manager does by itself: it measures, and moves the constraints in force after what it finds.
#include <numeric>

#include "zar/client/resourcemanager/bandwidthstep.h"
#include "zar/client/resourcemanager/capabilities.h"
#include "zar/client/resourcemanager/log.h"
#include "zar/client/resourcemanager/resourcemanager_impl.h"

using namespace std::chrono_literals;
using std::chrono::milliseconds;

namespace {

// Also takes part in the tick of ZarResourceManagerComputeUtilization, which therefore never
// exceeds one second.
constexpr milliseconds kSinkCountPeriod = 1s;
// Asks for a tenth more bit rate than a step needs: 1,000,000 becomes 1,100,000.
constexpr double kStepHeadroom = 1.1;
/// A receive bandwidth of exactly this is worth a warning, and counts all the same.
constexpr std::uint32_t kSuspectBandwidth = 117'039;

/// True when the distribution has moved.
bool followCpu(ZarResourceStep& step, std::uint32_t usage) {
  const auto& params = step.config.utilizationParams;
  ZarLimit<float>& limit = step.state.constraints.cpuDistribution;
  // An unset limit means the full share of 100.
  const float distribution = limit.effective().value_or(100);
  const bool high = usage > params.cpuHigh;
  // Leaves things alone between the two thresholds, and also at low load when the share is already
  // full. With thresholds of 40 and 80, a usage of 60 changes nothing, and neither do 40 and 80
  // themselves.
  if (!high && (usage >= params.cpuLow || distribution >= 100)) return false;
  ZAR_LOG(ZarResourceManagerUpdatesLog, Info, "Cpu Update, attempting to %s, cpu usage: %u, cpu distribution: %f",
          high ? "decrease" : "increase", usage, distribution);
  // The share falls by a factor but rises by a fixed step, capped at 100. With a factor of 0.8 and
  // a step of 5, high load takes 100 to 80, and the next low report takes 80 to 85.
  if (high)
    limit.dynamicValue =
        distribution > params.decreaseFloor ? params.decreaseFactor * distribution : params.decreaseFloor;
  else
    limit.dynamicValue = std::min(100.0F, distribution + static_cast<float>(params.increaseStep));
  return true;
}

/// The camera with the most to spare, or the one furthest beyond its allocation.
void chooseSourceToAdjust(ZarResourceStep& step, bool increase) {
  // Starting from 0 means that only a positive margin wins. If no camera has one, the source
  // chosen last time stays.
  std::int64_t largest = 0;
  for (const auto& source : step.state.sources) {
    const auto* sender = ZarFindSource(step.snapshot.senders, source.sourceId);
    if (!sender || sender->type != ZAR_SOURCETYPE_InteractiveVideo) continue;
    // A rate of 0 on either side says nothing about the margin, so such a sender is passed over.
    if (sender->targetBitRate == 0 || sender->currentBitRate == 0) continue;
    // Signed 64-bit, since unsigned rates would wrap. A target of 500,000 and a current rate of
    // 700,000 give -200,000, which is a margin of 200,000 for a decrease.
    const std::int64_t spare = std::int64_t{sender->targetBitRate} - sender->currentBitRate;
    if (const std::int64_t margin = increase ? spare : -spare; margin > largest) {
      largest = margin;
      step.state.adjustSourceId = source.sourceId;
    }
  }
  // The first source steps in only when the remembered one no longer exists. It need not be a
  // camera.
  if (!ZarFindSource(step.state.sources, step.state.adjustSourceId) && !step.state.sources.empty())
    step.state.adjustSourceId = step.state.sources.front().sourceId;
}

/// All sources start afresh from this bit rate.
void reconfigureCapability(ZarResourceStep& step, std::uint32_t bitrate) {
  // Tried on a copy; the bit rate goes into the constraints in force only if every source fits.
  ZarResourceConstraints trial = step.state.constraints;
  trial.maxVideoSendBitrate.dynamicValue = bitrate;
  if (step.updateSources(trial)) step.state.constraints.maxVideoSendBitrate.dynamicValue = bitrate;
  // Cleared whether or not the sources fitted, so processSendBandwidthChange does not come back
  // here until the flag is set again.
  step.state.sendHold = false;
}

/// PACE may hold a camera below its limit. A step up from there that stays within the limit would only lower the limit.
bool isWithinLimit(ZarResourceState& state, const std::string& sourceId, const ZarVideoCapability& format) {
  const auto* source = ZarFindSource(state.sources, sourceId);
  // Without a limit there is nothing to stay within, and the step may go ahead.
  if (!source || !source->limit) return false;
  const auto [width, height, frameRate] = *source->limit;
  // Size and rate must both be within. Under a limit of 1280x720 at 30, 960x540 at 30 is within,
  // but 640x360 at 60 is not. The width is widened first so that the product cannot overflow 32
  // bits.
  return ZarPixelsOf(format) <= std::uint64_t{width} * height && ZarFrameRateOf(format.frameInterval) <= frameRate;
}

// Tries to move the chosen source one format up or down. If there is no such format or it does not
// fit, all sources may start afresh, but only while sendHold is set.
void processSendBandwidthChange(ZarResourceStep& step, bool increase, std::uint32_t available) {
  ZarResourceState& state = step.state;
  const auto& params = step.config.encodeParams;
  ZarResourceConstraints trial = state.constraints;
  // Points into the trial copy, so narrowing its capabilities below never reaches the constraints
  // in force.
  auto* source = ZarFindSource(trial.videoSourceConstraints, state.adjustSourceId);
  const auto* configuration = ZarFindSource(state.applied.videoSourceConfigurations, state.adjustSourceId);
  if (!source || !configuration) return;

  const ZarVideoCapability current = configuration->format;
  // Bit rate needed by all sources together if this one ran at the given pixel rate. With 20
  // pixels per bit, 27,648,000 pixels per second need 1,382,400, or 1,520,640 with the headroom.
  // The cap matters because converting a double too large for 32 bits is undefined.
  const auto bitrateFor = [&](double pixelRate, double headroom) {
    const auto required = ZarResourceManagerComputeRequiredPixelRate(trial, state.applied.videoSourceConfigurations,
                                                                     source->sourceId, pixelRate);
    return static_cast<std::uint32_t>(
        std::min<double>(headroom * static_cast<double>(required) / params.pixelsPerBit, UINT32_MAX));
  };

  const auto next = ZarVideoSourceChooseStep(*source, params, current, increase);
  if (next) {
    // Returns instead of falling through, so the fresh start below is not tried either. An
    // inactive source is not held back by this check.
    if (increase && configuration->active() && isWithinLimit(state, source->sourceId, *next)) return;
    // Leaves the source a single format with equal interval bounds, so the solution either has
    // exactly this step or does not fit.
    source->capabilities = {{next->width, next->height, {{next->frameInterval, next->frameInterval}}}};
    trial.maxVideoSendBitrate.dynamicValue = bitrateFor(ZarPixelRateOf(*next), kStepHeadroom);
    if (const auto solved = step.solveSources(trial); step.allFit(solved)) {
      // Only the bit rate is kept from the trial; the narrowed capabilities are dropped with it.
      state.constraints.maxVideoSendBitrate = trial.maxVideoSendBitrate;
      step.applyThroughPace(solved);
      return;
    }
  }
  if (!state.sendHold) return;
  const auto fullRate = static_cast<double>(ZarPixelsOf(current) * ZarVideoSourceGetHighestFrameRate(*source, params));
  // An increase takes the larger of what was measured and what the current size needs at its
  // highest frame rate, with headroom only if a higher format exists. A decrease takes the
  // measured value as it is.
  reconfigureCapability(step,
                        increase ? std::max(available, bitrateFor(fullRate, next ? kStepHeadroom : 1)) : available);
}

// Measures the send side, classifies it, and acts only on Low or High.
void measureSending(ZarResourceStep& step) {
  ZarResourceState& state = step.state;
  const auto& params = step.config.sendRateParams;
  const auto windows = state.send.measure(step.now, params);
  if (!windows) return;

  std::uint64_t current = 0, maximum = 0;
  for (const auto& sender : step.snapshot.senders) {
    const bool counts = sender.type == ZAR_SOURCETYPE_InteractiveAudio ||
                        sender.type == ZAR_SOURCETYPE_InteractiveVideo ||
                        sender.type == ZAR_SOURCETYPE_NoninteractiveVideo;
    // Inactive senders and other source types would distort the sums that the measurement is
    // compared with.
    if (!sender.active || !counts) continue;
    current += sender.currentBitRate;
    maximum += sender.maximumBitRate;
  }
  // Multiplies before dividing, so that whole-number division does not lose the fraction.
  const auto scaled = [&](std::uint64_t rate) {
    return rate * params.rateFactorNumerator / params.rateFactorDenominator;
  };
  const auto [level, usage, available] =
      ZarResourceManagerMeasureSendBandwidth(*windows, scaled(current), scaled(maximum));
  ZAR_LOG(ZarResourceManagerLog, Info,
          "Reporting Send bandwidth measurement change, %s USAGE, usage: %u, available: %u.",
          ZarUsageLevelGetName(level), usage, available);

  // The time restarts at every change of level, so under Normal it tells how long the level has
  // been Normal without a break.
  if (std::exchange(state.sendLevel, level) != level) state.normalSince = step.now;
  if (level == ZarUsageLevel::Normal) {
    // A long enough calm spell withdraws the permission for a fresh start.
    if (step.now - state.normalSince > step.config.encodeParams.sendHold) state.sendHold = false;
    return;
  }
  const bool increase = level == ZarUsageLevel::Low;
  ZAR_LOG(ZarResourceManagerUpdatesLog, Info,
          "Bandwidth update attempt %s, send bandwidth usage: %u, send bandwidth available: %u",
          increase ? "increase" : "decrease", usage, available);
  // The hold begins even if no source can be moved afterwards, so the next attempt waits in either
  // case.
  state.send.hold(step.now, params);
  // Has to come first: the next call reads the source chosen here from the state.
  chooseSourceToAdjust(step, increase);
  processSendBandwidthChange(step, increase, available);
}

/// True when the receive limit was set.
bool measureReceiving(ZarResourceStep& step) {
  const auto windows = step.state.receive.measure(step.now, step.config.recvRateParams);
  if (!windows) return false;
  const auto [level, usage, available] = ZarResourceManagerMeasureRecvBandwidth(*windows);
  if (available == kSuspectBandwidth)
    ZAR_LOG(ZarResourceManagerLog, Warning, "Magic Number Detected, Currect AbaBitrate %d",
            static_cast<int>(step.snapshot.receiveEstimate.value_or(UINT32_MAX)));
  ZAR_LOG(ZarResourceManagerLog, Info, "Reporting Receive bandwidth measurement change, %s, usage: %u, available: %u.",
          level == ZarUsageLevel::Low ? "LOW USAGE" : "HIGH USAGE for current config", usage, available);
  ZAR_LOG(ZarResourceManagerUpdatesLog, Info,
          "Bandwidth update attempt, receive bandwidth usage: %u, receive available: %u", usage, available);
  // Every result starts a hold and sets the limit below, a Normal one included, unlike on the send
  // side.
  step.state.receive.hold(step.now, step.config.recvRateParams);
  step.state.constraints.maxVideoRecvBitrate.dynamicValue = available;
  return true;
}

}  // namespace

// One round of the cycle: sample, judge, then solve again for what moved. Each round starts the
// timer for the next one.
void ZarResourceManagerComputeUtilization(ZarResourceManager& manager) {
  const ZarResourceManagerConfig& config = manager.options.config;
  const auto& [sending, receiving] = std::tie(config.sendRateParams, config.recvRateParams);
  milliseconds tick = kSinkCountPeriod;
  // The greatest common divisor makes every period a whole number of ticks, so none is missed:
  // 1000, 5000, 2000 and 250 ms give a tick of 250 ms. The periods must be above 0, since isDue
  // divides by them.
  for (const milliseconds period : {config.utilizationParams.cpuPeriod, sending.startingPeriod, sending.steadyPeriod,
                                    receiving.startingPeriod, receiving.steadyPeriod})
    tick = milliseconds(std::gcd(tick.count(), period.count()));

  // Read before the step is made, and so outside its guard.
  const auto times = manager.options.readProcessorTimes();
  ZarResourceStep step(manager);
  // A manager that no longer runs leaves before the timer is started again, which ends the cycle.
  if (!manager.running) return;
  ZarTimerStart(*manager.timer, tick);
  ZarResourceState& state = step.state;
  // Counts rounds, not clock time, so a late timer does not skip a period. The first round has 0
  // elapsed, when every period that is set is due.
  const milliseconds elapsed = tick * state.ticks++;
  const auto isDue = [&](std::optional<milliseconds> period) { return period && elapsed % *period == 0ms; };

  bool cpuChanged = false;
  if (times && isDue(config.utilizationParams.cpuPeriod))
    if (const auto usage = state.cpu.add(*times, step.now, config.utilizationParams))
      cpuChanged = followCpu(step, *usage);
  if (isDue(state.send.period(sending))) measureSending(step);
  // Measured only when due, because of the order of the operands.
  const bool receiveChanged = isDue(state.receive.period(receiving)) && measureReceiving(step);

  // Each is done for itself: even if there is no number of sinks to report, the encoders must follow the load.
  if (cpuChanged) step.updateSources(state.constraints, "Unable to satisfy encode constraints.");
  if (cpuChanged || receiveChanged) step.updateSinks();
  // Last, because the count takes in how many sinks are configured.
  if (isDue(kSinkCountPeriod)) step.updateSinkCount();
}
