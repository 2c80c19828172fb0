// Tells the owner where the plan of updates.h differs from what it has heard.
#include <cmath>

#include "zar/conferenceui/tiles_impl.h"

namespace {

using Scene = ZarConferenceTiles;
using Batch = ZarConferenceTilesUpdateBatch;

/// A request for a still picture stands until that has come, or the tile is out of sight.
bool askForStill(const Scene& scene, ZarConferenceTile& tile) {
  const bool isNear = tile.place.placement == ZarTilePlacement::InStrip && !tile.isScrolledOut &&
                      scene.strips[tile.isContent ? kZarContentStrip : kZarVideoStrip].isVisible;
  if (!isNear) {
    tile.framesOfStill.reset();
  } else if (std::exchange(tile.needsFreshStill, false) || tile.frameSize.width == 0) {
    tile.framesOfStill = tile.framesOfStill.value_or(0);
  }
  return tile.framesOfStill.has_value();
}

ZarTileVisibility visibilityOf(const Scene& scene, const Scene::Tile& tile) {
  const auto view = tile->view.lock();
  const auto pixels = [&](int points) {
    return static_cast<std::uint32_t>(std::lround(points * (view ? view->viewing.scale : 1)));
  };
  return {
      .placement = tile->place.placement,
      .isSelected = tile == scene.selected,
      .mayTakeSlot = tile->isRemoteCamera() && tile->participant->isSelectable && tile->kind == ZarTileKind::Automatic,
      .wantsStill = askForStill(scene, *tile),
      .pixels = {pixels(tile->place.target.width()), pixels(tile->place.target.height())},
      .frameRate = view ? view->publishedRate : 0};
}

void publishSlots(Scene& scene, const std::vector<ZarTileShowing>& inUse, Batch& batch) {
  scene.slots.resize(std::max(scene.slots.size(), inUse.size()));
  for (std::uint32_t index = 0; index < scene.slots.size(); ++index) {
    const ZarTileShowing showing = index < inUse.size() ? inUse[index] : ZarTileShowing{};
    if (ZarTileShowingDiffers(scene.slots[index], showing))
      batch.slots.push_back({index, scene.slots[index] = showing});
  }
  scene.slots.resize(inUse.size());
}

}  // namespace

void ZarConferenceTilesPublish(Scene& scene, const std::vector<Scene::Tile>& tiles, bool isFullPass) {
  if (isFullPass) {
    for (const auto& view : scene.views) view->publishedRate = (view->smoothedMilliRate + 500) / 1000;
  }
  std::vector<ZarTileVisibility> visibilities;
  for (const auto& tile : tiles) visibilities.push_back(visibilityOf(scene, tile));
  const ZarTilePublication plan = ZarConferenceTilesPlanPublication(visibilities, scene.maxSlots);

  Batch batch;
  for (std::size_t i = 0; i < tiles.size(); ++i) {
    ZarConferenceTile& tile = *tiles[i];
    const ZarTileShowing& showing = plan.tiles[i];
    if (tile.state != ZarConferenceTile::State::Live || !ZarTileShowingDiffers(tile.published, showing)) continue;
    const bool wasInSlot = std::exchange(tile.published, showing).state == ZarTileShowing::State::InSlot;
    if (tile.stream) batch.streams.push_back({tile.stream, showing});
    if (wasInSlot != (showing.state == ZarTileShowing::State::InSlot))
      batch.participants.push_back({tile.participant, wasInSlot});
  }
  if (isFullPass) publishSlots(scene, plan.slots, batch);
  scene.updates.post(std::move(batch));
}

void ZarConferenceTilesFreeSlots(Scene& scene) {
  Batch batch;
  publishSlots(scene, {}, batch);
  scene.updates.post(std::move(batch));
}
