// The one way in which this library reaches the X server.
#pragma once

#include <xcb/xcb.h>

#include <mutex>

namespace ovra5::platform {

/// `xcb_connect`, one thread at a time: it builds the name of the authority file in a buffer that all threads share.
inline xcb_connection_t* connectToDisplayServer(int& screenNumber) {
  static constinit std::mutex lock;
  const std::lock_guard guard(lock);
  return xcb_connect(nullptr, &screenNumber);
}

}  // namespace ovra5::platform
