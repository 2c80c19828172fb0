#include "zar/codecs/videoplan.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "platform/codecs/videocodec.h"
#include "zar/codecs/encoder.h"

using namespace std::chrono_literals;

namespace {

constexpr std::uint32_t kLeastRate = 50'000;
constexpr std::size_t kIntervalsMeasured = 16, kFewestIntervals = 3;

std::uint32_t percentOfKbps(std::uint32_t kbps, std::uint32_t percent) {
  return static_cast<std::uint32_t>(std::min<std::uint64_t>(std::uint64_t{kbps} * percent * 10, UINT32_MAX));
}

double pixelsOf(ZarVideoSize size) { return static_cast<double>(size.width) * size.height; }

}  // namespace

std::uint32_t ZarVideoEstimateKbps(std::uint32_t width, std::uint32_t height, double fps) {
  // Less than linear: the more pixels and frames there are, the more alike are neighbouring ones.
  const double pixels = static_cast<double>(width) * height / (1280 * 720);
  const double kbps = 1500 * std::pow(pixels, 0.75) * std::pow(fps > 0 ? fps / 30 : 0, 0.6);
  return static_cast<std::uint32_t>(std::min(std::round(kbps), 1e6));
}

ZarVideoSize ZarVideoChooseSize(ZarVideoSize size, const ZarShowRequest& request, const ZarPictureLimits& limits) {
  const auto halve = [&] { size = {size.width / 2, size.height / 2}; };
  if (const auto wanted = request.size; wanted && wanted->width > 0 && wanted->height > 0)
    for (int i = 0; i < 2 && size.width / 2 >= wanted->width && size.height / 2 >= wanted->height; ++i) halve();
  while (std::max(size.width, size.height) > kZarLargestCodedSide ||
         ((size.width + 15) / 16) * ((size.height + 15) / 16) > limits.mostMacroblocks)
    halve();
  const auto fit = [&](std::uint32_t side) { return std::max(side - side % limits.step, limits.smallestSide); };
  return {fit(size.width), fit(size.height)};
}

std::optional<ZarVideoSize> ZarVideoChooseLarger(const std::vector<ZarVideoSize>& frames, ZarVideoSize encoded,
                                                 const ZarShowRequest& request, const ZarPictureLimits& limits) {
  const auto wanted = request.size.value_or(ZarShowRequest::Size{});
  const bool isWanted = wanted.width > 0 && wanted.height > 0;
  if (isWanted && encoded.width >= wanted.width && encoded.height >= wanted.height) return std::nullopt;
  // A larger frame may be halved, and then costs less than a smaller one.
  const auto cheapest = std::ranges::min_element(
      frames, {}, [&](ZarVideoSize size) { return pixelsOf(ZarVideoChooseSize(size, request, limits)); });
  return cheapest == frames.end() ? std::nullopt : std::optional(*cheapest);
}

unsigned ZarVideoChooseThreads(ZarVideoSize size, unsigned allowed, const ZarPictureLimits& limits) {
  constexpr unsigned kMostThreads = 8;
  return std::clamp(std::min(size.width * size.height / limits.pixelsPerThread, allowed), 1u, kMostThreads);
}

ZarVideoRates ZarVideoChooseRates(const ZarVideoRateInputs& inputs) {
  const std::uint32_t shown = inputs.shownBandwidth.value_or(0) > 0 ? *inputs.shownBandwidth : UINT32_MAX;
  const std::uint32_t minimum = std::max(inputs.minimum, kLeastRate);
  const auto within = [&](std::uint32_t rate) { return std::max(std::min(rate, shown), minimum); };
  // The room above the estimate lets PACE see that the next larger picture could be afforded.
  const std::uint32_t wanted = percentOfKbps(inputs.neededKbps, 120), needed = within(wanted);
  const std::uint32_t current = std::min(needed, inputs.target.value_or(needed));
  return {.minimum = minimum,
          .maximum = within(percentOfKbps(inputs.largestKbps, 150)),
          .preferred = within(percentOfKbps(inputs.largestKbps, 120)),
          .current = current,
          .isHeldBack = current < std::min(wanted, percentOfKbps(inputs.largestKbps, 120))};
}

std::uint8_t ZarVideoChooseFecGroup(std::uint8_t loss) {
  // Reports round down: 2 % arrive as 5, 5 % as 12, 10 % as 25.
  return loss < 5 ? 0 : loss < 12 ? 10 : loss < 25 ? 6 : 4;
}

std::uint32_t ZarVideoPayloadRate(std::uint32_t bitsPerSecond, std::uint8_t fecGroup) {
  const std::uint64_t payload =
      std::uint64_t{bitsPerSecond} * kZarLargestPayload / (kZarLargestPayload + kZarPacketHeadersSize);
  return static_cast<std::uint32_t>(fecGroup == 0 ? payload : payload * fecGroup / (fecGroup + 1));
}

unsigned ZarVideoQuality(double coarseness) {
  constexpr double kSteps[] = {0.3, 0.5, 0.7, 0.85};
  return 1 + static_cast<unsigned>(std::ranges::count_if(kSteps, [&](double step) { return coarseness < step; }));
}

bool ZarFrameCadence::admit(std::chrono::nanoseconds captured, std::uint32_t wantedRate) {
  const std::chrono::nanoseconds interval = wantedRate == 0 ? 0ns : std::chrono::nanoseconds(1s) / wantedRate;
  const bool continues = last_ && captured >= *last_;
  // Cameras aren't punctual: a frame may be a little early, and a late one doesn't put off the next.
  if (continues && wantedRate != 0 && captured < due_ - interval / 4) return false;
  due_ = (continues ? std::max(due_, captured - interval / 2) : captured) + interval;
  if (continues) measure(captured - *last_);
  last_ = captured;
  return true;
}

void ZarFrameCadence::measure(std::chrono::nanoseconds interval) {
  intervals_.push_back(interval);
  if (intervals_.size() > kIntervalsMeasured) intervals_.pop_front();
  if (intervals_.size() < kFewestIntervals) return;
  const std::chrono::duration<double> sum =
      std::accumulate(intervals_.begin(), intervals_.end(), 0ns) - std::ranges::max(intervals_);
  const double rate = 1 / std::clamp(sum.count() / static_cast<double>(intervals_.size() - 1), 1.0 / 120, 1.0);
  if (!rate_ || std::abs(rate - *rate_) > *rate_ / 10) rate_ = rate;
}

std::optional<double> ZarEncodeLoad::add(std::chrono::nanoseconds spent, double framesPerSecond) {
  constexpr auto kPeriod = 5s;
  spent_ += spent;
  due_ += std::chrono::duration_cast<std::chrono::nanoseconds>(1s / framesPerSecond);
  if (due_ < kPeriod) return std::nullopt;
  const double load = std::chrono::duration<double>(spent_) / due_;
  spent_ = due_ = 0ns;
  return load;
}

double ZarEncodeLoad::expect(double load, const ZarEncodeWork& now, const ZarEncodeWork& next) {
  constexpr double kFurtherThread = 0.6;  // of the first one's speed: sharing costs a quarter more work
  const auto speed = [](const ZarEncodeWork& work) { return 1 + kFurtherThread * (work.threads - 1); };
  return load * pixelsOf(next.size) / pixelsOf(now.size) * speed(now) / speed(next);
}

std::size_t ZarRateProbe::addFrame(std::size_t size, std::size_t budget, const ZarVideoRates& rates,
                                   ovra5::Clock::Time now) {
  // A rate that has stopped changing is most likely a fixed limit, so it is then probed for 5 s in every 30 s only.
  constexpr auto kProbingTime = 5s, kRetryPeriod = 30s;
  // Each frame must have left the shaper before the next one comes, or that reports congestion and frames are skipped.
  constexpr std::int64_t kFilledPercent = 95, kFramesRemembered = 10;
  if (std::exchange(rate_, rates.current) != rates.current) changed_ = now;
  const std::int64_t part = static_cast<std::int64_t>(budget) * kFilledPercent / 100;
  const std::int64_t spare = part - static_cast<std::int64_t>(size) - debt_;
  debt_ = std::clamp<std::int64_t>(-spare, 0, kFramesRemembered * part);
  return rates.isHeldBack && spare > 0 && (now - changed_) % kRetryPeriod < kProbingTime ? spare : 0;
}
