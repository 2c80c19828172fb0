#pragma once

#include <string_view>
#include <utility>

#include "ktlite/signallingrecords.h"

namespace ovra5 {

/// What signalling messages call the kinds of shares.
inline constexpr std::pair<std::string_view, int> sharingTypeNames[] = {
    {"Application", static_cast<int>(SharingType::Application)},
    {"Desktop", static_cast<int>(SharingType::Desktop)},
    {"Ex-Application", static_cast<int>(SharingType::ExApplication)}};

/// Empty for a value that is none of them.
constexpr std::string_view nameOf(SharingType type) {
  for (const auto& [name, value] : sharingTypeNames) {
    if (value == static_cast<int>(type)) return name;
  }
  return {};
}

}  // namespace ovra5
