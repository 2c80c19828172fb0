#include "platform/audio/jitterbuffer.h"

#include <algorithm>

using namespace std::chrono_literals;

namespace {

constexpr auto kLeastReserve = 40ms, kMostReserve = 200ms;
constexpr auto kReserveGain = 20ms, kReserveLoss = 10ms;
constexpr auto kSteadyTime = 10s;
constexpr auto kHighAboveReserve = 60ms, kHighestAboveReserve = 160ms, kMostHeld = 500ms;

// Silence of more than this is the sender's pause and no sign of a poor network.
constexpr auto kLongestUnderrun = 300ms;
constexpr auto kWatchTime = 1s;
constexpr auto kSkip = 10ms, kFade = 3ms;

}  // namespace

ZarJitterBuffer::ZarJitterBuffer(const ZarAudioFormat& format) : format_(format), reserve_(kLeastReserve) {}

void ZarJitterBuffer::setAdaptive(bool adaptive) {
  adaptive_ = adaptive;
  if (!adaptive) reserve_ = kLeastReserve;
}

void ZarJitterBuffer::clear() {
  samples_.clear();
  playing_ = ranDry_ = hurrying_ = false;
}

void ZarJitterBuffer::push(std::span<const float> samples) {
  if (samples.empty()) return;
  if (!playing_ && samples_.empty()) {
    if (ranDry_ && waited_ <= kLongestUnderrun) {
      ++statistics_.underruns;
      if (adaptive_) reserve_ = std::min<Duration>(reserve_ + kReserveGain, kMostReserve);
      steady_ = 0s;
    }
    waited_ = 0s;
  }
  samples_.insert(samples_.end(), samples.begin(), samples.end());
  if (const std::size_t most = samplesIn(kMostHeld); samples_.size() > most) {
    ++statistics_.overruns;
    samples_.erase(samples_.begin(), samples_.end() - most);
  }
}

bool ZarJitterBuffer::pull(std::span<float> mix) {
  if (!playing_) {
    // A sound that is shorter than the reserve is played too.
    if (samples_.empty() || (level() < reserve_ && waited_ < reserve_)) {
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
  if ((steady_ += pulled) >= kSteadyTime) {
    reserve_ = std::max<Duration>(reserve_ - kReserveLoss, kLeastReserve);
    steady_ = 0s;
  }
  hurrying_ = level() > reserve_ + (hurrying_ ? kHighAboveReserve : kHighestAboveReserve);
  leastLevel_ = std::min(leastLevel_, level());
  bool hasSpare = false;
  if ((watched_ += pulled) >= kWatchTime) {
    // This also makes up for a sender whose clock is faster than ours.
    hasSpare = leastLevel_ > reserve_;
    watched_ = 0s;
    leastLevel_ = Duration::max();
  }
  if (hurrying_ || hasSpare) skip();
}

/// Blends the first piece into the second, so that the cut doesn't click.
void ZarJitterBuffer::skip() {
  const std::size_t piece = samplesIn(kSkip);
  if (samples_.size() < 2 * piece) return;
  for (std::size_t i = 0; i < piece; ++i) {
    const float share = static_cast<float>(i) / static_cast<float>(piece);
    samples_[piece + i] = samples_[i] * (1 - share) + samples_[piece + i] * share;
  }
  samples_.erase(samples_.begin(), samples_.begin() + static_cast<std::ptrdiff_t>(piece));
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
