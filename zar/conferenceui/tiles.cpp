// The scene's settings, and its views.
#include <algorithm>
#include <atomic>
#include <cmath>

#include "zar/conferenceui/tiles_impl.h"

namespace {

using Scene = ZarConferenceTiles;
using View = ZarConferenceTilesView;

constinit std::atomic<double> durationFactor = 1;

ZarTileRect turned(const ZarTileRect& rect, ZarTileRotation rotation) {
  const auto [x0, y0, x1, y1] = rect;
  const ZarTileRect all[] = {rect, {-x1, -y1, -x0, -y0}, {y0, -x1, y1, -x0}, {-y1, x0, -y0, x1}};
  return all[static_cast<int>(rotation)];
}

std::array<double, 2> cornerPlaceOf(const View& view, ZarVideoSize image) {
  constexpr int kMargin = 4;
  const ZarSceneRect rect = view.rect.inScene();
  const double spareWidth = rect.width() - image.width, spareHeight = rect.height() - image.height;
  return {rect.x0 + (spareWidth >= 2 * kMargin ? spareWidth - kMargin : spareWidth / 2),
          rect.y0 + (spareHeight >= 2 * kMargin ? kMargin : spareHeight / 2)};
}

/// A view that has had no room so far has nothing to glide from.
void place(View& view, bool isUrgent) {
  constexpr double kQuarterTurns[] = {1, 3, 0, 2};
  const bool wasEmpty = std::exchange(view.rect, turned(view.unturned, view.rotation)).area() == 0;
  const auto move = [&](auto& animation, const auto& target, std::chrono::milliseconds duration) {
    wasEmpty ? animation.set(target) : animation.request(target, duration);
  };
  const double before = view.camera.target()[2];
  const double shorterWay = std::remainder(kQuarterTurns[static_cast<int>(view.rotation)] - before, 4);
  const auto [x, y] = view.rect.inScene().centre();
  const ZarTileDurations durations = ZarConferenceTilesDurations();
  move(view.camera, std::array{x, y, before + shorterWay}, durations.viewTurn);
  if (const auto& picture = view.scene.cornerPicture)
    move(view.cornerPicture, cornerPlaceOf(view, picture->size()), durations.cornerPicture);
  view.scene.relayout(isUrgent);
}

void turn(View& view, ZarTileRotation rotation) {
  if (std::exchange(view.rotation, rotation) != rotation) place(view, true);
}

void cancelStrokesIn(View& view) {
  ZarConferenceTilesCancelStrokes(view.scene, [&](const auto& stroke) { return stroke.view == &view; });
}

void setViewing(View& view, double ZarTileViewing::*member, double value) {
  const std::lock_guard guard(view.scene.lock);
  if (value > 0 && std::isfinite(value)) view.viewing.*member = value;
}

void show(Scene& scene, const char* operation, bool Scene::*setting, bool enable) {
  ZAR_LOG(ZarConferenceUiLog, Info, "%s %p, enable = %s", operation, static_cast<void*>(&scene),
          enable ? "true" : "false");
  const std::lock_guard guard(scene.lock);
  scene.*setting = enable;
}

void changeLayout(Scene& scene, const std::function<void()>& change) {
  const std::lock_guard guard(scene.lock);
  change();
  scene.relayout();
}

}  // namespace

ZarTileDurations ZarConferenceTilesDurations() {
  const auto scaled = [factor = durationFactor.load()](int usual) {
    return std::chrono::milliseconds(std::lround(usual * factor));
  };
  return {.viewTurn = scaled(1000),
          .cornerPicture = scaled(1000),
          .bars = scaled(500),
          .quickLayout = scaled(500),
          .normalLayout = scaled(1000),
          .hold = scaled(3000)};
}

std::shared_ptr<Scene> ZarConferenceTilesConstructEx(ZarConferenceTilesSetup setup) {
  if (setup.cellAspect.width == 0 || setup.cellAspect.height == 0) return nullptr;
  const auto scene = std::make_shared<Scene>(std::move(setup));
  ZAR_LOG(ZarConferenceUiLog, Info, "ZarConferenceTilesConstructEx: %p", static_cast<void*>(scene.get()));
  ZarConferenceTilesGrid& grid = scene->layout.grid;
  grid.cellAspect = scene->setup.cellAspect;
  grid.prefersExactFeaturedCount = scene->setup.prefersExactFeaturedCount;
  ZarConferenceTilesGridSetCrop(grid, scene->setup.horizontalCropPercent, scene->setup.verticalCropPercent);
  scene->measured = scene->now();
  ZarConferenceTilesMakeBars(*scene);
  return scene;
}

void ZarConferenceTilesSetFeaturedCount(Scene& tiles, std::optional<std::size_t> count) {
  changeLayout(tiles, [&] { tiles.layout.featuredCount = count; });
}

void ZarConferenceTilesSetMaxSlots(Scene& tiles, std::size_t count) {
  changeLayout(tiles, [&] { tiles.maxSlots = std::min(count, kZarMostTiles); });
}

void ZarConferenceTilesSetMaxRemotes(Scene& tiles, std::size_t count) {
  changeLayout(tiles, [&] { tiles.layout.maxRemotes = count; });
}

void ZarConferenceTilesSetCrop(Scene& tiles, std::uint32_t horizontalPercent, std::uint32_t verticalPercent) {
  changeLayout(tiles, [&] { ZarConferenceTilesGridSetCrop(tiles.layout.grid, horizontalPercent, verticalPercent); });
}

void ZarConferenceTileSelect(Scene& scene, const Scene::Tile& tile, Scene::View view) {
  ZAR_LOG(ZarConferenceUiLog, Debug, "Selecting tile %p", static_cast<void*>(tile.get()));
  scene.selected = scene.selected == tile ? nullptr : tile;
  scene.selectedView = scene.selected ? std::move(view) : nullptr;
  scene.relayout();
}

void ZarConferenceTilesSelectStream(Scene& tiles, const ZarConferenceTilesStream& stream) {
  const std::lock_guard guard(tiles.lock);
  auto tile = stream.tile.lock();
  if (!tile) tile = stream.participant->ownTile.lock();
  if (!tile || tiles.views.empty()) return;
  ZAR_LOG(ZarConferenceUiLog, Debug, "Selecting stream tile %p", static_cast<void*>(tile.get()));
  tiles.selected = tile;
  tiles.selectedView = tiles.views.front();
  tiles.relayout();
}

void ZarConferenceTilesSetBorderStyle(Scene& tiles, ZarTileBorderStyle style) {
  ZAR_LOG(ZarConferenceUiLog, Info, "%s %p, style = %d", __func__, static_cast<void*>(&tiles), static_cast<int>(style));
  const std::lock_guard guard(tiles.lock);
  tiles.borderStyle = style;
}

void ZarConferenceTilesSetAnimationSpeed_(Scene& tiles, double factor) {
  ZAR_LOG(ZarConferenceUiLog, Info, "ZarConferenceTilesShowElapsedTime %p, speedPercent = %f",
          static_cast<void*>(&tiles), factor);
  if (factor >= 0 && std::isfinite(factor)) durationFactor = factor;
}

void ZarConferenceTilesShowAudioMeters(Scene& tiles, bool enable) {
  show(tiles, __func__, &Scene::showsAudioMeters, enable);
}

void ZarConferenceTilesShowVideoStats(Scene& tiles, bool enable) {
  show(tiles, __func__, &Scene::showsVideoStats, enable);
}

void ZarConferenceTilesShowBufferStats(Scene& tiles, bool enable) {
  show(tiles, __func__, &Scene::showsBufferStats, enable);
}

void ZarConferenceTilesShowContentAlways(Scene& tiles, bool enable) {
  show(tiles, __func__, &Scene::showsContentAlways, enable);
}

void ZarConferenceTilesSetPicture(Scene& tiles, std::optional<ZarVideoFrame> image) {
  const std::lock_guard guard(tiles.lock);
  tiles.cornerPicture.swap(image);
  if (!tiles.cornerPicture) return;
  for (const auto& view : tiles.views) view->cornerPicture.set(cornerPlaceOf(*view, tiles.cornerPicture->size()));
}

// ---- views

std::vector<ZarTileLayoutInput::View> ZarConferenceTilesLayoutViews(const Scene& scene) {
  std::vector<ZarTileLayoutInput::View> views;
  for (const auto& view : scene.views) views.push_back({view->rect, view->capacity});
  return views;
}

std::shared_ptr<View> ZarConferenceTilesCreateView(Scene& tiles) {
  const auto view = std::make_shared<View>(tiles);
  const std::lock_guard guard(tiles.lock);
  tiles.views.push_back(view);
  if (!tiles.mainView) tiles.mainView = view;
  place(*view, false);
  return view;
}

void ZarConferenceTilesViewDestroy(View& view) {
  Scene& scene = view.scene;
  const auto self = view.shared_from_this();
  const ZarNotifier::Lock guard(scene.notifier, scene.lock);
  view.isEnabled = false;
  view.drawing = {};
  cancelStrokesIn(view);
  std::erase(scene.views, self);
  if (scene.mainView == self) scene.mainView = scene.views.empty() ? nullptr : scene.views.front();
  if (scene.selectedView == self) ZarConferenceTileSelect(scene, scene.selected, nullptr);
  for (const auto& tile : scene.tiles)
    if (tile->view.lock() == self) tile->view.reset();
  scene.relayout(false);
}

ZarScene ZarConferenceTilesViewDrawFrame(View& view) {
  Scene& scene = view.scene;
  const ZarNotifier::Lock guard(scene.notifier, scene.lock);
  const ZarTileTime now = scene.now();
  ++view.framesCounted;
  if (&view == scene.mainView.get()) ZarConferenceTilesTick(scene, now);
  view.drawing = ZarConferenceTilesDraw(view, now);
  ZarScene all = view.drawing.scene;
  std::erase_if(view.drawing.scene.items, [](const ZarSceneItem& item) { return !item.tag; });
  return all;
}

void ZarConferenceTilesViewSetRect(View& view, const ZarTileRect& rect, std::optional<std::pair<int, int>> screenOffset,
                                   bool isUrgent) {
  Scene& scene = view.scene;
  const std::lock_guard guard(scene.lock);
  view.unturned = {0, 0, std::max(rect.width(), 0), std::max(rect.height(), 0)};
  if (screenOffset) {
    const int left = screenOffset->first + rect.x0, bottom = screenOffset->second + rect.y1;
    if (scene.views.size() == 1) scene.origin = {left, bottom};
    view.unturned = view.unturned.moved(left - scene.origin.first, scene.origin.second - bottom);
  }
  place(view, isUrgent);
}

void ZarConferenceTilesViewSetRotation(View& view, ZarTileRotation rotation) {
  const std::lock_guard guard(view.scene.lock);
  turn(view, rotation);
}

void ZarConferenceTilesSetRotation(Scene& tiles, ZarTileRotation rotation) {
  const std::lock_guard guard(tiles.lock);
  for (const auto& view : tiles.views) turn(*view, rotation);
}

void ZarConferenceTilesViewSetEnabled(View& view, bool enabled) {
  const ZarNotifier::Lock guard(view.scene.notifier, view.scene.lock);
  view.isEnabled = enabled;
  if (!enabled) cancelStrokesIn(view);
}

void ZarConferenceTilesViewSetCapacity(View& view, std::size_t count) {
  Scene& scene = view.scene;
  count = std::min(count, kZarMostTilesInView);
  const std::lock_guard guard(scene.lock);
  if (std::exchange(view.capacity, count) == count) return;
  if (scene.selected) ZarConferenceTileSelect(scene, scene.selected, nullptr);
  scene.relayout();
}

void ZarConferenceTilesViewSetZoomable(View& view, bool zoomable) {
  const std::lock_guard guard(view.scene.lock);
  view.isZoomable = zoomable;
}

void ZarConferenceTilesViewSetScale(View& view, double pixelsPerPoint) {
  setViewing(view, &ZarTileViewing::scale, pixelsPerPoint);
  const std::lock_guard guard(view.scene.lock);
  view.scene.relayout(false);  // the tiles' sizes are published in pixels
}

void ZarConferenceTilesViewSetDpi(View& view, double dpi) { setViewing(view, &ZarTileViewing::dpi, dpi); }

void ZarConferenceTilesViewSetSizeFactor(View& view, double factor) {
  setViewing(view, &ZarTileViewing::sizeFactor, factor);
}

double ZarConferenceTilesViewGetSizeFactor(const View& view) {
  const std::lock_guard guard(view.scene.lock);
  return view.viewing.sizeFactor;
}

void ZarConferenceTilesViewSetLayoutKind(View& view, ZarTileLayoutKind kind) {
  const std::lock_guard guard(view.scene.lock);
  view.viewing.hasFixedButtons = kind == ZarTileLayoutKind::FixedButtons;
}
