// When RTCP may be sent. Feedback keeps to a randomised grid whose step follows from the bandwidth and the average
// size of a packet; every few seconds one point of that grid carries the regular report.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "base/timer/clock.h"

class ZarRtcpSchedule {
 public:
  using Time = ovra5::Clock::Time;
  using Duration = std::chrono::nanoseconds;

  ZarRtcpSchedule(Duration regularInterval, std::uint64_t bandwidth, std::uint64_t seed)
      : regularInterval_(regularInterval), bandwidth_(bandwidth), random_(seed & kRandomMask) {}

  /// Forgets what was sent. The first report is due at once.
  void start(Time now);

  void setBandwidth(std::uint64_t bitsPerSecond) { bandwidth_ = bitsPerSecond; }
  /// All datagrams of one compound packet, with their headers.
  void countSent(std::size_t bytes);
  void regularSent(Time now);
  /// Feedback that has taken the last point before the report puts that off by one step.
  void feedbackSent();

  /// When waiting feedback may leave; nothing when the regular report is to carry it.
  std::optional<Time> scheduleFeedback(Time now);

  Time nextRegular() const { return nextRegular_; }
  Duration regularInterval() const { return regularInterval_; }
  Duration feedbackInterval() const;
  std::uint64_t bandwidth() const { return bandwidth_; }
  std::uint64_t averageSize() const { return (sixteenfoldSize_ + 8) / 16; }

 private:
  static constexpr std::uint64_t kRandomMask = (std::uint64_t{1} << 48) - 1;

  struct Step {
    Time from, to;
  };

  Duration randomised(Duration interval);
  Step walkTo(Time goal);

  Duration regularInterval_;
  std::uint64_t bandwidth_;
  std::uint64_t random_;
  std::uint64_t sixteenfoldSize_ = 0;
  Time previousRegular_, nextRegular_;
  std::optional<Time> gridBase_;  // the last point before the next report
  std::optional<Time> nextFeedback_;
};
