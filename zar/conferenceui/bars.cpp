// The status bar at the top of the main view and the button bar at its bottom, and the pictures in them.
#include <algorithm>

#include "zar/conferenceui/icons.h"
#include "zar/conferenceui/tiles_impl.h"

using namespace std::chrono_literals;

namespace {

using Scene = ZarConferenceTiles;
using Picture = ZarConferenceTilesPicture;
using Colors = ZarTileColors;

constexpr auto kStay = 5s, kStillIsStale = 60s;
constexpr double kBarDepth = 9.7, kContentDepth = 9.8, kBadgeDepth = 9.9;
constexpr std::uint8_t kUnlitAlpha = 176;

constexpr struct {
  ZarSceneIcon shown, hidden;
} kStripIcons[] = {{ZarTileIcons::kVideoStripShown, ZarTileIcons::kVideoStripHidden},
                   {ZarTileIcons::kContentStripShown, ZarTileIcons::kContentStripHidden}};

Scene::Picture addPicture(Scene& scene, std::function<void()> onClick, ZarSceneIcon icon = {}) {
  return scene.bars.pictures.emplace_back(std::make_shared<Picture>(Picture{scene, std::move(onClick), icon}));
}

void toggleStrip(Scene& scene, std::size_t index) {
  const std::lock_guard guard(scene.lock);
  Scene::Strip& strip = scene.strips[index];
  const ZarTileTime now = scene.now(), before = std::exchange(strip.toggled, now);
  strip.isVisible = !strip.isVisible;
  strip.button->shape = strip.isVisible ? kStripIcons[index].shown : kStripIcons[index].hidden;
  scene.relayout();
  if (!strip.isVisible) return;
  for (const auto& tile : strip.tiles) tile->needsFreshStill |= now - before > kStillIsStale;
  ZarConferenceTilesToggleBars(scene);  // hides the button bar, which would cover the strip
}

std::vector<Scene::Picture> visiblePictures(const Scene& scene, bool buttons) {
  auto pictures = scene.bars.pictures;
  std::erase_if(pictures, [&](const auto& one) { return !one->isVisible || bool(one->onClick) != buttons; });
  return pictures;
}

ZarSceneItem itemOf(const Picture& picture, const ZarSceneRect& rect, std::uint8_t alpha) {
  ZarSceneItem item{.rect = rect, .color = picture.color.withAlpha(alpha), .depth = kContentDepth};
  std::visit([&](const auto& shape) { item.shape = shape; }, picture.shape);
  return item;
}

void drawStatusBar(const Scene& scene, ZarTileDrawing& drawing, const ZarConferenceTilesViewMetrics& metrics,
                   ZarTileTime now) {
  const Scene::Bars& bars = scene.bars;
  const ZarSceneRect view = scene.mainView->rect.inScene();
  const double bottom = view.y1 - metrics.barHeight * bars.slide.values()[0];
  const ZarSceneRect bar{view.x0, bottom, view.x1, bottom + metrics.barHeight};
  drawing.add({bar, ZarSceneFill{}, Colors::kBar, kBarDepth});

  ZarSceneRect row = bar.inset(metrics.margin, metrics.margin);
  for (const auto& picture : visiblePictures(scene, false)) {
    drawing.add(itemOf(*picture, {row.x1 - row.height(), row.y0, row.x1, row.y1}, 255));
    row.x1 -= row.height() + metrics.margin;
  }
  const std::string text =
      bars.mode == ZarTilesStatusMode::ElapsedTime
          ? ZarConferenceTilesElapsedText(std::chrono::floor<std::chrono::seconds>(now - bars.modeSince))
          : bars.text;
  drawing.add({row, ZarSceneText{text}, Colors::kText, kContentDepth});
}

void drawButtonBar(const Scene& scene, ZarTileDrawing& drawing, const ZarConferenceTilesViewMetrics& metrics,
                   ZarTileTime now) {
  const ZarSceneRect view = scene.mainView->rect.inScene();
  const double size = metrics.buttonSize, height = std::max(metrics.barHeight, size + metrics.margin);
  const double top = view.y0 + height * scene.bars.slide.values()[0];
  const ZarSceneRect bar{view.x0, top - height, view.x1, top};
  drawing.add({bar, ZarSceneFill{}, Colors::kBar, kBarDepth});

  const auto buttons = visiblePictures(scene, true);
  const double pitch = size + ZarConferenceTilesButtonGap(bar.width(), size, buttons.size());
  for (double x = bar.centre().x - pitch * (buttons.size() - 1.) / 2; const auto& button : buttons) {
    const auto rect = ZarSceneRect::around({std::exchange(x, x + pitch), bar.centre().y}, size / 2, size / 2);
    const bool isLit = now < button->litUntil ||
                       std::ranges::any_of(scene.strokes, [&](const auto& one) { return one.hit.picture == button; });
    drawing.add(itemOf(*button, rect, isLit ? 255 : kUnlitAlpha),
                ZarConferenceTilesHit{.kind = ZarConferenceTilesHit::Kind::Picture, .picture = button});
    drawing.add({{rect.x1 + 2, rect.y1 - metrics.textHeight, rect.x1 + size, rect.y1},
                 ZarSceneText{button->badge},
                 Colors::kText,
                 kBadgeDepth});
  }
}

}  // namespace

void ZarConferenceTilesMakeBars(Scene& scene) {
  for (const std::size_t index : {kZarVideoStrip, kZarContentStrip})
    scene.strips[index].button = addPicture(
        scene, [&scene, index] { toggleStrip(scene, index); }, kStripIcons[index].hidden);
  scene.bars.indicator = addPicture(scene, nullptr, ZarTileIcons::kRecording);
  scene.bars.indicator->color = Colors::kRecording;
  if (scene.setup.showsBarsAtStart) ZarConferenceTilesToggleBars(scene);
}

void ZarConferenceTilesToggleBars(Scene& scene) {
  Scene::Bars& bars = scene.bars;
  bars.isShown = !bars.isShown;
  bars.slide.request({bars.isShown ? 1. : 0.}, ZarConferenceTilesDurations().bars);
  ZarConferenceTilesKeepBars(scene);
}

void ZarConferenceTilesKeepBars(Scene& scene) { scene.bars.hideAt = scene.now() + kStay; }

void ZarConferenceTilesStepBars(Scene& scene, ZarTileTime now) {
  Scene::Bars& bars = scene.bars;
  if (bars.isShown && bars.mode != ZarTilesStatusMode::Held && now >= bars.hideAt) ZarConferenceTilesToggleBars(scene);
  bars.slide.step(now);
}

void ZarConferenceTilesShowPicture(Picture& picture, bool isVisible) {
  const bool wasVisible = std::exchange(picture.isVisible, isVisible);
  if (isVisible && !wasVisible && !picture.scene.bars.isShown) ZarConferenceTilesToggleBars(picture.scene);
}

void ZarConferenceTilesDrawBars(const Scene& scene, ZarTileDrawing& drawing, ZarTileTime now) {
  if (scene.bars.slide.values()[0] == 0) return;
  const ZarConferenceTilesViewMetrics metrics(scene.mainView->viewing);
  if (scene.bars.allowsStatus) drawStatusBar(scene, drawing, metrics, now);
  if (scene.bars.allowsButtons) drawButtonBar(scene, drawing, metrics, now);
}

void ZarConferenceTilesShowStatusBar(Scene& tiles, bool allow) {
  const std::lock_guard guard(tiles.lock);
  tiles.bars.allowsStatus = allow;
}

void ZarConferenceTilesShowButtonBar(Scene& tiles, bool allow) {
  const std::lock_guard guard(tiles.lock);
  tiles.bars.allowsButtons = allow;
}

void ZarConferenceTilesSetStatusText(Scene& tiles, const std::string& text) {
  const std::lock_guard guard(tiles.lock);
  tiles.bars.text = ZarTileLabel(text);
}

void ZarConferenceTilesSetStatusMode(Scene& tiles, ZarTilesStatusMode mode) {
  const std::lock_guard guard(tiles.lock);
  Scene::Bars& bars = tiles.bars;
  bars.modeSince = tiles.now();
  if (std::exchange(bars.mode, mode) == ZarTilesStatusMode::Held) ZarConferenceTilesKeepBars(tiles);
  if (mode == ZarTilesStatusMode::Held && !bars.isShown) ZarConferenceTilesToggleBars(tiles);
}

std::shared_ptr<Picture> ZarConferenceTilesCreatePicture(Scene& tiles, std::function<void()> onClick) {
  const std::lock_guard guard(tiles.lock);
  return addPicture(tiles, std::move(onClick));
}

void ZarConferenceTilesPictureDestroy(Picture& picture) {
  Scene& scene = picture.scene;
  const ZarNotifier::Lock guard(scene.notifier, scene.lock);
  picture.isVisible = false;
  ZarConferenceTilesCancelStrokes(scene, [&](const auto& stroke) { return stroke.hit.picture.get() == &picture; });
  std::erase_if(scene.bars.pictures, [&](const auto& one) { return one.get() == &picture; });
}

void ZarConferenceTilesPictureSetFrame(Picture& picture, ZarVideoFrame image) {
  const std::lock_guard guard(picture.scene.lock);
  picture.shape = ZarSceneImage{std::move(image)};
}

void ZarConferenceTilesPictureSetVisible(Picture& picture, bool visible) {
  const std::lock_guard guard(picture.scene.lock);
  ZarConferenceTilesShowPicture(picture, visible);
}
