// One frame of the scene: layouts begin and end, tiles glide, and what has a deadline meets it.
#include <algorithm>
#include <cmath>

#include "zar/conferenceui/tiles_impl.h"

using namespace std::chrono_literals;

namespace {

using Scene = ZarConferenceTiles;
using Tile = ZarConferenceTile;
using Motion = ZarConferenceTilesStrip::Motion;

constexpr auto kMeasuringPeriod = 1000ms, kSettlingTime = 5000ms;
constexpr auto kSilence = 250ms, kPulsePeriod = 1500ms;
constexpr int kNoticeableRateChange = 5;

template <class Handle>
std::optional<std::size_t> indexOf(const std::vector<Handle>& all, const Handle& one) {
  const auto found = std::ranges::find(all, one);
  return found == all.end() ? std::nullopt : std::optional<std::size_t>(found - all.begin());
}

ZarTileLayoutInput inputOf(const Scene& scene) {
  ZarTileLayoutInput input{.views = ZarConferenceTilesLayoutViews(scene),
                           .settings = scene.layout,
                           .mainView = indexOf(scene.views, scene.mainView).value_or(0),
                           .isStripVisible = {scene.strips[0].isVisible, scene.strips[1].isVisible},
                           .selected = indexOf(scene.tiles, scene.selected),
                           .selectedView = indexOf(scene.views, scene.selectedView),
                           .onTop = indexOf(scene.tiles, scene.onTop)};
  for (const auto& tile : scene.tiles) {
    const ZarConferenceTilesParticipant& participant = *tile->participant;
    input.tiles.push_back({.isLive = tile->state == Tile::State::Live,
                           .isParticipantHidden = participant.isHidden,
                           .isRemote = participant.isRemote,
                           .isContent = tile->isContent,
                           .isFeatured = tile->isFeatured,
                           .kind = tile->kind,
                           .preferenceGeneration = participant.preferenceGeneration,
                           .preferenceIndex = participant.preferenceIndex,
                           .participantName = participant.name,
                           .streamName = tile->stream ? tile->stream->name : "",
                           .frameSize = tile->frameSize,
                           .place = tile->place});
  }
  return input;
}

void placeTilesOf(const Scene& scene, const Scene::Strip& strip) {
  for (std::size_t index = 0; const auto& tile : strip.tiles) {
    const ZarStripPlace place = ZarConferenceTilesPlaceInStrip(strip.scroll, index++);
    if (tile == scene.onTop) continue;
    tile->place.target = place.rect;
    tile->isWanted = strip.isVisible && place.isInSight;
    tile->isScrolledOut = place.isScrolledOut;
    tile->needsFreshStill |= place.isScrolledOut;
  }
}

void adopt(Scene& scene, const ZarTileLayout& layout) {
  scene.onTop = layout.onTop ? scene.tiles[*layout.onTop] : nullptr;
  scene.isPip = layout.isPip;
  for (std::size_t i = 0; i < scene.views.size(); ++i) scene.views[i]->usable = layout.views[i].usable;
  for (std::size_t i = 0; const auto& tile : scene.tiles) {
    tile->place = layout.places[i++];
    const ZarTilePlacement placement = tile->place.placement;
    if (placement == ZarTilePlacement::InView || placement == ZarTilePlacement::InStrip)
      tile->view = scene.views[tile->place.view];
    if (placement == ZarTilePlacement::Leaving) tile->state = Tile::State::Removing;
    tile->isWanted = placement == ZarTilePlacement::InView || tile == scene.onTop;
    tile->isScrolledOut = false;
  }
  for (std::size_t i = 0; Scene::Strip & strip : scene.strips) {
    const auto& [rect, members] = layout.strips[i++];
    strip.tiles.clear();
    for (const std::size_t member : members) strip.tiles.push_back(scene.tiles[member]);
    strip.button->badge = std::to_string(members.size());
    ZarConferenceTilesShowPicture(*strip.button, !members.empty());
    ZarConferenceTilesLayoutStrip(strip.scroll, rect, members.size(), scene.setup.cellAspect);
    placeTilesOf(scene, strip);
  }
}

void trace(const Scene& scene, const ZarTileLayout& layout) {
  if (scene.selected) return;
  const void* const self = &scene;
  ZAR_LOG(ZarConferenceUiLog, Debug, "DoCustomLayout %p, pip = %p", self, static_cast<void*>(scene.onTop.get()));
  if (layout.needsFollowUp) ZAR_LOG(ZarConferenceUiLog, Debug, "ZarConferenceTilesDoLayout %p non PiP", self);
  if (!layout.isPip) return;
  const ZarTileRect &large = layout.views[0].usable, &small = layout.places[*layout.onTop].target;
  const auto [horizontal, vertical] = scene.layout.pipLocation;
  ZAR_LOG(ZarConferenceUiLog, Debug, "DoPipLayout %p inRect[%d,%d], x[%d], y[%d], rect0[%d,%d], rect1[%d,%d]", self,
          large.width(), large.height(), static_cast<int>(horizontal), static_cast<int>(vertical), large.width(),
          large.height(), small.width(), small.height());
  ZAR_LOG(ZarConferenceUiLog, Debug, "ZarConferenceTilesDoLayout %p PiP", self);
}

void beginLayout(Scene& scene, ZarTileTime now) {
  if (scene.selected && scene.selected->participant->isHidden) ZarConferenceTileSelect(scene, scene.selected, nullptr);
  const ZarTileLayout layout = ZarConferenceTilesDoLayout(inputOf(scene));
  trace(scene, layout);
  scene.layoutTiming = {.state = Scene::LayoutTiming::State::Animating,
                        .start = now,
                        .duration = scene.layoutTiming.isFollowUp ? scene.layoutTiming.duration * 3 / 4
                                                                  : ZarConferenceTilesDurations().normalLayout,
                        .isDirty = layout.needsFollowUp,
                        .isUrgent = layout.needsFollowUp,
                        .isFollowUp = layout.needsFollowUp};
  adopt(scene, layout);
  for (const auto& tile : scene.tiles) ZarConferenceTileMove(scene, *tile, now, scene.layoutTiming.duration);

  std::vector<Scene::Tile> sorted;
  for (const std::size_t i : layout.sorted) sorted.push_back(scene.tiles[i]);
  for (const auto& tile : scene.tiles)
    if (tile->place.placement == ZarTilePlacement::None) sorted.push_back(tile);
  ZarConferenceTilesPublish(scene, sorted, true);
}

void stepLayout(Scene& scene, ZarTileTime now) {
  using enum Scene::LayoutTiming::State;
  Scene::LayoutTiming& timing = scene.layoutTiming;
  if (timing.state == Animating && now - timing.start >= timing.duration) {
    timing.state = Holding;
    std::erase_if(scene.tiles, [](const auto& tile) { return tile->state == Tile::State::Removing; });
  }
  const auto hold = timing.isUrgent ? 0ms : ZarConferenceTilesDurations().hold;
  const auto isStill = [](const Scene::Strip& strip) { return strip.scroll.motion == Motion::Still; };
  if (timing.state == Holding && now - timing.start > timing.duration + hold &&
      std::ranges::all_of(scene.strips, isStill))
    timing.state = Idle;
  // A layout would take the small picture out of the hand that drags it.
  const bool isPipDragged = std::ranges::any_of(scene.strokes, &ZarConferenceTilesStroke::dragsPip);
  if (timing.state == Idle && timing.isDirty && !isPipDragged) beginLayout(scene, now);
}

void scroll(Scene& scene, Scene::Strip& strip, ZarTileTime now) {
  if (strip.scroll.motion == Motion::Still) return;
  ZarConferenceTilesScrollStrip(strip.scroll, now);
  placeTilesOf(scene, strip);
  for (const auto& tile : strip.tiles)
    if (tile != scene.onTop) ZarConferenceTileMove(scene, *tile, now, ZarConferenceTilesDurations().quickLayout);
  ZarConferenceTilesPublish(scene, strip.tiles, false);
}

void measure(Scene& scene, ZarTileTime now) {
  const std::chrono::duration<double> elapsed = now - scene.measured;
  if (elapsed <= kMeasuringPeriod) return;
  scene.measured = now;
  const auto takeRate = [&](auto& counter) {
    counter.frameRate = static_cast<std::uint32_t>(std::exchange(counter.framesCounted, 0) / elapsed.count() + 0.5);
  };
  for (const auto& tile : scene.tiles) takeRate(*tile);
  for (const auto& view : scene.views) {
    takeRate(*view);
    // It falls fast and rises slowly.
    const std::uint32_t before = view->smoothedMilliRate, fresh = view->frameRate * 1000;
    view->smoothedMilliRate = fresh < before ? (before + fresh) / 2 : (7 * before + fresh) / 8;
    const int change = static_cast<int>((view->smoothedMilliRate + 500) / 1000) - static_cast<int>(view->publishedRate);
    if (now - scene.layoutTiming.start > kSettlingTime && std::abs(change) >= kNoticeableRateChange)
      scene.relayout(false);
  }
}

void stepTile(Tile& tile, ZarTileTime now) {
  tile.motion.step(now);
  tile.isDrawn = tile.isWanted || (tile.isDrawn && tile.motion.isRunning());
  if (tile.isScrolledOut && !tile.motion.isRunning()) tile.clearPicture();
  tile.video.step(now);
  std::erase_if(tile.meters, [&](const auto& meter) { return now - meter.second.reported > kSilence; });

  // A pulse always runs to the end of its period.
  ZarConferenceTilesParticipant& participant = *tile.participant;
  if (participant.pulseStart && now - *participant.pulseStart >= kPulsePeriod) {
    *participant.pulseStart += (now - *participant.pulseStart) / kPulsePeriod * kPulsePeriod;
    if (*participant.pulseStart - participant.lastSpoke > kSilence) participant.pulseStart.reset();
  }
}

}  // namespace

void ZarConferenceTileMove(const Scene& scene, Tile& tile, ZarTileTime now, std::chrono::milliseconds duration) {
  const ZarTilePlace& place = tile.place;
  ZarSceneRect rect = place.target.inScene();
  const bool hasNeighbours =
      place.placement == ZarTilePlacement::InStrip || (place.placement == ZarTilePlacement::InView && !place.fillsView);
  if (hasNeighbours && &tile != scene.onTop.get() && !rect.isEmpty()) {
    const double gap = std::min(0.01, 3 / std::max(rect.width(), rect.height()));
    rect = rect.inset(gap * rect.width(), gap * rect.height());
  }
  tile.motion.restart({rect.x0, rect.y0, rect.x1, rect.y1}, now, duration);
}

void ZarConferenceTilesTick(Scene& scene, ZarTileTime now) {
  for (const auto& view : scene.views) {
    view->camera.step(now);
    view->cornerPicture.step(now);
  }
  stepLayout(scene, now);
  for (Scene::Strip& strip : scene.strips) scroll(scene, strip, now);
  measure(scene, now);
  for (const auto& tile : scene.tiles) stepTile(*tile, now);
  ZarConferenceTilesCompleteTap(scene, now);
  ZarConferenceTilesStepBars(scene, now);
}
