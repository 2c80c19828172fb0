#include "zar/rtp/rtcp/schedule.h"

#include <algorithm>

using namespace std::chrono_literals;

namespace {

// Lets the requests of one burst of losses leave together.
constexpr auto kGatheringTime = 5ms;

// Before anything has been sent, or with a vast bandwidth, the grid would have no step and its timer would spin.
constexpr std::chrono::nanoseconds kShortestInterval = 1ms;

}  // namespace

void ZarRtcpSchedule::start(Time now) {
  sixteenfoldSize_ = 0;
  previousRegular_ = nextRegular_ = now;
  gridBase_.reset();
  nextFeedback_.reset();
}

void ZarRtcpSchedule::countSent(std::size_t bytes) {
  sixteenfoldSize_ = sixteenfoldSize_ == 0 ? bytes * 16 : sixteenfoldSize_ + bytes - averageSize();
}

ZarRtcpSchedule::Duration ZarRtcpSchedule::feedbackInterval() const {
  const Duration interval(averageSize() * 8 * 1'000'000'000 / std::max<std::uint64_t>(bandwidth_, 1));
  return std::max(interval, kShortestInterval);
}

// From half the interval to one and a half, by the generator of drand48.
ZarRtcpSchedule::Duration ZarRtcpSchedule::randomised(Duration interval) {
  const auto fraction = static_cast<std::int64_t>(random_ >> 32);
  random_ = (random_ * 0x5DEECE66D + 11) & kRandomMask;
  return interval / 2 + interval / 65536 * fraction + interval % 65536 * fraction / 65536;
}

// The step of the grid that reaches the goal.
ZarRtcpSchedule::Step ZarRtcpSchedule::walkTo(Time goal) {
  const Duration interval = feedbackInterval();
  Step step{.from = {}, .to = std::max(previousRegular_, goal - 2 * interval)};
  do step = {step.to, step.to + randomised(interval)};
  while (step.to < goal);
  return step;
}

void ZarRtcpSchedule::regularSent(Time now) {
  feedbackSent();
  previousRegular_ = nextRegular_;
  const Step step = walkTo(std::max(previousRegular_ + randomised(regularInterval_), now));
  gridBase_ = step.from;
  nextRegular_ = step.to;
}

void ZarRtcpSchedule::feedbackSent() {
  if (!gridBase_ || !nextFeedback_ || *nextFeedback_ >= *gridBase_) {
    gridBase_ = nextRegular_;
    nextRegular_ += randomised(feedbackInterval());
    nextFeedback_ = nextRegular_;
  } else {
    const Time used = walkTo(*nextFeedback_).to;
    nextFeedback_ = std::min(used + randomised(feedbackInterval()), nextRegular_);
  }
}

std::optional<ZarRtcpSchedule::Time> ZarRtcpSchedule::scheduleFeedback(Time now) {
  if (nextFeedback_ && *nextFeedback_ >= nextRegular_) return std::nullopt;
  if (!nextFeedback_ || *nextFeedback_ < now) nextFeedback_ = now + kGatheringTime;
  return nextFeedback_;
}
