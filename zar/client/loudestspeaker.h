// A source becomes the loudest speaker when it has ranked first for a second.
#pragma once

#include <chrono>
#include <optional>

#include "base/timer/clock.h"

class ZarLoudestSpeakerRun {
 public:
  /// For each audio frame. `contends`: the source ranks first, and isn't the loudest speaker yet. True when it becomes
  /// that now.
  bool addFrame(bool contends, ovra5::Clock::Time now) {
    using namespace std::chrono_literals;
    // Two seconds without a decision mean that the frames had stopped.
    if (!since_ || now - *since_ >= 2s) since_ = now;
    const bool wins = contends && now - *since_ >= 1s;
    if (wins || !contends) since_.reset();
    return wins;
  }

 private:
  std::optional<ovra5::Clock::Time> since_;
};
