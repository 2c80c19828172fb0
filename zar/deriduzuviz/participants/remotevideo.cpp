#include "zar/deriduzuviz/participants/remotevideo.h"

#include <utility>

#include "zar/client/resourcemanager/resourcemanager.h"
#include "zar/deriduzuviz/log.h"
#include "zar/deriduzuviz/participants/counter.h"
#include "zar/deriduzuviz/participants/remotedevice_impl.h"
#include "zar/records/media/framerate.h"
#include "zar/xmpp/fecc.xsd.h"

namespace {

using Request = DarodShowPlan::Request;
using Stream = std::shared_ptr<DarodLocalRendererStream>;

struct Kind {
  const char* name;
  bool isCamera;        ///< it can be shown dynamically, and is kept in step with the sound
  Request whenRemoved;  ///< from its last renderer: a camera is left to the meeting's selection
  char removalMark;
  DarodDevice (*asDevice)(const std::shared_ptr<DarodRemoteVideo>&);
};

long long millisecondsOf(std::chrono::nanoseconds time) {
  return std::max<long long>(std::chrono::duration_cast<std::chrono::milliseconds>(time).count(), 0);
}

}  // namespace

struct DarodRemoteVideo : DarodRemoteDevice, std::enable_shared_from_this<DarodRemoteVideo> {
  DarodRemoteVideo(const Kind& kind, DarodRemoteDeviceSetup setup) : DarodRemoteDevice(std::move(setup)), kind(kind) {
    ZAR_LOG(DeridUzuvizLog, Info, "%sConstruct %s", kind.name, label.c_str());
  }

  ~DarodRemoteVideo() {
    ZAR_LOG(DeridUzuvizLog, Info, "%sDestruct %s", kind.name, label.c_str());
    for (const auto& stream : *streams) DarodLocalVideoStreamOf(*stream).stop();
  }

  DarodStreamList<DarodLocalRendererStream> presentStreams() const {
    const std::lock_guard guard(lock);
    return streams;
  }

  // The two below need the lock.

  Stream streamIn(const DarodLocalRenderer& renderer) const {
    for (const auto& stream : *streams)
      if (DarodLocalRendererStreamBelongsTo(*stream, renderer)) return stream;
    return nullptr;
  }

  void reconsider(Request whenOff) {
    if (!source) return;
    std::vector<DarodStreamWish> wishes;
    for (const auto& stream : *streams) wishes.push_back(DarodLocalRendererStreamGetWish(*stream));
    const auto before = std::exchange(wanted, DarodStreamWishesCombine(wishes));
    if (wanted == before) return;
    if (streams->empty()) shown = {};
    requests.post(
        [self = shared_from_this(), source = source, now = wanted, modeChanged = wanted.mode != before.mode,
         plan = DarodShowPlanFor(before, wanted, whenOff)] { self->carryOut(plan, now, modeChanged, source); });
  }

  void carryOut(const DarodShowPlan& plan, const DarodStreamWish& now, bool modeChanged,
                const std::shared_ptr<ZarRemoteSource>& from) const {
    const auto room = owner.lock();
    if (room && plan.staticCountChange != 0) room->updateStaticSourceCount(plan.staticCountChange > 0);
    if (plan.request == Request::Show) {
      ZAR_LOG(DeridUzuvizLog, Debug, "SinkConfigChanged show static %s without parameters", label.c_str());
    } else if (plan.request != Request::None && now.mode == DarodShowMode::Dynamic) {
      ZAR_LOG(DeridUzuvizLog, Debug, "SinkConfigChanged hide static %s and show auto", label.c_str());
    } else if (plan.request != Request::None) {
      ZAR_LOG(DeridUzuvizLog, Info, "%sHide %s", kind.name, label.c_str());
    }
    // Remove the sink from the resource manager before hiding the source: a late `sinkConfig` would show it again.
    const auto manager =
        room && plan.constraints != DarodShowPlan::Constraints::Keep ? room->resourceManager() : nullptr;
    if (manager && plan.constraints == DarodShowPlan::Constraints::Remove)
      ZarResourceManagerRemoveVideoSinkConstraints(*manager, {id});
    DarodRemoteSourceRequest(*from, plan.request);
    if (manager && plan.constraints == DarodShowPlan::Constraints::Set) {
      ZAR_LOG(DeridUzuvizLog, Info,
              "SinkConfigChanged show static %s widthMax: %u heightMax: %u fpsMax: %u before resource manager",
              label.c_str(), now.width, now.height, ZarFrameRateOf(now.frameInterval));
      auto sink = DarodVideoSinkConstraintsConstruct({id}, now.width, now.height, now.frameInterval, kind.isCamera);
      sink.owner = from;
      ZarResourceManagerUpdateVideoSinkConstraints(*manager, std::move(sink));
    }
    // Also after a removal: the remaining sinks then share the decoding budget anew.
    if (manager) ZarResourceManagerProcessVideoSinkConstraintsAfterRenderingUpdate(*manager);
    if (room && kind.isCamera && modeChanged) room->updateDynamicSources();
  }

  void offerControls() {
    std::unique_lock guard(lock);
    const bool show = showsControls && controls.canMove();
    const auto all = streams;
    guard.unlock();
    for (const auto& stream : *all) {
      DarodLocalVideoStreamOf(*stream).setCameraControl(show, [weak = weak_from_this()](const auto& commands) {
        if (const auto self = weak.lock()) self->steer(commands);
      });
    }
  }

  void steer(ZarXmppFeccCommands commands) const {
    std::unique_lock guard(lock);
    const auto to = source;
    commands.source = controlId;
    guard.unlock();
    if (to && !commands.commands.empty()) ZarRemoteSourceControlCamera(*to, commands);
  }

  const Kind& kind;
  DarodStreamList<DarodLocalRendererStream> streams = DarodStreamListOf<DarodLocalRendererStream>();
  DarodStreamWish wanted;
  DarodShowParams shown;

  // Only a camera's.
  DarodCameraControlCapabilities controls;
  std::string controlId;
  bool showsControls = false;
  std::int32_t videoDeltaFromAudioMs = kDarodUnknownMs;
};

struct DarodRemoteCamera : DarodRemoteVideo {
  using DarodRemoteVideo::DarodRemoteVideo;
};
struct DarodRemoteWindowShare : DarodRemoteVideo {
  using DarodRemoteVideo::DarodRemoteVideo;
};

namespace {

template <class Device>
DarodDevice asDevice(const std::shared_ptr<DarodRemoteVideo>& video) {
  return std::static_pointer_cast<Device>(video);
}

constexpr Kind kCamera{"DarodRemoteCamera", true, Request::Stop, '>', asDevice<DarodRemoteCamera>};
constexpr Kind kShare{"DarodRemoteWindowShare", false, Request::Hide, '<', asDevice<DarodRemoteWindowShare>};

DarodCameraControlCapabilities controlsOf(const ZarCameraControlCapabilities& described) {
  const auto& parameters = described.parameters;
  auto panTilt = parameters.end();
  for (const char* name : {"pan-tilt", "pan", "tilt"})
    if (panTilt == parameters.end()) panTilt = parameters.find(name);
  const auto zoom = parameters.find("zoom");
  const auto has = [&](auto axis, const char* way) { return axis != parameters.end() && axis->second.contains(way); };
  return {has(panTilt, "fit"),   has(panTilt, "relative"), has(panTilt, "nudge"),         has(zoom, "fit"),
          has(zoom, "relative"), has(zoom, "nudge"),       parameters.contains("capture")};
}

void fillFromReceiver(DarodRemoteVideoSourceStats& stats, const ZarClientReceiverStatistics& received) {
  stats.width = received.width;
  stats.height = received.height;
  stats.fpsDecoderInput = received.frameRate;
  stats.fpsDecoded = received.decodedFrameRate;
  stats.fpsRendered = received.deliveredFrameRate;
  stats.codecFir = DarodCounterOf(received.intraRequestsSent);
  stats.codecNacks = DarodCounterOf(received.nackRequestsSent);
  stats.receiveNetworkPacketsLost = DarodCounterOf(received.packetsLost);
  stats.receiveNetworkPacketsConcealed = DarodCounterOf(received.framesConcealed);
  // Packets that were missing, but arrived before a NACK was sent for them.
  stats.receiveNetworkPacketsReordered =
      DarodCounterOf(received.newNackRequests - std::min(received.newNackRequests, received.nacksSent));
  stats.receiveNetworkBitRate = received.bitRate;
  stats.receiveNetworkRecoveredWithFec = DarodCounterOf(received.packetsRestored);
}

}  // namespace

std::shared_ptr<DarodRemoteCamera> DarodRemoteCameraConstruct(DarodRemoteDeviceSetup setup) {
  return std::make_shared<DarodRemoteCamera>(kCamera, std::move(setup));
}

std::shared_ptr<DarodRemoteWindowShare> DarodRemoteWindowShareConstruct(DarodRemoteDeviceSetup setup) {
  return std::make_shared<DarodRemoteWindowShare>(kShare, std::move(setup));
}

DarodRemoteVideo& DarodRemoteVideoOf(DarodRemoteCamera& camera) { return camera; }
DarodRemoteVideo& DarodRemoteVideoOf(DarodRemoteWindowShare& share) { return share; }

std::string DarodRemoteCameraGetId(const DarodRemoteCamera& camera) { return camera.id; }
std::string DarodRemoteCameraGetName(const DarodRemoteCamera& camera) { return camera.name; }
std::string DarodRemoteWindowShareGetId(const DarodRemoteWindowShare& window) { return window.id; }
std::string DarodRemoteWindowShareGetName(const DarodRemoteWindowShare& window) { return window.name; }
std::string DarodRemoteVideoGetLabel(const DarodRemoteVideo& video) { return video.label; }

bool DarodRemoteVideoAddToLocalRenderer(DarodRemoteVideo& video, const std::shared_ptr<DarodLocalRenderer>& renderer,
                                        bool isStatic) {
  if (const std::lock_guard guard(video.lock); !video.source || video.streamIn(*renderer)) return !!video.source;

  const auto mode = isStatic || !video.kind.isCamera ? DarodShowMode::Static : DarodShowMode::Dynamic;
  ZAR_LOG(DeridUzuvizLog, Info, "%sAddToLocalRenderer %s > %s%s", video.kind.name, video.label.c_str(),
          DarodLocalRendererGetName(*renderer).c_str(),
          !video.kind.isCamera ? ""
          : isStatic           ? ", Static"
                               : ", Dynamic");
  const auto stream =
      DarodLocalRendererAddStream(renderer, video.participant.lock(), video.kind.asDevice(video.shared_from_this()),
                                  mode, [weak = video.weak_from_this()] {
                                    const auto self = weak.lock();
                                    if (!self) return;
                                    const ZarNotifier::Lock guard(self->requests, self->lock);
                                    self->reconsider(Request::Hide);
                                  });
  if (!stream) return false;

  const ZarNotifier::Lock guard(video.requests, video.lock);
  // Another thread may have added the renderer or disabled the device meanwhile.
  if (!video.source || video.streamIn(*renderer)) {
    video.requests.post([stream] { DarodLocalVideoStreamOf(*stream).stop(); });
    return !!video.source;
  }
  DarodStreamListAdd(video.streams, stream);
  video.reconsider(Request::Hide);
  if (video.controls.canMove()) video.requests.post([self = video.shared_from_this()] { self->offerControls(); });
  return true;
}

void DarodRemoteVideoRemoveFromLocalRenderer(DarodRemoteVideo& video, const DarodLocalRenderer& renderer) {
  const ZarNotifier::Lock guard(video.requests, video.lock);
  const auto stream = video.streamIn(renderer);
  if (!stream) return;
  DarodStreamListRemove(video.streams, stream);
  video.requests.post([self = video.shared_from_this(), stream, from = DarodLocalRendererGetName(renderer)] {
    ZAR_LOG(DeridUzuvizLog, Info, "%sRemoveFromLocalRenderer %s %c %s", self->kind.name, self->label.c_str(),
            self->kind.removalMark, from.c_str());
    DarodLocalVideoStreamOf(*stream).stop();
  });
  video.reconsider(video.streams->empty() ? video.kind.whenRemoved : Request::Hide);
}

bool DarodRemoteVideoSetPositionInLocalRenderer(DarodRemoteVideo& video, const DarodLocalRenderer& renderer,
                                                std::uint32_t width, std::uint32_t height,
                                                std::chrono::nanoseconds frameInterval) {
  std::unique_lock guard(video.lock);
  const auto stream = video.streamIn(renderer);
  guard.unlock();
  const auto name = DarodLocalRendererGetName(renderer);
  if (!stream) {
    ZAR_LOG(DeridUzuvizLog, Warning, "%sSetPositionInLocalRenderer Unable to find stream for %s > %s", video.kind.name,
            video.label.c_str(), name.c_str());
    return false;
  }
  ZAR_LOG(DeridUzuvizLog, Info, "%sSetPositionInLocalRenderer %s > %s", video.kind.name, video.label.c_str(),
          name.c_str());
  return DarodLocalVideoStreamOf(*stream).setPosition(0, 0, width, height, frameInterval);
}

void DarodRemoteVideoAddFrame(DarodRemoteVideo& video, const ZarVideoFrame& frame) {
  const auto now = video.clock->now();
  std::unique_lock guard(video.lock);
  video.lastFrame = {frame.times.timestamp, now};
  const auto streams = video.streams;
  guard.unlock();
  for (const auto& stream : *streams) DarodLocalVideoStreamOf(*stream).onFrame(frame);
}

void DarodRemoteVideoUpdateDebugShowParams(DarodRemoteVideo& video, const DarodShowParams& params) {
  const std::lock_guard guard(video.lock);
  video.shown = params;
}

bool DarodRemoteVideoDisable(DarodRemoteVideo& video) {
  std::shared_ptr<ZarRemoteSource> released;
  const ZarNotifier::Lock guard(video.requests, video.lock);
  if (!video.source) return false;
  video.requests.post([self = video.shared_from_this(),
                       streams = std::exchange(video.streams, DarodStreamListOf<DarodLocalRendererStream>())] {
    ZAR_LOG(DeridUzuvizLog, Info, "%sDisable %s", self->kind.name, self->label.c_str());
    for (const auto& stream : *streams) DarodLocalVideoStreamOf(*stream).stop();
  });
  video.reconsider(Request::Hide);
  released.swap(video.source);
  return true;
}

std::optional<DarodRemoteVideoSourceStats> DarodRemoteVideoGetStats(const DarodRemoteVideo& video) {
  const auto now = video.clock->now();
  std::unique_lock guard(video.lock);
  const auto age = video.msSinceLastFrame(now);
  if (!age) return std::nullopt;
  constexpr const char* kShowStates[] = {"off", "on", "auto"};
  DarodRemoteVideoSourceStats stats{
      .name = video.name,
      .id = video.id,
      .showState = video.kind.isCamera ? kShowStates[static_cast<int>(video.wanted.mode)] : "",
      .maxStreamWidth = video.wanted.width,
      .maxStreamHeight = video.wanted.height,
      .maxStreamFrameRate = ZarFrameRateOf(video.wanted.frameInterval),
      .showWidth = video.shown.width,
      .showHeight = video.shown.height,
      .showFrameRate = video.shown.frameRate,
      .showPixelRate = video.shown.pixelRate,
      .lastFrameMs = *age,
      .videoDeltaFromAudioMs = video.videoDeltaFromAudioMs};
  const auto source = video.source;
  const auto streams = video.streams;
  guard.unlock();

  if (const auto codec = ZarRemoteSourceGetCodec(*source)) stats.codecName = ZarCodecGetShownName(*codec);
  if (const auto received = ZarRemoteSourceGetStatistics(*source)) fillFromReceiver(stats, *received);
  for (const auto& stream : *streams) stats.localRendererStreams.push_back(DarodLocalVideoStreamOf(*stream).stats());
  return stats;
}

DarodShowMode DarodRemoteCameraGetShowMode(const DarodRemoteCamera& camera) {
  const std::lock_guard guard(camera.lock);
  return camera.wanted.mode;
}

std::uint64_t DarodRemoteCameraGetShowPixelCount(const DarodRemoteCamera& camera) {
  const std::lock_guard guard(camera.lock);
  return std::uint64_t{camera.shown.width} * camera.shown.height;
}

bool DarodRemoteCameraIsControllable(const DarodRemoteCamera& camera) {
  return DarodRemoteCameraGetControlCapabilities(camera).canMove();
}

DarodCameraControlCapabilities DarodRemoteCameraGetControlCapabilities(const DarodRemoteCamera& camera) {
  const std::lock_guard guard(camera.lock);
  return camera.controls;
}

bool DarodRemoteCameraSetControlCapabilities_(DarodRemoteCamera& camera,
                                              const ZarCameraControlCapabilities& described) {
  const auto controls = controlsOf(described);
  const ZarNotifier::Lock guard(camera.requests, camera.lock);
  camera.controlId = described.id;
  if (std::exchange(camera.controls, controls) == controls) return false;
  camera.requests.post([self = camera.shared_from_this()] { self->offerControls(); });
  return true;
}

void DarodRemoteCameraShowCameraControl(DarodRemoteCamera& camera, bool show) {
  const ZarNotifier::Lock guard(camera.requests, camera.lock);
  camera.showsControls = show;
  if (camera.controls.canMove()) camera.requests.post([self = camera.shared_from_this()] { self->offerControls(); });
}

void DarodRemoteCameraSetStreamDelay(DarodRemoteCamera& camera, DarodDelayWindow window) {
  ZAR_LOG(DeridUzuvizLog, Debug, "DarodRemoteCameraSetStreamDelay %s min:%lldms max:%lldms", camera.label.c_str(),
          millisecondsOf(window.minimum), millisecondsOf(window.maximum));
  const auto streams = camera.presentStreams();
  for (const auto& stream : *streams) DarodLocalRendererStreamSetDelay(*stream, window);
}

void DarodRemoteCameraSetMicrophoneDeltaStats(DarodRemoteCamera& camera, const DarodFrameArrival& audio) {
  std::unique_lock guard(camera.lock);
  const auto video = camera.lastFrame;
  if (!video || !video->timestamp || !audio.timestamp) return;
  // In milliseconds, so that no timestamp of the far end's can overflow the difference.
  const auto transit = [](const DarodFrameArrival& frame) {
    using std::chrono::floor, std::chrono::milliseconds;
    return floor<milliseconds>(frame.arrival.time_since_epoch()) -
           floor<milliseconds>(frame.timestamp->time_since_epoch());
  };
  const auto ms = static_cast<std::int32_t>(
      std::clamp<std::int64_t>((transit(*video) - transit(audio)).count(), -kDarodUnknownMs, kDarodUnknownMs));
  camera.videoDeltaFromAudioMs = ms;
  guard.unlock();
  ZAR_LOG(DeridUzuvizLog, Debug, "DarodRemoteCameraSetMicrophoneDeltaStats %s %dms", camera.label.c_str(),
          std::max(ms, 0));
}
