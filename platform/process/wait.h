// For what another thread does: waiting until it is so, never longer than the limit.
#pragma once

#include <chrono>
#include <thread>

namespace ovra5::platform {

/// EXPECT_TRUE(waitFor([&] { return done.load(); }));
template <typename Condition>
bool waitFor(Condition condition, std::chrono::milliseconds limit = std::chrono::seconds(10)) {
  const auto end = std::chrono::steady_clock::now() + limit;
  while (!condition()) {
    if (std::chrono::steady_clock::now() > end) return condition();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

}  // namespace ovra5::platform
