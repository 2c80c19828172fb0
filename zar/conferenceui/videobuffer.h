// Holds a tile's frames back, so that they meet their sound.
#pragma once

#include <chrono>
#include <deque>
#include <functional>
#include <optional>

#include "base/timer/clock.h"
#include "platform/frames/videoframe.h"

class ZarTileVideoBuffer {
 public:
  using Time = ovra5::Clock::Time;

  /// `discard` takes the frames that it is done with.
  explicit ZarTileVideoBuffer(std::function<void(ZarVideoFrame)> discard) : discard_(std::move(discard)) {}

  /// A frame is shown `minimum` after it came. One that is older than `maximum` is left out, unless no later one is
  /// due: the last picture of a share may be the only one for minutes.
  void setDelay(std::chrono::nanoseconds minimum, std::chrono::nanoseconds maximum);
  /// When it is full, the oldest is shown early.
  void add(ZarVideoFrame frame, Time now);
  /// Once in each frame of the scene: goes on to the next one that is due.
  void step(Time now);
  void clear();

  const std::optional<ZarVideoFrame>& shown() const { return shown_; }
  /// How long that one had waited.
  std::chrono::nanoseconds delay() const { return delay_; }
  std::size_t waiting() const { return waiting_.size(); }

 private:
  struct Entry {
    ZarVideoFrame frame;
    Time arrival;
  };

  void dropLate(Time now);
  void showOldest(Time now);

  std::function<void(ZarVideoFrame)> discard_;
  std::chrono::nanoseconds minimum_{}, maximum_{}, delay_{};
  std::deque<Entry> waiting_;
  std::optional<ZarVideoFrame> shown_;
};
