// Fixed arrangements of a few views for small screens. Each appends its rectangles to a list and leaves the rest of the
// list alone.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "ktlite/types.h"

namespace ovra5::videoLayout {

using Rects = std::vector<KtLayoutRect_tag>;
/// (list to append to, area, number of views). Only AttachRight and AttachBottom look at the number.
using RectGenerator = std::function<void(Rects&, const KtLayoutRect_tag&, std::uint32_t)>;

/// The whole area.
struct Mono {
  void operator()(Rects& rects, const KtLayoutRect_tag& area, std::uint32_t viewCount) const;
};

/// Equal cells whose inner edges lie on whole units; the first one may cover a block of cells.
struct Grid {
  std::uint32_t columns, rows, spanColumns = 1, spanRows = 1;
  void operator()(Rects& rects, const KtLayoutRect_tag& area, std::uint32_t viewCount) const;
};
struct VGroup : Grid {
  explicit VGroup(std::uint32_t count) : Grid{1, count} {}
};
struct HGroup : Grid {
  explicit HGroup(std::uint32_t count) : Grid{count, 1} {}
};

// A main view with the others in cells of a fixed aspect beside or below it.

/// One column of all views but the first; needs two views.
struct AttachRight {
  double aspectWidth, aspectHeight;
  void operator()(Rects& rects, const KtLayoutRect_tag& area, std::uint32_t viewCount) const;
};
/// One row of all views but the first; needs two views.
struct AttachBottom {
  double aspectWidth, aspectHeight;
  void operator()(Rects& rects, const KtLayoutRect_tag& area, std::uint32_t viewCount) const;
};
struct AttachRightGrid {
  std::uint32_t columns, rows, aspectWidth, aspectHeight;
  void operator()(Rects& rects, const KtLayoutRect_tag& area, std::uint32_t viewCount) const;
};
struct AttachBottomGrid {
  std::uint32_t columns, rows, aspectWidth, aspectHeight;
  void operator()(Rects& rects, const KtLayoutRect_tag& area, std::uint32_t viewCount) const;
};
/// A main view, a row of two and a row of three, for tall screens.
struct LayoutNarrow6 {
  void operator()(Rects& rects, const KtLayoutRect_tag& area, std::uint32_t viewCount) const;
};

}  // namespace ovra5::videoLayout
