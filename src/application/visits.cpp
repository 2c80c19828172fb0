#include "src/application/visits.h"

#include <algorithm>
#include <exception>

#include "base/log/log.h"

namespace ovra5 {

void ApplicationVisits::call(const std::function<void()>& function) {
  std::list<Visit> own{{std::this_thread::get_id(), std::chrono::steady_clock::now()}};
  const auto visit = own.begin();
  {
    const std::lock_guard lock(mutex_);
    visits_.splice(visits_.end(), own);
  }
  try {
    function();
  } catch (const std::exception& error) {
    KT_LOG(logLevel::Error, "The application's handler failed : %s", error.what());
  } catch (...) {
    KT_LOG(logLevel::Error, "The application's handler failed");
  }
  const std::lock_guard lock(mutex_);
  visits_.erase(visit);
}

bool ApplicationVisits::isInside() const {
  const std::lock_guard lock(mutex_);
  return std::any_of(visits_.begin(), visits_.end(),
                     [](const Visit& visit) { return visit.thread == std::this_thread::get_id(); });
}

std::optional<ApplicationVisits::Time> ApplicationVisits::longest() const {
  const std::lock_guard lock(mutex_);
  return visits_.empty() ? std::nullopt : std::optional(visits_.front().begin);
}

}  // namespace ovra5
