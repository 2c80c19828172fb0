#include "zar/client/selection.h"

#include <map>

std::vector<ZarSelectionMove> ZarSelectionCompare(const std::vector<std::string>& before,
                                                  const std::vector<std::string>& after) {
  std::map<std::string, ZarSelectionMove> everybody;
  for (std::size_t i = 0; i < before.size(); ++i) everybody[before[i]].previousPosition = i;
  for (std::size_t i = 0; i < after.size(); ++i) everybody[after[i]].position = i;

  std::vector<ZarSelectionMove> moves;
  for (const auto& [id, move] : everybody)
    if (move.position != move.previousPosition) moves.push_back({id, move.previousPosition, move.position});
  return moves;
}
