// How a video source is to be encoded, as the resource manager decides it.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

enum class ZarVideoOperatingModeLevel : std::uint32_t { Low, Med, High };

struct ZarVideoOperatingMode {
  ZarVideoOperatingModeLevel c{};  ///< the effort spent on a frame
  ZarVideoOperatingModeLevel b{};  ///< the range of bit rates
  ZarVideoOperatingModeLevel s{};  ///< the number of spatial layers, less one
  std::uint32_t d = 1;

  bool operator==(const ZarVideoOperatingMode&) const = default;
};

struct ZarVideoCapability {
  std::uint32_t width{}, height{};
  std::chrono::nanoseconds frameInterval{};

  bool operator==(const ZarVideoCapability&) const = default;
};

/// The format of a source for which the machine or the network has no room: it is not to be encoded at all.
inline constexpr ZarVideoCapability kZarVideoNoCapability{0, 0, std::chrono::nanoseconds::max()};

/// What is absent stays as it is.
struct ZarEncoderConfiguration {
  std::optional<ZarVideoCapability> format{};
  std::optional<ZarVideoOperatingMode> operatingMode{};
  std::optional<std::uint32_t> threads{};     ///< at least 1
  std::optional<std::uint32_t> bitRate{};     ///< what the format needs, in bits per second
  std::optional<std::uint32_t> minBitRate{};  ///< what PACE asks for

  bool operator==(const ZarEncoderConfiguration&) const = default;
};
