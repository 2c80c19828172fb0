// Takes echo and noise out of a recording, and evens out its loudness.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "platform/audio/audiocapturer.h"

/// For one recording, on one thread at a time.
class ZarVoiceProcessor {
 public:
  static constexpr std::chrono::milliseconds kBlock{10};

  ZarVoiceProcessor(std::uint32_t sampleRate, std::uint32_t channels);
  ~ZarVoiceProcessor();

  void configure(const ZarVoiceProcessing& processing);

  /// Changes one block of interleaved samples in place. The echo is found by comparing `recorded` with the times at
  /// which the speaker's blocks are heard, so both must be true. Gives whether somebody speaks, if it has listened.
  std::optional<bool> process(std::span<float> block, std::chrono::steady_clock::time_point recorded);

 private:
  struct State;
  const std::unique_ptr<State> state_;
};
