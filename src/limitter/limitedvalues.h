// Values that quality control hands on, each with a word that tells what holds it down. Streams pass a value on only
// when it differs from the last one, so a change of the word alone counts.
#pragma once

#include <cstdint>
#include <utility>

#include "src/types/videoquality.h"

namespace ovra5::core::conference::limitter {

/// The bits of `isLimited`.
namespace limitedBy {
inline constexpr std::uint32_t Cpu = 0x01;
inline constexpr std::uint32_t ReceiveBitRate = 0x10;  // only for a number of views
}  // namespace limitedBy

template <typename T>
struct LimitedValue {
  LimitedValue() = default;
  LimitedValue(std::uint32_t isLimited_, T value_) : isLimited(isLimited_), value(std::move(value_)) {}
  bool operator==(const LimitedValue&) const = default;

  std::uint32_t isLimited = 0;
  T value{};
};

// Types of their own, so that no number can be taken for another one.
struct LimitedSendBitRateKbps : LimitedValue<std::uint32_t> {
  using LimitedValue::LimitedValue;
};
struct LimitedReceiveBitRateKbps : LimitedValue<std::uint32_t> {
  using LimitedValue::LimitedValue;
};
struct LimitedFrameRate : LimitedValue<std::uint32_t> {  // frames per second
  using LimitedValue::LimitedValue;
};
struct LimitedViewCount : LimitedValue<std::uint32_t> {  // views of remote cameras
  using LimitedValue::LimitedValue;
};
struct LimitedResolution : LimitedValue<types::VideoResolution> {
  using LimitedValue::LimitedValue;
};

/// What the local camera may deliver.
struct LimitedVideoQuality {
  bool operator==(const LimitedVideoQuality&) const = default;

  LimitedResolution resolution;
  LimitedFrameRate frameRate;
};

}  // namespace ovra5::core::conference::limitter
