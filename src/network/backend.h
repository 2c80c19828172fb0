// What holds for both back ends.
#pragma once

#include <chrono>
#include <cstddef>
#include <exception>
#include <string>

#include "base/log/log.h"

namespace ovra5::core::network::utilities {

/// A longer message ends its connection.
inline constexpr std::size_t kLongestMessage = 32'000'000;

/// Between the pings on an open connection. Many a web proxy ends one that has been silent for a minute, as ours is in
/// a lobby. Nobody waits for the pong.
inline constexpr std::chrono::milliseconds kPingInterval = std::chrono::seconds(25);

/// Throws EILSEQ for what isn't UTF-8, which would make the peer end the connection.
void checkText(const std::string& text);

inline void logStuckHandler() { KT_LOG(logLevel::Error, "A WebSocket handler doesn't return; going on without it."); }

/// Calls a handler and catches its exceptions, which would end the back end's thread.
template <class Handler, class... Args>
void callHandler(const Handler& handler, const Args&... args) {
  if (!handler) return;
  try {
    handler(args...);
  } catch (const std::exception& e) {
    KT_LOG(logLevel::Error, "A WebSocket handler failed: %s", e.what());
  } catch (...) {
    KT_LOG(logLevel::Error, "A WebSocket handler failed.");
  }
}

}  // namespace ovra5::core::network::utilities
