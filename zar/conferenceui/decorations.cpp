// The items of a view: its tiles with their labels, meters and controls, and what lies over them.
#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "zar/conferenceui/icons.h"
#include "zar/conferenceui/tiles_impl.h"

using namespace std::chrono_literals;

namespace {

using Scene = ZarConferenceTiles;
using Hit = ZarConferenceTilesHit;
using Colors = ZarTileColors;
using Icons = ZarTileIcons;
using Way = ZarTileCameraControl::Way;

constexpr double kArrowDepth = 9.2, kCornerPictureDepth = 9.5, kFrameRateDepth = 9.6;
constexpr double kBorderWidth = 1.5;

void addButton(ZarTileDrawing& drawing, const ZarSceneRect& rect, double depth, ZarSceneIcon icon,
               std::optional<Hit> hit = {}, bool isPressed = false) {
  drawing.add({rect, Icons::kDisc, isPressed ? Colors::kPressedButton : Colors::kButton, depth}, std::move(hit));
  drawing.add({rect, icon, Colors::kText, depth});
}

/// All items of a tile have its depth, so each lies over the one before.
class TilePainter {
 public:
  TilePainter(const Scene& scene, const Scene::Tile& tile, ZarTileDrawing& drawing, ZarTileTime now)
      : scene_(scene), handle_(tile), tile_(*tile), drawing_(drawing), now_(now), metrics_(viewingOf(scene, *tile)) {}

  void draw() {
    drawing_.add({rect_, ZarSceneFill{}, Colors::kBackdrop, tile_.place.depth}, hit(Hit::Kind::Video));
    if (const auto placed = ZarConferenceTilePlaceVideo(scene_, tile_)) {
      add(placed->rect, ZarSceneVideo{*tile_.video.shown(), placed->part, tile_.stream->isMirrored}, {});
    } else if (tile_.isRemoteCamera()) {
      drawPulse();
      if (!tile_.stream) drawPlaceholder();
    }
    drawLabels();
    if (scene_.borderStyle != ZarTileBorderStyle::None) add(rect_, ZarSceneBorder{kBorderWidth}, borderColor());
    if (!tile_.stream) return;
    drawCornerButtons();
    if (isSelected()) scene_.setup.hasLargeCameraControls ? drawStepButtons() : drawPadAndSlider();
  }

 private:
  static ZarTileViewing viewingOf(const Scene& scene, const ZarConferenceTile& tile) {
    const auto view = tile.view.lock();
    return (view ? view : scene.mainView)->viewing;
  }

  bool isSelected() const { return handle_ == scene_.selected; }
  Hit hit(Hit::Kind kind, ZarCameraVector step = {}) const { return {.kind = kind, .tile = handle_, .step = step}; }
  ZarSceneRect square(double half, double dx = 0, double dy = 0) const {
    return ZarSceneRect::around({rect_.centre().x + dx, rect_.centre().y + dy}, half, half);
  }
  void add(const ZarSceneRect& rect, decltype(ZarSceneItem::shape) shape, ZarColor color) {
    drawing_.add({rect, std::move(shape), color, tile_.place.depth});
  }
  bool isPressed(const Hit& control) const {
    return std::ranges::any_of(scene_.strokes, [&](const auto& stroke) { return stroke.hit == control; });
  }
  void addControl(const ZarSceneRect& rect, ZarSceneIcon icon, const Hit& control) {
    addButton(drawing_, rect, tile_.place.depth, icon, control, isPressed(control));
  }

  /// A square in the tile's middle, or higher where the name would cover the placeholder for a missing picture.
  ZarSceneRect aroundPerson(double half) const {
    const double placeholder = ZarConferenceTileIndicatorSize(rect_, metrics_) / 2;
    return square(half, 0, std::max(rows_.band.y1 + placeholder - rect_.centre().y, 0.));
  }

  void drawPulse() {
    if (!participant_.pulseStart) return;
    const double phase = std::chrono::duration<double>((now_ - *participant_.pulseStart) % 1500ms) / 1500ms;
    const double size = 0.35 * phase + 0.65;
    add(aroundPerson(ZarConferenceTileIndicatorSize(rect_, metrics_) * size), Icons::kDisc,
        Colors::kIndicator.withAlpha(static_cast<std::uint8_t>((1 - size) * 255)));
  }

  void drawPlaceholder() {
    const double half = ZarConferenceTileIndicatorSize(rect_, metrics_) / 2;
    if (participant_.avatar) return add(aroundPerson(half), ZarSceneImage{*participant_.avatar}, {});
    add(aroundPerson(half), Icons::kDisc, Colors::kIndicator);
    if (participant_.status.empty()) return add(aroundPerson(half), Icons::kPerson, Colors::kStatusText);
    // Two wide capitals fit across the square inside the disc.
    const double inside = half * 0.7071;
    add(aroundPerson(inside).inset(0, inside * 0.32), ZarSceneText{participant_.status, ZarSceneText::Align::Centre},
        Colors::kStatusText);
  }

  std::vector<std::string> statistics() const {
    std::vector<std::string> statistics;
    if (scene_.showsVideoStats) {
      const auto [width, height] = tile_.frameSize;
      statistics = {width != 0 ? fmt::format("{} x {}", width, height) : "", std::to_string(tile_.frameRate)};
    }
    if (scene_.showsBufferStats) {
      statistics.push_back(fmt::format("V: {} ms / {}. A: {}", tile_.video.delay() / 1ms, tile_.video.waiting(),
                                       participant_.audioText));
    }
    return statistics;
  }

  void drawLabels() {
    add(rows_.statisticsBox, ZarSceneFill{}, Colors::kStatisticsBox);
    for (std::size_t i = 0; i < statistics_.size(); ++i)
      add(rows_.statistics[i], ZarSceneText{statistics_[i]}, Colors::kStatistics);

    add(rows_.band, ZarSceneFill{}, Colors::kLabelBand);
    const bool hasLabel = tile_.stream && !tile_.stream->label.empty();
    add(rows_.name, ZarSceneText{hasLabel ? tile_.stream->label : participant_.name}, Colors::kText);
    if (!scene_.showsAudioMeters) return;
    for (std::size_t i = 0; const auto& [source, meter] : tile_.meters) {
      add(ZarConferenceTileMeterBar(rows_.meters, i++, tile_.meters.size(), meter.level), ZarSceneFill{},
          meter.isSpeaking ? Colors::kSpeaking : Colors::kSilent);
    }
  }

  ZarColor borderColor() const {
    if (scene_.borderStyle == ZarTileBorderStyle::Plain || tile_.isContent || !scene_.isFirstPreferred(participant_))
      return Colors::kBorder;
    const auto beat = (now_ - participant_.becameFirst) / 200ms;
    const bool isLit = scene_.borderStyle == ZarTileBorderStyle::Blinking && beat < 5 && beat % 2 == 0;
    return isLit ? Colors::kBlinkingBorder : Colors::kPreferredBorder;
  }

  /// From the top right corner leftwards.
  void drawCornerButtons() {
    const ZarConferenceTilesStream& stream = *tile_.stream;
    const bool isLarge = scene_.setup.hasLargeCameraControls, isHidden = tile_.kind == ZarTileKind::Hidden;
    const bool mayArrange = stream.showsControls && !isLarge, isControllable = stream.control.isControllable();
    const struct {
      bool isShown;
      ZarSceneIcon icon;
      std::optional<Hit> hit;
    } buttons[] = {
        {isSelected() && isControllable, Icons::kClose, hit(Hit::Kind::Close)},
        {mayArrange && (isSelected() || isHidden), isHidden ? Icons::kShow : Icons::kHide, hit(Hit::Kind::Hide)},
        {mayArrange && (isSelected() || tile_.isFeatured), tile_.isFeatured ? Icons::kUnpin : Icons::kPin,
         hit(Hit::Kind::Pin)},
        {isSelected() && stream.control.hasPresets && !isLarge, Icons::kPresets, hit(Hit::Kind::Presets)},
        {!isSelected() && isControllable && isLarge, Icons::kPad, std::nullopt},
    };
    constexpr double kPitch = 1.2;
    const auto count = std::ranges::count_if(buttons, [](const auto& button) { return button.isShown; });
    if (count == 0) return;
    const double size = ZarConferenceTileButtonSize(rect_, metrics_.buttonSize, kPitch * count, 1);
    const double top = rect_.y1 - rect_.height() / 32;
    for (double right = rect_.x1 - rect_.width() / 32; const auto& button : buttons) {
      if (!button.isShown) continue;
      addButton(drawing_, {right - size, top - size, right, top}, tile_.place.depth, button.icon, button.hit);
      right -= kPitch * size;
    }
  }

  /// The pad is four buttons wide, the slider one, and half of one lies between them.
  void drawPadAndSlider() {
    const bool hasPad = tile_.stream->control.panTilt != Way::None, hasSlider = tile_.stream->control.zoom != Way::None;
    const double unit = ZarConferenceTileButtonSize(rect_, metrics_.buttonSize, 5.5, 4);
    if (hasPad) addControl(square(2 * unit, hasSlider ? -0.75 * unit : 0), Icons::kPad, hit(Hit::Kind::Pad));
    if (!hasSlider) return;
    const double x = hasPad ? 2.25 * unit : 0;
    const Hit slider = hit(Hit::Kind::Slider);
    drawing_.add({square(2 * unit, x).inset(1.5 * unit, 0), Icons::kCapsule,
                  isPressed(slider) ? Colors::kPressedButton : Colors::kButton, tile_.place.depth},
                 slider);
    add(square(unit / 2, x, 1.4 * unit), Icons::kZoomIn, Colors::kText);
    add(square(unit / 2, x, -1.4 * unit), Icons::kZoomOut, Colors::kText);
  }

  /// A cross of four, and the two for the zoom beside it.
  void drawStepButtons() {
    const bool hasCross = tile_.stream->control.panTilt != Way::None, hasZoom = tile_.stream->control.zoom != Way::None;
    const double unit = ZarConferenceTileButtonSize(rect_, metrics_.largeButtonSize, 4.5, 3);
    const double cross = hasZoom ? -0.75 : 0, zoom = hasCross ? 1.75 : 0;
    const double right = participant_.isRemote ? 1 : -1;  // one's own picture is a mirror
    const struct {
      bool isShown;
      double x, y;
      ZarSceneIcon icon;
      ZarCameraVector step;
    } buttons[] = {
        {hasCross, cross, 1, Icons::kUp, {.tilt = 1}},
        {hasCross, cross, -1, Icons::kDown, {.tilt = -1}},
        {hasCross, cross - 1, 0, Icons::kLeft, {.pan = -right}},
        {hasCross, cross + 1, 0, Icons::kRight, {.pan = right}},
        {hasZoom, zoom, 0.6, Icons::kZoomIn, {.zoom = 1}},
        {hasZoom, zoom, -0.6, Icons::kZoomOut, {.zoom = -1}},
    };
    for (const auto& [isShown, x, y, icon, step] : buttons)
      if (isShown) addControl(square(unit / 2, x * unit, y * unit), icon, hit(Hit::Kind::Step, step));
  }

  const Scene& scene_;
  const Scene::Tile& handle_;
  const ZarConferenceTile& tile_;
  const ZarConferenceTilesParticipant& participant_ = *tile_.participant;
  const ZarSceneRect rect_ = tile_.rect();
  ZarTileDrawing& drawing_;
  const ZarTileTime now_;
  const ZarConferenceTilesViewMetrics metrics_;
  const std::vector<std::string> statistics_ = statistics();
  const ZarTileLabelRows rows_ =
      ZarConferenceTileLabelRows(rect_, metrics_, scene_.showsAudioMeters, statistics_.size());
};

void drawArrows(const Scene::Strip& strip, ZarTileDrawing& drawing) {
  if (!strip.isVisible || strip.tiles.empty()) return;
  const ZarSceneRect rect = strip.scroll.rect.inScene();
  const auto at = [&](double x) { return ZarSceneRect::around({x, rect.centre().y}, 16, 16); };
  if (strip.scroll.canScrollLeft()) addButton(drawing, at(rect.x0 + 20), kArrowDepth, Icons::kLeft);
  if (strip.scroll.canScrollRight()) addButton(drawing, at(rect.x1 - 20), kArrowDepth, Icons::kRight);
}

void drawFrameRate(const ZarConferenceTilesView& view, ZarTileDrawing& drawing) {
  const ZarConferenceTilesViewMetrics metrics(view.viewing);
  const double x = view.rect.x0 + metrics.margin, y = view.rect.y0 + metrics.margin;
  const ZarSceneRect box{x, y, x + 4 * metrics.rowHeight, y + metrics.rowHeight};
  drawing.add({box, ZarSceneFill{}, Colors::kStatisticsBox, kFrameRateDepth});
  drawing.add({box, ZarSceneText{std::to_string(view.frameRate), ZarSceneText::Align::Centre}, Colors::kStatistics,
               kFrameRateDepth});
}

}  // namespace

std::optional<ZarVideoPlacing> ZarConferenceTilePlaceVideo(const Scene& scene, const ZarConferenceTile& tile) {
  if (!tile.video.shown()) return std::nullopt;
  // Nothing of a share may be lost.
  const auto keep = [&](std::uint32_t percent) { return tile.isContent ? 1 : percent / 100.; };
  return ZarScenePlaceVideo(tile.rect(), tile.video.shown()->size(),
                            {keep(scene.layout.grid.horizontalKeep), keep(scene.layout.grid.verticalKeep), tile.zoom,
                             tile.pan, tile.stream->isMirrored});
}

ZarTileDrawing ZarConferenceTilesDraw(const ZarConferenceTilesView& view, ZarTileTime now) {
  const Scene& scene = view.scene;
  const double scale = view.viewing.scale;
  const auto pixels = [&](int points) { return static_cast<std::uint32_t>(std::lround(points * scale)); };
  const auto [x, y, quarterTurns] = view.camera.values();
  ZarTileDrawing drawing{{.size = {pixels(view.unturned.width()), pixels(view.unturned.height())},
                          .camera = {{x, y}, quarterTurns, scale},
                          .background = Colors::kBackground}};
  if (!view.isEnabled || !scene.mainView) return drawing;

  for (const auto& tile : scene.tiles) {
    // A moving tile is drawn in every view, since it may cross them; one at rest only in its own.
    if (tile->isDrawn && (tile->motion.isRunning() || tile->view.lock().get() == &view))
      TilePainter(scene, tile, drawing, now).draw();
  }
  if (const auto& picture = scene.cornerPicture) {
    const auto [left, bottom] = view.cornerPicture.values();
    drawing.add({{left, bottom, left + picture->width, bottom + picture->height},
                 ZarSceneImage{*picture},
                 {},
                 kCornerPictureDepth});
  }
  if (scene.showsVideoStats) drawFrameRate(view, drawing);
  if (&view != scene.mainView.get()) return drawing;
  for (const Scene::Strip& strip : scene.strips) drawArrows(strip, drawing);
  ZarConferenceTilesDrawBars(scene, drawing, now);
  return drawing;
}
