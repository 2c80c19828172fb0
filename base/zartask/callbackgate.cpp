#include "base/zartask/callbackgate.h"

#include <algorithm>

namespace {
thread_local int passesOfThisThread = 0;
}

bool ZarCallbackGate::isInsideAny() { return passesOfThisThread > 0; }

ZarCallbackGate::Pass ZarCallbackGate::enter() {
  const std::lock_guard guard(lock_);
  if (!open_) return Pass(nullptr);
  inside_.push_back(std::this_thread::get_id());
  ++passesOfThisThread;
  return Pass(this);
}

ZarCallbackGate::Pass::~Pass() {
  if (gate_) gate_->leave();
}

void ZarCallbackGate::leave() {
  --passesOfThisThread;
  const std::lock_guard guard(lock_);
  inside_.erase(std::find(inside_.begin(), inside_.end(), std::this_thread::get_id()));
  // Notified under the lock: whoever closes the gate may destroy it as soon as the last callback has left. Also while
  // the gate is open: it may have been opened again under somebody who still waits.
  left_.notify_all();
}

void ZarCallbackGate::close() {
  std::unique_lock guard(lock_);
  open_ = false;
  left_.wait(guard, [this] { return othersLeft(); });
}

bool ZarCallbackGate::close(std::chrono::milliseconds atMost) {
  std::unique_lock guard(lock_);
  open_ = false;
  return left_.wait_for(guard, atMost, [this] { return othersLeft(); });
}

bool ZarCallbackGate::othersLeft() const {
  return std::all_of(inside_.begin(), inside_.end(),
                     [self = std::this_thread::get_id()](std::thread::id id) { return id == self; });
}

void ZarCallbackGate::open() {
  const std::lock_guard guard(lock_);
  open_ = true;
}
