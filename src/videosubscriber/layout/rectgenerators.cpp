#include "src/videosubscriber/layout/rectgenerators.h"

#include <cmath>

namespace ovra5::videoLayout {

void Mono::operator()(Rects& rects, const KtLayoutRect_tag& area, std::uint32_t) const { rects.push_back(area); }

void Grid::operator()(Rects& rects, const KtLayoutRect_tag& area, std::uint32_t) const {
  const double cellWidth = area.width / columns, cellHeight = area.height / rows;
  const std::size_t first = rects.size();
  rects.push_back({area.x, area.y, 0, 0});

  double y = area.y;
  for (std::uint32_t row = 0; row < rows; ++row) {
    const double top = std::floor(y), bottom = std::floor(y += cellHeight);
    double x = area.x;
    for (std::uint32_t column = 0; column < columns; ++column) {
      const double left = std::floor(x), right = std::floor(x += cellWidth);
      if (column >= spanColumns || row >= spanRows) {
        rects.push_back({left, top, right - left, bottom - top});
      } else if (column + 1 == spanColumns && row + 1 == spanRows) {
        rects[first].width = right - area.x;
        rects[first].height = bottom - area.y;
      }
    }
  }
}

void AttachRight::operator()(Rects& rects, const KtLayoutRect_tag& area, std::uint32_t viewCount) const {
  const std::uint32_t others = viewCount - 1;
  const double width = std::floor(aspectWidth * area.height) / (others * aspectHeight);
  rects.push_back({area.x, area.y, area.width - width, area.height});
  Grid{1, others}(rects, {area.x + area.width - width, area.y, width, area.height}, others);
}

void AttachBottom::operator()(Rects& rects, const KtLayoutRect_tag& area, std::uint32_t viewCount) const {
  const std::uint32_t others = viewCount - 1;
  const double height = std::floor(aspectHeight * area.width) / (others * aspectWidth);
  rects.push_back({area.x, area.y, area.width, area.height - height});
  Grid{others, 1}(rects, {area.x, area.y + area.height - height, area.width, height}, others);
}

void AttachRightGrid::operator()(Rects& rects, const KtLayoutRect_tag& area, std::uint32_t) const {
  const double width = std::floor(columns * aspectWidth * area.height / (rows * aspectHeight));
  rects.push_back({area.x, area.y, area.width - width, area.height});
  Grid{columns, rows}(rects, {area.x + area.width - width, area.y, width, area.height}, 0);
}

void AttachBottomGrid::operator()(Rects& rects, const KtLayoutRect_tag& area, std::uint32_t) const {
  const double height = std::floor(rows * aspectHeight * area.width / (columns * aspectWidth));
  rects.push_back({area.x, area.y, area.width, area.height - height});
  Grid{columns, rows}(rects, {area.x, area.y + area.height - height, area.width, height}, 0);
}

void LayoutNarrow6::operator()(Rects& rects, const KtLayoutRect_tag& area, std::uint32_t) const {
  // Both lower rows have cells of 3:2.
  const double lowest = std::floor(area.height - 2 * area.width / 9);
  const double middle = std::floor(lowest - area.width / 3);
  rects.push_back({area.x, area.y, area.width, middle});
  Grid{2, 1}(rects, {area.x, area.y + middle, area.width, lowest - middle}, 0);
  Grid{3, 1}(rects, {area.x, area.y + lowest, area.width, area.height - lowest}, 0);
}

}  // namespace ovra5::videoLayout
