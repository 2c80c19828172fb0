/*
 * Works out how each tile is to be received, by itself, through a slot or not at all, and hands
 * the changes to the owner from a worker thread. Posted batches are merged into one waiting batch
 * under the outbox's own lock. One task then takes the whole batch and calls the owner with that
 * lock released.
 */
#include "zar/conferenceui/updates.h"

#include <mutex>
#include <utility>

using State = ZarTileShowing::State;

// The plan has one entry for each tile, in the same order; a placement that neither branch handles
// stays Hidden.
ZarTilePublication ZarConferenceTilesPlanPublication(std::span<const ZarTileVisibility> tiles, std::size_t maxSlots) {
  ZarTilePublication plan;
  for (const ZarTileVisibility& tile : tiles) {
    const ZarTileShowing asItIs{State::Shown, tile.pixels, tile.frameRate};
    ZarTileShowing& showing = plan.tiles.emplace_back();
    if (tile.placement == ZarTilePlacement::InView) {
      // With `maxSlots` 1 and two eligible tiles in view, the first becomes InSlot and its size
      // goes to slot 0; the second is Shown with its own size.
      const bool takesSlot = !tile.isSelected && tile.mayTakeSlot && plan.slots.size() < maxSlots;
      showing = takesSlot ? ZarTileShowing{State::InSlot} : asItIs;
      if (takesSlot) plan.slots.push_back(asItIs);
    } else if (tile.placement == ZarTilePlacement::InStrip) {
      // InSlot here adds no entry to `plan.slots`, so a strip tile never uses up a slot.
      showing = tile.isSelected   ? asItIs
                : tile.wantsStill ? ZarTileShowing{State::Shown, ZarVideoSize{1, 1}, 1}
                                  : ZarTileShowing{tile.mayTakeSlot && maxSlots > 0 ? State::InSlot : State::Hidden};
    }
  }
  return plan;
}

// Widths 640 and 641 count as equal, 640 and 642 don't. A size that only one side has makes no
// difference by itself.
bool ZarTileShowingDiffers(const ZarTileShowing& a, const ZarTileShowing& b) {
  const auto isFar = [](std::uint32_t one, std::uint32_t other) { return one > other + 1 || other > one + 1; };
  return a.state != b.state || a.frameRate != b.frameRate ||
         (a.size && b.size && (isFar(a.size->width, b.size->width) || isFar(a.size->height, b.size->height)));
}

struct ZarTileUpdates::Outbox {
  explicit Outbox(std::function<void(const Batch&)> onUpdate) : onUpdate(std::move(onUpdate)) {}

  void deliver() {
    std::unique_lock guard(lock);
    const Batch batch = std::exchange(waiting, {});
    // Cleared together with taking the batch, so that a later post queues a new task.
    isDue = false;
    guard.unlock();
    if (onUpdate && !(batch.streams.empty() && batch.slots.empty() && batch.participants.empty())) onUpdate(batch);
  }

  const std::function<void(const Batch&)> onUpdate;
  std::mutex lock;
  Batch waiting;
  bool isDue = false;
};

ZarTileUpdates::ZarTileUpdates(std::function<void(const Batch&)> onUpdate)
    : outbox_(std::make_shared<Outbox>(std::move(onUpdate))), thread_("TilesUpdate", 1) {}

ZarTileUpdates::~ZarTileUpdates() {
  const std::lock_guard guard(outbox_->lock);
  // The guard ends before `thread_` is destroyed, so a task still running can take the lock.
  outbox_->waiting = {};
}

void ZarTileUpdates::post(Batch batch) {
  if (batch.streams.empty() && batch.slots.empty() && batch.participants.empty()) return;
  const std::lock_guard guard(outbox_->lock);
  Batch& waiting = outbox_->waiting;
  for (auto& update : batch.streams) {
    std::erase_if(waiting.streams, [&](const auto& older) { return older.stream == update.stream; });
    waiting.streams.push_back(std::move(update));
  }
  for (const auto& update : batch.slots) {
    // Keep an update that frees the slot, so that the owner requests it anew afterwards, perhaps in another meeting.
    std::erase_if(waiting.slots, [&](const auto& older) {
      // Free, 720p, 1080p for one slot leaves free, then 1080p; another free replaces both.
      return older.index == update.index && (older.showing.size || !update.showing.size);
    });
    waiting.slots.push_back(update);
  }
  for (auto& update : batch.participants) {
    std::erase_if(waiting.participants, [&](const auto& older) { return older.participant == update.participant; });
    waiting.participants.push_back(std::move(update));
  }
  // While a task is due, later posts just join its batch.
  if (!std::exchange(outbox_->isDue, true)) thread_.post([outbox = outbox_] { outbox->deliver(); });
}

void ZarTileUpdates::forget(const ZarConferenceTilesStream& stream) {
  const std::lock_guard guard(outbox_->lock);
  std::erase_if(outbox_->waiting.streams, [&](const auto& update) { return update.stream.get() == &stream; });
}

void ZarTileUpdates::forget(const ZarConferenceTilesParticipant& participant) {
  const std::lock_guard guard(outbox_->lock);
  std::erase_if(outbox_->waiting.participants,
                [&](const auto& update) { return update.participant.get() == &participant; });
}
