/*
 * Wraps samples in frames that share them unchanged, converts between sample counts and durations,
 * and measures how loud sound is. The format's tag decides which typed view of a frame has
 * samples; the other is empty. Energy is in whole decibels relative to full scale, so 0 is the
 * loudest for both formats.
 */
#include "platform/frames/audioframe.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr std::int64_t kNanosecondsPerSecond = 1'000'000'000;

template <class Sample>
ZarAudioFrame frameOf(std::vector<Sample> samples, const ZarAudioFormat& format) {
  const auto owner = std::make_shared<const std::vector<Sample>>(std::move(samples));
  // The pointer leads to the samples but owns the whole vector. The length counts samples for each
  // channel, so 960 of stereo make 480; without channels it is 0 instead of a division by zero.
  return {.format = format,
          .length = format.channels ? owner->size() / format.channels : 0,
          .samples = std::shared_ptr<const void>(owner, owner->data())};
}

template <class Sample>
std::span<const Sample> samplesOf(const ZarAudioFrame& frame, ZarFourCC sampleFormat) {
  // The tag is checked before the cast, as the pointer itself has no type.
  if (frame.format.sampleFormat != sampleFormat || !frame.samples) return {};
  return {static_cast<const Sample*>(frame.samples.get()), frame.length * frame.format.channels};
}

template <class Sample>
int energyOf(std::span<const Sample> samples, double fullScale) {
  double sum = 0;
  for (const double sample : samples) sum += sample * sample;
  // Written so that it also catches a sum that is not a number. No samples leave the sum at 0, so
  // the division below never has a zero count.
  if (!(sum > 0)) return kZarSilentEnergy;
  // A mean square needs a factor of 10, not 20: a constant 0.1 has a mean of 0.01 and gives -20.
  const double decibels = 10 * std::log10(sum / samples.size() / (fullScale * fullScale));
  return static_cast<int>(std::lround(std::clamp<double>(decibels, kZarSilentEnergy, 0)));
}

}  // namespace

bool ZarAudioFormat::isValid() const {
  return (sampleFormat == kZarInt16 || sampleFormat == kZarFloat32) && sampleRate >= 1000 && sampleRate <= 384000 &&
         channels >= 1 && channels <= 32;
}

std::size_t ZarAudioFormat::samplesIn(std::chrono::nanoseconds duration) const {
  const std::int64_t count = std::max<std::int64_t>(duration.count(), 0);
  // Whole seconds are counted apart, so the product with the rest stays below 2^63 for any 32-bit
  // rate. At 48000 Hz, 1.5 s give 48000 + 24000.
  return count / kNanosecondsPerSecond * sampleRate +
         count % kNanosecondsPerSecond * sampleRate / kNanosecondsPerSecond;
}

std::chrono::nanoseconds ZarAudioFormat::durationOf(std::size_t samples) const {
  if (sampleRate == 0) return {};
  // Split in the same way: 72000 samples at 48000 Hz are 1 s and 500 ms.
  return std::chrono::seconds(samples / sampleRate) +
         std::chrono::nanoseconds(samples % sampleRate * kNanosecondsPerSecond / sampleRate);
}

std::span<const std::int16_t> ZarAudioFrame::int16s() const { return samplesOf<std::int16_t>(*this, kZarInt16); }
std::span<const float> ZarAudioFrame::floats() const { return samplesOf<float>(*this, kZarFloat32); }

ZarAudioFrame ZarAudioFrameOf(std::vector<std::int16_t> samples, std::uint32_t sampleRate, std::uint32_t channels) {
  return frameOf(std::move(samples), {kZarInt16, sampleRate, channels});
}

ZarAudioFrame ZarAudioFrameOf(std::vector<float> samples, std::uint32_t sampleRate, std::uint32_t channels) {
  return frameOf(std::move(samples), {kZarFloat32, sampleRate, channels});
}

ZarAudioFrame ZarAudioFrameOf(std::span<const float> samples, const ZarAudioFormat& format) {
  if (format.sampleFormat == kZarFloat32) return frameOf(std::vector(samples.begin(), samples.end()), format);
  std::vector<std::int16_t> narrow(samples.size());
  std::ranges::transform(samples, narrow.begin(), ZarSampleToInt16);
  return ZarAudioFrameOf(std::move(narrow), format.sampleRate, format.channels);
}

int ZarAudioEnergy(std::span<const float> samples) { return energyOf(samples, 1); }

int ZarAudioEnergy(const ZarAudioFrame& frame) {
  // Dividing by 32768 puts both formats on one scale.
  return frame.format.sampleFormat == kZarFloat32 ? ZarAudioEnergy(frame.floats()) : energyOf(frame.int16s(), 32768);
}

std::int16_t ZarSampleToInt16(float sample) {
  // `clamp` would let this value through, and its conversion to an integer has no defined result.
  if (std::isnan(sample)) return 0;
  // 0.5 becomes 16384 and -1 becomes -32768, but 1 would be 32768, one too many, and is held at
  // 32767.
  return static_cast<std::int16_t>(std::lrint(std::clamp(sample * 32768.f, -32768.f, 32767.f)));
}
