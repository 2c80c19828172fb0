// Judges the stream to the relay by its pings. A stream that has lost packets is slow for a long time, since TCP backs
// off and everything queues behind the gap; a new one is quick at once.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "base/timer/clock.h"

class ZarCsReravEdazaPing {
 public:
  static constexpr std::chrono::seconds kPeriod{1};

  /// Once in every period: the number of the ping to send, or nothing when the stream is to be replaced.
  std::optional<std::uint32_t> tick(ovra5::Clock::Time now) {
    if (state_ != State::Answered) {
      state_ = State::ReplacementNeeded;
      return std::nullopt;
    }
    state_ = State::Outstanding;
    sent_ = now;
    return ++number_;
  }

  struct Answer {
    std::chrono::milliseconds roundTrip;
    bool isTimely;
  };

  /// Nothing for the response to an older ping.
  std::optional<Answer> answered(std::uint32_t number, ovra5::Clock::Time now) {
    if (state_ != State::Outstanding || number != number_) return std::nullopt;
    const auto roundTrip = now - sent_;
    const bool isTimely = roundTrip < kSlowest && roundTrip < last_ + kSteepestRise;
    state_ = isTimely ? State::Answered : State::ReplacementNeeded;
    last_ = roundTrip;
    return Answer{std::chrono::duration_cast<std::chrono::milliseconds>(roundTrip), isTimely};
  }

  /// The stream is a new one.
  void refresh() {
    state_ = State::Answered;
    last_ = kSlowest;
  }

 private:
  static constexpr std::chrono::milliseconds kSlowest{500}, kSteepestRise{100};
  enum class State { Answered, Outstanding, ReplacementNeeded };

  State state_ = State::Answered;
  std::uint32_t number_ = 0;
  ovra5::Clock::Time sent_;
  std::chrono::nanoseconds last_ = kSlowest;
};
