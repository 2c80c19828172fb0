// What one speaker plays: the sum of its streams.
#pragma once

#include <atomic>
#include <chrono>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "platform/audio/audioplayback.h"

/// A copy of what a speaker has played lately, for one echo canceller. From any thread.
class ZarEchoReference {
 public:
  /// One block of the mixer; its elapsed time is when it is heard.
  void add(const ZarAudioFrame& block);
  /// The oldest block, if it is heard no later than this.
  std::optional<ZarAudioFrame> take(std::chrono::nanoseconds heardBy);

 private:
  std::mutex lock_;
  std::deque<ZarAudioFrame> blocks_;
};

/// Nothing here waits or calls back, so a device may mix under its own lock.
class ZarAudioMixer {
 public:
  static constexpr std::chrono::milliseconds kBlock{10};

  explicit ZarAudioMixer(const ZarAudioFormat& format);

  const ZarAudioFormat& format() const { return format_; }
  std::shared_ptr<ZarAudioPlaybackStream> addStream();
  /// It is fed until it is dropped.
  std::shared_ptr<ZarEchoReference> addEchoReference();
  void setMuted(bool muted) { muted_ = muted; }
  void clear();

  /// The next block, in floats, of which the device says when it will be heard.
  ZarAudioFrame mix(std::chrono::steady_clock::time_point heard);

 private:
  class Stream;

  const ZarAudioFormat format_;
  std::atomic<bool> muted_ = false;
  std::mutex lock_;
  std::vector<std::weak_ptr<Stream>> streams_;
  std::vector<std::weak_ptr<ZarEchoReference>> references_;
};
