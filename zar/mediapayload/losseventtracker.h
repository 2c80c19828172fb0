// The loss event rate of RFC 5348, section 5, over the 24-bit session sequence numbers.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <optional>

#include "base/timer/clock.h"

class ZarLossEventTracker {
 public:
  /// True when this packet shows that a new loss event has begun.
  bool add(std::uint32_t sequence, std::chrono::nanoseconds roundTripTime, ovra5::Clock::Time arrival);

  /// 2^32 is 1; 0 before the first loss.
  std::uint32_t rate() const;

 private:
  struct Packet {
    std::int64_t number = 0;  // extended
    ovra5::Clock::Time time;
  };

  bool loseUpTo(const Packet& next, std::chrono::nanoseconds roundTripTime);

  std::optional<Packet> settled_;  // all up to this one have come or are lost
  std::array<Packet, 3> ahead_;    // those behind a gap, in order; the third makes it a loss
  std::size_t aheadCount_ = 0;
  std::int64_t highest_ = 0;

  std::int64_t intervalStart_ = 0;
  std::optional<ovra5::Clock::Time> eventTime_;
  std::array<std::int64_t, 8> intervals_{};  // the closed ones, the newest first
  std::size_t intervalCount_ = 0;
};
