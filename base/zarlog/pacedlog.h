// For log lines that the far end can cause with every packet: unlimited, they would crowd out the rest of the log.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "base/zarlog/log.h"

/// Lets one record through in a second, after a `burst` that may come at once.
class ZarLogPace {
 public:
  constexpr explicit ZarLogPace(unsigned burst = 1) : burst_(burst) {}

  /// How many were held back since the last one; nothing when this one is held back too.
  std::optional<unsigned> admit() noexcept;

 private:
  const unsigned burst_;
  std::atomic<std::int64_t> due_{};  // when the records let through so far are used up, at one a second
  std::atomic<unsigned> heldBack_{};
};

/// As ZAR_LOG, but this line is written once in a second at most, and then tells how many were left out. The format is
/// a literal.
#define ZAR_LOG_PACED(category, level, format, ...)                                                             \
  do {                                                                                                          \
    static constinit ZarLogPace pace;                                                                           \
    const auto heldBack = (category).passes(ZarLogLevel::level) ? pace.admit() : std::nullopt;                  \
    if (heldBack == 0u) ZAR_LOG(category, level, format __VA_OPT__(, ) __VA_ARGS__);                            \
    if (heldBack > 0u) ZAR_LOG(category, level, format " (and %u more)" __VA_OPT__(, ) __VA_ARGS__, *heldBack); \
  } while (false)
