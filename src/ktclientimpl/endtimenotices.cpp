#include "src/ktclientimpl/endtimenotices.h"

#include <utility>

#include "src/ktclientimpl/clientcore.h"

namespace ovra5 {

void EndTimeNotices::start(std::chrono::seconds sinceEnd) {
  const auto end = core_.clock->now() - sinceEnd;
  std::unique_lock lock(mutex_);
  if (std::exchange(isRunning_, true)) return;
  const auto run = ++run_;
  lock.unlock();
  if (sinceEnd < kInterval) {
    schedule(run, end);
  } else {
    tell(run, end);
  }
}

void EndTimeNotices::stop() {
  const std::lock_guard lock(mutex_);
  isRunning_ = false;
  core_.clock->cancel(next_);
}

void EndTimeNotices::schedule(unsigned run, Clock::Time end) {
  const auto now = core_.clock->now();
  const auto wait = std::chrono::ceil<std::chrono::milliseconds>(kInterval - (now - end) % kInterval);
  const std::lock_guard lock(mutex_);
  if (!isRunning_ || run != run_) return;
  next_ = core_.after(wait, [run, end](ClientCore& core) { core.endTime.tell(run, end); });
}

void EndTimeNotices::tell(unsigned run, Clock::Time end) {
  const auto minutes = (core_.clock->now() - end) / kInterval * kInterval.count();
  schedule(run, end);
  {
    const std::lock_guard lock(mutex_);
    if (!isRunning_ || run != run_) return;
  }
  core_.sinks->client.notify(&IClientEventSink::onConferenceEndTimeOver, static_cast<int>(minutes));
}

}  // namespace ovra5
