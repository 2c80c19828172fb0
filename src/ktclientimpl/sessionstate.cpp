#include "src/ktclientimpl/sessionstate.h"

#include <utility>

#include "base/log/log.h"

namespace ovra5 {

Ending Ending::of(SessionState state, bool isDisconnected) {
  switch (state) {
    case SessionState::Idle:
    case SessionState::Terminating:
      return {state};
    case SessionState::SessionStarting:
    case SessionState::SessionReady:
      return {SessionState::Terminating, Outcome::SessionOver};
    case SessionState::Joined:
    case SessionState::Leaving: {
      const bool isFirst = state == SessionState::Joined;
      return isDisconnected ? Ending{SessionState::Terminating, Outcome::MeetingLeft, isFirst}
                            : Ending{SessionState::Leaving, Outcome::None, isFirst};
    }
    default: {
      const bool isFirst = state != SessionState::Cancelling;
      return isDisconnected ? Ending{SessionState::Terminating, Outcome::JoinCancelled, isFirst}
                            : Ending{SessionState::Cancelling, Outcome::None, isFirst};
    }
  }
}

/// Called under the lock, like `force`.
bool SessionTracker::step(bool isLatest, const Transition& transition) {
  const int from = static_cast<int>(state_), to = static_cast<int>(transition.next);
  if (!isLatest || state_ != transition.required) {
    KT_LOG(logLevel::Info, "failed Transition from:%d(required:%d), to:%d", from, static_cast<int>(transition.required),
           to);
    return false;
  }
  KT_LOG(logLevel::Info, "success Transition from:%d, to:%d", from, to);
  state_ = transition.next;
  return true;
}

void SessionTracker::force(SessionState next) {
  KT_LOG(logLevel::Info, "Transition from:%d, to:%d", static_cast<int>(state_), static_cast<int>(next));
  state_ = next;
}

SessionState SessionTracker::state() const {
  const std::lock_guard lock(mutex_);
  return state_;
}

bool SessionTracker::isBusy() const {
  const std::lock_guard lock(mutex_);
  return hasSignalling_ || state_ != SessionState::Idle;
}

bool SessionTracker::begin(const Transition& transition, const AttemptPtr& attempt) {
  AttemptPtr previous = attempt;  // released after the lock
  const std::lock_guard lock(mutex_);
  if (!step(true, transition)) return false;
  latest_.swap(previous);
  return true;
}

bool SessionTracker::advance(const AttemptPtr& attempt, const Transition& transition,
                             const std::function<void()>& store) {
  const std::lock_guard lock(mutex_);
  if (!step(attempt == latest_, transition)) return false;
  if (store) store();
  return true;
}

bool SessionTracker::forgetRefusedJoin(const AttemptPtr& attempt, const Transition& transition) {
  return advance(attempt, transition, [this] { latest_.reset(); });
}

bool SessionTracker::isLatest(const AttemptPtr& attempt) const {
  const std::lock_guard lock(mutex_);
  return attempt == latest_;
}

bool SessionTracker::isAt(const AttemptPtr& attempt, SessionState state) const {
  const std::lock_guard lock(mutex_);
  return attempt == latest_ && state == state_;
}

bool SessionTracker::setConnected(const AttemptPtr& attempt, Link link) {
  const std::lock_guard lock(mutex_);
  if (attempt != latest_ || isEnding(state_) || state_ == SessionState::Idle) return false;
  isConnected(link) = true;
  return true;
}

void SessionTracker::setDisconnected(const AttemptPtr& attempt, Link link) {
  const std::lock_guard lock(mutex_);
  if (!attempt || attempt == latest_) isConnected(link) = false;
}

SessionTracker::Ended SessionTracker::end(const AttemptPtr& attempt, const KtErrorInfo_tag& reason) {
  const std::lock_guard lock(mutex_);
  if (attempt && attempt != latest_) return {true, Ending::Outcome::None, {}, {}};
  const auto ending = Ending::of(state_, !hasSignalling_ && !hasMedia_);
  if (ending.isFirst) reason_ = reason;
  if (ending.outcome == Ending::Outcome::None) {
    state_ = ending.next;
  } else {
    KT_LOG(logLevel::Info, "Transition To TERMINATING\n");
    force(ending.next);
  }
  return {false, ending.outcome, reason_, latest_, ending.isFirst || ending.outcome == Ending::Outcome::SessionOver};
}

void SessionTracker::finish(const Ended& ended, const std::function<void()>& notify) {
  std::unique_lock lock(mutex_);
  // A request for a session that was left stays the latest attempt, since its reply is still reported. A join doesn't.
  if (ended.outcome != Ending::Outcome::SessionOver) latest_.reset();
  force(SessionState::Idle);
  ++pendingNotifications_;
  changed_.notify_all();
  lock.unlock();

  notify();

  lock.lock();
  --pendingNotifications_;
  changed_.notify_all();
}

bool SessionTracker::waitUntilOver(std::chrono::steady_clock::time_point limit) {
  std::unique_lock lock(mutex_);
  return changed_.wait_until(lock, limit, [this] { return !isEnding(state_); });
}

bool SessionTracker::waitUntilNotified(std::chrono::steady_clock::time_point limit) {
  std::unique_lock lock(mutex_);
  return changed_.wait_until(lock, limit, [this] { return pendingNotifications_ == 0; });
}

}  // namespace ovra5
