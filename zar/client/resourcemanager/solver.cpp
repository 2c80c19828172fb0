// The budgets, the sinks and the audio sources. The video sources are in sourcesolver.cpp.
#include "zar/client/resourcemanager/solver.h"

#include <array>
#include <cinttypes>
#include <cmath>

#include "zar/client/resourcemanager/capabilities.h"
#include "zar/client/resourcemanager/cpuscore.h"
#include "zar/client/resourcemanager/ideal.h"
#include "zar/client/resourcemanager/log.h"

namespace {

// These stand in when the caller gives a factor of 0. A point of the CPU score pays for three
// times as many decoded pixels as encoded ones.
constexpr std::uint32_t kUsualEncodeFactor = 2970, kUsualDecodeFactor = 8910;
constexpr std::uint32_t kUsualMaxBitrate = 90'000'000;

// From the least to the most liked, in microseconds.
constexpr std::array<std::uint32_t, 5> kPacketIntervals{2500, 5000, 40'000, 10'000, 20'000};

/// In percent of the machine.
float shareOf(const ZarResourceConstraints& constraints, std::uint32_t part) {
  // The part is taken relative to the sum of all four, then scaled by the distribution: 30 of 30 +
  // 30 + 20 + 20 at a distribution of 50 gives 15 percent. The sum is made in 64 bits so that it
  // cannot wrap, and when it is 0 the share is 0 instead of a division by zero.
  const auto& [videoEncoder, videoDecoder, audioEncoder, audioDecoder] = constraints.cpuShares;
  const auto whole = static_cast<float>(std::uint64_t{videoEncoder} + videoDecoder + audioEncoder + audioDecoder);
  const float distribution = std::max(0.0F, constraints.cpuDistribution.effective().value_or(100));
  return whole > 0 ? static_cast<float>(part) * 100 / whole * distribution / 100 : 0;
}

std::uint64_t processorBudget(const ZarResourceConstraints& constraints, const ZarResourceManagerConfig& config,
                              std::uint32_t factor, float share) {
  // Multiplied out before dividing, to lose as little as possible. The denominator must not be 0.
  // A score of 10000 with factor 2970 and a multiplier of 1/1 gives 29,700,000, and a share of 50
  // percent leaves 14,850,000 pixels per second.
  const std::uint64_t capacity = std::uint64_t{ZarResourceManagerGetCpuScore(constraints.processor)} * factor *
                                 config.utilizationParams.cpuMultiplierNumerator /
                                 config.utilizationParams.cpuMultiplierDenominator;
  return static_cast<std::uint64_t>(static_cast<double>(capacity / 100) * share);
}

// At 20 pixels per bit, a limit of 1,000,000 gives 20,000,000 pixels per second. The source solver
// divides by the same pixelsPerBit to get from pixels back to a bit rate.
std::uint64_t bandwidthBudget(const ZarLimit<std::uint32_t>& bitrate, const ZarResourceManagerConfig& config) {
  return std::uint64_t{config.encodeParams.pixelsPerBit} * bitrate.effective().value_or(kUsualMaxBitrate);
}

/// Pixels per second; 0 for a sink that names no limits.
double wishOf(const ZarVideoSinkConstraints& sink) {
  const auto interval = sink.minFrameInterval.value_or(std::chrono::nanoseconds::zero());
  // A limit of 0 counts as missing, so past this check all three are set and none is 0.
  const char* missing = sink.maxHeight.value_or(0) == 0  ? "max height"
                        : sink.maxWidth.value_or(0) == 0 ? "max width"
                        : interval.count() <= 0          ? "min frame interval"
                                                         : nullptr;
  // Starting from 1e9 keeps the whole product in floating point, where width times height cannot
  // overflow. 1280x720 at 33,333,333 ns comes to about 27,648,000.
  if (!missing) return 1e9 * *sink.maxWidth * *sink.maxHeight / static_cast<double>(interval.count());
  ZAR_LOG(ZarResourceManagerLog, Warning, "source %s has no %s constraint; skipping", sink.sink.name.c_str(), missing);
  return 0;
}

bool admits(const ZarAudioSourceConstraints& source, const ZarAudioSourceCapability& format) {
  if (format.samplingRate == 0) ZAR_LOG(ZarResourceManagerLog, Info, "Invalid sampling rate: 0. Ignoring.");
  return format.samplingRate != 0 &&
         ZarLimitsAdmit(source.minSamplingRate, source.maxSamplingRate, format.samplingRate, "sampling rate") &&
         ZarLimitsAdmit(source.minPacketInterval, source.maxPacketInterval, format.packetInterval, "packet interval") &&
         ZarLimitsAdmit(source.minChannels, source.maxChannels, format.channels, "number of channels") &&
         ZarLimitsAdmit(source.minBitsPerSample, source.maxBitsPerSample, format.bitsPerSample, "bits per sample");
}

// Arrays compare from the front, so the sampling rate decides first and the later entries only
// break ties: 48000 with packets of 2500 beats 44100 with 20'000. An interval that is not in the
// list ranks 0, below 2500 with 1.
std::array<std::uint32_t, 4> scoreOf(const ZarAudioSourceCapability& format) {
  const auto liked = std::ranges::find(kPacketIntervals, format.packetInterval);
  const auto rank =
      static_cast<std::uint32_t>(liked == kPacketIntervals.end() ? 0 : liked - kPacketIntervals.begin() + 1);
  return {format.samplingRate, rank, format.channels, format.bitsPerSample};
}

}  // namespace

ZarPixelBudget ZarResourceManagerComputeEncodeBudget(const ZarResourceConstraints& constraints,
                                                     const ZarResourceManagerConfig& config, std::uint32_t factor) {
  // The CPU share scales only the processor's side; the bit rate limit counts in full.
  const float share = shareOf(constraints, constraints.cpuShares.videoEncoder);
  return {processorBudget(constraints, config, factor != 0 ? factor : kUsualEncodeFactor, share),
          bandwidthBudget(constraints.maxVideoSendBitrate, config)};
}

ZarPixelBudget ZarResourceManagerComputeDecodeBudget(const ZarResourceConstraints& constraints,
                                                     const ZarResourceManagerConfig& config, std::uint32_t factor) {
  const float share = shareOf(constraints, constraints.cpuShares.videoDecoder);
  return {processorBudget(constraints, config, factor != 0 ? factor : kUsualDecodeFactor, share),
          bandwidthBudget(constraints.maxVideoRecvBitrate, config)};
}

std::optional<std::vector<ZarVideoSinkConfiguration>> ZarResourceManagerProcessVideoSinkConstraints(
    const std::vector<ZarVideoSinkConstraints>& sinks, std::uint64_t pixelRate) {
  std::vector<double> wishes;
  double total = 0;
  for (const ZarVideoSinkConstraints& sink : sinks) total += wishes.emplace_back(wishOf(sink));
  // An empty list is no failure: it goes on and yields an empty result.
  if (!sinks.empty() && total == 0) return std::nullopt;

  std::vector<ZarVideoSinkConfiguration> configurations;
  for (std::size_t i = 0; i < sinks.size(); ++i) {
    if (wishes[i] == 0) continue;
    // In proportion to the wishes: 30 and 10 million out of a budget of 20 million become 15 and 5
    // million.
    const auto share = static_cast<std::uint64_t>(wishes[i] / total * static_cast<double>(pixelRate));
    // One sink without a pixel fails the whole result, so a budget of 0 never gives configurations
    // to sinks that have wishes.
    if (share == 0) return std::nullopt;
    const ZarVideoSinkConstraints& sink = sinks[i];
    // The limits can be dereferenced because wishOf gives 0 unless all three are set.
    configurations.push_back({sink.sink, sink.owner, *sink.maxWidth, *sink.maxHeight, *sink.minFrameInterval, share});
  }
  return configurations;
}

std::vector<ZarAudioSourceConfiguration> ZarResourceManagerProcessAudioSourceConstraints(
    const std::vector<ZarAudioSourceConstraints>& sources) {
  std::vector<ZarAudioSourceConfiguration> configurations;
  for (const ZarAudioSourceConstraints& source : sources) {
    const ZarAudioSourceCapability* best = nullptr;
    for (const ZarAudioSourceCapability& format : source.capabilities)
      if (admits(source, format) && (!best || scoreOf(format) > scoreOf(*best))) best = &format;
    if (!best) {
      ZAR_LOG(ZarResourceManagerLog, Info, "Audio source Id %s does not have valid capability",
              source.sourceId.c_str());
      // The result can therefore be shorter than `sources`, and its positions need not match
      // theirs.
      continue;
    }
    configurations.push_back({*best, source.sourceValue});
    ZAR_LOG(
        ZarResourceManagerLog, Debug,
        "Selected config for audio source Id %s: SR: %u, Packet Interval: %u, Num Channels: %u, Bits per sample: %u.",
        source.sourceId.c_str(), best->samplingRate, best->packetInterval, best->channels, best->bitsPerSample);
  }
  return configurations;
}

ZarIdealVideoSourceConfiguration ZarResourceManagerComputeIdealVideoSourceConfiguration(
    const ZarVideoSourceConstraints& source, float cpuDistribution, const ZarResourceManagerConfig& config,
    const ovra5::platform::ProcessorDescription& processor) {
  // Checked before any arithmetic, since the budget divides by a number from the configuration.
  if (!ZarResourceManagerConfigIsValid(config)) return {};
  const ZarResourceConstraints constraints{.videoSourceConstraints = {source},
                                           .cpuDistribution = {std::clamp(cpuDistribution, 0.0F, 100.0F)},
                                           .processor = processor};
  // Rounded down to whole percents, unlike in the budgets above: 17.5 counts as 17. Bandwidth
  // plays no part in this pixel rate.
  const float share = std::floor(shareOf(constraints, constraints.cpuShares.videoEncoder));
  const std::uint64_t pixelRate = processorBudget(constraints, config, kUsualEncodeFactor, share);
  ZAR_LOG(ZarResourceManagerUpdatesLog, Info, "Encode Pixel Rate: %" PRIu64, pixelRate);
  const auto solved = ZarResourceManagerProcessVideoSourceConstraints(constraints, config.encodeParams, pixelRate,
                                                                      [](const std::string&) { return true; });
  // The solver gives one entry for each source, also where nothing fits, so with one source there
  // is a front.
  return {solved.front().active() ? std::optional(solved.front()) : std::nullopt, pixelRate};
}
