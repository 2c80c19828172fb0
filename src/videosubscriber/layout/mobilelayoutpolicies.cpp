#include "src/videosubscriber/layout/mobilelayoutpolicies.h"

#include <algorithm>

#include "src/videosubscriber/layout/rectgenerators.h"
#include "src/videosubscriber/layout/selfinset.h"

namespace ovra5::videoLayout {
namespace {

constexpr double kInsetMargin = 6;
constexpr double kMostBesideShare = 0.5;  // one slot could otherwise take more than the share, or even all

enum AreaShape { Wide, VeryWide, Tall, VeryTall };

AreaShape shapeOf(const KtLayoutRect_tag& area) {
  const double aspect = area.width / area.height;
  if (aspect > 2) return VeryWide;
  if (aspect < 0.5) return VeryTall;
  return aspect > 1 ? Wide : Tall;  // an empty area has no aspect and counts as tall
}

void fillFromMobileTable(Rects& rects, const KtLayoutRect_tag& area, std::uint32_t viewCount) {
  // Never destroyed: views may be laid out while the process ends.
  static const auto* const table = new RectGenerator[MobileLayoutPolicy::kMaxViewCount + 1][4]{
      // wide, very wide, tall, very tall
      {Mono(), Mono(), Mono(), Mono()},
      {Mono(), Mono(), Mono(), Mono()},
      {VGroup(2), HGroup(2), VGroup(2), VGroup(2)},
      {AttachRight{1, 1}, HGroup(3), AttachBottom{1, 1}, VGroup(3)},
      {AttachRight{3, 2}, Grid{2, 2}, AttachBottom{3, 2}, VGroup(4)},
      {AttachRight{3, 2}, AttachRightGrid{2, 2, 1, 1}, AttachBottom{3, 2}, AttachBottomGrid{2, 2, 8, 9}},
      {Grid{3, 3, 2, 2}, Grid{3, 3, 2, 2}, LayoutNarrow6(), LayoutNarrow6()},
      {Grid{4, 3, 3, 2}, Grid{4, 3, 3, 2}, AttachBottomGrid{3, 2, 4, 3}, AttachBottomGrid{3, 2, 4, 3}},
  };
  const std::uint32_t row = std::min(viewCount, MobileLayoutPolicy::kMaxViewCount);
  table[row][shapeOf(area)](rects, area, row);
}

/// Cells of 4:3 along the right edge or the bottom, centred. The strip always has room for `slotCount` of them, so that
/// they keep their size; it takes at most the share `most` of the area. Returns how deep it is.
double addStrip(Rects& rects, const KtLayoutRect_tag& area, std::uint32_t viewCount, std::uint32_t slotCount,
                bool atRight, double most) {
  const std::uint32_t count = std::min(viewCount, slotCount);
  if (count == 0) return 0;
  const auto [length, depth] = atRight ? std::pair(area.height, area.width) : std::pair(area.width, area.height);
  const double aspect = atRight ? 4.0 / 3 : 3.0 / 4;  // across the strip to along it
  const double across = std::min(length / slotCount * aspect, depth * most), along = across / aspect;
  const double start = (length - count * along) * 0.5;
  for (std::uint32_t i = 0; i < count; ++i) {
    if (atRight) {
      rects.push_back({area.x + depth - across, area.y + start + i * along, across, along});
    } else {
      rects.push_back({area.x + start + i * along, area.y + depth - across, along, across});
    }
  }
  return across;
}

void takeSelfRect(LayoutPolicy::Layout& layout) {
  if (layout.rects.empty()) return;
  layout.selfRect = layout.rects.back();
  layout.rects.pop_back();
}

}  // namespace

void MobileFlatLayoutPolicy::arrange(Layout& layout, const KtLayoutRect_tag& area, std::uint32_t remoteCount,
                                     std::uint32_t slotCount, Aspect selfAspect, bool hasSharing, bool hasSelf,
                                     bool fullFlat) const {
  if (!fullFlat && !hasSharing && hasSelf && remoteCount == 1) {
    fillFromMobileTable(layout.rects, area, 1);
    layout.selfRect = selfInset(area, selfAspect, kInsetMargin);
    return;
  }
  const std::uint32_t viewCount = remoteCount + hasSelf;
  if (hasSharing) {
    const bool atRight = area.width > area.height;
    const double taken = addStrip(layout.rects, area, viewCount, slotCount, atRight, kMostBesideShare);
    if (taken == 0) {
      layout.sharingRect = area;
    } else if (atRight) {
      layout.sharingRect = {area.x, area.y, area.width - taken, area.height};
    } else {
      layout.sharingRect = {area.x, area.y, area.width, area.height - taken};
    }
  } else {
    fillFromMobileTable(layout.rects, area, viewCount);
  }
  if (hasSelf) takeSelfRect(layout);
}

void MobileFullFlatLayoutPolicy::arrange(Layout& layout, const KtLayoutRect_tag& area, std::uint32_t remoteCount,
                                         std::uint32_t slotCount, Aspect /*selfAspect*/, bool /*hasSharing*/,
                                         bool hasSelf, bool /*fullFlat*/) const {
  addStrip(layout.rects, area, remoteCount + hasSelf, slotCount, area.height > area.width, 1);
  if (hasSelf) takeSelfRect(layout);
}

}  // namespace ovra5::videoLayout
