#include "zar/client/mediaclock.h"

#include "zar/rtp/rtcp/session.h"

namespace {

using std::chrono::nanoseconds;

constexpr std::int64_t kNanosecondsPerSecond = 1'000'000'000;

std::int64_t ticksBetween(std::uint32_t from, std::uint32_t to) { return static_cast<std::int32_t>(to - from); }

nanoseconds durationOf(std::int64_t ticks, std::uint32_t clockRate) {
  return nanoseconds(ticks * kNanosecondsPerSecond / clockRate);
}

}  // namespace

void ZarMediaClock::report(std::uint64_t ntpTime, std::uint32_t timestamp) {
  reportTime_.reset();
  if (ntpTime == 0) return;
  reportTime_ = ZarRtcpFromNtp(ntpTime);
  reportTimestamp_ = timestamp;
}

std::optional<ZarMediaClock::WallTime> ZarMediaClock::presentationTime(std::uint32_t timestamp,
                                                                       std::uint32_t clockRate) const {
  if (!reportTime_ || clockRate == 0) return std::nullopt;
  return *reportTime_ + durationOf(ticksBetween(reportTimestamp_, timestamp), clockRate);
}

nanoseconds ZarMediaClock::elapsedTime(std::uint32_t timestamp, std::uint32_t clockRate) {
  std::int64_t ticks = elapsed_ ? ticksBetween(elapsedTimestamp_, timestamp) : 0;
  if (ticks < -2 * std::int64_t{clockRate}) ticks += std::int64_t{1} << 32;
  elapsedTimestamp_ = timestamp;

  // Limited, since a sender whose timestamps jump with every packet would make the sum overflow within minutes.
  const nanoseconds before = elapsed_.value_or(nanoseconds{}), step = durationOf(ticks, clockRate);
  elapsed_ = before > nanoseconds::max() / 2 ? before : before + step;
  return *elapsed_;
}
