// Presses, movements and releases become strokes: taps, drags, pinches, and gestures for a camera.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "zar/conferenceui/tiles_impl.h"

using namespace std::chrono_literals;

namespace {

using Scene = ZarConferenceTiles;
using View = ZarConferenceTilesView;
using Tile = ZarConferenceTile;
using Stroke = ZarConferenceTilesStroke;
using Hit = ZarConferenceTilesHit;
using State = Stroke::State;
using Motion = ZarConferenceTilesStrip::Motion;

constexpr auto kDoubleTapTime = 300ms, kAfterglow = 300ms;
constexpr int kLeastDrag = 5;
constexpr double kWheelZoom = 17. / 16, kMostZoom = 16;

struct Found {
  Hit hit;
  ZarScenePoint place;
};

/// What is under the pointer in the last frame. Nothing when that has been removed or hidden since.
std::optional<Found> hitTest(const View& view, int x, int y) {
  const double scale = view.drawing.scene.camera.scale;
  const auto found = ZarSceneHitTest(view.drawing.scene, {(x + 0.5) * scale, (y + 0.5) * scale});
  if (!found) return std::nullopt;
  const Hit& hit = view.drawing.hits[found->tag];
  const bool isThere = hit.picture
                           ? hit.picture->isVisible
                           : hit.tile->state == Tile::State::Live && (hit.kind == Hit::Kind::Video || hit.tile->stream);
  return isThere ? std::optional<Found>({hit, found->place}) : std::nullopt;
}

void trace(const char* step, const Scene& scene) {
  const Tile* const tile = scene.pendingTap ? scene.pendingTap->tile.get() : nullptr;
  ZAR_LOG(ZarConferenceUiLog, Debug, "%s: %p, remote = %s", step, static_cast<const void*>(tile),
          !tile                         ? "none"
          : tile->participant->isRemote ? "true"
                                        : "false");
}

/// While the main view shows neither bars nor strips, the view that is tapped becomes the main view, and gets the bars.
void tapBackground(Scene& scene, const Scene::View& view) {
  const auto isVisible = [](const Scene::Strip& strip) { return strip.isVisible; };
  if (view && !scene.bars.isShown && std::ranges::none_of(scene.strips, isVisible) &&
      std::exchange(scene.mainView, view) != view)
    scene.relayout(false);
  ZarConferenceTilesToggleBars(scene);
}

void tapTile(View& view, const Scene::Tile& tile) {
  Scene& scene = view.scene;
  const ZarTileTime now = scene.now();
  ZarConferenceTilesCompleteTap(scene, now);
  if (!scene.pendingTap || scene.pendingTap->tile != tile) {
    scene.pendingTap = {tile, now + kDoubleTapTime};
    return;
  }
  scene.pendingTap.reset();
  ZarConferenceTileSelect(scene, tile, view.shared_from_this());
}

void zoom(const View& view, Tile& tile, double factor) {
  if (view.isZoomable) tile.zoom = std::clamp(tile.zoom * factor, 1., kMostZoom);
}

void pan(const Scene& scene, Tile& tile, int dx, int dy) {
  if (const auto placed = ZarConferenceTilePlaceVideo(scene, tile))
    tile.pan = {placed->pan.x + dx / placed->whole.width(), placed->pan.y + dy / placed->whole.height()};
}

/// The pin, hide and close buttons act as soon as they are hit.
void commit(Scene& scene, const Hit& hit) {
  if (hit.kind != Hit::Kind::Pin && hit.kind != Hit::Kind::Hide && hit.kind != Hit::Kind::Close) return;
  Tile& tile = *hit.tile;
  if (hit.kind == Hit::Kind::Pin)
    ZarConferenceTileSetKind(scene, tile, tile.isFeatured ? tile.usualKind() : ZarTileKind::Pinned, !tile.isFeatured);
  if (hit.kind == Hit::Kind::Hide)
    ZarConferenceTileSetKind(scene, tile, tile.kind == ZarTileKind::Hidden ? tile.usualKind() : ZarTileKind::Hidden,
                             false);
  if (scene.selected == hit.tile) ZarConferenceTileSelect(scene, hit.tile, nullptr);
}

// ---- camera controls

void send(Scene& scene, std::shared_ptr<ZarConferenceTilesStream> stream, ZarCameraGesture gesture,
          ZarCameraVector vector = {}) {
  if (!scene.setup.onControl) return;
  scene.notifier.post([onControl = scene.setup.onControl, stream = std::move(stream), gesture, vector] {
    onControl(*stream, gesture, vector);
  });
}

ZarCameraVector vectorOf(const Found& found) {
  const double across = 2 * found.place.x - 1, up = 2 * found.place.y - 1;
  if (found.hit.kind == Hit::Kind::Pad) return {found.hit.tile->participant->isRemote ? across : -across, up, 0};
  return found.hit.kind == Hit::Kind::Slider ? ZarCameraVector{.zoom = up} : found.hit.step;
}

/// One of eight directions, or a zoom; none near the middle of a control.
ZarCameraVector stepOf(const ZarCameraVector& vector) {
  constexpr double kTanOfASixteenthTurn = std::numbers::sqrt2 - 1;
  const auto [pan, tilt, zoom] = vector;
  const auto signIf = [](bool counts, double value) { return counts ? std::copysign(1., value) : 0; };
  const bool isFar = pan * pan + tilt * tilt >= 0.25;
  return {signIf(isFar && std::abs(pan) > std::abs(tilt) * kTanOfASixteenthTurn, pan),
          signIf(isFar && std::abs(tilt) > std::abs(pan) * kTanOfASixteenthTurn, tilt),
          signIf(std::abs(zoom) >= 0.5, zoom)};
}

std::optional<State> pressControl(Scene& scene, Stroke& stroke, const Found& found) {
  const auto& stream = found.hit.tile->stream;
  if (std::ranges::count(scene.strokes, stream, &Stroke::steered) != 0) return std::nullopt;
  const ZarCameraVector vector = vectorOf(found);
  const bool isZoom = found.hit.kind == Hit::Kind::Slider || found.hit.step.zoom != 0;
  if ((isZoom ? stream->control.zoom : stream->control.panTilt) != ZarTileCameraControl::Way::Steps) {
    stroke.steered = stream;
    send(scene, stream, ZarCameraGesture::Start, vector);
    return State::Steering;
  }
  if (const ZarCameraVector step = stepOf(vector); step != ZarCameraVector{})
    send(scene, stream, ZarCameraGesture::Nudge, step);
  return found.hit.kind == Hit::Kind::Step ? std::optional(State::OnStepButton) : std::nullopt;
}

// ---- strokes

/// The other stroke on the same picture.
Stroke* partnerOf(Scene& scene, const Stroke& stroke) {
  const auto found = std::ranges::find_if(
      scene.strokes, [&](const Stroke& other) { return &other != &stroke && other.hit == stroke.hit; });
  return found == scene.strokes.end() ? nullptr : &*found;
}

void drop(Scene& scene, Stroke& stroke) {
  if (const auto index = std::exchange(stroke.draggedStrip, std::nullopt)) {
    ZarConferenceTilesStrip& strip = scene.strips[*index].scroll;
    strip.motion = Motion::Coasting;
    strip.lastMoved = scene.now();
  }
  if (std::exchange(stroke.dragsPip, false)) {
    scene.layout.pipLocation = ZarConferenceTilesSnapPip(stroke.view->usable, stroke.hit.tile->place.target);
    scene.relayout();
  }
}

/// Nothing when there is nothing to follow.
std::optional<State> strokeStarted(Scene& scene, Stroke& stroke) {
  trace("StrokeStarted", scene);
  const auto found = hitTest(*stroke.view, stroke.x, stroke.y);
  if (!found) return State::OnBackground;
  stroke.hit = found->hit;
  switch (stroke.hit.kind) {
    case Hit::Kind::Picture:
      ZarConferenceTilesKeepBars(scene);
      return State::OnPicture;
    case Hit::Kind::Video: {
      Stroke* const partner = partnerOf(scene, stroke);
      if (!partner) return State::OnTile;
      if (std::exchange(partner->state, State::Pinching) == State::Pinching) return std::nullopt;
      drop(scene, *partner);
      return State::Pinching;
    }
    case Hit::Kind::Pad:
    case Hit::Kind::Slider:
    case Hit::Kind::Step:
      return pressControl(scene, stroke, *found);
    case Hit::Kind::Presets:
      send(scene, stroke.hit.tile->stream, ZarCameraGesture::Presets);
      return std::nullopt;
    default:
      commit(scene, stroke.hit);
      return std::nullopt;
  }
}

void beginDrag(Scene& scene, Stroke& stroke) {
  const Scene::Tile& tile = stroke.hit.tile;
  stroke.state = State::Dragging;
  stroke.dragsPip = scene.isPip && tile == scene.onTop;
  if (tile->place.placement != ZarTilePlacement::InStrip || tile == scene.selected) return;
  stroke.draggedStrip = tile->isContent ? kZarContentStrip : kZarVideoStrip;
  ZarConferenceTilesStrip& strip = scene.strips[*stroke.draggedStrip].scroll;
  strip.motion = Motion::Dragged;
  strip.lastMoved = scene.now();
}

void drag(Scene& scene, const Stroke& stroke, int right, int up) {
  const std::pair<int, int> turned[] = {{right, up}, {-right, -up}, {up, -right}, {-up, right}};
  const auto [dx, dy] = turned[static_cast<int>(stroke.view->rotation)];
  Tile& tile = *stroke.hit.tile;
  if (stroke.draggedStrip) {
    ZarConferenceTilesDragStrip(scene.strips[*stroke.draggedStrip].scroll, dx, scene.now());
  } else if (stroke.dragsPip) {
    tile.place.target = tile.place.target.moved(dx, dy);
    ZarConferenceTileMove(scene, tile, scene.now(), ZarConferenceTilesDurations().quickLayout);
  } else {
    pan(scene, tile, dx, dy);
  }
}

/// False when there is nothing to follow any more.
bool strokeMoved(Scene& scene, Stroke& stroke, int x, int y) {
  trace("StrokeMoved", scene);
  const auto found = hitTest(*stroke.view, x, y);
  const bool isOnSame = found && found->hit == stroke.hit;
  switch (stroke.state) {
    case State::OnBackground:
      return x == stroke.x && y == stroke.y;
    case State::OnPicture:
      ZarConferenceTilesKeepBars(scene);
      return isOnSame;
    case State::OnStepButton:
      return isOnSame;
    case State::Steering:
      if (isOnSame) send(scene, stroke.steered, ZarCameraGesture::Change, vectorOf(*found));
      break;
    case State::OnTile:
      if (std::abs(x - stroke.x) + std::abs(y - stroke.y) < kLeastDrag) return true;
      beginDrag(scene, stroke);
      [[fallthrough]];
    case State::Dragging:
      drag(scene, stroke, x - stroke.x, stroke.y - y);
      break;
    case State::Pinching: {
      const Stroke& other = *partnerOf(scene, stroke);
      const double before = std::hypot(stroke.x - other.x, stroke.y - other.y),
                   now = std::hypot(x - other.x, y - other.y);
      if (before > 0 && now > 0) zoom(*stroke.view, *stroke.hit.tile, now / before);
      break;
    }
  }
  stroke.x = x;
  stroke.y = y;
  return true;
}

/// What has to be undone however a stroke ends.
void letGo(Scene& scene, Stroke& stroke) {
  drop(scene, stroke);
  if (stroke.steered) send(scene, stroke.steered, ZarCameraGesture::Stop);
  if (stroke.state == State::Pinching) partnerOf(scene, stroke)->state = State::Dragging;
}

void strokeEnded(Scene& scene, Stroke& stroke) {
  trace("StrokeEnded", scene);
  letGo(scene, stroke);
  if (stroke.state == State::OnTile) tapTile(*stroke.view, stroke.hit.tile);
  if (stroke.state == State::OnBackground) tapBackground(scene, stroke.view->shared_from_this());
  if (stroke.state == State::OnPicture) {
    stroke.hit.picture->litUntil = scene.now() + kAfterglow;
    ZarConferenceTilesKeepBars(scene);
    scene.notifier.post(stroke.hit.picture->onClick);
  }
}

void follow(View& view, std::optional<std::uint32_t> touch, ZarTouchEvent::Type type, int x, int y) {
  Scene& scene = view.scene;
  const ZarNotifier::Lock guard(scene.notifier, scene.lock);
  if (!view.isEnabled) return;
  if (type == ZarTouchEvent::Type::Start) {
    // A second mouse button may be pressed during a stroke. That one ends first, or a camera would never get its stop.
    ZarConferenceTilesCancelStrokes(scene, [&](const Stroke& stroke) { return stroke.touch == touch; });
    Stroke stroke{touch, &view, x, y};
    if (const auto state = strokeStarted(scene, stroke)) {
      stroke.state = *state;
      scene.strokes.push_back(std::move(stroke));
    }
    return;
  }
  const auto stroke = std::ranges::find(scene.strokes, touch, &Stroke::touch);
  if (stroke == scene.strokes.end() || (type == ZarTouchEvent::Type::Move && strokeMoved(scene, *stroke, x, y))) return;
  if (type == ZarTouchEvent::Type::End) strokeEnded(scene, *stroke);
  scene.strokes.erase(stroke);
}

void turnWheel(View& view, const ZarMouseEvent& event) {
  const std::lock_guard guard(view.scene.lock);
  const auto found = view.isEnabled ? hitTest(view, event.x, event.y) : std::nullopt;
  if (found && found->hit.kind == Hit::Kind::Video)
    zoom(view, *found->hit.tile, std::pow(kWheelZoom, event.wheelSteps));
}

}  // namespace

void ZarConferenceTilesCancelStrokes(Scene& scene, const std::function<bool(const Stroke&)>& fits) {
  for (auto stroke = scene.strokes.begin(); stroke != scene.strokes.end();) {
    if (!fits(*stroke)) {
      ++stroke;
      continue;
    }
    letGo(scene, *stroke);
    stroke = scene.strokes.erase(stroke);
  }
}

void ZarConferenceTilesCompleteTap(Scene& scene, ZarTileTime now) {
  if (scene.pendingTap && now > scene.pendingTap->deadline)
    tapBackground(scene, std::exchange(scene.pendingTap, std::nullopt)->tile->view.lock());
}

void ZarConferenceTilesViewMouseEvent(View& view, const ZarMouseEvent& event) {
  using Mouse = ZarMouseEvent::Type;
  using enum ZarTouchEvent::Type;
  if (event.type == Mouse::Wheel) return turnWheel(view, event);
  follow(view, std::nullopt,
         event.type == Mouse::Press     ? Start
         : event.type == Mouse::Release ? End
                                        : Move,
         event.x, event.y);
}

void ZarConferenceTilesViewTouchEvent(View& view, const ZarTouchEvent& event) {
  follow(view, event.id, event.type, event.x, event.y);
}
