#include "base/zarlog/pacedlog.h"

#include <algorithm>
#include <chrono>

std::optional<unsigned> ZarLogPace::admit() noexcept {
  using std::chrono::steady_clock;
  constexpr std::int64_t kSecond = steady_clock::duration(std::chrono::seconds(1)).count();
  const std::int64_t now = steady_clock::now().time_since_epoch().count();
  std::int64_t due = due_.load(std::memory_order_relaxed);
  const std::int64_t next = std::max(due, now) + kSecond;
  if (next <= now + burst_ * kSecond && due_.compare_exchange_strong(due, next)) return heldBack_.exchange(0);
  ++heldBack_;
  return std::nullopt;
}
