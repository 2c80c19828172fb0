#pragma once

#include <cstdlib>

namespace test {

/// What a fuzz target checks.
inline void require(bool holds) {
  if (!holds) std::abort();
}

}  // namespace test
