// The servers may run for weeks, so whatever they collect has a bound.
#pragma once

#include <algorithm>
#include <cstddef>
#include <functional>
#include <utility>

namespace loopback {

inline constexpr std::size_t kMostKept = 1000;

/// Appends to a list, whose oldest entry makes room when it is full.
template <class List>
auto& record(List& list, typename List::value_type entry) {
  if (list.size() >= kMostKept) list.erase(list.begin());
  return list.emplace_back(std::move(entry));
}

/// For a full set, or a map, of names from `newName`: the one with the lowest number goes.
template <class Names, class NameOf = std::identity>
void makeRoomAmong(Names& names, NameOf nameOf = {}) {
  if (names.size() < kMostKept) return;
  // They are sorted as texts, so that is the first of the shortest.
  names.erase(
      std::ranges::min_element(names, {}, [&](const auto& entry) { return std::invoke(nameOf, entry).size(); }));
}

}  // namespace loopback
