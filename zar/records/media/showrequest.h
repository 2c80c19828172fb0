// What a far end asks of a source that it wants to see. Every wish is optional.
#pragma once

#include <cstdint>
#include <optional>

struct ZarShowRequest {
  struct Size {
    std::uint32_t width{}, height{};
    bool operator==(const Size&) const = default;
  };

  std::optional<std::uint32_t> preference{};  ///< 1 to 10: this source's weight among those of its sender
  std::optional<Size> size{};                 ///< the largest picture wanted
  std::optional<std::uint32_t> frameRate{};
  std::optional<std::uint32_t> pixelRate{};
  std::optional<std::uint32_t> bandwidth{};  ///< bits per second
  std::optional<Size> minSize{};
  std::optional<std::uint32_t> minFrameRate{};
  std::optional<std::uint32_t> minPixelRate{};
  std::optional<std::uint32_t> minBandwidth{};
  std::optional<std::uint32_t> temporalSpatialTradeoff{};  ///< 0 (frame rate first) to 31 (pixels first)
  std::optional<std::uint32_t> connectionId{};

  bool operator==(const ZarShowRequest&) const = default;
};
