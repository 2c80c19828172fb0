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

void SessionTracker::change(SessionState next) {
  if (next == state_) return;
  KT_LOG(logLevel::Info, "Transition from:%d, to:%d", static_cast<int>(state_), static_cast<int>(next));
  state_ = next;
  changed_.notify_all();
}

SessionState SessionTracker::state() const {
  const std::lock_guard lock(mutex_);
  return state_;
}

bool SessionTracker::isBusy() const {
  const std::lock_guard lock(mutex_);
  return isConnected_[static_cast<int>(Link::Signalling)] || state_ != SessionState::Idle;
}

bool SessionTracker::begin(const Transition& transition, const AttemptPtr& attempt) {
  AttemptPtr previous = attempt;  // goes after the lock
  const std::lock_guard lock(mutex_);
  if (state_ != transition.required) {
    KT_LOG(logLevel::Info, "failed Transition from:%d(required:%d), to:%d", static_cast<int>(state_),
           static_cast<int>(transition.required), static_cast<int>(transition.next));
    return false;
  }
  latest_.swap(previous);
  change(transition.next);
  return true;
}

bool SessionTracker::pass(const AttemptPtr& attempt, const Transition& transition, const std::function<void()>& store) {
  const std::lock_guard lock(mutex_);
  if (attempt != latest_ || state_ != transition.required) {
    KT_LOG(logLevel::Info, "failed Transition from:%d(required:%d), to:%d%s", static_cast<int>(state_),
           static_cast<int>(transition.required), static_cast<int>(transition.next),
           attempt == latest_ ? "" : " : it comes late");
    return false;
  }
  if (store) store();
  change(transition.next);
  return true;
}

bool SessionTracker::refuse(const AttemptPtr& attempt, const Transition& transition) {
  return pass(attempt, transition, [this] { latest_.reset(); });
}

bool SessionTracker::isLatest(const AttemptPtr& attempt) const {
  const std::lock_guard lock(mutex_);
  return attempt == latest_;
}

bool SessionTracker::isAt(const AttemptPtr& attempt, SessionState state) const {
  const std::lock_guard lock(mutex_);
  return attempt == latest_ && state == state_;
}

bool SessionTracker::connect(const AttemptPtr& attempt, Link link) {
  const std::lock_guard lock(mutex_);
  if (attempt != latest_ || isEnding(state_) || state_ == SessionState::Idle) return false;
  isConnected_[static_cast<int>(link)] = true;
  return true;
}

void SessionTracker::disconnected(Link link) {
  const std::lock_guard lock(mutex_);
  isConnected_[static_cast<int>(link)] = false;
}

SessionTracker::Ended SessionTracker::end(const AttemptPtr& attempt, const KtErrorInfo_tag& reason) {
  const std::lock_guard lock(mutex_);
  if (attempt && attempt != latest_) return {true, Ending::Outcome::None, {}, {}};
  const auto ending = Ending::of(state_, !isConnected_[0] && !isConnected_[1]);
  if (ending.isFirst) reason_ = reason;
  change(ending.next);
  return {false, ending.outcome, reason_, latest_};
}

void SessionTracker::finish(const Ended& ended) {
  const std::lock_guard lock(mutex_);
  // A session that was ended while it began is still to be answered for; a join isn't.
  if (ended.outcome != Ending::Outcome::SessionOver) latest_.reset();
  change(SessionState::Idle);
}

bool SessionTracker::waitUntilOver(std::chrono::steady_clock::time_point limit) {
  std::unique_lock lock(mutex_);
  return changed_.wait_until(lock, limit, [this] { return !isEnding(state_); });
}

}  // namespace ovra5
