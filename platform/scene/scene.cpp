/*
 * Converts points between plane and window, finds the item at a point, and fits a picture into a
 * box. The two conversions are inverse to each other and take the camera's right as (up.y, -up.x);
 * its scale must not be 0. The hit test compares in the plane, where items are never turned.
 * Placing stays in the plane's units until the visible part becomes whole pixels of the picture.
 */
#include "platform/scene/scene.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

/// The pixels from `from` to `to`, which are shares of `whole`; at least one.
std::pair<std::uint32_t, std::uint32_t> spanOf(double from, double to, std::uint32_t whole) {
  // Shares 0.25 to 0.75 of 640 give 160 and a length of 320. Keeping the first pixel below `whole`
  // leaves room for one even at the far edge; `whole` must be at least 1.
  const long first = std::clamp<long>(std::lround(from * whole), 0, whole - 1);
  return {first, std::clamp<long>(std::lround(to * whole), first + 1, whole) - first};
}

}  // namespace

ZarScenePoint ZarSceneCamera::up() const {
  const double angle = quarterTurns * std::numbers::pi / 2;
  // Exact at rest, so that pictures are copied and not sampled.
  if (quarterTurns == std::round(quarterTurns)) return {std::round(std::cos(angle)), std::round(std::sin(angle))};
  return {std::cos(angle), std::sin(angle)};
}

ZarScenePoint ZarSceneToWindow(const ZarScene& scene, ZarScenePoint inPlane) {
  const ZarSceneCamera& camera = scene.camera;
  const ZarScenePoint up = camera.up();
  const double x = (inPlane.x - camera.centre.x) * camera.scale, y = (inPlane.y - camera.centre.y) * camera.scale;
  // Upright at scale 2 around (0, 0), the point (10, 5) lands at (420, 290) in a window of 800 x
  // 600.
  return {scene.size.width / 2. + (x * up.y - y * up.x), scene.size.height / 2. - (x * up.x + y * up.y)};
}

ZarScenePoint ZarSceneFromWindow(const ZarScene& scene, ZarScenePoint inWindow) {
  const ZarSceneCamera& camera = scene.camera;
  const ZarScenePoint up = camera.up();
  const double right = (inWindow.x - scene.size.width / 2.) / camera.scale,
               above = (scene.size.height / 2. - inWindow.y) / camera.scale;
  return {camera.centre.x + right * up.y + above * up.x, camera.centre.y - right * up.x + above * up.y};
}

std::optional<ZarSceneHit> ZarSceneHitTest(const ZarScene& scene, ZarScenePoint inWindow) {
  const auto [x, y] = ZarSceneFromWindow(scene, inWindow);
  const ZarSceneItem* top = nullptr;
  for (const ZarSceneItem& item : scene.items) {
    const ZarSceneRect& rect = item.rect;
    // Items without a tag let the point through to those below. Leaving out empty ones also keeps
    // the divisions at the end from dividing by 0.
    if (item.tag && !rect.isEmpty() && rect.x0 <= x && x <= rect.x1 && rect.y0 <= y && y <= rect.y1 &&
        (!top || item.depth >= top->depth))
      top = &item;
  }
  if (!top) return std::nullopt;
  return ZarSceneHit{*top->tag, {(x - top->rect.x0) / top->rect.width(), (y - top->rect.y0) / top->rect.height()}};
}

std::optional<ZarVideoPlacing> ZarScenePlaceVideo(const ZarSceneRect& box, ZarVideoSize picture,
                                                  const ZarVideoFraming& framing) {
  if (box.isEmpty() || picture.width == 0 || picture.height == 0) return std::nullopt;
  const double byWidth = box.width() / picture.width, byHeight = box.height() / picture.height;
  const double fitting = std::min(byWidth, byHeight), filling = std::max(byWidth, byHeight);
  const double keep = byWidth < byHeight ? framing.keepWidth : framing.keepHeight;
  // For a picture of 200 x 100 in a box of 100 x 100, fitting is 0.5 and filling 1. A keepWidth of
  // 0.5 fills the box, 1 shows the whole picture, and 0.8 gives 0.625: 125 wide, of which 100 are
  // in sight. A keep of 0 takes the first branch and never divides.
  const double scale = (filling * keep <= fitting ? filling : fitting / keep) * framing.zoom;
  const double width = picture.width * scale, height = picture.height * scale;

  const auto limited = [](double pan, double shown) {
    // With half of the picture in sight it may move by 0.25 of its size either way; one that is
    // smaller than the box stays in the middle.
    const double most = std::max(1 - shown, 0.) / 2;
    return std::clamp(pan, -most, most);
  };
  const ZarScenePoint pan{limited(framing.pan.x, box.width() / width), limited(framing.pan.y, box.height() / height)};
  const auto whole =
      ZarSceneRect::around({box.centre().x + pan.x * width, box.centre().y + pan.y * height}, width / 2, height / 2);
  const ZarSceneRect rect{std::max(box.x0, whole.x0), std::max(box.y0, whole.y0), std::min(box.x1, whole.x1),
                          std::min(box.y1, whole.y1)};

  const double left = (rect.x0 - whole.x0) / width, right = (rect.x1 - whole.x0) / width;
  // Mirrored, the left quarter in sight comes from the columns between 0.75 and 1.
  const auto [x, columns] =
      framing.isMirrored ? spanOf(1 - right, 1 - left, picture.width) : spanOf(left, right, picture.width);
  // Rows count from the top but the plane's y runs upwards, so shares are measured down from
  // whole.y1.
  const auto [y, rows] = spanOf((whole.y1 - rect.y1) / height, (whole.y1 - rect.y0) / height, picture.height);
  return ZarVideoPlacing{whole, rect, {x, y, columns, rows}, pan};
}
