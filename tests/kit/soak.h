#pragma once

#include <cstdlib>
#include <string_view>

namespace test {

/// Whether a test is to take its long form, as under tools/soak.
inline bool isSoak() {
  const char* const setting = std::getenv("KTLITE_SOAK");
  return setting && std::string_view(setting) == "1";
}

}  // namespace test
