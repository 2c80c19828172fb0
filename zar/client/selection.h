// The selection is the participants whom the router finds most prominent. A place in it is called a generation.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

struct ZarSelectionMove {
  std::string participantId{};
  std::optional<std::size_t> previousPosition{};  ///< nothing: has come
  std::optional<std::size_t> position{};          ///< nothing: has gone

  bool operator==(const ZarSelectionMove&) const = default;
};

/// Everybody whose place differs, ordered by id.
std::vector<ZarSelectionMove> ZarSelectionCompare(const std::vector<std::string>& before,
                                                  const std::vector<std::string>& after);
