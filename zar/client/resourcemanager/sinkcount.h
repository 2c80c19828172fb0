// How many remote pictures there is room for. It is sampled every second; the count may fall after 15 samples, but
// rises only after 30, and then by a quarter of the way.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

class ZarSinkCountSampler {
 public:
  /// `sample` is the room at this moment, `configured` the number of sinks that have a configuration, and `count` the
  /// last answer. The maximum is not 0.
  std::uint32_t add(std::uint64_t sample, std::uint32_t maximum, std::uint32_t configured,
                    std::optional<std::uint32_t> count);

 private:
  std::array<std::uint32_t, 30> samples_{};
  std::size_t next_ = 0;
};
