#include "src/adjust/adjusterlog.h"

#include "base/lifecycle/trace.h"

namespace ovra5::core::conference::adjust {

namespace {

void logQuality(const char* kind, const types::VideoResolution& resolution, std::uint32_t frameRate) {
  KT_LOG(logLevel::Info, "local camera video quality %s setting : width = %u, height = %u, fps = %u", kind,
         resolution.getWidth(), resolution.getHeight(), frameRate);
}

struct BitRateSteps {
  const char* direction;
  const char* selection;
  const char* addition;
  std::uint32_t manual, limited, selected, withSharing;
};

void logBitRate(const BitRateSteps& steps) {
  const auto log = [&](const char* kind, std::uint32_t kbps) {
    KT_LOG(logLevel::Info, "max %s bit rate kbps %s setting : kbps = %u", steps.direction, kind, kbps);
  };
  {
    const Trace trace(steps.selection);
    log("manual", steps.manual);
    log("limited", steps.limited);
    log("selected", steps.selected);
  }
  const Trace trace(steps.addition);
  log("selected", steps.withSharing);
}

}  // namespace

void logCameraQuality(const AdjusterInputs& inputs, const Adjusted& adjusted) {
  const auto& manual = adjusted.manualLocalCameraVideoQuality;
  {
    const Trace trace("ManualLocalCameraVideoQuality()::map()");
    logQuality("manual", manual.getResolution(), manual.getFrameRate());
  }
  const Trace trace("rxAdjustedLocalCameraVideoQuality()::map()");
  const auto& result = adjusted.localCameraVideoQuality;
  logQuality("limited", inputs.limitedLocalCameraResolution.value, inputs.limitedLocalCameraFrameRate.value);
  logQuality("adjusted", result.resolution.value, result.frameRate.value);
}

void logSendBitRate(const AdjusterInputs& inputs, const Adjusted& adjusted) {
  logBitRate({"send", "rxSelectedMaxSendBitRateKbps()::map()", "rxAdjustedMaxSendBitRateKbps()::map()",
              inputs.manualMaxSendBitRateKbps, inputs.limitedSendBitRateKbps.value, adjusted.selectedSendBitRateKbps,
              adjusted.maxSendBitRateKbps.value});
}

void logReceiveBitRate(const AdjusterInputs& inputs, const Adjusted& adjusted) {
  logBitRate({"receive", "rxSelectedMaxReceiveBitRateKbps()::map()", "rxAdjustedMaxReceiveBitRateKbps()::map()",
              inputs.manualMaxReceiveBitRateKbps, inputs.limitedReceiveBitRateKbps.value,
              adjusted.selectedReceiveBitRateKbps, adjusted.maxReceiveBitRateKbps.value});
}

void logViewCounts(const AdjusterInputs& inputs, const Adjusted& adjusted) {
  const Trace trace("rxAdjustedMaxCameraViewCount()::map()");
  KT_LOG(logLevel::Info, "max camera view count manual setting : count = %u", inputs.manualMaxCameraViewCount);
  KT_LOG(logLevel::Info, "max camera view count limited setting : count = %u", inputs.limitedCameraViewCount.value);
  KT_LOG(logLevel::Info, "max camera view count limited setting from receive bitrate : count = %u",
         adjusted.viewCountByBitRate);
  KT_LOG(logLevel::Info, "max remote view count adjusted setting : count = %u",
         adjusted.maxViewCounts.maxViewCount.value);
}

}  // namespace ovra5::core::conference::adjust
