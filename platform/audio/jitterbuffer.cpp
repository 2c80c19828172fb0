#include "platform/audio/jitterbuffer.h"

#include <algorithm>
#include <limits>

using namespace std::chrono_literals;

namespace {

constexpr auto kLeastReserve = 40ms, kMostReserve = 200ms;
constexpr auto kMargin = 20ms;  // the least that the buffer should ever hold
constexpr auto kHighAboveReserve = 60ms, kHighestAboveReserve = 160ms, kMostHeld = 500ms;

// Silence of more than this is the sender's pause and no sign of a poor network.
constexpr auto kLongestUnderrun = 300ms;
constexpr auto kWatchTime = 1s;
// The greatest swing counts only while it is fresh; the second greatest shows that such swings recur.
constexpr std::size_t kFreshSwings = 3;

// A cut is inaudible when it takes out whole pitch periods of a voice, one or more of which are this long.
constexpr auto kShortestSkip = 5ms, kLongestSkip = 15ms, kMeanSkip = (kShortestSkip + kLongestSkip) / 2;
constexpr auto kBetweenSkips = 100ms;
constexpr auto kBlend = 5ms, kFade = 3ms;

}  // namespace

ZarJitterBuffer::ZarJitterBuffer(const ZarAudioFormat& format) : format_(format), reserve_(kLeastReserve) {}

void ZarJitterBuffer::setAdaptive(bool adaptive) {
  adaptive_ = adaptive;
  if (!adaptive) reserve_ = kLeastReserve;
}

void ZarJitterBuffer::clear() {
  samples_.clear();
  playing_ = ranDry_ = hurrying_ = false;
  watch_ = {};
  spare_ = 0s;
}

void ZarJitterBuffer::push(std::span<const float> samples, Duration leftOut) {
  if (samples.empty()) return;
  if (leftOut > 0s) watch_ = {.time = watch_.time};  // the level has fallen, but not by jitter
  if (playing_) {
    watch_.least = std::min(watch_.least, level());
  } else if (samples_.empty()) {
    patience_ = reserve_;
    if (ranDry_ && waited_ <= kLongestUnderrun) {
      // What was left out is heard as a silence of that length, so the delay stays as it was.
      const Duration early = std::clamp<Duration>(leftOut - waited_, 0s, reserve_);
      statistics_.underruns += early == 0s;
      watch_.least = std::min(watch_.least, early);
      // After an underrun the gap itself has added the delay that was lacking.
      patience_ = std::max<Duration>(early, kMargin);
    }
    waited_ = spare_ = 0s;
  }
  samples_.insert(samples_.end(), samples.begin(), samples.end());
  if (const std::size_t most = samplesIn(kMostHeld); samples_.size() > most) {
    ++statistics_.overruns;
    samples_.erase(samples_.begin(), samples_.end() - most);
  }
  watch_.peak = std::max(watch_.peak, level());
}

bool ZarJitterBuffer::pull(std::span<float> mix) {
  if (!playing_) {
    // A sound that is shorter than the reserve is played too.
    if (samples_.empty() || (level() < reserve_ && waited_ < patience_)) {
      waited_ += durationOf(mix.size());
      return false;
    }
    playing_ = true;
    fade(samples_, true);
  }

  const std::span<float> next = std::span(samples_).first(std::min(mix.size(), samples_.size()));
  if (next.size() < mix.size()) {
    playing_ = hurrying_ = false;
    ranDry_ = true;
    waited_ = 0s;
    fade(next, false);
  }
  if (next.empty()) return false;
  std::ranges::transform(next, mix, mix.begin(), std::plus());
  statistics_.played += durationOf(next.size());
  statistics_.lastEnergy = ZarAudioEnergy(next);
  samples_.erase(samples_.begin(), samples_.begin() + std::ssize(next));
  adapt(durationOf(next.size()));
  return true;
}

void ZarJitterBuffer::adapt(Duration pulled) {
  if ((watch_.time += pulled) >= kWatchTime) endWatch();
  sinceSkip_ += pulled;
  hurrying_ = level() > reserve_ + (hurrying_ ? kHighAboveReserve : kHighestAboveReserve);
  if (hurrying_ || (spare_ >= kMeanSkip && sinceSkip_ >= kBetweenSkips)) skip();
}

void ZarJitterBuffer::endWatch() {
  const Duration peak = watch_.peak, least = std::min(watch_.least, peak);
  watch_ = {};
  std::shift_right(swings_.begin(), swings_.end(), 1);
  swings_.front() = peak - least;
  if (adaptive_) {
    auto ranked = swings_;
    std::ranges::sort(ranked, std::greater());
    const Duration fresh = *std::max_element(swings_.begin(), swings_.begin() + kFreshSwings);
    reserve_ = std::clamp<Duration>(std::max(fresh, ranked[1]) + kMargin, kLeastReserve, kMostReserve);
  }
  // This also makes up for a sender whose clock is faster than ours.
  spare_ = std::min<Duration>(peak - reserve_, least - kMargin);
}

/// Blends the beginning into a later piece that is like it, so that the cut is not heard.
void ZarJitterBuffer::skip() {
  if (level() < kLongestSkip + kBlend) return;
  const std::size_t cut = smoothestCut(), blend = samplesIn(kBlend);
  for (std::size_t i = 0; i < blend; ++i) {
    const float share = static_cast<float>(i) / static_cast<float>(blend);
    samples_[cut + i] = samples_[i] * (1 - share) + samples_[cut + i] * share;
  }
  samples_.erase(samples_.begin(), samples_.begin() + static_cast<std::ptrdiff_t>(cut));

  // The skip itself lowers the level, which must not count as jitter.
  const Duration skipped = durationOf(cut);
  watch_.peak -= skipped;
  watch_.least -= skipped;
  spare_ -= skipped;
  sinceSkip_ = 0s;
}

std::size_t ZarJitterBuffer::smoothestCut() const {
  constexpr std::size_t kComparedSamples = 60;
  const std::size_t blend = samplesIn(kBlend), step = blend / kComparedSamples | 1;  // odd, to meet both channels
  std::size_t best = samplesIn(kShortestSkip);
  float leastError = std::numeric_limits<float>::max();
  for (std::size_t cut = best, last = samplesIn(kLongestSkip); cut <= last; cut += format_.channels) {
    float error = 0;
    for (std::size_t i = 0; i < blend; i += step) {
      const float difference = samples_[i] - samples_[cut + i];
      error += difference * difference;
    }
    if (error <= leastError) {
      leastError = error;
      best = cut;
    }
  }
  return best;
}

void ZarJitterBuffer::fade(std::span<float> samples, bool in) const {
  const std::size_t length = std::min(samples.size(), samplesIn(kFade));
  for (std::size_t i = 0; i < length; ++i)
    samples[in ? i : samples.size() - 1 - i] *= static_cast<float>(i) / static_cast<float>(length);
}

ZarAudioPlaybackStream::Statistics ZarJitterBuffer::statistics() const {
  ZarAudioPlaybackStream::Statistics now = statistics_;
  now.delay = level();
  now.lowestThreshold = kLeastReserve;
  now.lowThreshold = reserve_;
  now.highThreshold = reserve_ + kHighAboveReserve;
  now.highestThreshold = reserve_ + kHighestAboveReserve;
  now.maxThreshold = kMostHeld;
  now.isActive = playing_;
  return now;
}
