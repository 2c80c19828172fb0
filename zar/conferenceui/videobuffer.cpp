#include "zar/conferenceui/videobuffer.h"

#include <utility>

namespace {

constexpr std::size_t kMostFrames = 32;

}  // namespace

void ZarTileVideoBuffer::setDelay(std::chrono::nanoseconds minimum, std::chrono::nanoseconds maximum) {
  minimum_ = minimum;
  maximum_ = maximum;
}

void ZarTileVideoBuffer::add(ZarVideoFrame frame, Time now) {
  waiting_.push_back({std::move(frame), now});
  dropLate(now);
  if (waiting_.size() > kMostFrames) showOldest(now);
}

void ZarTileVideoBuffer::step(Time now) {
  dropLate(now);
  if (!waiting_.empty() && now - waiting_.front().arrival >= minimum_) showOldest(now);
}

void ZarTileVideoBuffer::clear() {
  for (Entry& entry : std::exchange(waiting_, {})) discard_(std::move(entry.frame));
  if (shown_) discard_(*std::exchange(shown_, std::nullopt));
  delay_ = {};
}

void ZarTileVideoBuffer::dropLate(Time now) {
  while (waiting_.size() > 1 && now - waiting_[0].arrival > maximum_ && now - waiting_[1].arrival >= minimum_) {
    discard_(std::move(waiting_.front().frame));
    waiting_.pop_front();
  }
}

void ZarTileVideoBuffer::showOldest(Time now) {
  if (shown_) discard_(std::move(*shown_));
  shown_ = std::move(waiting_.front().frame);
  delay_ = now - waiting_.front().arrival;
  waiting_.pop_front();
}
