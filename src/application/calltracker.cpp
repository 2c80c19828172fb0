#include "src/application/calltracker.h"

#include <algorithm>
#include <exception>

#include "base/log/log.h"

namespace ovra5 {

void ApplicationCallTracker::call(const std::function<void()>& function) {
  std::list<Call> own{{std::this_thread::get_id(), std::chrono::steady_clock::now()}};
  const auto entry = own.begin();
  {
    const std::lock_guard lock(mutex_);
    calls_.splice(calls_.end(), own);
  }
  try {
    function();
  } catch (const std::exception& error) {
    KT_LOG(logLevel::Error, "The application's handler failed : %s", error.what());
  } catch (...) {
    KT_LOG(logLevel::Error, "The application's handler failed");
  }
  const std::lock_guard lock(mutex_);
  calls_.erase(entry);
}

bool ApplicationCallTracker::isInside() const {
  const std::lock_guard lock(mutex_);
  return std::any_of(calls_.begin(), calls_.end(),
                     [](const Call& call) { return call.thread == std::this_thread::get_id(); });
}

std::optional<ApplicationCallTracker::Time> ApplicationCallTracker::beginOfLongest() const {
  const std::lock_guard lock(mutex_);
  return calls_.empty() ? std::nullopt : std::optional(calls_.front().begin);
}

}  // namespace ovra5
