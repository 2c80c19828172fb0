/*
 * Writes the resource manager's inputs and its results to two log categories. The first entry
 * point prints the overall limits and leaves each video source to a helper, which expands the
 * source's capabilities with the encode parameters before printing them. The second prints the
 * operating points of a finished update, encoders before sinks. Neither changes its arguments or
 * keeps state, so they can be called in any order.
 */
#include "zar/client/resourcemanager/log.h"

#include <cinttypes>

#include "zar/client/resourcemanager/capabilities.h"

using std::chrono::nanoseconds;

#define LOG_INPUT(...) ZAR_LOG(ZarResourceManagerInputsLog, Info, __VA_ARGS__)

namespace {

// An unset limit prints as 0, so the log doesn't tell it from a limit that was set to 0.
std::uint32_t orZero(const ZarLimit<std::uint32_t>& limit) { return limit.effective().value_or(0); }

// From nanoseconds per frame to frames per second: 40,000,000 gives 25.
double framesPerSecond(nanoseconds interval) { return 1e9F / static_cast<float>(interval.count()); }

void logSource(const ZarVideoSourceConstraints& source, const ZarResourceManagerEncodeParams& params) {
  LOG_INPUT("source id: %s", source.sourceId.c_str());
  if (source.capabilities) {
    for (const auto& [width, height, interval] : ZarResourceManagerExpandCapabilities(*source.capabilities, params))
      LOG_INPUT("Capability: %ux%u @ %" PRId64, width, height, interval.count());
  } else {
    LOG_INPUT("No capabilities passed in.");
  }
  LOG_INPUT("temporal Spatial Tradeoff: %u", orZero(source.temporalSpatialTradeoff));
  LOG_INPUT("frame aspect (W:H): %u:%u", orZero(source.frameAspectWidth), orZero(source.frameAspectHeight));
  LOG_INPUT("min, max width: %u, %u", orZero(source.minWidth), orZero(source.maxWidth));
  LOG_INPUT("min, max height: %u, %u", orZero(source.minHeight), orZero(source.maxHeight));
  // An unset range prints as 0 to the largest count of nanoseconds, unlike the sizes above, where
  // a missing maximum prints as 0.
  LOG_INPUT("min, max frame Interval: %" PRId64 " , %" PRId64,
            source.minFrameInterval.effective().value_or(nanoseconds::zero()).count(),
            source.maxFrameInterval.effective().value_or(nanoseconds::max()).count());
  LOG_INPUT("min, max pixel rate: %u, %u", orZero(source.minPixelRate), orZero(source.maxPixelRate));
  LOG_INPUT("preference: %u", orZero(source.preference));
}

}  // namespace

void ZarResourceManagerLogResourceConstraints(const ZarResourceConstraints& constraints,
                                              const ZarResourceManagerEncodeParams& params) {
  // Checked up front, so that no capabilities are expanded for a log that is switched off.
  if (!ZarResourceManagerInputsLog.passes(ZarLogLevel::Info)) return;
  LOG_INPUT("video encoder cpu distribution: %u", constraints.cpuShares.videoEncoder);
  // The static and dynamic parts are printed apart to show which of them is set; the sources'
  // limits show just the effective value.
  LOG_INPUT("max video send bitrate static: %u", constraints.maxVideoSendBitrate.staticValue.value_or(0));
  LOG_INPUT("max video send bitrate dynamic: %u", constraints.maxVideoSendBitrate.dynamicValue.value_or(0));
  LOG_INPUT("cpu distribution dynamic: %f", constraints.cpuDistribution.dynamicValue.value_or(0));
  LOG_INPUT("cpu distribution static: %f", constraints.cpuDistribution.staticValue.value_or(0));
  for (const ZarVideoSourceConstraints& source : constraints.videoSourceConstraints) logSource(source, params);
}

void ZarResourceManagerLogConfigurations(const ZarResourceUpdate& update) {
  for (const ZarVideoSourceConfiguration& source : update.videoSourceConfigurations) {
    const ZarVideoOperatingMode& mode = source.operatingMode;
    ZAR_LOG(ZarResourceManagerUpdatesLog, Info,
            "Source Id: %s, Operating Pt: %ux%u @ %f, Operating Mode (c,s,b): (%u,%u,%u), Encoding Threads: %u",
            source.sourceId.c_str(), source.format.width, source.format.height,
            framesPerSecond(source.format.frameInterval), static_cast<unsigned>(mode.c), static_cast<unsigned>(mode.s),
            static_cast<unsigned>(mode.b), source.encodingThreads);
  }
  // The name is printed only for a sink without a number; otherwise the id stays empty.
  for (const ZarVideoSinkConfiguration& sink : update.videoSinkConfigurations)
    ZAR_LOG(ZarResourceManagerUpdatesLog, Info, "Sink Id: %s, Operating Pt: %ux%u @ %.02f, %" PRIu64 " pps",
            sink.sink.number ? "" : sink.sink.name.c_str(), sink.width, sink.height,
            framesPerSecond(sink.frameInterval), sink.pixelRate);
}
