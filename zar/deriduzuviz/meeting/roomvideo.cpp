// Whose pictures are asked for, at which size, and how many: the router's selection, the resource manager's answers,
// and the mode for a poor link.
#include <limits>

#include "base/zartask/whilealive.h"
#include "zar/deriduzuviz/meeting/log.h"
#include "zar/deriduzuviz/meeting/room_impl.h"
#include "zar/deriduzuviz/meeting/worker.h"
#include "zar/deriduzuviz/participants/remotevideo.h"
#include "zar/records/media/framerate.h"

namespace {

using Participant = DarodRoom::Participant;
using Camera = std::shared_ptr<DarodRemoteCamera>;

constexpr std::uint32_t kMaxAudioSources = 3;
/// CMCP's ghost modes "gen" and "noSel": participants without a picture are in the router's selection, or not.
constexpr std::uint32_t kGhostModeGen = 2, kGhostModeNoSel = 0;
constexpr std::chrono::seconds kLowBwPeriod{1}, kShowPeriod{1};

/// Null when none of them is shown through the slots.
Camera dynamicCameraOf(const std::vector<Camera>& cameras) {
  const auto found = std::ranges::find(cameras, DarodShowMode::Dynamic,
                                       [](const Camera& camera) { return DarodRemoteCameraGetShowMode(*camera); });
  return found == cameras.end() ? nullptr : *found;
}

DarodParticipantGenerationStats recordOf(const DarodParticipant& participant, const DarodDevice& source) {
  return {DarodParticipantGetName(participant), DarodParticipantGetId(participant), DarodDeviceGetName(source),
          DarodDeviceGetId(source)};
}

/// Runs as a call of the outbox: never concurrently, and free to ask the participants' devices without the room's lock.
void recomputeDynamicSources(DarodRoom& room, bool force) {
  std::unique_lock guard(room.lock);
  if (room.closed) return;
  const DarodParticipants selected = room.slots.selected();
  const std::uint32_t constrained = room.constrainedVideoSources, statics = room.staticSources;
  guard.unlock();
  const std::size_t dynamic = constrained - std::min(constrained, statics);
  ZAR_LOG(DeridUzuvizLog, Info,
          "*****maxVideoSourcesConstrained = %u, currentStaticVideoStreams = %u, numDynamicSources = %zu", constrained,
          statics, dynamic);

  DarodParticipants shown;
  std::vector<Camera> shownCameras;
  std::vector<DarodParticipantGenerationStats> sources, generations;
  for (std::size_t place = 0; const Participant& participant : selected) {
    const auto cameras = DarodParticipantGetRemoteCameras(*participant);
    for (const auto& camera : cameras) sources.push_back(recordOf(*participant, camera));
    for (const auto& share : DarodParticipantGetRemoteWindowShares(*participant))
      sources.push_back(recordOf(*participant, share));
    if (const Camera camera = place++ < dynamic ? dynamicCameraOf(cameras) : nullptr) {
      shown.push_back(participant);
      shownCameras.push_back(camera);
      generations.push_back(recordOf(*participant, camera));
    }
  }

  guard.lock();
  room.selectedSourceStats = std::move(sources);
  room.generationStats = std::move(generations);
  const DarodParticipants before = std::exchange(room.shownParticipants, shown);
  if (!force && before == shown) return guard.unlock();
  room.report(room.participantListener, &DarodParticipantEvents::onDynamicParticipantChanged, room.slots.selected());
  const auto renderer = room.dynamicRenderer;
  guard.unlock();
  if (renderer) DarodLocalRendererSelectedParticipantsChanged(*renderer, selected, shown, shownCameras);
}

/// Under the lock.
template <class Call>
void inOrder(DarodRoom& room, Call call) {
  room.outbox.post(ZarWhileAlive(room.shared_from_this(), call));
}

void onSelectionChanged(DarodRoom& room, const std::vector<ZarSelectionChange>& changes, std::size_t count) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodRoomSelectedParticipantChangeCallback %p %s ", static_cast<void*>(&room),
          room.membership->roomKey().c_str());
  std::vector<DarodRoomSlots<Participant>::Change> moves;
  for (const auto& change : changes) {
    if (auto participant = DarodParticipantOf(*change.participant))
      moves.push_back({std::move(participant), change.position});
  }
  const ZarNotifier::Lock guard(room.outbox, room.lock);
  room.slots.apply(moves, count);
  inOrder(room, [](DarodRoom& self) { recomputeDynamicSources(self, true); });
}

void onLoudestChanged(DarodRoom& room, const std::shared_ptr<ZarRemoteParticipant>& remote) {
  const auto participant = remote ? DarodParticipantOf(*remote) : nullptr;
  if (!participant) return;
  const auto cameras = DarodParticipantGetRemoteCameras(*participant);
  const Camera shown = dynamicCameraOf(cameras);
  ZAR_LOG(DeridUzuvizLog, Info, "DarodRoomLoudestParticipantChangeCallback %p %s [%s], isAudioOnly=%s isStatic=%s",
          static_cast<void*>(&room), room.membership->roomKey().c_str(), DarodParticipantGetName(*participant).c_str(),
          cameras.empty() ? "true" : "false", shown ? "false" : "true");
  std::unique_lock guard(room.lock);
  room.report(room.participantListener, &DarodParticipantEvents::onLoudestParticipantChanged, participant);
  const auto renderer = room.dynamicRenderer;
  guard.unlock();
  if (renderer) DarodLocalRendererLoudestParticipantChanged(*renderer, participant, shown);
}

void note(DarodParticipantGenerationStats& record, const ZarVideoSinkConfiguration& configuration) {
  record.width = configuration.width;
  record.height = configuration.height;
  record.frameInterval = static_cast<std::uint64_t>(configuration.frameInterval.count());
  record.pixelRate = configuration.pixelRate;
}

/// Under the lock.
void noteForSource(DarodRoom& room, const std::string& participantId, const std::string& sourceId,
                   const ZarVideoSinkConfiguration& configuration) {
  for (auto& record : room.selectedSourceStats) {
    if (record.id == participantId && record.cameraId == sourceId) note(record, configuration);
  }
}

void showStatic(DarodRoom& room, ZarRemoteSource& source, const ZarVideoSinkConfiguration& configuration) {
  const auto description = ZarRemoteSourceGetDescription(source);
  const auto participant = DarodParticipantOf(*ZarRemoteSourceGetParticipant(source));
  if (!participant) return;
  const DarodShowParams params{configuration.width, configuration.height, ZarFrameRateOf(configuration.frameInterval),
                               configuration.pixelRate};
  const bool isCamera = description->type == ZAR_SOURCETYPE_InteractiveVideo;
  const std::uint64_t size = std::uint64_t{configuration.width} * configuration.height;
  ZarRemoteSourceShow(source,
                      DarodRoomShowRequestOf(configuration, isCamera, room.user.tenant.isSdk240Enabled,
                                             isCamera ? DarodEndpointGetMediumWindowSize(*room.endpoint, size) : 0));
  DarodParticipantUpdateDebugShowParams_(*participant, source, params);
  ZAR_LOG(DeridUzuvizLog, Info, "SinkConfigChanged show static %s (%s) %ux%u@%u;pps=%llu after resource manager",
          DarodParticipantGetName(*participant).c_str(), description->name.c_str(), params.width, params.height,
          params.frameRate, static_cast<unsigned long long>(params.pixelRate));
  const std::lock_guard guard(room.lock);
  noteForSource(room, DarodParticipantGetId(*participant), description->id, configuration);
}

/// Under the lock. A request that the membership refuses is forgotten, so that the throttle lets the next one pass.
void askForSlot(DarodRoom& room, const ZarGenerationRequest& request) {
  inOrder(room, [request](DarodRoom& self) {
    const bool sent = self.membership->showSelected({request}, false);
    if (!request.request) return;
    ZAR_LOG(DeridUzuvizLog, Info, "Sized throttle call ZarRoomShowSelected for gen %u %s", request.generation,
            sent ? "succeeded" : "failed");
    const std::lock_guard guard(self.lock);
    if (!sent) self.showThrottle.forget(request.generation);
  });
}

void showSlot(DarodRoom& room, std::uint32_t slot, const ZarVideoSinkConfiguration& configuration) {
  const ZarShowRequest request = DarodRoomShowRequestOf(configuration, false, room.user.tenant.isSdk240Enabled);
  ZAR_LOG(DeridUzuvizLog, Info,
          "SinkConfigChanged show dynamic generation %u: %ux%u@%u;pps=%llu after resource manager", slot,
          configuration.width, configuration.height, ZarFrameRateOf(configuration.frameInterval),
          static_cast<unsigned long long>(configuration.pixelRate));
  const ZarNotifier::Lock guard(room.outbox, room.lock);
  if (slot < room.generationStats.size()) {
    auto& record = room.generationStats[slot];
    note(record, configuration);
    noteForSource(room, record.id, record.cameraId, configuration);
  }
  if (room.showThrottle.admit(slot, request)) return askForSlot(room, {slot, true, request});
  ZAR_LOG(DeridUzuvizLog, Info, "Dropping call to ZarRoomShowSelected for gen %u", slot);
}

void showWaitingSoon(DarodRoom& room) {
  room.showTimer.set(kShowPeriod, ZarWhileAlive(room.shared_from_this(), [](DarodRoom& self) {
                       showWaitingSoon(self);
                       const ZarNotifier::Lock guard(self.outbox, self.lock);
                       for (const auto& [slot, request] : self.showThrottle.takeWaiting()) {
                         ZAR_LOG(DeridUzuvizLog, Info, "Timed show throttle call to ZarRoomShowSelected, gen %u", slot);
                         askForSlot(self, {slot, true, request});
                       }
                     }));
}

void onSinkConfigChanged(DarodRoom& room, const ZarVideoSinkConfiguration& configuration) {
  if (configuration.sink.number) return showSlot(room, *configuration.sink.number, configuration);
  if (const auto source = std::static_pointer_cast<ZarRemoteSource>(configuration.owner.lock()))
    showStatic(room, *source, configuration);
}

void limitSlots(DarodRoom& room) {
  std::unique_lock guard(room.lock);
  const std::uint32_t limit = room.isLowBw ? 0 : room.constrainedVideoSources;
  const auto renderer = room.dynamicRenderer;
  guard.unlock();
  if (renderer) DarodLocalRendererChangeSettings(*renderer, [&](auto& settings) { settings.dynamicSlotCount = limit; });
}

void limitVideoSources(DarodRoom& room) {
  std::unique_lock guard(room.lock);
  const std::uint32_t most = room.maxVideoSources;
  // Without a view, the application chooses whose pictures it shows. Silent cameras may then stand behind many speakers
  // who have none.
  const std::size_t mostSelected = room.dynamicRenderer ? most : std::numeric_limits<std::size_t>::max();
  guard.unlock();
  ZarRoomSetSelectionLimit(*room.media, mostSelected);
  ZarResourceManagerSetMaxSinkCount(*room.resourceManager(), most);
  limitSlots(room);
}

void onSinkCountChanged(DarodRoom& room, std::uint32_t count) {
  ZAR_LOG(DeridUzuvizLog, Info, "Sink count changed, now %u", count);
  {
    const std::lock_guard guard(room.lock);
    room.constrainedVideoSources = std::min(count, room.maxVideoSources);
    if (!room.isLowBw) room.report(room.listener, &DarodRoomEvents::onMaxRemoteSourcesChanged, count);
  }
  limitSlots(room);
}

void limitAudioSources(DarodRoom& room) {
  const std::uint32_t count = room.isLowBw ? room.settings.lowBandwidth.audioStreams : kMaxAudioSources;
  ZAR_LOG(DeridUzuvizLog, Info, "DarodRoomSetMaxAudioSources %p %s to %u", static_cast<void*>(&room),
          room.membership->roomKey().c_str(), count);
  ZarRoomSetMaxAudioSources(*room.media, count);
}

void setLowBw(DarodRoom& room, bool low) {
  room.isLowBw = low;
  const std::uint32_t pictures = DarodEndpointOnDisableVideoOnLowBw(*room.endpoint, low);
  for (const auto& renderer : DarodAttachmentsGetRenderers(*room.attachments)) {
    DarodLocalRendererChangeSettings(*renderer, [&](auto& settings) {
      settings.maxStreams = pictures + 1;  // the preview stays
      settings.dynamicSlotCount = pictures;
    });
  }
  limitAudioSources(room);
}

void sampleBandwidthSoon(DarodRoom& room) {
  room.lowBwTimer.set(kLowBwPeriod, ZarWhileAlive(room.shared_from_this(), [](DarodRoom& self) {
                        const auto reading =
                            ZarClientMediaSessionGetEstimatedReceiveBandwidth(ZarRoomGetMediaSession(*self.media));
                        if (reading && DarodRoomLowBwMonitorSample(*self.lowBwMonitor, *reading, self.clock->now()))
                          return setLowBw(self, true);
                        sampleBandwidthSoon(self);
                      }));
}

void onRemoteSourcesCounted(DarodRoom& room, std::size_t count) {
  if (!room.lowBwMonitor) return;
  if (!DarodRoomLowBwMonitorRemoteSources(*room.lowBwMonitor, count, room.clock->now())) return;
  setLowBw(room, false);
  sampleBandwidthSoon(room);
}

}  // namespace

void DarodRoom::selectionChanged(const DarodSelectedDevices& selection) {
  std::shared_ptr<DarodLocalRenderer> view;
  for (const auto& selected : selection)
    if (auto renderer = DarodDeviceAs<DarodLocalRenderer>(selected.device)) view = std::move(renderer);
  // The order matters: a view asks its room for pictures as soon as it has sources, and must have its participants
  // before it hears who is selected.
  const bool isOther = !isClosed() && DarodRoomSetDynamicLocalRenderer(*this, view);
  DarodAttachmentsSetSelection(*attachments, selection);
  if (!isOther) return;
  const ZarNotifier::Lock guard(outbox, lock);
  inOrder(*this, [](DarodRoom& self) { recomputeDynamicSources(self, true); });
}

void DarodRoom::updateStaticSourceCount(bool increment) {
  const std::lock_guard guard(lock);
  if (increment) {
    ++staticSources;
  } else if (staticSources > 0) {
    --staticSources;
  }
}

void DarodRoom::updateDynamicSources() {
  const ZarNotifier::Lock guard(outbox, lock);
  inOrder(*this, [](DarodRoom& self) { recomputeDynamicSources(self, false); });
}

void DarodRoom::showSlotWithoutParameters(std::uint32_t slot) {
  ZAR_LOG(DeridUzuvizLog, Info, "ZarRoomShowSelected with no parameter for gen %u", slot);
  const ZarNotifier::Lock guard(outbox, lock);
  if (showThrottle.admit(slot, std::nullopt)) askForSlot(*this, {slot, true});
}

void DarodRoom::hideSlot(std::uint32_t slot) {
  const ZarNotifier::Lock guard(outbox, lock);
  showThrottle.forget(slot);
  askForSlot(*this, {slot, false});
}

void DarodRoom::updateGenerationStats(std::uint32_t slot, bool enabled) {
  const std::lock_guard guard(lock);
  if (slot < generationStats.size()) generationStats[slot].enabled = enabled;
}

void DarodRoom::remoteVideoSourcesCounted(std::size_t count) {
  DarodOnWorker(shared_from_this(), onRemoteSourcesCounted)(count);
}

void DarodRoomWireVideo(const std::shared_ptr<DarodRoom>& room, ZarRoomCallbacks& callbacks) {
  callbacks.selectionChanged = ZarWhileAlive(room, onSelectionChanged);
  callbacks.loudestParticipantChanged = ZarWhileAlive(room, onLoudestChanged);
  callbacks.resources.sinkConfig = ZarWhileAlive(room, onSinkConfigChanged);
  callbacks.resources.sinkCount = DarodOnWorker(room, onSinkCountChanged);
}

bool DarodRoomSetDynamicLocalRenderer(DarodRoom& room, const std::shared_ptr<DarodLocalRenderer>& renderer) {
  if (room.state <= DarodRoomState::Created) {
    const bool hasTiles = !renderer || DarodLocalRendererGetSettings(*renderer).showAudioTiles;
    room.membership->setGhostMode(hasTiles ? kGhostModeGen : kGhostModeNoSel);
  }
  const std::uint32_t capacity = DarodEndpointGetViewCapacity(*room.endpoint);
  std::unique_lock guard(room.lock);
  if (room.dynamicRenderer == renderer) return false;
  const auto before = std::exchange(room.dynamicRenderer, renderer);
  const auto slots = static_cast<std::uint32_t>(room.shownParticipants.size());
  if (renderer) {
    // The resource manager reports only changes, so its last limit still holds.
    const bool isConstrained = room.constrainedVideoSources < room.maxVideoSources;
    room.constrainedVideoSources = isConstrained ? std::min(room.constrainedVideoSources, capacity) : capacity;
    room.maxVideoSources = capacity;
  }
  guard.unlock();
  ZAR_LOG(DeridUzuvizLog, Info, "DarodRoomSetDynamicLocalRenderer %p %s to %s", static_cast<void*>(&room),
          room.membership->roomKey().c_str(), renderer ? DarodLocalRendererGetId(*renderer).c_str() : "NULL");
  if (before) {
    // Release the old view's slots now. Later, the new view may be using slots of the same numbers.
    for (std::uint32_t slot = 0; slot < slots; ++slot)
      DarodLocalRendererImplProcessDynamicChange(*before, slot, 0, 0, std::chrono::nanoseconds::max(), false);
    DarodLocalRendererSetDynamicRoom(*before, {});
  }
  if (!renderer) return true;
  DarodLocalRendererSetDynamicRoom(*renderer, room.weak_from_this());
  DarodOnWorker(room.shared_from_this(), [](DarodRoom& self) {
    if (self.state == DarodRoomState::MediaEnabled) limitVideoSources(self);  // else done when the media is enabled
  })();
  return true;
}

void DarodRoomApplySourceLimits(DarodRoom& room) {
  {
    const std::lock_guard guard(room.lock);
    room.showThrottle = DarodRoomShowThrottle(room.showThrottle.kind());  // new media, which knows no earlier requests
  }
  limitAudioSources(room);
  limitVideoSources(room);
}

void DarodRoomSetShowThrottle(DarodRoom& room, DarodRoomShowThrottle::Kind kind) {
  room.showTimer.clear();
  if (kind == DarodRoomShowThrottle::Kind::Timed) showWaitingSoon(room);
  const std::lock_guard guard(room.lock);
  room.showThrottle = DarodRoomShowThrottle(kind);
}

void DarodRoomConfigureLowBw(DarodRoom& room) {
  if (!room.settings.lowBandwidth.enabled) return DarodRoomStopLowBw(room);
  room.lowBwMonitor = DarodRoomLowBwMonitorStart(room.settings.lowBandwidth);
  sampleBandwidthSoon(room);
}

void DarodRoomStopLowBw(DarodRoom& room) {
  if (!room.lowBwMonitor) return;
  ZAR_LOG(DeridUzuvizLog, Info, "about to stop low bw monitor");
  room.lowBwMonitor.reset();
  room.lowBwTimer.clear();
  if (room.isLowBw) setLowBw(room, false);
}
