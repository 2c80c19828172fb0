// When a picture or a piece of sound was taken.
#pragma once

#include <chrono>
#include <optional>

struct ZarFrameTimes {
  /// Never runs backwards within one stream. A local frame has the steady clock's time since its epoch.
  std::chrono::nanoseconds elapsed{};
  /// By the wall clock: when a local frame was captured, or a received one is to be presented, if that is known yet.
  std::optional<std::chrono::system_clock::time_point> timestamp{};

  static ZarFrameTimes now() {
    return {std::chrono::steady_clock::now().time_since_epoch(), std::chrono::system_clock::now()};
  }
};
