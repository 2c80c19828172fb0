// Brings a stream of sound to one rate and number of channels.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "platform/frames/audioframe.h"

struct SpeexResamplerState_;

/// For one stream, on one thread at a time. Each frame may have another format.
class ZarAudioConverter {
 public:
  ZarAudioConverter(std::uint32_t sampleRate, std::uint32_t channels);

  /// Interleaved samples, valid until the next call; none for a frame whose format is not valid. A single channel is
  /// heard on all, and several are averaged into one. A change of rate holds about a millisecond back.
  std::span<const float> convert(const ZarAudioFrame& frame);
  std::span<const float> convert(std::span<const float> samples, std::uint32_t sampleRate, std::uint32_t channels);

 private:
  std::span<const float> remix(std::span<const float> samples, std::uint32_t channels);
  std::span<const float> resample(std::span<const float> samples, std::uint32_t sampleRate);

  std::uint32_t sampleRate_, channels_;
  std::uint32_t resamplerRate_ = 0;
  std::unique_ptr<SpeexResamplerState_, void (*)(SpeexResamplerState_*)> resampler_;
  std::vector<float> widened_, remixed_, resampled_;
};
