#include "zar/mediapayload/losseventtracker.h"

#include <algorithm>
#include <cinttypes>

#include "zar/mediapayload/log.h"

namespace {

constexpr std::array<std::int64_t, 8> kWeights{5, 5, 5, 5, 4, 3, 2, 1};

// A number further off than this means that the far end has restarted its numbers.
constexpr std::int64_t kLongestGap = 1 << 14;

}  // namespace

bool ZarLossEventTracker::add(std::uint32_t sequence, std::chrono::nanoseconds roundTripTime,
                              ovra5::Clock::Time arrival) {
  const std::int64_t distance = static_cast<std::int32_t>((sequence - static_cast<std::uint32_t>(highest_)) << 8) >> 8;
  if (!settled_ || std::abs(distance) > kLongestGap) {
    *this = {};
    highest_ = intervalStart_ = sequence;
    settled_ = {sequence, arrival};
    return false;
  }

  const Packet packet{highest_ + distance, arrival};
  const auto end = ahead_.begin() + aheadCount_;
  const auto place = std::ranges::lower_bound(ahead_.begin(), end, packet.number, {}, &Packet::number);
  if (packet.number <= settled_->number || (place != end && place->number == packet.number)) return false;
  std::move_backward(place, end, end + 1);
  *place = packet;
  ++aheadCount_;
  highest_ = std::max(highest_, packet.number);

  const bool newEvent = aheadCount_ == ahead_.size() && loseUpTo(ahead_.front(), roundTripTime);
  while (aheadCount_ == ahead_.size() || (aheadCount_ > 0 && ahead_.front().number == settled_->number + 1)) {
    settled_ = ahead_.front();
    std::shift_left(ahead_.begin(), ahead_.end(), 1);
    --aheadCount_;
  }
  return newEvent;
}

// Lost packets are taken to have been due at even steps between their neighbours.
bool ZarLossEventTracker::loseUpTo(const Packet& next, std::chrono::nanoseconds roundTripTime) {
  const auto step = (next.time - settled_->time) / (next.number - settled_->number);
  bool newEvent = false;
  for (Packet lost{settled_->number + 1, settled_->time + step}; lost.number < next.number;
       lost = {lost.number + 1, lost.time + step}) {
    if (eventTime_ && lost.time <= *eventTime_ + roundTripTime) continue;
    std::shift_right(intervals_.begin(), intervals_.end(), 1);
    intervals_.front() = lost.number - std::exchange(intervalStart_, lost.number);
    intervalCount_ = std::min(intervalCount_ + 1, intervals_.size());
    eventTime_ = lost.time;
    newEvent = true;
  }
  if (newEvent) ZAR_LOG(ZarTfrcLossLog, Debug, "New loss event after %" PRId64 " packets", intervals_.front());
  return newEvent;
}

std::uint32_t ZarLossEventTracker::rate() const {
  if (intervalCount_ == 0) return 0;
  // The open interval counts only where it lengthens the average.
  std::int64_t weights = 0, closed = 0, withOpen = 0;
  for (std::size_t i = 0; i < intervalCount_; ++i) {
    weights += kWeights[i];
    closed += kWeights[i] * intervals_[i];
    withOpen += kWeights[i] * (i == 0 ? highest_ - intervalStart_ + 1 : intervals_[i - 1]);
  }
  return static_cast<std::uint32_t>(std::min<std::int64_t>((weights << 32) / std::max(closed, withOpen), UINT32_MAX));
}
