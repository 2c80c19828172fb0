// What the owner is told of a layout, and the thread that tells it.
#pragma once

#include <span>

#include "base/zartask/threadpool.h"
#include "zar/conferenceui/layout.h"
#include "zar/conferenceui/tiles.h"

/// What publishing reads of a tile.
struct ZarTileVisibility {
  ZarTilePlacement placement = ZarTilePlacement::InView;
  bool isSelected = false;
  bool mayTakeSlot = false;
  bool wantsStill = false;  ///< in a strip: one small picture
  ZarVideoSize pixels{};
  std::uint32_t frameRate = 0;
};

struct ZarTilePublication {
  std::vector<ZarTileShowing> tiles{};
  std::vector<ZarTileShowing> slots{};  ///< those in use
};

/// Slots are given out in the order of the tiles.
ZarTilePublication ZarConferenceTilesPlanPublication(std::span<const ZarTileVisibility> tiles, std::size_t maxSlots);

/// A single pixel isn't worth an update.
bool ZarTileShowingDiffers(const ZarTileShowing& a, const ZarTileShowing& b);

/// Updates that wait for a slow owner give way to later ones of the same stream, slot or participant, so they can't
/// pile up. Any thread may call, under any lock.
class ZarTileUpdates {
 public:
  using Batch = ZarConferenceTilesUpdateBatch;

  explicit ZarTileUpdates(std::function<void(const Batch&)> onUpdate);
  /// Drops what waits, and waits for a call that runs on another thread, two seconds at most.
  ~ZarTileUpdates();

  void post(Batch batch);
  void forget(const ZarConferenceTilesStream& stream);
  void forget(const ZarConferenceTilesParticipant& participant);

 private:
  struct Outbox;
  const std::shared_ptr<Outbox> outbox_;  // shared with the thread, since the owner may drop the tiles in its call
  ZarWorker thread_;
};
