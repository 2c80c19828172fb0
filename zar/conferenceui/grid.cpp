#include "zar/conferenceui/grid.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <tuple>
#include <utility>

namespace {

using Cell = ZarConferenceTilesGridCell;
using Candidate = ZarConferenceTilesGridCandidate;
using Candidates = std::vector<Candidate>;

// ---- the table

/// The large tiles, and then small ones in the free cells, row by row, until there are `count`.
Candidate filled(int columns, int rows, std::vector<Cell> cells, std::size_t count, bool leavesCorners = false) {
  const auto isFree = [&](int x, int y) {
    if (leavesCorners && x % (columns - 1) == 0 && y % (rows - 1) == 0) return false;
    return std::ranges::none_of(cells, [&](const Cell& cell) {
      return cell.x <= x && x < cell.x + cell.size && cell.y <= y && y < cell.y + cell.size;
    });
  };
  for (int i = 0; i < columns * rows && cells.size() < count; ++i)
    if (isFree(i % columns, i / columns)) cells.push_back({i % columns, i / columns, 1});
  return {columns, rows, std::move(cells)};
}

/// Those that were drawn by hand. Being first, they win a tie.
Candidates drawn(std::size_t count) {
  switch (count) {
    case 1:
    case 2:
      return {filled(static_cast<int>(count), 1, {}, count)};
    case 3:
      return {{4, 4, {{1, 0, 2}, {0, 2, 2}, {2, 2, 2}}, false}, filled(3, 2, {{0, 0, 2}}, 3), filled(3, 1, {}, 3)};
    case 4:
      return {filled(2, 2, {}, 4), filled(4, 3, {{0, 0, 3}}, 4), filled(5, 3, {{0, 0, 3}, {3, 0, 2}}, 4),
              filled(5, 2, {{0, 0, 2}, {2, 0, 2}}, 4), filled(4, 1, {}, 4)};
    case 5:
      return {{7, 6, {{0, 0, 4}, {4, 0, 3}, {4, 3, 3}, {0, 4, 2}, {2, 4, 2}}},
              {6, 5, {{0, 0, 3}, {3, 0, 3}, {0, 3, 2}, {2, 3, 2}, {4, 3, 2}}},
              filled(5, 4, {{0, 0, 4}}, 5)};
    case 9:
      return {filled(3, 3, {}, 9)};
    case 12:
      return {filled(4, 4, {}, 12, true)};
    case 13:
      return {filled(4, 4, {{1, 1, 2}}, 13)};
    case 16:
      return {filled(4, 4, {}, 16)};
    case 32:
      return {filled(6, 6, {}, 32, true), filled(8, 8, {{1, 1, 3}, {4, 1, 3}, {1, 4, 3}, {4, 4, 3}}, 32)};
    default:
      return {};
  }
}

/// Cells are half a tile, so that the last row can be centred.
Candidate equalTiles(int count, int perRow) {
  const int rows = (count + perRow - 1) / perRow, gaps = rows * perRow - count;
  Candidate candidate{2 * perRow, 2 * rows};
  for (int i = 0; i < count; ++i)
    candidate.cells.push_back({2 * (i % perRow) + (i / perRow == rows - 1 ? gaps : 0), 2 * (i / perRow), 2});
  return candidate;
}

/// One to four large tiles at the top left, and small ones beside and below them.
void addFeatured(Candidates& all, int count) {
  constexpr int kLargestSize = 6, kMostSmallColumns = 4, kMostEmptyCells = 2;
  for (const auto& [across, down] : {std::pair(1, 1), {2, 1}, {3, 1}, {2, 2}}) {
    for (int size = 2; size <= kLargestSize && across * down < count; ++size) {
      std::vector<Cell> large;
      for (int i = 0; i < across * down; ++i) large.push_back({i % across * size, i / across * size, size});
      const int needed = across * down * (size * size - 1) + count;
      for (int columns = across * size; columns <= across * size + kMostSmallColumns; ++columns) {
        const int rows = std::max((needed + columns - 1) / columns, down * size);
        if (columns * rows - needed <= kMostEmptyCells) all.push_back(filled(columns, rows, large, count));
      }
    }
  }
}

std::array<Candidates, kZarMostTilesInView + 1> makeTable() {
  constexpr int kFewestGenerated = 5;
  std::array<Candidates, kZarMostTilesInView + 1> table;
  for (int count = 1; count < std::ssize(table); ++count) {
    table[count] = drawn(count);
    if (count < kFewestGenerated) continue;
    // Of equally good ones the first wins. So long rows come first: they crop people at the sides, not at their heads.
    for (int perRow = count; perRow > 1; --perRow) table[count].push_back(equalTiles(count, perRow));
    addFeatured(table[count], count);
  }
  return table;
}

// ---- the choice

/// The area as a candidate sees it in one orientation.
struct Area {
  std::int64_t width, height, aspectWidth, aspectHeight, keepWidth, keepHeight;

  Area transposed() const { return {height, width, aspectHeight, aspectWidth, keepHeight, keepWidth}; }
};

struct Trial {
  const Candidate* candidate = nullptr;
  bool isTransposed = false;
  ZarTileRect fitted{};
  bool matches = false, fillsArea = false;
  std::int64_t score = 0;

  /// Of two that are equally good, the one that isn't transposed wins: its shorter row is at the bottom, not at a side.
  auto rank() const { return std::tuple(matches, fillsArea, score, fitted.area(), !isTransposed); }
};

/// Exactly the tiles up to this one are large, and the others of one size.
bool featuresUpTo(const std::vector<Cell>& cells, std::size_t last) {
  if (cells.front().size != cells[last].size) return false;
  return last + 1 == cells.size() ||
         (cells[last + 1].size != cells[last].size && cells[last + 1].size == cells.back().size);
}

/// Nothing when cropping lets the grid fill all of the area.
std::optional<ZarTileRect> letterboxed(const Candidate& candidate, const Area& area) {
  const ZarTileRect all{0, 0, static_cast<int>(area.width), static_cast<int>(area.height)};
  const std::int64_t wide = candidate.columns * area.aspectWidth, high = candidate.rows * area.aspectHeight;
  if (area.width * high * 100 < area.height * wide * area.keepWidth)
    return ZarTileRectFit(all, wide * area.keepWidth, high * 100);
  if (area.width * high * area.keepHeight > area.height * wide * 100)
    return ZarTileRectFit(all, wide * 100, high * area.keepHeight);
  return std::nullopt;
}

/// The area of a featured tile and a tenth of a small one's, less what is cropped.
std::int64_t scoreOf(const Candidate& candidate, const Area& area, const ZarTileRect& fitted,
                     std::size_t lastFeatured) {
  const double width = 1. * fitted.width() / candidate.columns, height = 1. * fitted.height() / candidate.rows;
  const auto areaOf = [&](const Cell& cell) { return width * height * cell.size * cell.size; };
  double value = areaOf(candidate.cells[lastFeatured]);
  if (lastFeatured + 1 != candidate.cells.size()) value += areaOf(candidate.cells.back()) / 10;
  const double cell = width * area.aspectHeight, video = height * area.aspectWidth;
  if (cell == 0 || video == 0) return 0;
  return std::lround(value * std::min(cell, video) / std::max(cell, video));
}

std::vector<ZarConferenceTilesGridPlace> placesOf(const Trial& trial) {
  const Candidate& candidate = *trial.candidate;
  const auto x = [&](std::int64_t column) {
    return trial.fitted.x0 + static_cast<int>(column * trial.fitted.width() / candidate.columns);
  };
  const auto y = [&](std::int64_t row) {
    return trial.fitted.y0 + static_cast<int>(row * trial.fitted.height() / candidate.rows);
  };
  std::vector<ZarConferenceTilesGridPlace> places;
  unsigned sizeClass = 0;
  for (int sizeBefore = candidate.cells.front().size; const Cell& cell : candidate.cells) {
    sizeClass += std::exchange(sizeBefore, cell.size) != cell.size;
    const ZarTileRect rect{x(cell.x), y(cell.y), x(cell.x + cell.size), y(cell.y + cell.size)};
    places.push_back({trial.isTransposed ? ZarTileRect{rect.y0, rect.x0, rect.y1, rect.x1} : rect, sizeClass});
  }
  return places;
}

}  // namespace

bool ZarConferenceTilesGridCandidate::isFull() const {
  int covered = 0;
  for (const Cell& cell : cells) covered += cell.size * cell.size;
  return covered == columns * rows;
}

std::span<const Candidate> ZarConferenceTilesGridTable(std::size_t tiles) {
  static const auto& table = *new auto(makeTable());
  return tiles < table.size() ? table[tiles] : table[0];
}

void ZarConferenceTilesGridSetCrop(ZarConferenceTilesGrid& grid, std::uint32_t horizontalPercent,
                                   std::uint32_t verticalPercent) {
  grid.horizontalKeep = 100 - std::min(horizontalPercent, 100u);
  grid.verticalKeep = 100 - std::min(verticalPercent, 100u);
}

std::vector<ZarConferenceTilesGridPlace> ZarConferenceTilesGridChoose(const ZarConferenceTilesGrid& grid,
                                                                      std::size_t tiles, std::size_t featured,
                                                                      int width, int height) {
  const std::size_t lastFeatured = (featured >= 1 && featured <= tiles ? featured : tiles) - 1;
  const Area upright{std::max(width, 0),     std::max(height, 0), grid.cellAspect.width,
                     grid.cellAspect.height, grid.horizontalKeep, grid.verticalKeep};
  std::optional<Trial> best;
  for (const Candidate& candidate : ZarConferenceTilesGridTable(tiles)) {
    for (const bool isTransposed : {false, true}) {
      if (isTransposed && grid.filtersOrientation && !candidate.mayBeTransposed) continue;
      const Area area = isTransposed ? upright.transposed() : upright;
      const auto box = letterboxed(candidate, area);
      const auto fitted = box.value_or(ZarTileRect{0, 0, static_cast<int>(area.width), static_cast<int>(area.height)});
      const Trial trial{.candidate = &candidate,
                        .isTransposed = isTransposed,
                        .fitted = fitted,
                        .matches = grid.prefersExactFeaturedCount && featuresUpTo(candidate.cells, lastFeatured),
                        .fillsArea = !box && grid.prefersFullGrid && candidate.isFull(),
                        .score = scoreOf(candidate, area, fitted, lastFeatured)};
      if (!best || trial.rank() > best->rank()) best = trial;
    }
  }
  if (!best) return {};
  return placesOf(*best);
}
