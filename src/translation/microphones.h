// The microphones of this computer, as far as live translation needs them.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "base/rxcpp/rx.hpp"
#include "platform/audio/audioplayback.h"
#include "src/translation/records.h"

namespace ovra5::translation {

// Both recognition services take one channel of 16-bit samples.
inline constexpr std::uint32_t kSamplesPerSecond = 16000;
inline constexpr std::size_t kBlockSize = kSamplesPerSecond / 10 * sizeof(std::int16_t);  ///< bytes of 100 ms

class IMicrophones {
 public:
  using Time = std::chrono::steady_clock::time_point;
  /// With the time at which the first of them was recorded.
  using OnSamples = std::function<void(std::span<const std::int16_t>, Time)>;

  virtual ~IMicrophones() = default;

  /// A recording of its own, whoever else uses the microphone. Throws TranslationFailure.
  virtual std::unique_ptr<ZarActivity> record(const MicDeviceInfo& mic, OnSamples onSamples,
                                              ZarFailureCallback onLost) = 0;
};

using Speaker = std::weak_ptr<ZarAudioPlaybackDevice>;

/// Chooses by id, and if no particular one is required, then by name, then the default one. The recordings leave out
/// what the latest of the speakers plays.
std::shared_ptr<IMicrophones> systemMicrophones(rxcpp::observable<Speaker> speaker);

}  // namespace ovra5::translation
