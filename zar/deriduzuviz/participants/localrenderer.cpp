/*
 * Carries video streams, settings and selections to a virtual renderer's owner or to a window.
 * DarodLocalRendererAddStream ties a device to a DarodLocalRendererStream; frames, labels and the
 * stop come in through that stream and go out to the window or the owner's callbacks. The wanted
 * size and rate travel the other way: DarodLocalRendererStreamSetWish stores them and calls
 * onChanged, while dynamic slots go through DarodLocalRendererImplProcessDynamicChange to the room
 * and its resource manager. Renderer and stream each have a lock for their changing state, and
 * neither is held while owner, window, room or onChanged is called.
 */
#include "zar/deriduzuviz/participants/localrenderer.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <utility>

#include "base/zartask/notifier.h"
#include "zar/client/resourcemanager/resourcemanager.h"
#include "zar/deriduzuviz/log.h"
#include "zar/deriduzuviz/participants/showplan.h"
#include "zar/records/media/framerate.h"

using namespace std::chrono_literals;

namespace {

// A thirtieth of a second, used where a position comes without a frame interval and reported in
// the renderer's statistics.
constexpr std::chrono::nanoseconds kUsualInterval{33'333'333};

template <class Callback, class... Arguments>
void callIfSet(const Callback& callback, const Arguments&... arguments) {
  if (callback) callback(arguments...);
}

std::string streamNameOf(const std::shared_ptr<DarodParticipant>& participant, const DarodDevice& device) {
  return (participant ? DarodParticipantGetName(*participant) : "LOCAL") + " - " + DarodDeviceLogName(device);
}

}  // namespace

struct DarodLocalRenderer final : DarodLocalVideoSink, std::enable_shared_from_this<DarodLocalRenderer> {
  DarodLocalRenderer(std::string id, std::string label, DarodVirtualRendererOwner owner)
      : id(std::move(id)), label(std::move(label)), owner(std::move(owner)) {}
  // The label is copied from the id, so id has to stay declared before label: members are
  // initialized in the order of declaration.
  explicit DarodLocalRenderer(std::shared_ptr<DarodRendererWindow> window)
      : id(fmt::format("{}", fmt::ptr(this))), label(id), window(std::move(window)) {}
  ~DarodLocalRenderer() override { ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalRendererDestruct %s", label.c_str()); }

  std::string name() const override { return label; }
  std::shared_ptr<DarodLocalVideoStream> addStream(const DarodLocalDevice& device,
                                                   std::function<void()> onChanged) override;

  const std::string id, label;
  const DarodVirtualRendererOwner owner;  // empty with a window
  const std::shared_ptr<DarodRendererWindow> window;

  // Guards the settings, room, size and slot count below. Changes that must reach window or owner
  // in order are posted to `changes` while it is held.
  mutable std::mutex lock;
  ZarNotifier changes;
  DarodRendererSettings settings;
  std::weak_ptr<DarodRoomOrCall> dynamicRoom;
  ZarVideoSize size;
  // Slots from 0 up to, but not including, this number count as shown; the next selection is
  // compared with it. It stays 0 with a window.
  std::uint32_t slotsInUse = 0;
};

struct DarodLocalRendererStream final : DarodLocalVideoStream {
  DarodLocalRendererStream(std::shared_ptr<DarodLocalRenderer> renderer,
                           const std::shared_ptr<DarodParticipant>& participant, const DarodDevice& device,
                           DarodShowMode mode, std::function<void()> onChanged)
      : renderer(std::move(renderer)),
        name(streamNameOf(participant, device)),
        participantId(participant ? std::optional(DarodParticipantGetId(*participant)) : std::nullopt),
        onChanged(std::move(onChanged)),
        wish{mode} {
    if (!this->renderer->window) ZAR_LOG(DeridUzuvizLog, Info, "Virtual mode Initializing resoultion and fps");
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalRendererStreamConstruct %s", name.c_str());
  }

  ~DarodLocalRendererStream() override {
    ZAR_LOG(DeridUzuvizLog, Debug, "DarodLocalRendererStreamDestruct %s", name.c_str());
  }

  void onFrame(const ZarVideoFrame& frame) override {
    if (stopped) return;
    // Relaxed is enough: the statistics want only the latest count, and no other data hangs on it.
    spatialLayers.store(frame.spatialLayers, std::memory_order_relaxed);
    if (renderer->window) renderer->window->showFrame(*this, frame);
    callIfSet(renderer->owner.onFrame, *this, frame);
  }

  void stop() override {
    if (stopped.exchange(true)) return;
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalRendererStreamStop %s", name.c_str());
    ZAR_LOG(DeridUzuvizLog, Debug, "DarodLocalRendererRemoveStream %s (%s)", name.c_str(), renderer->label.c_str());
    callIfSet(renderer->owner.onStreamRemoved, *this);
    if (!renderer->window) return;
    // The window holds the stream, the stream the renderer, and the renderer the window. Removing
    // the stream breaks this ring; without it they would keep each other alive.
    renderer->window->removeStream(*this);
    // With audio tiles a participant keeps its place without video, so it is removed here only
    // when they are off. A source of this computer has no participantId, and nothing is removed
    // for it.
    if (participantId && !DarodLocalRendererGetSettings(*renderer).showAudioTiles)
      renderer->window->removeParticipant(*participantId);
  }

  void setLabel(const std::string& label, bool isStreamLabel) override {
    if (renderer->window) renderer->window->setLabel(*this, label, isStreamLabel);
    callIfSet(renderer->owner.onLabel, *this, label);
  }

  void setCameraControl(bool show, DarodCameraControlHandler handler) override {
    if (renderer->window) renderer->window->setCameraControl(*this, show, std::move(handler));
  }

  // Works for a static stream of a virtual renderer alone; x and y are ignored. For 1280x720 with
  // an interval of 0 the wish becomes Static, 1280, 720 and 33,333,333 ns, and onChanged is called
  // if that differs from the wish before. The result is true even when nothing changed.
  bool setPosition(std::int32_t, std::int32_t, std::uint32_t width, std::uint32_t height,
                   std::chrono::nanoseconds frameInterval) override {
    const bool isStatic = DarodLocalRendererStreamGetWish(*this).mode == DarodShowMode::Static;
    if (!isStatic || renderer->window) {
      ZAR_LOG(DeridUzuvizLog, Warning, "DarodLocalRendererStreamSetPosition %s unable to set position on a %s stream",
              name.c_str(), isStatic ? "non-virtual" : "non-static");
      return false;
    }
    DarodLocalRendererStreamSetWish(
        *this, {DarodShowMode::Static, width, height, frameInterval > 0ns ? frameInterval : kUsualInterval});
    return true;
  }

  DarodLocalRendererStreamStats stats() const override {
    const std::lock_guard guard(lock);
    // A virtual stream that has not been placed has a wish of 0x0 and reports 640x360 instead. In
    // a window the wish is reported as it is, even 0x0.
    const ZarVideoSize size =
        isPlaced || renderer->window ? ZarVideoSize{wish.width, wish.height} : ZarVideoSize{640, 360};
    return {.name = name,
            .id = participantId.value_or(name),
            .width = size.width,
            .height = size.height,
            .activeSpatialLayers = spatialLayers,
            .maxSpatialLayers = spatialLayers};
  }

  const std::shared_ptr<DarodLocalRenderer> renderer;
  const std::string name;
  const std::optional<std::string> participantId;
  const std::function<void()> onChanged;
  std::atomic<bool> stopped = false;
  std::atomic<std::uint32_t> spatialLayers = 0;

  mutable std::mutex lock;
  DarodStreamWish wish;
  bool isPlaced = false;
};

std::shared_ptr<DarodLocalVideoStream> DarodLocalRenderer::addStream(const DarodLocalDevice& device,
                                                                     std::function<void()> onChanged) {
  return DarodLocalRendererAddStream(shared_from_this(), nullptr, DarodDeviceOf(device), DarodShowMode::Static,
                                     std::move(onChanged));
}

std::shared_ptr<DarodLocalRenderer> DarodLocalRendererConstructVirtual(std::string id, std::string name,
                                                                       DarodVirtualRendererOwner owner) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalRendererConstructVirtual [%s] [%s]", id.c_str(), name.c_str());
  return std::make_shared<DarodLocalRenderer>(std::move(id), std::move(name), std::move(owner));
}

std::shared_ptr<DarodLocalRenderer> DarodLocalRendererConstructWindowed(std::shared_ptr<DarodRendererWindow> window) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalRendererConstruct");
  // The renderer's own settings start from the same defaults, so both agree before any change is
  // posted.
  window->apply({});
  return std::make_shared<DarodLocalRenderer>(std::move(window));
}

std::shared_ptr<DarodLocalVideoSink> DarodLocalRendererGetSink(const std::shared_ptr<DarodLocalRenderer>& renderer) {
  return renderer;
}

std::string DarodLocalRendererGetId(const DarodLocalRenderer& renderer) { return renderer.id; }
std::string DarodLocalRendererGetName(const DarodLocalRenderer& renderer) { return renderer.label; }

void DarodLocalRendererDisable(DarodLocalRenderer& renderer) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalRendererDisable %s", renderer.label.c_str());
  if (renderer.window) renderer.window->disable();
}

DarodLocalRendererStats DarodLocalRendererGetStats(const DarodLocalRenderer& renderer) {
  std::unique_lock guard(renderer.lock);
  DarodLocalRendererStats stats{renderer.label, renderer.id, renderer.size.width, renderer.size.height,
                                kUsualInterval.count()};
  guard.unlock();
  if (renderer.window) renderer.window->fillStats(stats);
  return stats;
}

void DarodLocalRendererChangeSettings(DarodLocalRenderer& renderer,
                                      const std::function<void(DarodRendererSettings&)>& change) {
  const ZarNotifier::Lock guard(renderer.changes, renderer.lock);
  // The lock is not recursive: a `change` that calls DarodLocalRendererGetSettings on the same
  // renderer would deadlock.
  change(renderer.settings);
  // The window gets a copy of the settings as they stand after this change. Posting under the lock
  // keeps two changes in order, so the window does not end up with the older one.
  if (renderer.window)
    renderer.changes.post([window = renderer.window, settings = renderer.settings] { window->apply(settings); });
}

DarodRendererSettings DarodLocalRendererGetSettings(const DarodLocalRenderer& renderer) {
  const std::lock_guard guard(renderer.lock);
  return renderer.settings;
}

void DarodLocalRendererApplyPosition(DarodLocalRenderer& renderer, std::int32_t x, std::int32_t y, std::uint32_t width,
                                     std::uint32_t height) {
  callIfSet(renderer.owner.onPosition, x, y, width, height);
  const std::lock_guard guard(renderer.lock);
  renderer.size = {width, height};
}

void DarodLocalRendererAddParticipantIfAudioTiles(DarodLocalRenderer& renderer, const DarodParticipant& participant) {
  if (renderer.window && DarodLocalRendererGetSettings(renderer).showAudioTiles)
    renderer.window->addParticipant(participant);
}

void DarodLocalRendererRemoveParticipant(DarodLocalRenderer& renderer, const std::string& participantId) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalRendererRemoveParticipant %s", participantId.c_str());
  if (renderer.window) renderer.window->removeParticipant(participantId);
}

bool DarodLocalRendererSetParticipantAudioLevel(DarodLocalRenderer& renderer, const std::string& participantId,
                                                std::int32_t level, bool speaking) {
  // False means that the window lacks the participant; a virtual renderer keeps none, so it
  // answers true.
  return !renderer.window || renderer.window->setAudioLevel(participantId, level, speaking);
}

void DarodLocalRendererLoudestParticipantChanged(DarodLocalRenderer& renderer,
                                                 const std::shared_ptr<DarodParticipant>& participant,
                                                 const std::shared_ptr<DarodRemoteCamera>& camera) {
  callIfSet(renderer.owner.onLoudestParticipant, participant, camera);
}

void DarodLocalRendererSetDynamicRoom(DarodLocalRenderer& renderer, std::weak_ptr<DarodRoomOrCall> room) {
  const std::lock_guard guard(renderer.lock);
  renderer.dynamicRoom = std::move(room);
  // If three slots were shown and three are selected again, an old count of 3 would give no
  // difference, and the new room would be told of none. From 0, slots 0, 1 and 2 are all shown to
  // it.
  renderer.slotsInUse = 0;  // they belong to the room
}

void DarodLocalRendererSelectedParticipantsChanged(DarodLocalRenderer& renderer, const DarodParticipants& selected,
                                                   const DarodParticipants& shown,
                                                   const std::vector<std::shared_ptr<DarodRemoteCamera>>& cameras) {
  if (renderer.window) return renderer.window->setSelectedParticipants(selected);
  const ZarNotifier::Lock guard(renderer.changes, renderer.lock);
  const auto now = static_cast<std::uint32_t>(shown.size());
  const auto before = std::exchange(renderer.slotsInUse, now);
  // DarodLocalRendererImplProcessDynamicChange takes the renderer's lock itself, so the work is
  // posted rather than done here. The captured pointer keeps the renderer alive until then.
  renderer.changes.post([self = renderer.shared_from_this(), before, now, shown, cameras] {
    // Only slots that differ are touched: going from 2 to 5, slots 2, 3 and 4 are shown; from 5 to
    // 2 the same three are hidden; with an equal count, none. The owner is told last, and even
    // when the count is the same.
    for (auto slot = std::min(before, now); slot < std::max(before, now); ++slot)
      DarodLocalRendererImplProcessDynamicChange(*self, slot, 0, 0, std::chrono::nanoseconds::max(), slot < now);
    callIfSet(self->owner.onSelectedParticipants, shown, cameras);
  });
}

void DarodLocalRendererImplProcessDynamicChange(DarodLocalRenderer& renderer, std::uint32_t slot, std::uint32_t width,
                                                std::uint32_t height, std::chrono::nanoseconds frameInterval,
                                                bool show) {
  std::unique_lock guard(renderer.lock);
  // The strong pointer keeps the room alive through the calls below. When the room has gone or has
  // no manager, the change is dropped with no more than a log line.
  const auto room = renderer.dynamicRoom.lock();
  guard.unlock();
  const auto manager = room ? room->resourceManager() : nullptr;
  if (!manager) {
    ZAR_LOG(DeridUzuvizLog, Debug, "SinkConfigChanged %s Cannot process slot changes dynamic room does not exist",
            renderer.label.c_str());
    return;
  }

  // The same slot gives the same id each time, so hiding names the sink that showing has set: slot
  // 3 is SLOT:3.
  const ZarVideoSinkId sink{fmt::format("SLOT:{}", slot), slot};
  if (!show) {
    ZAR_LOG(DeridUzuvizLog, Debug, "SinkConfigChanged hide dynamic generation %u", slot);
    ZarResourceManagerRemoveVideoSinkConstraints(*manager, sink);
    room->hideSlot(slot);
  } else if (width != 0 && height != 0) {
    ZAR_LOG(DeridUzuvizLog, Debug, "SinkConfigChanged show dynamic generation %u: %ux%u@%u before resource manager",
            slot, width, height, ZarFrameRateOf(frameInterval));
    ZarResourceManagerUpdateVideoSinkConstraints(
        *manager, DarodVideoSinkConstraintsConstruct(sink, width, height, frameInterval, true));
  } else {
    ZAR_LOG(DeridUzuvizLog, Debug, "SinkConfigChanged show dynamic generation %u without parameters", slot);
    // A zero in either width or height is enough to come here; no constraints are set then, and
    // the interval is not used.
    room->showSlotWithoutParameters(slot);
  }
  ZarResourceManagerProcessVideoSinkConstraintsAfterRenderingUpdate(*manager);
  room->updateGenerationStats(slot, show);
}

std::shared_ptr<DarodLocalRendererStream> DarodLocalRendererAddStream(
    const std::shared_ptr<DarodLocalRenderer>& renderer, const std::shared_ptr<DarodParticipant>& participant,
    const DarodDevice& device, DarodShowMode mode, std::function<void()> onChanged) {
  auto stream = std::make_shared<DarodLocalRendererStream>(renderer, participant, device, mode, std::move(onChanged));
  if (renderer->window && !renderer->window->addStream(stream, participant, device)) {
    ZAR_LOG(DeridUzuvizLog, Warning, "DarodLocalRenderer %s, Failed to create conference scene stream %s",
            renderer->label.c_str(), stream->name.c_str());
    return nullptr;
  }
  callIfSet(renderer->owner.onStreamAdded, *stream, participant, device);
  return stream;
}

DarodLocalVideoStream& DarodLocalVideoStreamOf(DarodLocalRendererStream& stream) { return stream; }

std::string DarodLocalRendererStreamGetName(const DarodLocalRendererStream& stream) { return stream.name; }

bool DarodLocalRendererStreamBelongsTo(const DarodLocalRendererStream& stream, const DarodLocalRenderer& renderer) {
  return stream.renderer.get() == &renderer;
}

DarodStreamWish DarodLocalRendererStreamGetWish(const DarodLocalRendererStream& stream) {
  const std::lock_guard guard(stream.lock);
  return stream.wish;
}

void DarodLocalRendererStreamSetWish(DarodLocalRendererStream& stream, const DarodStreamWish& wish) {
  {
    const std::lock_guard guard(stream.lock);
    stream.isPlaced = true;
    // The old wish comes back from the exchange; if it equals the new one, onChanged is not
    // called. The stream counts as placed all the same.
    if (std::exchange(stream.wish, wish) == wish) return;
  }
  // Indexed by DarodShowMode, so the order has to follow Off, Static, Dynamic.
  constexpr const char* kModes[] = {"OFF", "ON", "AUTO"};
  ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalRendererStreamProcessStreamChange %s %s width:%u height: %u fps: %u",
          stream.name.c_str(), kModes[static_cast<int>(wish.mode)], wish.width, wish.height,
          ZarFrameRateOf(wish.frameInterval));
  // Called with the lock released, so it may read the new wish with
  // DarodLocalRendererStreamGetWish.
  callIfSet(stream.onChanged);
}

void DarodLocalRendererStreamSetDelay(DarodLocalRendererStream& stream, DarodDelayWindow window) {
  // For the log alone: a negative delay becomes 0 and part of a millisecond is cut off, so 1.9 ms
  // gives 1. The window gets the values unrounded.
  const auto msOf = [](std::chrono::nanoseconds delay) { return static_cast<int>(std::max(delay, 0ns) / 1ms); };
  ZAR_LOG(DeridUzuvizLog, Debug, "DarodLocalRendererStreamSetDelay %s min:%dms max:%dms", stream.name.c_str(),
          msOf(window.minimum), msOf(window.maximum));
  if (stream.renderer->window) stream.renderer->window->setDelay(stream, window);
}
