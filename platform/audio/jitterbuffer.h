// Turns sound that arrives unevenly into sound that is played evenly.
#pragma once

#include <array>
#include <chrono>
#include <cstddef>
#include <span>
#include <vector>

#include "platform/audio/audioplayback.h"

/// It holds a reserve, which covers how far its level has swung lately, and skips what it has beyond that. Pictures
/// don't wait for the sound, so a swing that came only once is soon forgotten. Its only clock is the sound that has
/// been pulled. For one thread at a time.
class ZarJitterBuffer {
 public:
  explicit ZarJitterBuffer(const ZarAudioFormat& format);

  void setAdaptive(bool adaptive);
  void clear();

  /// Interleaved samples. `leftOut`: how much sound was not sent, or lost, right before them. They are late only
  /// when the silence has been longer.
  void push(std::span<const float> samples, std::chrono::nanoseconds leftOut = {});
  /// Adds its next samples to `mix`. False when it had none to add.
  bool pull(std::span<float> mix);

  /// The delay is only what it holds; `lastPlayed` is not set.
  ZarAudioPlaybackStream::Statistics statistics() const;

 private:
  using Duration = std::chrono::nanoseconds;

  /// The levels of one second: the least before a push, and the greatest after one.
  struct Watch {
    Duration time{}, least = Duration::max(), peak{};
  };

  Duration level() const { return durationOf(samples_.size()); }
  Duration durationOf(std::size_t samples) const { return format_.durationOf(samples / format_.channels); }
  std::size_t samplesIn(Duration duration) const { return format_.samplesIn(duration) * format_.channels; }
  void adapt(Duration pulled);
  void endWatch();
  void skip();
  std::size_t smoothestCut() const;
  void fade(std::span<float> samples, bool in) const;

  const ZarAudioFormat format_;
  std::vector<float> samples_;
  bool adaptive_ = true, playing_ = false, ranDry_ = false, hurrying_ = false;
  Duration reserve_;
  Duration waited_{};    // while not playing: since it ran dry, or since the first sample came
  Duration patience_{};  // for how long it then waits for its reserve
  Watch watch_;
  std::array<Duration, 20> swings_{};  // of the last watches, the latest first
  Duration spare_{}, sinceSkip_{};
  ZarAudioPlaybackStream::Statistics statistics_;
};
