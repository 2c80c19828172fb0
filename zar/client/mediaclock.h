// What the RTP timestamps of one received stream mean in time.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

class ZarMediaClock {
 public:
  using WallTime = std::chrono::system_clock::time_point;

  /// From a sender report. An NTP time of 0 says that the sender has no clock.
  void report(std::uint64_t ntpTime, std::uint32_t timestamp);

  /// By the sender's wall clock. Nothing before a report, or without a rate.
  std::optional<WallTime> presentationTime(std::uint32_t timestamp, std::uint32_t clockRate) const;

  /// Since the first timestamp that was asked for. One that lies more than two seconds back has wrapped around.
  std::chrono::nanoseconds elapsedTime(std::uint32_t timestamp, std::uint32_t clockRate);

 private:
  std::optional<WallTime> reportTime_;
  std::uint32_t reportTimestamp_ = 0;
  std::optional<std::chrono::nanoseconds> elapsed_;
  std::uint32_t elapsedTimestamp_ = 0;
};
