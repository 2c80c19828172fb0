#include "src/ktclientimpl/endtimenotices.h"

#include <utility>

#include "src/ktclientimpl/clientcore.h"

namespace ovra5 {

namespace {

using std::chrono::milliseconds;

long long minutesPast(Clock::Time::duration sinceEnd) {
  return sinceEnd / EndTimeNotices::kInterval * EndTimeNotices::kInterval.count();
}

/// The notices keep to the scheduled end, however late the first one was.
milliseconds untilNext(Clock::Time::duration sinceEnd) {
  return std::chrono::ceil<milliseconds>(EndTimeNotices::kInterval - sinceEnd % EndTimeNotices::kInterval);
}

long long count(Clock::Time::duration time) { return std::chrono::duration_cast<milliseconds>(time).count(); }

}  // namespace

void EndTimeNotices::start(std::chrono::seconds sinceEnd) {
  const auto end = core_.clock->now() - sinceEnd;
  std::unique_lock lock(mutex_);
  if (std::exchange(isRunning_, true)) return;
  const auto run = ++run_;
  lock.unlock();

  const auto wait = untilNext(sinceEnd);
  KT_LOG(logLevel::Info, "firstWaitTimeSpan : %lld", count(wait));
  KT_LOG(logLevel::Info, "confEndTimeOverNoticeStart : %lld", count(end.time_since_epoch()));
  if (!schedule(run, end, wait) || sinceEnd < kInterval) return;
  KT_LOG(logLevel::Info, "Login Timing ConferenceEndTime Over!");
  KT_LOG(logLevel::Info, "elapsedTime : %lld", minutesPast(sinceEnd));
  tell(sinceEnd);
}

void EndTimeNotices::stop() {
  const std::lock_guard lock(mutex_);
  isRunning_ = false;
  core_.clock->cancel(next_);
}

bool EndTimeNotices::schedule(unsigned run, Clock::Time end, milliseconds wait) {
  const std::lock_guard lock(mutex_);
  if (!isRunning_ || run != run_) return false;
  next_ = core_.after(wait, [run, end](ClientCore& core) { core.endTime.onDue(run, end); });
  return true;
}

void EndTimeNotices::onDue(unsigned run, Clock::Time end) {
  KT_LOG(logLevel::Info, "EndTimeNotices::onDue()");
  const auto sinceEnd = core_.clock->now() - end;
  const auto wait = untilNext(sinceEnd);
  KT_LOG(logLevel::Info, "resetting TimerSpan : %lld", count(wait));
  if (schedule(run, end, wait)) tell(sinceEnd);
}

void EndTimeNotices::tell(Clock::Time::duration sinceEnd) const {
  core_.sinks->client.notify(&IClientEventSink::onConferenceEndTimeOver, static_cast<int>(minutesPast(sinceEnd)));
}

}  // namespace ovra5
