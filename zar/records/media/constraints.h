// What local sources can give and what renderers want of remote ones: the resource manager's input, and its answer to
// a renderer.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "zar/records/media/encoderconfiguration.h"

/// A value that its owner may set once and the meeting may set as it goes. The smaller one holds.
template <class T>
struct ZarLimit {
  std::optional<T> staticValue{}, dynamicValue{};

  std::optional<T> effective() const {
    if (staticValue && dynamicValue) return std::min(*staticValue, *dynamicValue);
    return staticValue ? staticValue : dynamicValue;
  }
  bool operator==(const ZarLimit&) const = default;
};

struct ZarVideoSourceCapability {
  /// From the longer to the shorter interval it stands for every whole frame rate between; else for its two ends.
  struct FrameIntervalRange {
    std::chrono::nanoseconds firstInterval{}, lastInterval{};
    bool operator==(const FrameIntervalRange&) const = default;
  };

  std::uint32_t width{}, height{};
  std::vector<FrameIntervalRange> frameIntervalRanges{};

  bool operator==(const ZarVideoSourceCapability&) const = default;
};

/// A frame interval or an aspect side of 0 counts as not given.
struct ZarVideoSourceConstraints {
  std::string sourceId{};
  std::optional<std::vector<ZarVideoSourceCapability>> capabilities{};  ///< absent: the usual sizes of its aspect
  ZarLimit<std::uint32_t> temporalSpatialTradeoff{};                    ///< 0 (frame rate first) to 31 (pixels first)
  ZarLimit<std::uint32_t> tradeoffLevels{};                             ///< 2 to 32
  ZarLimit<std::uint32_t> frameAspectWidth{}, frameAspectHeight{};
  ZarLimit<std::uint32_t> minWidth{}, maxWidth{}, minHeight{}, maxHeight{};
  ZarLimit<std::chrono::nanoseconds> minFrameInterval{}, maxFrameInterval{};
  ZarLimit<std::uint32_t> minPixelRate{}, maxPixelRate{};
  ZarLimit<std::uint32_t> preference{};  ///< 1 to 10, else 5
  std::optional<ZarVideoOperatingMode> operatingMode{};
  /// With both at 2 the source is encoded with the least effort and never degraded by its encoder.
  std::optional<std::uint32_t> firstEncoderMode{}, secondEncoderMode{};
  std::weak_ptr<void> userData{};  ///< comes back with every encoder configuration
};

struct ZarAudioSourceCapability {
  std::uint32_t samplingRate{};
  std::uint32_t packetInterval{};  ///< microseconds
  std::uint32_t channels{}, bitsPerSample{};

  bool operator==(const ZarAudioSourceCapability&) const = default;
};

struct ZarAudioSourceConstraints {
  std::string sourceId{};
  std::vector<ZarAudioSourceCapability> capabilities{};
  ZarLimit<std::uint32_t> minSamplingRate{}, maxSamplingRate{}, minPacketInterval{}, maxPacketInterval{};
  ZarLimit<std::uint32_t> minChannels{}, maxChannels{}, minBitsPerSample{}, maxBitsPerSample{};
  std::uint32_t sourceValue{};  ///< comes back with the configuration
};

/// A remote source by its id, or a slot of the selection by its number.
struct ZarVideoSinkId {
  std::string name{};  ///< of a numbered sink only for the log
  std::optional<std::uint32_t> number{};

  bool operator==(const ZarVideoSinkId& other) const {
    return number == other.number && (number || name == other.name);
  }
};

/// A sink gets a share of the decoding only with `maxWidth`, `maxHeight` and `minFrameInterval`.
struct ZarVideoSinkConstraints {
  ZarVideoSinkId sink{};
  std::optional<std::uint32_t> minWidth{}, maxWidth{}, minHeight{}, maxHeight{};
  std::optional<std::chrono::nanoseconds> minFrameInterval{}, maxFrameInterval{};
  std::optional<float> preference{};  ///< at least 0.5
  std::weak_ptr<void> owner{};        ///< comes back with the configuration
};

struct ZarVideoSinkConfiguration {
  ZarVideoSinkId sink{};
  std::weak_ptr<void> owner{};
  std::uint32_t width{}, height{};
  std::chrono::nanoseconds frameInterval{};
  std::uint64_t pixelRate{};  ///< its share of what this machine can decode
};
