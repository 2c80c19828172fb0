// The little of H.264's syntax that is needed outside the codec.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "platform/frames/videoframe.h"

using ZarH264Unit = std::span<const std::uint8_t>;

inline constexpr std::uint8_t kZarH264DeltaSlice = 1, kZarH264KeySlice = 5, kZarH264SequenceParameters = 7,
                              kZarH264SubsetParameters = 15, kZarH264LayerSlice = 20;

constexpr std::uint8_t ZarH264UnitType(std::uint8_t firstByte) { return firstByte & 0x1F; }

/// The NAL units between the start codes (annex B). None is empty.
std::vector<ZarH264Unit> ZarH264SplitUnits(std::span<const std::uint8_t> stream);

inline constexpr std::size_t kZarH264MostLayers = 128;

struct ZarH264Slice {
  unsigned layer;  ///< 0 is the base layer
  bool isFirst;    ///< of its picture
};

/// Nothing when the unit is no slice.
std::optional<ZarH264Slice> ZarH264ReadSlice(ZarH264Unit unit);

/// The size that a sequence parameter set names, before cropping. Nothing when it is cut short or absurd.
std::optional<ZarVideoSize> ZarH264CodedSize(ZarH264Unit parameters);
