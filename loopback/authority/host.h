// Where all of these servers listen, and what they call themselves.
#pragma once

#include <cstdlib>
#include <string>

namespace loopback {

/// 127.0.0.1, unless KTLITE_LOOPBACK_HOST has another address of this machine, for clients in networks of their own.
inline std::string host() {
  const char* const given = std::getenv("KTLITE_LOOPBACK_HOST");
  return given ? given : "127.0.0.1";
}

}  // namespace loopback
