// A packet whose number is far off is a stray, unless its successor follows: then the sender has begun anew (RFC 3550,
// A.1).
#pragma once

#include <cstdint>
#include <optional>
#include <utility>

class ZarStreamRestart {
 public:
  /// For every packet. True when it confirms that the sender has begun anew.
  bool confirm(std::uint16_t sequence, bool isFarOff) {
    const auto expected = std::exchange(expected_, std::nullopt);
    if (isFarOff) expected_ = static_cast<std::uint16_t>(sequence + 1);
    return isFarOff && expected == sequence;
  }

 private:
  std::optional<std::uint16_t> expected_;
};
