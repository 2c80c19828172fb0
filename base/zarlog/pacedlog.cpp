#include "base/zarlog/pacedlog.h"

#include <chrono>

std::optional<unsigned> ZarLogPace::admit() noexcept {
  using std::chrono::steady_clock;
  const std::int64_t now = steady_clock::now().time_since_epoch().count();
  std::int64_t due = due_.load(std::memory_order_relaxed);
  if (now >= due && due_.compare_exchange_strong(due, now + steady_clock::duration(std::chrono::seconds(1)).count()))
    return heldBack_.exchange(0);
  ++heldBack_;
  return std::nullopt;
}
