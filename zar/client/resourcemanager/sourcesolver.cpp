// The choice of a format for each local video source. Frame rates here are hundredths of a frame per second.
#include <array>
#include <cinttypes>
#include <cmath>

#include "zar/client/resourcemanager/capabilities.h"
#include "zar/client/resourcemanager/cpuscore.h"
#include "zar/client/resourcemanager/log.h"
#include "zar/client/resourcemanager/solver.h"

using namespace std::chrono_literals;
using std::chrono::nanoseconds;
using Params = ZarResourceManagerEncodeParams;

namespace {

constexpr std::int64_t kMostOfThePicture = 64;  // percent that cropping leaves

// Whole hundredths, rounded down: 33,333,333 ns gives 3000. An interval of more than 100 seconds
// gives 0, which Judge::isUsable refuses.
std::uint64_t hundredthsOf(nanoseconds interval) { return static_cast<std::uint64_t>(100s / interval); }

std::uint32_t widthFor(std::uint32_t height, const Params& params) {
  return static_cast<std::uint32_t>(std::uint64_t{params.aspectWidth} * height / params.aspectHeight);
}

std::uint64_t pixelsFor(std::uint32_t height, const Params& params) {
  return std::uint64_t{widthFor(height, params)} * height;
}

/// Where a value lies between two others, in percent and rounded up. Negative below the lower one.
std::int64_t percentBetween(std::uint64_t value, std::uint64_t low, std::uint64_t high) {
  // 20 between 15 and 30 is 33.3, rounded up to 34; a value above `high` gives more than 100.
  // `high` must not be less than `low`, as their difference is unsigned.
  if (low == high) return value == low ? 100 : 0;
  const double above = static_cast<double>(value) - static_cast<double>(low);
  return static_cast<std::int64_t>(std::ceil(above * 100 / static_cast<double>(high - low)));
}

/// The largest height that the share pays for at the lowest frame rate; the largest of all when it pays for none.
std::uint32_t largestUsableHeight(std::uint64_t share, const Params& params) {
  // Goes down line by line. At 16:9 and a lowest rate of 15, a share of 13,824,000 pays for
  // exactly 1280x720.
  for (std::uint32_t height = params.maxHeight; height >= params.minHeight; --height)
    if (pixelsFor(height, params) * params.minFrameRate <= share) return height;
  return params.maxHeight;
}

ZarVideoCapability cropped(ZarVideoCapability format, std::optional<ZarFrameAspect> aspect) {
  if (!aspect) return format;
  // Cross products compare the two aspects without fractions. For 1280x720 and 4:3 they are 2880
  // and 3840, so the width shrinks to 2880 / 3 = 960; for 640x480 and 16:9 they are 7680 and 5760,
  // so the height shrinks to 360. The side that is cut is rounded down to an even number.
  const std::uint64_t wide = std::uint64_t{aspect->width} * format.height;
  const std::uint64_t high = std::uint64_t{aspect->height} * format.width;
  if (wide > high)
    format.height = static_cast<std::uint32_t>(high / aspect->width) & ~1u;
  else
    format.width = static_cast<std::uint32_t>(wide / aspect->height) & ~1u;
  return format;
}

/// Judges the candidates of one source against its share.
class Judge {
 public:
  using Score = std::array<std::int64_t, 5>;

  Judge(const ZarVideoSourceConstraints& source, std::uint64_t share, const Params& params)
      : source_(source),
        share_(share),
        params_(params),
        tradeoff_(ZarVideoSourceConstraintsGetTradeoff(source)),
        largestHeight_(largestUsableHeight(share, params)),
        ideal_(ZarResourceManagerComputeIdealOperatingPoint(share, largestHeight_, tradeoff_, params)) {}

  /// Whether it is a picture at all, at a frame rate within the source's bounds.
  bool isUsable(const ZarVideoCapability& candidate) const {
    if (hundredthsOf(candidate.frameInterval) == 0) {
      ZAR_LOG(ZarResourceManagerLog, Debug, "Invalid frame rate: 0. Ignoring.");
      return false;
    }
    if (!ZarVideoSourceAdmitsInterval(source_, candidate.frameInterval)) return false;
    if (ZarPixelsOf(shown(candidate)) > 0) return true;
    ZAR_LOG(ZarResourceManagerLog, Debug, "Resolution: %ux%u not supported. Ignoring.", candidate.width,
            candidate.height);
    return false;
  }

  /// Of a usable candidate; the larger wins. Nothing when it is out of bounds or beyond the share.
  std::optional<Score> score(const ZarVideoCapability& candidate) const {
    // Bounds and cost are judged on the picture after cropping. The candidate must have passed
    // isUsable, because its pixels are divided by below.
    const ZarVideoCapability format = shown(candidate);
    const std::uint64_t pixels = ZarPixelsOf(format), rate = hundredthsOf(format.frameInterval);
    if (!ZarLimitsAdmit(source_.minPixelRate, source_.maxPixelRate, pixels * rate / 100, "pixel rate") ||
        !ZarVideoSourceAdmitsSize(source_, format.width, format.height))
      return std::nullopt;
    // The rate that the share pays for, in hundredths: 20,000,000 over the 921,600 pixels of
    // 1280x720 gives 2170, so 30 frames per second are refused.
    if (const std::uint64_t possible = share_ * 100 / pixels; possible < rate) {
      ZAR_LOG(ZarResourceManagerLog, Debug,
              "Max possible frame rate (%" PRIu64 ") < sampling rate (%" PRIu64 ") for resolution %ux%u. Ignoring.",
              possible / 100, rate / 100, candidate.width, candidate.height);
      return std::nullopt;
    }

    // The percentage of the candidate that cropping leaves. 1280x720 cropped to 4:3 keeps 75 and
    // passes the threshold; cropped to a square it keeps 56 and ranks below every candidate that
    // passes.
    const auto area = static_cast<std::int64_t>(pixels * 100 / ZarPixelsOf(candidate));
    // 200 for a format level with the ideal one, less a point for each percent that height or
    // frame rate is off: 40 and 10 off leave 150.
    const std::int64_t closeness =
        200 - std::abs(heightScore(ideal_) - heightScore(format)) - std::abs(rateScore(ideal_) - rateScore(format));
    // Compared from the front, so closeness counts only between candidates that tie in the first
    // three entries.
    Score score{area > kMostOfThePicture, static_cast<std::int64_t>(pixels), static_cast<std::int64_t>(rate), closeness,
                area};
    // Puts the frame rate ahead of the size. 640x360 at 30 then beats 1280x720 at 15, where
    // otherwise the larger picture wins.
    if (tradeoff_.prefersFrameRate) std::swap(score[1], score[2]);
    ZAR_LOG(ZarResourceManagerLog, Debug,
            "Score for capability(%ux%u @ %" PRIu64 ".%" PRIu64 ")= {%" PRId64 ", %" PRId64 ", %" PRId64 ", %" PRId64
            ", %" PRId64 "}",
            candidate.width, candidate.height, rate / 100, rate % 100, score[0], score[1], score[2], score[3],
            score[4]);
    return score;
  }

 private:
  ZarVideoCapability shown(const ZarVideoCapability& candidate) const {
    return cropped(candidate, ZarVideoSourceConstraintsGetAspect(source_));
  }
  std::int64_t heightScore(const ZarVideoCapability& format) const {
    // The scale ends at the largest height that this share can use, not at the configured maximum.
    return percentBetween(format.height, params_.minHeight, largestHeight_);
  }
  std::int64_t rateScore(const ZarVideoCapability& format) const {
    return percentBetween(hundredthsOf(format.frameInterval), params_.minFrameRate * 100, params_.maxFrameRate * 100);
  }

  // Held by reference, so the source and the parameters must outlive the judge.
  const ZarVideoSourceConstraints& source_;
  const std::uint64_t share_;
  const Params& params_;
  const ZarTradeoff tradeoff_;
  const std::uint32_t largestHeight_;
  // Has to stay below tradeoff_ and largestHeight_: members are initialised in the order of
  // declaration, and this one is computed from both.
  const ZarVideoCapability ideal_;
};

std::optional<ZarVideoCapability> chooseFormat(const ZarVideoSourceConstraints& source, std::uint64_t share,
                                               const Params& params, bool changesSize) {
  // Also keeps the division by the share further down from dividing by zero.
  if (share == 0) return std::nullopt;
  const Judge judge(source, share, params);
  std::optional<ZarVideoCapability> chosen;
  std::optional<Judge::Score> best;
  for (const ZarVideoCapability& candidate : ZarVideoSourceGetCandidates(source, params)) {
    if (!judge.isUsable(candidate)) continue;
    const auto score = changesSize ? judge.score(candidate) : std::nullopt;
    // An empty optional compares less than any score. A refused candidate therefore never passes,
    // the first one with a score does, and of equals the earlier stays.
    if (changesSize && score <= best) continue;
    // Without a change of size no score is taken, so each usable candidate replaces the one before
    // and the last remains.
    best = score;
    chosen = candidate;
  }
  // The size is fixed, so the frame rate gives way. 1280x720 on a share of 13,824,000 needs
  // 66,666,666 ns a frame, about 15 per second; the other two terms keep the rate from going above
  // the source's and the configured maximum.
  if (chosen && !changesSize)
    chosen->frameInterval =
        std::max({nanoseconds(ZarPixelsOf(*chosen) * 1'000'000'000 / share),
                  ZarGivenInterval(source.minFrameInterval).value_or(0ns), ZarFrameIntervalOf(params.maxFrameRate)});
  return chosen;
}

ZarVideoOperatingMode chooseMode(const ZarResourceConstraints& constraints, const ZarVideoSourceConstraints& source,
                                 const ZarVideoCapability& format, bool changesSize) {
  using enum ZarVideoOperatingModeLevel;
  if (source.operatingMode) return *source.operatingMode;
  const bool frugal = source.firstEncoderMode == 2u && source.secondEncoderMode == 2u;
  // Both sides must exceed 1920x1080, so neither that size itself nor 2560x1080 counts. For a
  // source of fixed size the processor's architecture decides instead.
  const bool costly =
      changesSize ? format.width > 1920 && format.height > 1080
                  : constraints.processor.architecture == ovra5::platform::ProcessorDescription::Architecture::Arm;
  return {
      .c = frugal || costly ? Low : High, .b = Med, .s = constraints.singleLayer ? Low : High, .d = frugal ? 2u : 1u};
}

}  // namespace

ZarTradeoff ZarVideoSourceConstraintsGetTradeoff(const ZarVideoSourceConstraints& source) {
  const auto value = source.temporalSpatialTradeoff.effective();
  const std::uint32_t levels = source.tradeoffLevels.effective().value_or(0);
  // Between 2 and 32 levels, neither the level width nor `half` can become 0; both are divided by.
  if (!value || levels < 2 || levels > 32) return {};

  constexpr std::uint32_t kMiddle = 16;
  std::uint64_t distance = *value < kMiddle ? kMiddle - *value : *value - kMiddle;
  std::uint32_t levelWidth = 32 / levels;
  if (levels % 2 == 1) {  // the middle level leans neither way
    // Half a level on each side of the middle costs no step, and the minimum keeps the unsigned
    // distance from wrapping. With 5 levels and a value of 24, the distance 8 becomes 5 and the
    // level width goes from 6 to 29 / 4 = 7.
    distance -= std::min<std::uint64_t>(distance, levelWidth / 2);
    levelWidth = (32 - levelWidth / 2) / (levels - 1);
  }
  // Rounded up, so any distance that is left counts as a step. With 4 levels a value of 5 is 11
  // away, which at a width of 8 makes 2 steps of 2. The cap below matters with 30 levels, where a
  // distance of 16 would give 16 steps of 15.
  const std::uint64_t steps = (distance + levelWidth - 1) / levelWidth;
  return {*value < kMiddle, static_cast<std::uint32_t>(std::min<std::uint64_t>(steps, levels / 2)), levels / 2};
}

ZarVideoCapability ZarResourceManagerComputeIdealOperatingPoint(std::uint64_t pixelRate, std::uint32_t largestHeight,
                                                                const ZarTradeoff& tradeoff, const Params& params) {
  // Scaled by 100 to match rates in hundredths.
  const std::uint64_t budget = pixelRate * 100;
  const std::uint64_t lowest = params.minFrameRate * 100, highest = params.maxFrameRate * 100;

  // Along the diagonal, as far as the budget goes.
  std::uint64_t rate = lowest;
  // This start is not checked against the budget: if even the smallest size at the lowest rate
  // costs too much, it is still the answer.
  std::uint32_t height = params.minHeight;
  for (std::uint64_t next = lowest; next <= highest; ++next) {
    const auto progress = static_cast<std::uint32_t>(percentBetween(next, lowest, highest));
    // With heights from 180 to 720 and rates from 15 to 30, a rate of 22.5 is halfway and goes
    // with a height of 450.
    const std::uint32_t nextHeight = params.minHeight + (largestHeight - params.minHeight) * progress / 100;
    if (pixelsFor(nextHeight, params) * next > budget) break;
    rate = next;
    height = nextHeight;
  }

  // Then aside, trading the one for the other.
  if (tradeoff.steps > 0 && tradeoff.prefersFrameRate) {
    // One step of two takes a rate of 20 halfway to a highest of 30, so to 25. If no height down
    // to the minimum then falls below the budget, rate and height both stay as they were on the
    // diagonal.
    const std::uint64_t raised = rate + (highest - rate) * tradeoff.steps / tradeoff.half;
    // Signed, so that a step past a small minimum goes negative instead of wrapping.
    for (std::int64_t lower = height; lower >= params.minHeight; lower -= params.heightStep) {
      if (pixelsFor(static_cast<std::uint32_t>(lower), params) * raised >= budget) continue;
      rate = raised;
      height = static_cast<std::uint32_t>(lower);
      break;
    }
  } else if (tradeoff.steps > 0) {
    // The reverse: one step of two takes 22.5 halfway to a lowest of 15, so to 18.75, and the
    // pixels saved go into height for as long as the budget and the largest height allow.
    rate -= (rate - lowest) * tradeoff.steps / tradeoff.half;
    while (height + params.heightStep <= largestHeight &&
           pixelsFor(height + params.heightStep, params) * rate <= budget)
      height += params.heightStep;
  }
  return {widthFor(height, params), height, nanoseconds(100s) / static_cast<std::int64_t>(rate)};
}

ZarVideoSourceConfigurations ZarResourceManagerProcessVideoSourceConstraints(
    const ZarResourceConstraints& constraints, const Params& params, std::uint64_t pixelRate,
    const std::function<bool(const std::string& sourceId)>& changesSize) {
  // Each share needs the total, hence a pass of its own.
  std::uint64_t preferences = 0;
  for (const auto& source : constraints.videoSourceConstraints)
    preferences += ZarVideoSourceConstraintsGetPreference(source);

  ZarVideoSourceConfigurations configurations;
  for (const ZarVideoSourceConstraints& source : constraints.videoSourceConstraints) {
    const char* id = source.sourceId.c_str();
    // Preferences of 1 and 3 split 40 million into 10 and 30. What one source leaves unused is not
    // passed on to the others.
    const std::uint64_t share = pixelRate * ZarVideoSourceConstraintsGetPreference(source) / preferences;
    ZAR_LOG(ZarResourceManagerLog, Debug, "Pixel rate allocation for source %s: %" PRIu64, id, share);
    const bool resizable = changesSize(source.sourceId);
    const auto format = chooseFormat(source, share, params, resizable);
    if (!format) {
      ZAR_LOG(ZarResourceManagerLog, Info, "Video source Id %s does not have valid capability", id);
      // An entry without a format keeps one configuration per source, in order, and carries
      // userData so that the owner can be told.
      configurations.push_back({.sourceId = source.sourceId, .userData = source.userData});
      continue;
    }

    const std::uint32_t frameRate = ZarFrameRateOf(format->frameInterval);
    const std::uint32_t threads =
        ZarResourceManagerGetEncoderThreadCount(format->width, format->height, constraints.processor);
    // 1280x720 at 30 with 20 pixels per bit gives 1,382,400. A result beyond 32 bits is capped
    // below and does not wrap.
    const std::uint64_t bitrate = ZarPixelsOf(*format) * frameRate / params.pixelsPerBit;
    configurations.push_back({source.sourceId, *format, chooseMode(constraints, source, *format, resizable), threads,
                              static_cast<std::uint32_t>(std::min<std::uint64_t>(bitrate, UINT32_MAX)), 0,
                              source.userData});
    ZAR_LOG(ZarResourceManagerLog, Debug,
            "Selected config for video source Id %s: Resolution: %ux%u @ %u. Num enc threads: %u", id, format->width,
            format->height, frameRate, threads);
  }
  return configurations;
}
