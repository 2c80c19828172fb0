/*
 * Works out where the views of a conference go: remote cameras, a share and the self view.
 * `arrange` decides how many cells are needed and whether the self view lies over the others as an
 * inset. `fitGrid` then picks from the policy's table the grid that covers most of the area, and
 * `placeCells` turns it into rectangles. The order of these carries meaning: the share takes the
 * first and the self view the last, and the rest stay in `rects` for the remote cameras.
 */
#include "src/videosubscriber/layout/gridlayoutpolicies.h"

#include <algorithm>

#include "src/videosubscriber/layout/selfinset.h"

namespace ovra5::videoLayout {

constexpr double kInsetMargin = 3;

// The inset is the largest rectangle of the given aspect within a quarter of the area's width and
// height, in the lower right corner. In an area of 1600x1200 at the origin, 16:9 and a margin of 3
// give a size of 400x225 at (1197, 972).
KtLayoutRect_tag selfInset(const KtLayoutRect_tag& area, LayoutPolicy::Aspect aspect, double margin) {
  double width = area.width * 0.25, height = area.height * 0.25;
  if (aspect.second * area.width > aspect.first * area.height) {
    width = aspect.first * height / aspect.second;
  } else {
    height = aspect.second * width / aspect.first;
  }
  return {area.x + area.width - margin - width, area.y + area.height - margin - height, width, height};
}

std::uint32_t AbstractGridBasedLayoutPoliciy::maxRemoteCameraViewCount(bool withLocalCamera, bool withSharing) const {
  // The flags count as 0 or 1: the local camera and the share each take up one of the cells.
  return kMaxViewCount - withLocalCamera - withSharing;
}

void AbstractGridBasedLayoutPoliciy::arrange(Layout& layout, const KtLayoutRect_tag& area, std::uint32_t remoteCount,
                                             std::uint32_t /*slotCount*/, Aspect selfAspect, bool hasSharing,
                                             bool hasSelf, bool fullFlat) const {
  auto& rects = layout.rects;
  const std::uint32_t others = remoteCount + hasSharing;
  // An inset needs exactly one other view to lie on. If that one is a share, the policy must also
  // prefer insets.
  const bool isInset = others == 1 && !fullFlat && (prefersSelfViewInset() || !hasSharing);
  if (hasSelf && !isInset) {
    fitGrid(rects, area, others + 1, hasSharing);
    if (!rects.empty()) {
      layout.selfRect = rects.back();
      rects.pop_back();
    }
  } else {
    fitGrid(rects, area, others, hasSharing);
    // Also reached without a self view, so `selfRect` gets a value in that case too.
    layout.selfRect = selfInset(area, selfAspect, kInsetMargin);
  }
  // The self view has already been taken off the back, so the share can't be given the same
  // rectangle.
  if (hasSharing && !rects.empty()) {
    layout.sharingRect = rects.front();
    rects.erase(rects.begin());
  }
}

template <class Spec>
void GridBasedLayoutPoliciy<Spec>::fitGrid(Rects& rects, const KtLayoutRect_tag& area, std::uint32_t cellCount,
                                           bool withSharing) const {
  // The table has no row for zero cells, and `cellCount - 1` would wrap around.
  if (cellCount == 0) return;
  cellCount = std::min(cellCount, kMaxViewCount);
  const auto [narrowWidth, narrowHeight] = narrowestCellAspect();

  const Spec* best = nullptr;
  KtLayoutRect_tag grid;
  for (const Spec& spec : gridSpecTable(withSharing)[cellCount - 1]) {
    const std::uint32_t columns = spec.columns, rows = spec.rows;
    // Cells are 16:9 in a wide area and have the policy's narrowest aspect in a narrow one; in between they fill it.
    double width = area.width, height = area.height;
    // Multiplied out to compare the aspect of a cell with 16:9. For 2 columns and 2 rows in
    // 2000x900, 36000 exceeds 28800, so the grid shrinks to a width of 1600, with cells of
    // 800x450.
    if (rows * 9 * area.width > columns * 16 * area.height) {
      width = columns * 16 * area.height / (rows * 9);
    } else if (narrowWidth * columns * area.height > narrowHeight * rows * area.width) {
      height = narrowHeight * rows * area.width / (narrowWidth * columns);
    }
    // A later grid must be really larger to win, so among equals the order in the table decides.
    if (width * height > grid.width * grid.height) {
      best = &spec;
      grid = {area.x + (area.width - width) * 0.5, area.y + (area.height - height) * 0.5, width, height};
    }
  }
  if (best) placeCells(rects, *best, grid, cellCount);
}

// The template's members are defined in this file, so the specs in use must be instantiated here.
template class GridBasedLayoutPoliciy<ActiveSpeakerLayoutSpec>;
template class GridBasedLayoutPoliciy<GridSpec>;

// The tables are never destroyed: views may be laid out while the process ends.

auto ActiveSpeakerLayoutPolicy::gridSpecTable(bool withSharing) const -> const Table& {
  // The row at index n - 1 lists the choices for n cells, the speaker included.
  static const Table& plain = *new Table{
      {{1, 1, 1, false}},
      {{3, 2, 2, false}, {2, 3, 2, true}},
      {{3, 2, 2, false}, {2, 3, 2, true}},
      {{4, 3, 3, false}, {3, 4, 3, true}},
      {{4, 2, 2, false}, {5, 4, 4, false}, {4, 5, 4, true}, {2, 4, 2, true}},
      {{6, 5, 5, false}, {3, 3, 2, false}, {5, 6, 5, true}},
      {{5, 2, 2, false}, {5, 3, 3, false}, {3, 5, 3, true}, {2, 5, 2, true}},
      {{4, 4, 3, false}},
      {{6, 4, 4, false}, {4, 3, 2, false}, {3, 4, 2, true}, {4, 6, 4, true}},
      {{6, 3, 3, false}, {5, 5, 4, false}, {3, 6, 3, true}},
      {{7, 5, 5, false}, {5, 7, 5, true}},
      {{5, 4, 3, false}, {6, 6, 5, false}, {4, 5, 3, true}},
      {{8, 6, 6, false}, {7, 4, 4, false}, {4, 4, 2, true}, {4, 7, 4, true}, {6, 8, 6, true}},
      {{7, 7, 6, false}},
      {{9, 7, 7, false}, {5, 6, 4, true}, {7, 9, 7, true}},
      {{8, 5, 5, false}, {8, 8, 7, false}, {4, 6, 3, true}, {5, 8, 5, true}},
  };
  // A share gets more room than a speaker.
  static const Table& sharing = *[] {
    // Starts from the plain table and replaces the rows for two, three, five and sixteen cells.
    // With two cells, for example, the share covers 9 of 12 grid units, where a speaker has 4 of
    // 6.
    Table table = plain;
    table[1] = table[2] = {{4, 3, 3, false}, {3, 4, 3, true}};
    table[4] = {{5, 4, 4, false}, {4, 5, 4, true}};
    table[15] = {{8, 5, 5, false}, {8, 8, 7, false}, {5, 8, 5, true}};
    return new Table(table);
  }();
  return withSharing ? sharing : plain;
}

void ActiveSpeakerLayoutPolicy::placeCells(Rects& rects, const ActiveSpeakerLayoutSpec& spec,
                                           const KtLayoutRect_tag& grid, std::uint32_t cellCount) const {
  // The speaker or share takes a square block of `speakerSpan` units in the upper left corner;
  // each other view takes one unit.
  const double width = grid.width / spec.columns, height = grid.height / spec.rows;
  const std::uint32_t span = spec.speakerSpan;
  rects.push_back({grid.x, grid.y, span * width, span * height});

  // Walks line by line over all cells, also those under the speaker; the last line is centred.
  const std::uint32_t lines = spec.rowMajor ? spec.rows : spec.columns;
  const std::uint32_t perLine = spec.rowMajor ? spec.columns : spec.rows;
  // Counts the units under the speaker as used. Two cells with 3 columns, 2 rows and a span of 2,
  // filled by columns, give 1 + 4 = 5: two full columns, both under the speaker, and one unit in
  // the third, centred by an offset of 0.5.
  std::uint32_t left = cellCount - 1 + span * span;
  for (std::uint32_t line = 0; line < lines; ++line) {
    const std::uint32_t count = std::min(perLine, left);
    left -= count;
    const double offset = (perLine - count) * 0.5;
    // The first `span` lines begin behind the speaker, whose rectangle is already in the list.
    for (std::uint32_t i = line < span ? span : 0; i < count; ++i) {
      const double column = spec.rowMajor ? offset + i : line, row = spec.rowMajor ? line : offset + i;
      rects.push_back({grid.x + column * width, grid.y + row * height, width, height});
    }
  }
}

auto FlatLayoutPolicy::gridSpecTable(bool) const -> const Table& {
  static const Table& table = *new Table{
      {{1, 1}},
      {{2, 1}, {1, 2}},
      {{3, 1}, {2, 2}, {1, 3}},
      {{4, 1}, {2, 2}, {1, 4}},
      {{5, 1}, {3, 2}, {1, 5}},
      {{6, 1}, {3, 2}, {2, 3}, {1, 6}},
      {{7, 1}, {4, 2}, {3, 3}, {1, 7}},
      {{8, 1}, {4, 2}, {3, 3}, {2, 4}, {1, 8}},
      {{9, 1}, {3, 3}, {1, 9}},
      {{10, 1}, {5, 2}, {4, 3}, {3, 4}, {2, 5}, {1, 10}},
      {{11, 1}, {6, 2}, {4, 3}, {3, 4}, {2, 6}, {1, 11}},
      {{12, 1}, {6, 2}, {4, 3}, {3, 4}, {2, 6}, {1, 12}},
      {{13, 1}, {7, 2}, {5, 3}, {4, 4}, {3, 5}, {2, 7}, {1, 13}},
      {{14, 1}, {7, 2}, {5, 3}, {4, 4}, {3, 5}, {2, 7}, {1, 14}},
      {{15, 1}, {8, 2}, {5, 3}, {4, 4}, {3, 5}, {2, 8}, {1, 15}},
      {{16, 1}, {8, 2}, {6, 3}, {4, 4}, {3, 6}, {2, 8}, {1, 16}},
  };
  return table;
}

auto FullFlatLayoutPolicy::gridSpecTable(bool withSharing) const -> const Table& {
  static const Table& table = *[&] {
    Table flat = FlatLayoutPolicy::gridSpecTable(withSharing);
    // Four cells go in one line or one column, never two by two. The table is built once, at the
    // first call; `withSharing` makes no difference, since the flat policy ignores it.
    flat[3] = {{4, 1}, {1, 4}};
    return new Table(flat);
  }();
  return table;
}

// Each row is centred by itself. Seven cells in 3 columns and 3 rows start with 7 / 3 = 2, then
// come 3, and 2 remain for the last row.
void FlatLayoutPolicy::placeCells(Rects& rects, const GridSpec& spec, const KtLayoutRect_tag& grid,
                                  std::uint32_t cellCount) const {
  const double width = grid.width / spec.columns, height = grid.height / spec.rows;
  // The top row holds the fewest cells, the last one what is left over.
  std::uint32_t count = cellCount / spec.rows;
  double y = grid.y;
  for (std::uint32_t left = cellCount; left > 0; y += height) {
    const double x = grid.x + (grid.width - count * width) * 0.5;
    for (std::uint32_t i = 0; i < count; ++i) rects.push_back({x + i * width, y, width, height});
    left -= count;
    count = std::min(left, spec.columns);
  }
}

}  // namespace ovra5::videoLayout
