/*
 * Lays out the texts of the statistics window as a scene of rectangles, borders and words.
 * `ZarStatisticsWindowLayout` divides the window into a strip of bandwidths and two columns of
 * three lists, and `Page` turns each part into scene items. Positions are in points from the top
 * left corner with y downwards, until `Page::add` converts them. The order of the calls matters,
 * as backgrounds are added before the texts that stand on them.
 */
#include "zar/client/statisticswindow/page.h"

#include <algorithm>
#include <numeric>

#include "platform/scene/canvas.h"

namespace {

constexpr ZarColor kPaper{240, 240, 240}, kList{255, 255, 255}, kHead{222, 228, 236}, kLine{170, 170, 170}, kInk{};
constexpr double kRow = 15, kPadding = 4;

/// From the window's top left corner, in points.
struct Box {
  double x, y, width, height;
};

// The camera looks at the middle of the window, so that the scene's origin is its top left corner.
// With 800 by 600 pixels at a scale of 2 the centre is (200, -150), and x runs from 0 to 400 and y
// from 0 to -300.
class Page {
 public:
  Page(ZarVideoSize size, double scale)
      : scene{size, {.centre = {size.width / scale / 2, size.height / scale / -2}, .scale = scale}, kPaper} {}

  // In the scene y points upwards, so the box is mirrored: y 10 with a height of 20 spans -30 to
  // -10.
  void add(const Box& box, decltype(ZarSceneItem::shape) shape, ZarColor color, std::optional<std::size_t> tag = {}) {
    scene.items.push_back({{box.x, -box.y - box.height, box.x + box.width, -box.y}, std::move(shape), color, 0, tag});
  }

  void text(double x, double y, double width, const std::string& words) {
    add({x, y, width, kRow}, ZarSceneText{words}, kInk);
  }

  /// A frame with the title in its top edge.
  void group(const Box& box, const std::string& title) {
    const double width = widthOf(title);
    add({box.x, box.y + 7, box.width, box.height - 7}, ZarSceneBorder{}, kLine);
    // Covers the piece of the edge that runs behind the title.
    add({box.x + 6, box.y, width + 2 * kPadding, kRow}, ZarSceneFill{}, kPaper);
    text(box.x + 6 + kPadding, box.y, width, title);
  }

  // Writes the headings, then rows for as long as a whole one fits in the box.
  void table(const Box& box, const ZarStatisticsTable& table, std::size_t firstRow = 0) {
    const std::vector<double> widths = columnWidths(table, box.width);
    double y = box.y;
    const auto write = [&](const ZarStatisticsTable::Row& row) {
      for (double x = box.x; const std::string& cell : row) {
        // The cell's index, from its address within the row.
        const double width = widths[&cell - row.data()];
        text(std::exchange(x, x + width) + kPadding, y, width - kPadding, cell);
      }
      y += kRow;
    };
    write(table.columns);
    for (std::size_t i = firstRow; i < table.rows.size() && y + kRow <= box.y + box.height; ++i) write(table.rows[i]);
  }

  void list(const Box& box, const ZarStatisticsTable& list, std::size_t tag, std::size_t& firstRow) {
    // The rows that fit below the headings, and at least one: a height of 100 gives 100 / 15 - 1,
    // so 5. The lower limit also keeps a negative height out of the unsigned conversion.
    const std::size_t room = static_cast<std::size_t>(std::max(box.height / kRow - 1, 1.)), count = list.rows.size();
    // Written back to the caller, so that scrolling too far doesn't add up. With 8 rows and room
    // for 5 the first is at most 3; with fewer rows than room it is 0.
    firstRow = std::min(firstRow, count - std::min(count, room));
    text(box.x, box.y - kRow - 1, box.width, list.title);
    // The tag goes on this background, which covers the whole box.
    add(box, ZarSceneFill{}, kList, tag);
    add({box.x, box.y, box.width, kRow}, ZarSceneFill{}, kHead);
    table(box, list, firstRow);
    if (count > room) {
      // The height that one row has in the scroll bar. With a box of 100, 10 rows, room for 5 and
      // a first row of 2 it is 8.5: the bar starts 17 below the headings and is 42.5 high.
      const double share = (box.height - kRow) / count;
      add({box.x + box.width - 5, box.y + kRow + firstRow * share, 4, room * share}, ZarSceneFill{}, kLine);
    }
    add(box, ZarSceneBorder{}, kLine);
  }

  ZarScene scene;

 private:
  double widthOf(const std::string& words) const {
    // Measured at the size in pixels that the scale gives, and then brought back to points.
    const double scale = scene.camera.scale;
    return ZarSceneTextWidth(words, kRow * scale) / scale;
  }

  /// Spare room is shared out evenly; what is lacking is taken from the widest, which are the names.
  std::vector<double> columnWidths(const ZarStatisticsTable& table, double room) const {
    // There must be at least one column, or the steps below would have no widest one to shrink.
    std::vector<double> widths(table.columns.size());
    const auto widen = [&](const ZarStatisticsTable::Row& row) {
      for (std::size_t i = 0; i < row.size(); ++i) widths[i] = std::max(widths[i], widthOf(row[i]) + 2 * kPadding);
    };
    // Rows out of sight count too, so the columns don't move while the list is scrolled.
    widen(table.columns);
    std::ranges::for_each(table.rows, widen);
    double spare = std::max(room, 0.) - std::reduce(widths.begin(), widths.end());
    // Takes one point at a time, from whichever column is the widest by then. A `spare` of -2.5
    // takes three steps and ends at 0.5, which the next line shares out.
    for (; spare < 0; ++spare) --*std::ranges::max_element(widths);
    for (double& width : widths) width += spare / widths.size();
    return widths;
  }
};

}  // namespace

ZarScene ZarStatisticsWindowLayout(const ZarStatisticsCells& cells, ZarVideoSize size, double scale,
                                   ZarStatisticsScrolling& scrolling) {
  Page page(size, scale);
  const double width = size.width / scale, height = size.height / scale;
  // At 1480 by 620 points `half` is 730.5, `groupHeight` 485 and `listHeight` 133.3, which is room
  // for 7 rows below the headings.
  const double half = (width - 19) / 2, groupHeight = height - 135, listHeight = (groupHeight - 85) / 3;
  page.group({11, 9, width - 22, 115}, "Bandwidth");
  // The tag runs on from the first side to the second, 0 to 5, as `ZarStatisticsScrolling` is
  // indexed.
  for (std::size_t tag = 0; const auto& [side, x] : {std::pair(&cells.send, 11.), {&cells.receive, half + 14}}) {
    page.group({x + 9, 22, 220, 96}, side->bandwidth.title);
    page.table({x + 13, 37, 212, 5 * kRow}, side->bandwidth);
    page.group({x, 125, half - 6, groupHeight}, side->bandwidth.title);
    // The first list starts 33 below the group's top, and 22 are left between lists; the title of
    // each goes into that gap.
    for (double y = 125 + 33; const ZarStatisticsTable& list : side->lists) {
      page.list({x + 9, std::exchange(y, y + listHeight + 22), half - 24, listHeight}, list, tag, scrolling[tag]);
      ++tag;
    }
  }
  // A member of a local isn't moved by itself on return; without the move the scene would be
  // copied.
  return std::move(page.scene);
}
