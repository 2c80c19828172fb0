#include "zar/deriduzuviz/view/windowedrenderer.h"

#include <atomic>
#include <cmath>
#include <map>
#include <mutex>

#include "base/zartask/whilealive.h"
#include "platform/window/window.h"
#include "zar/deriduzuviz/devices/camera.h"
#include "zar/deriduzuviz/devices/shares.h"
#include "zar/deriduzuviz/log.h"
#include "zar/deriduzuviz/participants/remotevideo.h"
#include "zar/deriduzuviz/view/gestures.h"
#include "zar/deriduzuviz/virtualvideosource.h"

namespace {

using namespace std::chrono_literals;
using TileParticipant = std::shared_ptr<ZarConferenceTilesParticipant>;

constexpr std::chrono::nanoseconds kFrameInterval = 1'000'000'000ns / 30;
constexpr double kUsualDpi = 96;  // of a desktop whose points are pixels

struct Identity {
  std::string id = kDarodLocalParticipantId, name{}, initials{};
  bool isRecording = false, isHidden = false, isSelectable = false, isRemote = false;
};

Identity identityOf(const DarodParticipant& participant) {
  return {DarodParticipantGetId(participant),       DarodParticipantGetName(participant),
          DarodParticipantGetInitials(participant), DarodParticipantIsRecording(participant),
          DarodParticipantIsHidden(participant),    DarodParticipantIsSelectable(participant),
          !DarodParticipantIsLocal(participant)};
}

Identity identityOf(const DarodDevice& local) {
  if (const auto camera = DarodDeviceAs<DarodLocalCamera>(local))
    return {.name = DarodLocalCameraGetPreviewLabel(*camera)};
  if (const auto window = DarodDeviceAs<DarodLocalWindowShare>(local))
    return {.name = DarodLocalWindowShareGetPreviewLabel(*window)};
  return {.name = DarodDeviceGetName(local)};
}

bool isCamera(const DarodDevice& device) {
  if (const auto source = DarodDeviceAs<DarodVirtualVideoSource>(device))
    return DarodVirtualVideoSourceGetType(*source) == DarodVirtualVideoSourceType::Camera;
  return DarodDeviceAs<DarodLocalCamera>(device) || DarodDeviceAs<DarodRemoteCamera>(device);
}

DarodStreamWish wishOf(const ZarTileShowing& showing) {
  constexpr DarodShowMode kModes[] = {DarodShowMode::Off, DarodShowMode::Static, DarodShowMode::Dynamic};
  const DarodShowMode mode = kModes[static_cast<int>(showing.state)];
  if (!showing.size) return {mode};
  return {mode, showing.size->width, showing.size->height, kFrameInterval};
}

/// A participant is in the tiles for as long as the renderer knows it or shows one of its streams.
struct Member {
  Member(ZarConferenceTiles& tiles, const Identity& identity)
      : id(identity.id), participant(ZarConferenceTilesCreateParticipant(tiles, identity.name, identity.isRemote)) {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalRendererParticipantConstruct %p", static_cast<void*>(this));
    ZarConferenceTilesParticipantSetIndicator(*participant, identity.isRecording);
    ZarConferenceTilesParticipantSetHidden(*participant, identity.isHidden);
    ZarConferenceTilesParticipantSetSelectable(*participant, identity.isSelectable);
    ZarConferenceTilesParticipantSetStatus(*participant, identity.initials);
  }

  ~Member() {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalRendererParticipantDestruct %p", static_cast<void*>(this));
    ZarConferenceTilesParticipantDestroy(*participant);
  }

  const std::string id;
  const TileParticipant participant;
};

/// A stream in the tiles. It is their stream's user data.
struct Shown {
  ZarTileCameraControl control() const {
    using enum ZarTileCameraControl::Way;
    DarodCameraControlCapabilities can;
    if (const auto camera = localCamera.lock()) {
      can = DarodLocalCameraGetControlCapabilities(*camera);
    } else if (const auto camera = remoteCamera.lock()) {
      can = DarodRemoteCameraGetControlCapabilities(*camera);
    } else {
      return {};
    }
    return {can.panTiltHasContinuousMove ? Continuous : Steps, can.zooomHasContinuousMove ? Continuous : Steps};
  }

  const std::shared_ptr<DarodLocalRendererStream> stream;
  const std::shared_ptr<Member> member;
  const std::weak_ptr<DarodLocalCamera> localCamera;
  const std::weak_ptr<DarodRemoteCamera> remoteCamera;
  DarodCameraGestures gestures;
  std::shared_ptr<ZarConferenceTilesStream> tileStream{};  ///< set before any other thread reads it
};

std::shared_ptr<Shown> shownOf(const ZarConferenceTilesStream& stream) {
  return std::static_pointer_cast<Shown>(ZarConferenceTilesStreamGetUserData(stream));
}

class TilesWindow final : public DarodRendererWindow, public std::enable_shared_from_this<TilesWindow> {
 public:
  explicit TilesWindow(std::shared_ptr<ovra5::Clock> clock) : clock_(std::move(clock)) {}

  /// Null when the window can't be made.
  std::shared_ptr<DarodLocalRenderer> open(const DarodWindowedRendererSetup& setup);

  bool addStream(const std::shared_ptr<DarodLocalRendererStream>& stream,
                 const std::shared_ptr<DarodParticipant>& participant, const DarodDevice& device) override;
  void removeStream(Stream stream) override;
  void showFrame(Stream stream, const ZarVideoFrame& frame) override;
  void setLabel(Stream stream, const std::string& label, bool isStreamLabel) override;
  void setDelay(Stream stream, DarodDelayWindow window) override;
  void setCameraControl(Stream stream, bool show, DarodCameraControlHandler handler) override;

  void addParticipant(const DarodParticipant& participant) override { memberFor(identityOf(participant)); }
  void removeParticipant(const std::string& participantId) override { take(members_, participantId); }
  bool setAudioLevel(const std::string& participantId, std::int32_t level, bool speaking) override;
  void setSelectedParticipants(const DarodParticipants& participants) override;

  void apply(const DarodRendererSettings& settings) override;
  void disable() override;
  void fillStats(DarodLocalRendererStats& stats) const override;

 private:
  std::shared_ptr<Shown> find(Stream stream) const {
    const std::lock_guard guard(lock_);
    const auto found = shown_.find(&stream);
    return found == shown_.end() ? nullptr : found->second;
  }

  /// Removes the entry and returns it, so that it is destroyed without the lock.
  template <class Map>
  typename Map::mapped_type take(Map& map, const typename Map::key_type& key) {
    const std::lock_guard guard(lock_);
    auto node = map.extract(key);
    return node ? std::move(node.mapped()) : nullptr;
  }

  /// A callback that does nothing once this has gone.
  auto weakly(auto member) { return ZarWhileAlive(weak_from_this(), member); }

  template <class Event>
  Event inPoints(Event event) const {
    event.x = static_cast<int>(event.x / scale_);
    event.y = static_cast<int>(event.y / scale_);
    return event;
  }

  bool isStopped() const { return isPaused_ || !hasRoom_; }
  std::shared_ptr<Member> findMember(const std::string& id) const;
  std::shared_ptr<Member> memberFor(const Identity& identity);
  void onUpdate(const ZarConferenceTilesUpdateBatch& batch);
  void onWindowEvent(const ZarWindowEvent& event);
  std::optional<ZarScene> onFrame();

  // These never change once it is open.
  const std::shared_ptr<ovra5::Clock> clock_;
  std::shared_ptr<ZarConferenceTiles> tiles_;
  std::shared_ptr<ZarConferenceTilesView> view_;
  std::weak_ptr<DarodLocalRenderer> renderer_;

  std::optional<DarodRendererSettings> settings_;  ///< `apply`'s
  double scale_ = 1;                               ///< the window thread's
  std::atomic<bool> isPaused_ = true, hasRoom_ = false;

  mutable std::mutex lock_;
  std::map<std::string, std::shared_ptr<Member>> members_;
  std::map<const DarodLocalRendererStream*, std::shared_ptr<Shown>> shown_;
  DarodLocalRendererStats drawn_;  ///< the size, and what is counted of the frames
  std::optional<ovra5::Clock::Time> lastFrame_;
  std::unique_ptr<ZarWindow> window_;
};

std::shared_ptr<DarodLocalRenderer> TilesWindow::open(const DarodWindowedRendererSetup& setup) {
  const auto onControl = [](ZarConferenceTilesStream& stream, ZarCameraGesture gesture, ZarCameraVector vector) {
    if (const auto shown = shownOf(stream)) shown->gestures.take(gesture, vector);
  };
  tiles_ = ZarConferenceTilesConstructEx({.clock = clock_,
                                          .horizontalCropPercent = setup.horizontalCropPercent,
                                          .verticalCropPercent = setup.verticalCropPercent,
                                          .remoteChangesNotUrgent = true,
                                          .hasLargeCameraControls = setup.hasLargeCameraControls,
                                          .onUpdate = weakly(&TilesWindow::onUpdate),
                                          .onControl = onControl});
  view_ = ZarConferenceTilesCreateView(*tiles_);
  ZarConferenceTilesViewSetZoomable(*view_, setup.isZoomable);
  ZarConferenceTilesShowContentAlways(*tiles_, true);
  ZarConferenceTilesSetBorderStyle(*tiles_, ZarTileBorderStyle::None);
  ZarConferenceTilesShowStatusBar(*tiles_, false);
  ZarConferenceTilesShowButtonBar(*tiles_, false);
  ZarConferenceTilesSetAnimationSpeed_(*tiles_, 0.5);

  auto renderer = DarodLocalRendererConstructWindowed(shared_from_this());
  renderer_ = renderer;
  window_ = ZarWindow::open({.parent = setup.viewId,
                             .frameInterval = kFrameInterval,
                             .onEvent = weakly(&TilesWindow::onWindowEvent),
                             .onFrame = weakly(&TilesWindow::onFrame)});
  return window_ ? renderer : nullptr;
}

// ---- the window's thread

void TilesWindow::onWindowEvent(const ZarWindowEvent& event) {
  if (const auto* mouse = std::get_if<ZarMouseEvent>(&event))
    return ZarConferenceTilesViewMouseEvent(*view_, inPoints(*mouse));
  if (const auto* touch = std::get_if<ZarTouchEvent>(&event))
    return ZarConferenceTilesViewTouchEvent(*view_, inPoints(*touch));
  const auto* const resized = std::get_if<ZarWindowResized>(&event);
  constexpr int kSizeEvent = 0, kGoneEvent = 15;
  ZAR_LOG(DeridUzuvizLog, Info, "event:%d, stopped:%d, paused:%d", resized ? kSizeEvent : kGoneEvent, isStopped(),
          isPaused_.load());
  hasRoom_ = resized != nullptr;
  if (!resized) return ZarConferenceTilesViewSetEnabled(*view_, false);

  const auto [width, height] = resized->size;
  scale_ = resized->scale;
  const auto pointsOf = [this](std::uint32_t pixels) { return static_cast<int>(std::ceil(pixels / scale_)); };
  ZarConferenceTilesViewSetScale(*view_, scale_);
  ZarConferenceTilesViewSetDpi(*view_, kUsualDpi * scale_);
  ZarConferenceTilesViewSetRect(*view_, {0, 0, pointsOf(width), pointsOf(height)}, {}, true);
  const std::lock_guard guard(lock_);
  drawn_.width = width;
  drawn_.height = height;
}

std::optional<ZarScene> TilesWindow::onFrame() {
  if (isStopped()) return std::nullopt;
  ZarScene scene = ZarConferenceTilesViewDrawFrame(*view_);
  const auto now = clock_->now();
  const std::lock_guard guard(lock_);
  if (const auto before = std::exchange(lastFrame_, now)) drawn_.frameIntervalMeasured = (now - *before) / 1ns;
  ++drawn_.totalFrames;
  drawn_.totalPixels += scene.size.width * scene.size.height;
  return scene;
}

// ---- the tiles' thread

void TilesWindow::onUpdate(const ZarConferenceTilesUpdateBatch& batch) {
  for (const auto& [stream, showing] : batch.streams) {
    const auto shown = shownOf(*stream);
    if (!shown) continue;
    const DarodStreamWish before = DarodLocalRendererStreamGetWish(*shown->stream), wish = wishOf(showing);
    if (wish.width != before.width || wish.height != before.height)
      DarodLocalRendererStreamSetWish(*shown->stream, wish);
  }
  const auto renderer = renderer_.lock();
  if (!renderer) return;
  for (const auto& [slot, showing] : batch.slots) {
    const DarodStreamWish wish = wishOf(showing);
    DarodLocalRendererImplProcessDynamicChange(*renderer, slot, wish.width, wish.height, wish.frameInterval,
                                               wish.mode != DarodShowMode::Off);
  }
}

// ---- participants

/// Searches the streams too: a participant who was removed with one stream stays in the tiles while there is another.
std::shared_ptr<Member> TilesWindow::findMember(const std::string& id) const {
  const std::lock_guard guard(lock_);
  if (const auto known = members_.find(id); known != members_.end()) return known->second;
  for (const auto& [stream, shown] : shown_)
    if (shown->member->id == id) return shown->member;
  return nullptr;
}

std::shared_ptr<Member> TilesWindow::memberFor(const Identity& identity) {
  const auto text = [](bool flag) { return flag ? "true" : "false"; };
  ZAR_LOG(DeridUzuvizLog, Info,
          "DarodLocalRendererAddParticipant, participant name : %s, participant id : %s, participant initial : %s, "
          "isRecorder : %s, isHidden : %s, isSelectable : %s, isRemote : %s",
          identity.name.c_str(), identity.id.c_str(), identity.initials.c_str(), text(identity.isRecording),
          text(identity.isHidden), text(identity.isSelectable), text(identity.isRemote));
  auto member = findMember(identity.id);
  if (!member) member = std::make_shared<Member>(*tiles_, identity);
  const std::lock_guard guard(lock_);
  return members_.try_emplace(identity.id, member).first->second;  // another thread may have added it meanwhile
}

bool TilesWindow::setAudioLevel(const std::string& participantId, std::int32_t level, bool speaking) {
  const auto member = findMember(participantId);
  if (member) ZarConferenceTilesParticipantAudioActivity(*member->participant, 0, level, speaking);
  return member != nullptr;
}

void TilesWindow::setSelectedParticipants(const DarodParticipants& participants) {
  std::vector<TileParticipant> preference;
  for (const auto& participant : participants) {
    const std::string name = DarodParticipantGetName(*participant);
    if (const auto member = findMember(DarodParticipantGetId(*participant))) {
      ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalRendererSelectedParticipantsChanged generation %zu: %s",
              preference.size(), name.c_str());
      preference.push_back(member->participant);
    } else {
      ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalRendererSelectedParticipantsChanged Participant %s not registered",
              name.c_str());
    }
  }
  ZarConferenceTilesSetPreference(*tiles_, preference);
}

// ---- streams

bool TilesWindow::addStream(const std::shared_ptr<DarodLocalRendererStream>& stream,
                            const std::shared_ptr<DarodParticipant>& participant, const DarodDevice& device) {
  const Identity identity = participant ? identityOf(*participant) : identityOf(device);
  const bool isFeatured = identity.isRemote && DarodLocalRendererStreamGetWish(*stream).mode == DarodShowMode::Static;
  const std::shared_ptr<Shown> shown(new Shown{stream,
                                               memberFor(identity),
                                               DarodDeviceAs<DarodLocalCamera>(device),
                                               DarodDeviceAs<DarodRemoteCamera>(device),
                                               {clock_, identity.isRemote}});
  shown->tileStream = ZarConferenceTilesParticipantCreateStream(
      *shown->member->participant, identity.name, isCamera(device) ? ZarTileSource::Camera : ZarTileSource::Content,
      shown);
  ZAR_LOG(DeridUzuvizLog, Info,
          "DarodLocalRendererStreamCreateConferenceSceneStream %s Handle - %p, css - %p, isPaused:%d, isStopped:%d",
          DarodLocalRendererStreamGetName(*stream).c_str(), static_cast<void*>(stream.get()),
          static_cast<void*>(shown->tileStream.get()), isPaused_.load(), isStopped());
  ZarConferenceTilesStreamSetControlsShown(*shown->tileStream, false);
  // One's own picture is to look like that in a mirror.
  if (const auto camera = shown->localCamera.lock();
      camera && DarodLocalCameraGetPosition(*camera) == ZarCameraPosition::Front)
    ZarConferenceTilesStreamSetImageFlags(*shown->tileStream, kZarTileImageMirrored);
  if (isFeatured) ZarConferenceTilesStreamSetFeatured(*shown->tileStream, true);
  const std::lock_guard guard(lock_);
  shown_.emplace(stream.get(), shown);
  return true;
}

void TilesWindow::removeStream(Stream stream) {
  const auto shown = take(shown_, &stream);
  if (!shown) return;
  ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalRendererStreamDestroyConferenceSceneStream Handle - %p, css - %p",
          static_cast<const void*>(&stream), static_cast<void*>(shown->tileStream.get()));
  ZarConferenceTilesStreamDestroy(*shown->tileStream);
}

void TilesWindow::showFrame(Stream stream, const ZarVideoFrame& frame) {
  if (const auto shown = find(stream)) ZarConferenceTilesStreamSetFrame(*shown->tileStream, frame);
}

void TilesWindow::setLabel(Stream stream, const std::string& label, bool isStreamLabel) {
  const auto shown = find(stream);
  if (!shown) return;
  isStreamLabel ? ZarConferenceTilesStreamSetName(*shown->tileStream, label)
                : ZarConferenceTilesParticipantSetName(*shown->member->participant, label);
}

void TilesWindow::setDelay(Stream stream, DarodDelayWindow window) {
  if (const auto shown = find(stream))
    ZarConferenceTilesStreamSetImageValues(*shown->tileStream, window.minimum, window.maximum);
}

void TilesWindow::setCameraControl(Stream stream, bool show, DarodCameraControlHandler handler) {
  const auto shown = find(stream);
  if (!shown) return;
  shown->gestures.setHandler(std::move(handler));
  ZarConferenceTilesStreamSetControl(*shown->tileStream, show ? shown->control() : ZarTileCameraControl{});
}

// ---- settings

/// Only what has changed, since most of it lays out the tiles anew.
void TilesWindow::apply(const DarodRendererSettings& settings) {
  using Settings = DarodRendererSettings;
  const auto before = std::exchange(settings_, settings);
  const auto changed = [&](auto Settings::*member) { return !before || (*before).*member != settings.*member; };
  if (changed(&Settings::dynamicSlotCount)) {
    ZarConferenceTilesSetMaxSlots(*tiles_, settings.dynamicSlotCount);
    ZarConferenceTilesSetMaxRemotes(*tiles_, settings.dynamicSlotCount);
  }
  if (settings.maxStreams) ZarConferenceTilesViewSetCapacity(*view_, *settings.maxStreams);
  if (changed(&Settings::maxCropping) && settings.maxCropping)
    ZarConferenceTilesSetCrop(*tiles_, *settings.maxCropping, *settings.maxCropping);
  if (changed(&Settings::numPreferred)) ZarConferenceTilesSetFeaturedCount(*tiles_, settings.numPreferred);
  ZarConferenceTilesSetRotation(*tiles_, static_cast<ZarTileRotation>(settings.orientation));
  if (changed(&Settings::showDebugStats)) {
    ZarConferenceTilesShowVideoStats(*tiles_, settings.showDebugStats);
    ZarConferenceTilesShowBufferStats(*tiles_, settings.showDebugStats);
  }
  if (changed(&Settings::showAudioMeters)) ZarConferenceTilesShowAudioMeters(*tiles_, settings.showAudioMeters);
  if (changed(&Settings::picture))
    ZarConferenceTilesSetPicture(*tiles_, settings.picture ? std::optional(*settings.picture) : std::nullopt);
  isPaused_ = settings.paused;
}

void TilesWindow::disable() {
  std::unique_lock guard(lock_);
  auto window = std::move(window_);
  guard.unlock();
  window.reset();
  ZarConferenceTilesViewSetEnabled(*view_, false);
}

void TilesWindow::fillStats(DarodLocalRendererStats& stats) const {
  const std::lock_guard guard(lock_);
  stats.width = drawn_.width;
  stats.height = drawn_.height;
  stats.frameIntervalMeasured = drawn_.frameIntervalMeasured;
  stats.totalFrames = drawn_.totalFrames;
  stats.totalPixels = drawn_.totalPixels;
}

}  // namespace

std::shared_ptr<DarodLocalRenderer> DarodLocalRendererGetFromBrowser(const DarodWindowedRendererSetup& setup) {
  auto renderer = setup.viewId != 0 ? std::make_shared<TilesWindow>(setup.clock)->open(setup) : nullptr;
  if (!renderer) ZAR_LOG(DeridUzuvizLog, Error, "DarodLocalRendererConstruct Failed to construct Scene");
  return renderer;
}
