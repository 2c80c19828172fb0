// The words by which signalling messages name values, for reading and for writing.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "ktlite/signallingrecords.h"

namespace ovra5 {

using WireName = std::pair<std::string_view, int>;

inline constexpr WireName sharingTypeNames[] = {{"Application", static_cast<int>(SharingType::Application)},
                                                {"Desktop", static_cast<int>(SharingType::Desktop)},
                                                {"Ex-Application", static_cast<int>(SharingType::ExApplication)}};

inline constexpr WireName mutedDeviceNames[] = {
    {"camera", KT_REMOTE_MUTE_CAMERA}, {"microphone", KT_REMOTE_MUTE_MICROPHONE}, {"speaker", KT_REMOTE_MUTE_SPEAKER}};

/// Empty for a value that the table lacks.
inline std::string nameOf(int value, std::span<const WireName> names) {
  for (const auto& [name, named] : names) {
    if (named == value) return std::string(name);
  }
  return {};
}

}  // namespace ovra5
