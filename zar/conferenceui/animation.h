// Some values that glide together from one target to the next.
#pragma once

#include <algorithm>
#include <array>
#include <chrono>
#include <optional>
#include <utility>

#include "base/timer/clock.h"

template <std::size_t kCount>
class ZarConferenceTilesAnimation {
 public:
  using Values = std::array<double, kCount>;
  using Time = ovra5::Clock::Time;
  using Duration = std::chrono::milliseconds;

  const Values& values() const { return values_; }
  /// Where it ends when all that has been asked for is done.
  const Values& target() const { return next_ ? next_->first : to_; }
  bool isRunning() const { return isRunning_; }

  /// Stops there.
  void set(const Values& values) {
    values_ = to_ = values;
    isRunning_ = false;
    next_.reset();
  }

  /// Begins now, at the previous target, so that what follows a pointer is never more than one movement behind.
  void restart(const Values& target, Time now, Duration duration) {
    values_ = from_ = std::exchange(to_, target);
    start_ = now;
    duration_ = duration;
    isRunning_ = true;
    next_.reset();
  }

  /// Begins with the first step at which it is at rest.
  void request(const Values& target, Duration duration) { next_ = {target, duration}; }

  void step(Time now) {
    if (!isRunning_ && next_) restart(Values(next_->first), now, next_->second);
    if (!isRunning_) return;
    if (now - start_ >= duration_) {
      values_ = to_;
      isRunning_ = false;
      return;
    }
    const double part = std::max(std::chrono::duration<double>(now - start_) / duration_, 0.);
    const double eased = part * part * (3 - 2 * part);
    for (std::size_t i = 0; i < kCount; ++i) values_[i] = from_[i] + (to_[i] - from_[i]) * eased;
  }

 private:
  Values values_{}, from_{}, to_{};
  Time start_{};
  Duration duration_{};
  bool isRunning_ = false;
  std::optional<std::pair<Values, Duration>> next_;
};
