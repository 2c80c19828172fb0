// Participants, their streams, and the coming and going of their tiles.
#include <algorithm>

#include "zar/conferenceui/tiles_impl.h"

namespace {

using Scene = ZarConferenceTiles;
using Participant = ZarConferenceTilesParticipant;
using Stream = ZarConferenceTilesStream;
using Tile = ZarConferenceTile;

constexpr int kMostFramesForStill = 8;

/// It waits below the views, from where it slides in.
Scene::Tile addTile(Participant& participant, bool isContent) {
  Scene& scene = participant.scene;
  // Dropping a frame's last reference may call the application that owns its pixels, so it happens after unlocking.
  const ZarTileVideoBuffer video([&scene](ZarVideoFrame spent) { scene.notifier.post([spent = std::move(spent)] {}); });
  // The tile shares ownership of its participant, which must therefore already be held by a
  // `shared_ptr`. Callers hold the scene's lock.
  const auto tile = std::make_shared<Tile>(
      Tile{.participant = participant.shared_from_this(), .isContent = isContent, .video = video});
  tile->kind = isContent && !scene.showsContentAlways ? ZarTileKind::Hidden : tile->usualKind();
  tile->place.target = ZarConferenceTilesParkingRect(ZarConferenceTilesLayoutViews(scene), scene.setup.cellAspect);
  const auto [x0, y0, x1, y1] = tile->place.target.inScene();
  // The motion starts at the parking place as well, so that the first layout moves the tile from
  // there.
  tile->motion.set({x0, y0, x1, y1});
  scene.tiles.push_back(tile);
  // A local participant's change is always urgent; a remote one's is unless the setup says
  // otherwise. `removeTile` follows the same rule.
  scene.relayout(!(participant.isRemote && scene.setup.remoteChangesNotUrgent));
  return tile;
}

/// The tile shows this stream from now on, or none.
void setStream(Scene& scene, const Scene::Tile& tile, std::shared_ptr<Stream> stream) {
  // Stream and tile point at each other, so the old stream has to let go before the new one is
  // linked. Picture, delay and zoom belonged to the old stream and start afresh.
  if (tile->stream) tile->stream->tile.reset();
  tile->stream = std::move(stream);
  tile->clearPicture();
  tile->video.setDelay({}, {});
  tile->zoom = 1;
  if (!tile->stream) {
    // A tile without a stream can't stay selected.
    if (scene.selected == tile) ZarConferenceTileSelect(scene, tile, nullptr);
    return;
  }
  tile->stream->tile = tile;
  // The tile may have been on show for an earlier stream, so the new one is told the published
  // state right away.
  if (tile->published.state == ZarTileShowing::State::Shown)
    scene.updates.post({.streams = {{tile->stream, tile->published}}});
}

// Callers must pass a pointer of their own, not an element of `scene.tiles`: the erasure would
// destroy that one while it is still needed for the last line.
void removeTile(Scene& scene, const Scene::Tile& tile) {
  // Strokes and a pending tap refer to the tile, so they are dropped before it loses its stream.
  ZarConferenceTilesCancelStrokes(scene, [&](const auto& stroke) { return stroke.hit.tile == tile; });
  if (scene.pendingTap && scene.pendingTap->tile == tile) scene.pendingTap.reset();
  setStream(scene, tile, nullptr);
  tile->state = Tile::State::WaitingToRemove;
  // Removed at once if it was never laid out: it needn't glide away, and without a view no frame would remove it later.
  if (tile->place.placement == ZarTilePlacement::None && !tile->isDrawn) std::erase(scene.tiles, tile);
  scene.relayout(!(tile->participant->isRemote && scene.setup.remoteChangesNotUrgent));
}

void setIndicator(Participant& participant, bool indicator) {
  Scene::Bars& bars = participant.scene.bars;
  // The count moves by the difference between new and old flag, so setting the same value twice
  // adds 1 - 1 = 0. The bar's indicator shows while at least one participant has one.
  bars.indicatorCount += int{indicator} - int{std::exchange(participant.hasIndicator, indicator)};
  ZarConferenceTilesShowPicture(*bars.indicator, bars.indicatorCount > 0);
}

template <class Object, class Value>
void set(Object& object, Value Object::*member, Value value) {
  // The old value is swapped into the parameter, which outlives the guard. It is thus destroyed
  // after unlocking, which matters for an avatar, whose frame may call the application when it is
  // dropped.
  const std::lock_guard guard(object.scene.lock);
  std::swap(object.*member, value);
}

void setAndLayOut(Participant& participant, bool Participant::*flag, bool value) {
  const std::lock_guard guard(participant.scene.lock);
  // Only a real change costs a layout.
  if (std::exchange(participant.*flag, value) != value) participant.scene.relayout();
}

}  // namespace

// Takes no lock itself; `ZarConferenceTilesStreamSetFeatured` calls it with the scene's lock held.
void ZarConferenceTileSetKind(Scene& scene, Tile& tile, ZarTileKind kind, bool isFeatured) {
  if (tile.kind == kind && tile.isFeatured == isFeatured) return;
  tile.kind = kind;
  tile.isFeatured = isFeatured;
  scene.relayout();
}

void ZarConferenceTilesSetPreference(Scene& tiles, const std::vector<std::shared_ptr<Participant>>& participants) {
  const std::lock_guard guard(tiles.lock);
  ZAR_LOG(ZarConferenceUiLog, Debug, "%s: scene %p, n = %zu, maxRemotes = %zu", __func__, static_cast<void*>(&tiles),
          participants.size(), tiles.layout.maxRemotes);
  bool isUrgent = false;
  if (!participants.empty()) {
    Participant& first = *participants.front();
    // This has to be asked before the generation and the indexes change, while the old order still
    // answers.
    if (!tiles.isFirstPreferred(first)) first.becameFirst = tiles.now();
    const auto tile = first.ownTile.lock();
    // There is only a hurry if the first participant has a tile that isn't in a view yet.
    isUrgent = tile && tile->place.placement != ZarTilePlacement::InView;
  }
  // Participants missing from the list keep an older generation, so the layout sorts them after
  // the listed ones. This holds for an empty list too, which leaves the order among them as it
  // was.
  ++tiles.preferenceGeneration;
  for (int index = 0; const auto& participant : participants) {
    ZAR_LOG(ZarConferenceUiLog, Debug, "%s: scene %p, i = %d, isDynamic = %d, maxRemoteVideos = %d", __func__,
            static_cast<void*>(&tiles), index, participant->ownTile.expired() ? -1 : participant->isSelectable,
            participant->isHidden);
    participant->preferenceGeneration = tiles.preferenceGeneration;
    // A participant listed twice ends up with the later index.
    participant->preferenceIndex = index++;
  }
  tiles.relayout(isUrgent);
}

std::shared_ptr<Participant> ZarConferenceTilesCreateParticipant(Scene& tiles, const std::string& name, bool isRemote,
                                                                 std::weak_ptr<void> userData) {
  const auto participant = std::make_shared<Participant>(tiles, isRemote, std::move(userData));
  participant->name = ZarTileLabel(name);
  const std::lock_guard guard(tiles.lock);
  // Numbering by creation orders participants that share a generation.
  participant->preferenceIndex = tiles.participantsMade++;
  // A remote participant has a tile even without a stream, and its cameras take turns in it. A
  // local one gets a tile with each stream.
  if (isRemote) participant->ownTile = addTile(*participant, false);
  return participant;
}

void ZarConferenceTilesParticipantDestroy(Participant& participant) {
  ZAR_LOG(ZarConferenceUiLog, Info, "%s %p", __func__, static_cast<void*>(&participant));
  Scene& scene = participant.scene;
  const ZarNotifier::Lock guard(scene.notifier, scene.lock);
  // A second call does nothing, so the indicator is counted off and the tile removed only once.
  if (std::exchange(participant.isDestroyed, true)) return;
  participant.pulseStart.reset();
  setIndicator(participant, false);
  // This covers only the participant's own tile; tiles made for single streams go when those are
  // destroyed. Clearing the link first means that a camera created later finds no tile here.
  if (const auto tile = std::exchange(participant.ownTile, {}).lock()) removeTile(scene, tile);
  scene.updates.forget(participant);

  // The meeting may be over. Free the slots, or a next one that began before the next layout wouldn't request them.
  const auto isThere = [](const auto& tile) { return tile->isRemoteCamera() && tile->state == Tile::State::Live; };
  // Tiles still gliding away don't count, since they are no longer live.
  if (std::ranges::none_of(scene.tiles, isThere)) ZarConferenceTilesFreeSlots(scene);
}

std::shared_ptr<void> ZarConferenceTilesParticipantGetUserData(const Participant& participant) {
  // Null once the application has let go of its object, as only a weak reference is kept.
  return participant.userData.lock();
}

void ZarConferenceTilesParticipantSetName(Participant& participant, const std::string& name) {
  set(participant, &Participant::name, ZarTileLabel(name));
}

void ZarConferenceTilesParticipantSetStatus(Participant& participant, const std::string& status) {
  set(participant, &Participant::status, ZarTileLabel(status));
}

void ZarConferenceTilesParticipantSetAudioText(Participant& participant, const std::string& text) {
  set(participant, &Participant::audioText, ZarTileLabel(text));
}

void ZarConferenceTilesParticipantSetAvatar(Participant& participant, ZarVideoFrame image) {
  // An empty image removes the avatar. The size is read here because the image is moved from
  // below.
  const bool isEmpty = image.width == 0 || image.height == 0;
  set(participant, &Participant::avatar, isEmpty ? std::nullopt : std::optional(std::move(image)));
}

void ZarConferenceTilesParticipantSetIndicator(Participant& participant, bool indicator) {
  const std::lock_guard guard(participant.scene.lock);
  // After destruction the flag stays off, or the scene's count would never come down again.
  if (!participant.isDestroyed) setIndicator(participant, indicator);
}

void ZarConferenceTilesParticipantSetHidden(Participant& participant, bool hidden) {
  setAndLayOut(participant, &Participant::isHidden, hidden);
}

void ZarConferenceTilesParticipantSetSelectable(Participant& participant, bool selectable) {
  setAndLayOut(participant, &Participant::isSelectable, selectable);
}

void ZarConferenceTilesParticipantAudioActivity(Participant& participant, std::uint32_t source, int level,
                                                bool speaking) {
  Scene& scene = participant.scene;
  const std::lock_guard guard(scene.lock);
  const ZarTileTime now = scene.now();
  if (speaking && scene.isFirstPreferred(participant) && !participant.ownTile.expired()) {
    participant.lastSpoke = now;
    // A running pulse isn't restarted by further speech; only `lastSpoke` moves on.
    if (!participant.pulseStart) participant.pulseStart = now;
  }
  const auto first = std::ranges::find_if(scene.tiles, [&](const auto& tile) {
    return tile->participant.get() == &participant && tile->state == Tile::State::Live;
  });
  // The pulse was handled above, so it works with the meters switched off.
  if (!scene.showsAudioMeters || first == scene.tiles.end()) return;
  ZarConferenceTilesAudioMeter& meter = (*first)->meters[source];
  // Each new level counts for a fifth, which steadies the bar: -20 after -50 gives (-20 - 200) / 5
  // = -44. The wider type keeps the sum from overflowing.
  meter = {static_cast<int>((level + std::int64_t{4} * meter.level) / 5), speaking, now};
}

// ---- streams

std::shared_ptr<Stream> ZarConferenceTilesParticipantCreateStream(Participant& participant, const std::string& name,
                                                                  ZarTileSource source, std::weak_ptr<void> userData) {
  Scene& scene = participant.scene;
  const auto stream = std::make_shared<Stream>(participant.shared_from_this(), source, std::move(userData));
  stream->name = ZarTileLabel(name);
  const std::lock_guard guard(scene.lock);
  // Local streams and content get a tile each, while the cameras of a remote participant share the
  // one it already has.
  if (!participant.isRemote || source == ZarTileSource::Content) {
    setStream(scene, addTile(participant, source == ZarTileSource::Content), stream);
    return stream;
  }
  participant.cameras.push_back(stream);
  // Only the first camera gets the tile. Later ones wait in `cameras` until
  // `ZarConferenceTilesStreamDestroy` hands it on.
  if (const auto tile = participant.ownTile.lock(); tile && !tile->stream) setStream(scene, tile, stream);
  return stream;
}

void ZarConferenceTilesStreamDestroy(Stream& stream) {
  // Unlinking the tile drops its reference to the stream, so this one keeps it alive to the end of
  // the function.
  const auto self = stream.shared_from_this();
  Scene& scene = stream.scene;
  Participant& participant = *stream.participant;
  ZAR_LOG(ZarConferenceUiLog, Info, "%s %p, isRemote = %s, sourceType = %d", __func__, static_cast<void*>(&stream),
          participant.isRemote ? "yes" : "no", static_cast<int>(stream.source));
  const ZarNotifier::Lock guard(scene.notifier, scene.lock);
  if (std::exchange(stream.isDestroyed, true)) return;
  ZarConferenceTilesCancelStrokes(scene, [&](const auto& stroke) { return stroke.steered == self; });
  scene.updates.forget(stream);
  // Expired entries go as well, so the front of the list is the oldest camera that still exists.
  std::erase_if(participant.cameras, [&](const auto& camera) { return camera.expired() || camera.lock() == self; });

  const auto tile = stream.tile.lock();
  if (!tile) return;
  if (!tile->isRemoteCamera()) {
    ZAR_LOG(ZarConferenceUiLog, Debug, "%s %p, not remote or interactive", __func__, static_cast<void*>(&stream));
    return removeTile(scene, tile);
  }
  const auto next = participant.cameras.empty() ? nullptr : participant.cameras.front().lock();
  ZAR_LOG(ZarConferenceUiLog, Debug, "%s %p, remote and interactive%s", __func__, static_cast<void*>(&stream),
          next ? " case 1" : "");
  // Without another camera `next` is null, and the participant's tile stays, but empty.
  setStream(scene, tile, next);
}

std::shared_ptr<void> ZarConferenceTilesStreamGetUserData(const Stream& stream) { return stream.userData.lock(); }

void ZarConferenceTilesStreamSetFrame(Stream& stream, const ZarVideoFrame& frame) {
  Scene& scene = stream.scene;
  const ZarNotifier::Lock guard(scene.notifier, scene.lock);
  const auto tile = stream.tile.lock();
  // Frames of a camera that waits for the tile are dropped here, as are empty ones.
  if (!tile || frame.width == 0 || frame.height == 0) return;
  tile->video.add(frame, scene.now());
  ++tile->framesCounted;

  const ZarVideoSize before = std::exchange(tile->frameSize, frame.size());
  const bool isNewAspect =
      before.width == 0 || std::uint64_t{before.width} * frame.height != std::uint64_t{before.height} * frame.width;
  // Products compare the aspects exactly: going from 640 by 360 to 1280 by 720 gives 460800 on
  // both sides, so nothing changes. Tiles in grid cells need no layout, because the grid doesn't
  // read the frame size.
  if (isNewAspect && tile->place.fillsView) scene.relayout();

  // An interpolated frame makes a poor still picture, so wait for a real one, up to a limit.
  if (tile->framesOfStill && (++*tile->framesOfStill == kMostFramesForStill || !frame.interpolated)) {
    // Ending the count first makes sure that one request publishes one still.
    tile->framesOfStill.reset();
    ZarConferenceTilesPublish(scene, {tile}, false);
  }
}

void ZarConferenceTilesStreamSetName(Stream& stream, const std::string& name) {
  const std::lock_guard guard(stream.scene.lock);
  stream.name = stream.label = ZarTileLabel(name);
}

void ZarConferenceTilesStreamSetImageFlags(Stream& stream, unsigned flags) {
  set(stream, &Stream::isMirrored, (flags & kZarTileImageMirrored) != 0);
}

void ZarConferenceTilesStreamSetImageValues(Stream& stream, std::chrono::nanoseconds minimumDelay,
                                            std::chrono::nanoseconds maximumDelay) {
  const std::lock_guard guard(stream.scene.lock);
  // The delays are kept in the tile, not the stream: without a tile the call has no effect, and
  // `setStream` sets them back to zero.
  if (const auto tile = stream.tile.lock()) tile->video.setDelay(minimumDelay, maximumDelay);
}

void ZarConferenceTilesStreamSetFeatured(Stream& stream, bool featured) {
  const std::lock_guard guard(stream.scene.lock);
  // A tile no longer featured returns to its usual kind, which need not be automatic.
  if (const auto tile = stream.tile.lock())
    ZarConferenceTileSetKind(stream.scene, *tile, featured ? ZarTileKind::Pinned : tile->usualKind(), featured);
}

void ZarConferenceTilesStreamSetControl(Stream& stream, ZarTileCameraControl control) {
  set(stream, &Stream::control, control);
}

void ZarConferenceTilesStreamSetControlsShown(Stream& stream, bool shown) {
  set(stream, &Stream::showsControls, shown);
}
