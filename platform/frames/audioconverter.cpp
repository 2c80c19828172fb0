/*
 * Converts sound in up to three steps: 16-bit samples are widened to floats, the channels are
 * remixed to the wanted number, and the rate is changed last. The resampler therefore sees the
 * same number of channels whatever comes in. Each step has a buffer that is reused from call to
 * call, and the result points into one of them.
 */
#include "platform/frames/audioconverter.h"

#include <speex/speex_resampler.h>

#include <algorithm>
#include <numeric>

ZarAudioConverter::ZarAudioConverter(std::uint32_t sampleRate, std::uint32_t channels)
    : sampleRate_(sampleRate), channels_(channels), resampler_(nullptr, speex_resampler_destroy) {}

std::span<const float> ZarAudioConverter::convert(const ZarAudioFrame& frame) {
  const auto& [sampleFormat, sampleRate, channels] = frame.format;
  if (sampleFormat == kZarFloat32) return convert(frame.floats(), sampleRate, channels);
  widened_.resize(frame.int16s().size());
  std::ranges::transform(frame.int16s(), widened_.begin(), ZarSampleToFloat);
  return convert(widened_, sampleRate, channels);
}

std::span<const float> ZarAudioConverter::convert(std::span<const float> samples, std::uint32_t sampleRate,
                                                  std::uint32_t channels) {
  if (samples.empty() || !ZarAudioFormat{kZarFloat32, sampleRate, channels}.isValid()) return {};
  return resample(remix(samples, channels), sampleRate);
}

std::span<const float> ZarAudioConverter::remix(std::span<const float> samples, std::uint32_t channels) {
  // An incomplete last group is dropped: 7 samples of stereo make 3 groups.
  const std::size_t length = samples.size() / channels;
  remixed_.resize(length * channels_);
  for (std::size_t i = 0; i < length; ++i) {
    const float* const from = &samples[i * channels];
    float* const to = &remixed_[i * channels_];
    // Stereo 0.2 and 0.6 become 0.4 in mono. Otherwise the source channels repeat in turn, so from
    // 2 to 4 gives 0, 1, 0, 1, and from 6 to 2 keeps the first two.
    if (channels_ == 1)
      *to = std::accumulate(from, from + channels, 0.f) / static_cast<float>(channels);
    else
      for (std::uint32_t channel = 0; channel < channels_; ++channel) to[channel] = from[channel % channels];
  }
  return remixed_;
}

std::span<const float> ZarAudioConverter::resample(std::span<const float> samples, std::uint32_t sampleRate) {
  // The resampler carries the end of one frame into the next, so it is replaced only when the rate
  // changes. The initial 0 is no valid rate, so the first frame always gets here.
  if (sampleRate != resamplerRate_) {
    resamplerRate_ = sampleRate;
    resampler_.reset(sampleRate == sampleRate_ ? nullptr
                                               : speex_resampler_init(channels_, sampleRate, sampleRate_,
                                                                      SPEEX_RESAMPLER_QUALITY_DESKTOP, nullptr));
  }
  if (sampleRate == sampleRate_) return samples;
  if (!resampler_ || samples.empty()) return {};

  auto taken = static_cast<spx_uint32_t>(samples.size() / channels_);
  // Room for the result, with 2 to spare for rounding: 480 at 48000 Hz need 162 at 16000 Hz. The
  // product is taken in 64 bits, as it can exceed 32.
  auto made = static_cast<spx_uint32_t>(std::uint64_t{taken} * sampleRate_ / sampleRate + 2);
  resampled_.resize(std::size_t{made} * channels_);
  speex_resampler_process_interleaved_float(resampler_.get(), samples.data(), &taken, resampled_.data(), &made);
  // The call has set `made` to what it wrote for each channel, which may be less than the room.
  return std::span(resampled_).first(std::size_t{made} * channels_);
}
