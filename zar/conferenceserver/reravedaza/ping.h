// Judges the stream to the relay by its pings. A stream that has lost packets is slow for a long time, since TCP backs
// off and everything queues behind the gap; a new one is quick at once. Where opening one takes long, the way itself is
// slow, and its pings may be, too.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <optional>

#include "base/timer/clock.h"

class ZarCsReravEdazaPing {
 public:
  using Time = ovra5::Clock::Time;
  using Span = std::chrono::nanoseconds;

  /// From one tick to the next.
  Span period() const { return std::max<Span>(kPeriod, slowest()); }

  /// The number of the ping to send, or nothing when the stream is to be replaced.
  std::optional<std::uint32_t> tick(Time now) {
    if (state_ != State::Answered) {
      state_ = State::ReplacementNeeded;
      return std::nullopt;
    }
    state_ = State::Outstanding;
    sent_ = now;
    return ++number_;
  }

  /// For a new stream to open. The system repeats its attempt ever more seldom, so one that was begun while the line
  /// was dead may succeed only long after the line is back.
  Span patience() const { return std::clamp<Span>(20 * quickest_, std::chrono::seconds(5), std::chrono::seconds(15)); }

  struct Answer {
    std::chrono::milliseconds roundTrip;
    bool isTimely;
  };

  /// Nothing for the response to an older ping.
  std::optional<Answer> answered(std::uint32_t number, Time now) {
    if (state_ != State::Outstanding || number != number_) return std::nullopt;
    const Span roundTrip = now - sent_;
    const bool isTimely = roundTrip < slowest() && roundTrip < last_ + slowest() / 5;
    state_ = isTimely ? State::Answered : State::ReplacementNeeded;
    last_ = roundTrip;
    quickest_ = std::min(quickest_, roundTrip);
    return Answer{std::chrono::duration_cast<std::chrono::milliseconds>(roundTrip), isTimely};
  }

  /// The stream is a new one that took so long to open. That may be due to a loss, so it is believed only step by step.
  void refresh(Span opening) {
    state_ = State::Answered;
    quickest_ = std::min(opening, slowest());
    last_ = slowest();
  }

 private:
  static constexpr std::chrono::milliseconds kPeriod{1000}, kSlowest{500};
  enum class State { Answered, Outstanding, ReplacementNeeded };

  Span slowest() const { return std::max<Span>(kSlowest, 2 * quickest_); }

  State state_ = State::Answered;
  std::uint32_t number_ = 0;
  Time sent_;
  Span quickest_ = std::chrono::hours(1), last_{0};
};
