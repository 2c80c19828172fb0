// When the frames of one view have come, since the last mark.
#pragma once

#include <algorithm>
#include <chrono>

#include "platform/synthetic/picture.h"

namespace test {

class FrameTiming {
 public:
  using Clock = std::chrono::steady_clock;
  using Milliseconds = std::chrono::duration<double, std::milli>;

  void add(const ZarVideoFrame& frame) {
    longestStill_ = longestStill();
    last_ = Clock::now();
    if (const auto label = ZarPictureRead(frame)) delays_ += ZarPictureAge(*label, last_), ++labelled_;
  }

  void mark() { longestStill_ = delays_ = {}, labelled_ = 0; }

  /// One that began before the mark, or hasn't ended yet, counts in full.
  Milliseconds longestStill() const { return std::max<Milliseconds>(longestStill_, Clock::now() - last_); }
  /// From a clocked camera to here.
  Milliseconds meanDelay() const { return delays_ / std::max(labelled_, 1); }

 private:
  Clock::time_point last_ = Clock::now();
  Milliseconds longestStill_{}, delays_{};
  int labelled_ = 0;
};

}  // namespace test
