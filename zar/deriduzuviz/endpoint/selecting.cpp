// What the application and the moderator ask of the selection.
#include <utility>

#include "zar/deriduzuviz/devices/microphone.h"
#include "zar/deriduzuviz/devices/shares.h"
#include "zar/deriduzuviz/devices/speaker.h"
#include "zar/deriduzuviz/devices/virtualaudio.h"
#include "zar/deriduzuviz/devices/virtualvideo.h"
#include "zar/deriduzuviz/endpoint/endpoint_impl.h"
#include "zar/deriduzuviz/participants/farend.h"

using namespace std::chrono_literals;

namespace {

using Events = DarodSelectionEvents;
using Result = DarodSelectionResult;
using Type = DarodDeviceType;
using VirtualEvents = DarodVirtualVideoSourceEvents;
using VirtualSource = std::shared_ptr<DarodVirtualVideoSource>;

bool isDone(Result result) {
  if (result == Result::OnlyPresenter)
    ZAR_LOG(DeridUzuvizLog, Warning, "Only presenter is allowed to share in lecture/lobby mode.");
  return result == Result::Done;
}

/// Whether every conference agrees.
bool askAll(DarodEndpoint& endpoint, bool (DarodConference::*request)()) {
  bool agreed = true;
  for (const auto& weak : endpoint.read(&DarodEndpoint::conferences))
    if (const auto conference = weak.lock()) agreed &= ((*conference).*request)();
  return agreed;
}

Result setPrivacy(DarodEndpoint& endpoint, Type type, const char* name, bool privacy) {
  const auto result = endpoint.step(Events::SetPrivacy{type, privacy});
  if (result != Result::Unchanged)
    ZAR_LOG(DeridUzuvizLog, Info, "Set %s privacy to %s", name, privacy ? "true" : "false");
  return result;
}

/// Mutes without waiting for the endpoint's queued calls, which a device may be holding up on another thread.
void muteAtOnce(DarodEndpoint& endpoint) {
  const auto device = endpoint.read(&DarodEndpoint::selection).of(Type::LocalMicrophone).selected;
  const auto microphone = DarodDeviceAs<DarodLocalMicrophone>(device);
  if (!microphone || DarodLocalMicrophoneIsPaused(*microphone)) return;
  DarodLocalMicrophonePause(*microphone);

  // That bypassed the queue. Undo it if the microphone has been unmuted or shared as content by now.
  const ZarNotifier::Lock guard(endpoint.notifier, endpoint.lock);
  const auto& now = endpoint.selection.of(Type::LocalMicrophone);
  if (now.content == device || (now.selected == device && !now.privacy))
    endpoint.notifier.post([microphone] { DarodLocalMicrophoneResume(*microphone); });
}

/// Called when privacy is lifted that was off already: the user asks again because nothing is heard.
template <class Device>
bool restart(DarodEndpoint& endpoint, Type type, const char* name, bool (*isInterrupted)(const Device&),
             bool (*resume)(Device&)) {
  const auto device = DarodDeviceAs<Device>(endpoint.read(&DarodEndpoint::selection).of(type).selected);
  if (!device || !isInterrupted(*device)) return false;
  ZAR_LOG(DeridUzuvizLog, Info, "Restarting %s due to the interruption happened previously", name);
  return resume(*device);
}

void moderate(DarodFarEnd& farEnd, const char* device, bool hard, bool mute) {
  ZAR_LOG(DeridUzuvizLog, Info, "Process %s %s for %s", hard ? "hard" : "soft", mute ? "mute" : "unmute", device);
  mute ? DarodFarEndPauseByModerator(farEnd, !hard) : DarodFarEndResumeByModerator(farEnd);
}

struct ShareTexts {
  const char *name, *shortName;
};

template <class Device>
bool selectShare(DarodEndpoint& endpoint, const std::shared_ptr<Device>& device, const DarodShareOptions& options,
                 bool (*setBounds)(Device&, const DarodFrameBounds&), ShareTexts texts) {
  const Events::Select select{device, device && options.enableAudio};
  if (!device) {
    ZAR_LOG(DeridUzuvizLog, Info, "Stop local %s sharing", texts.shortName);
    return isDone(endpoint.step(select));
  }
  // A dry run first: a refused selection changes nothing, neither the frame rate nor the recording of the sound.
  if (!isDone(DarodSelectionStepOn(endpoint.read(&DarodEndpoint::selection), select).result)) return false;
  const auto name = DarodDeviceLogName(device);
  ZAR_LOG(DeridUzuvizLog, Info, "Select local %s %s called with audio %s", texts.name, name.c_str(),
          options.enableAudio ? "enabled" : "disabled");
  if (options.enableAudio && !DarodVirtualLoopbackIsStarted(*endpoint.loopback) &&
      !DarodVirtualLoopbackStart(*endpoint.loopback, endpoint.setup.managers)) {
    ZAR_LOG(DeridUzuvizLog, Error, "Unable to start %s sharing with audio", texts.shortName);
    ZAR_LOG(DeridUzuvizLog, Error, "Unable to switch %s simple to %s", texts.shortName, name.c_str());
    return false;
  }
  const bool isFast = options.enableHighFramerate;
  setBounds(*device, {.maxFrameInterval = isFast ? 33'333'333ns : 5s,
                      .minFrameInterval = isFast ? 33'333'333ns : 333'333'333ns,
                      .maxWidth = 3840,
                      .minWidth = 320,
                      .maxHeight = 2160,
                      .minHeight = 180});
  if (isDone(endpoint.step(select))) return true;

  // The device or the right to share has gone since the dry run.
  const ZarNotifier::Lock guard(endpoint.notifier, endpoint.lock);
  if (!DarodWiringOf(endpoint.selection).sharesSound)
    endpoint.notifier.post([loopback = endpoint.loopback] { DarodVirtualLoopbackStop(*loopback); });
  return false;
}

bool selectVirtual(DarodEndpoint& endpoint, DarodVirtualVideoSourceType type, const VirtualSource& source,
                   const char* operation, const char* role) {
  if (source && DarodVirtualVideoSourceGetType(*source) != type) {
    ZAR_LOG(DeridUzuvizLog, Debug, "%s wrong type of virtual video source.", operation);
    return false;
  }
  const DarodSelection before = endpoint.read(&DarodEndpoint::selection);
  const auto previous = type == DarodVirtualVideoSourceType::Camera ? before.virtualCamera : before.virtualShare;
  const std::string name = DarodDeviceGetName(source ? DarodDevice(source) : previous);
  const auto result = endpoint.step(Events::SelectVirtual{type, source});
  if (result == Result::Unchanged)
    ZAR_LOG(DeridUzuvizLog, Debug, "%s %s %s has already selected.", operation, role, name.c_str());
  if (result == Result::Done && !name.empty())
    ZAR_LOG(DeridUzuvizLog, Info, "%s %s %s %s.", operation, role, name.c_str(), source ? "selected" : "unselected");
  return isDone(result);
}

void tellAtOnce(DarodEndpoint& endpoint, std::function<void(const VirtualSource&)> VirtualEvents::*callback,
                const VirtualSource& source) {
  std::unique_lock guard(endpoint.lock);
  const auto tell = endpoint.listener<VirtualEvents>().call(callback, source);
  guard.unlock();
  const auto gate = endpoint.applicationGate;  // the listener may end the endpoint
  if (const auto pass = gate->enter()) tell();
}

/// A callback of the source that reports this state. A removal is reported at once, and the reports of that source that
/// still wait are then dropped.
auto reporting(DarodEndpoint& endpoint, DarodDeviceState state) {
  return [weak = endpoint.weak_from_this(), state](const VirtualSource& source, auto...) {
    const auto self = weak.lock();
    if (!self) return;
    const std::lock_guard guard(self->lock);
    const auto& listener = self->listener<VirtualEvents>();
    if (!listener.has(&VirtualEvents::onStateUpdated)) return;
    self->reports.post([self, source, tell = listener.call(&VirtualEvents::onStateUpdated, source, state)] {
      if (self->read(&DarodEndpoint::selection).has(source)) tell();
    });
  };
}

}  // namespace

bool DarodEndpointSelectLocalCamera(DarodEndpoint& endpoint, const std::shared_ptr<DarodLocalCamera>& camera) {
  return isDone(endpoint.step(Events::Select{camera}));
}
bool DarodEndpointSelectLocalMicrophone(DarodEndpoint& endpoint,
                                        const std::shared_ptr<DarodLocalMicrophone>& microphone) {
  return isDone(endpoint.step(Events::Select{microphone}));
}
bool DarodEndpointLocalMicrophoneSelectAdvanced(DarodEndpoint& endpoint,
                                                const std::shared_ptr<DarodLocalMicrophone>& microphone,
                                                bool isMonitored) {
  return isDone(endpoint.step(Events::Select{.device = microphone, .isMonitored = isMonitored}));
}
bool DarodEndpointSelectLocalSpeaker(DarodEndpoint& endpoint, const std::shared_ptr<DarodLocalSpeaker>& speaker) {
  return isDone(endpoint.step(Events::Select{speaker}));
}

bool DarodEndpointSelectDefaultCamera(DarodEndpoint& endpoint) {
  return isDone(endpoint.step(Events::SelectDefault{Type::LocalCamera}));
}
bool DarodEndpointSelectDefaultMicrophone(DarodEndpoint& endpoint) {
  return isDone(endpoint.step(Events::SelectDefault{Type::LocalMicrophone}));
}
bool DarodEndpointSelectDefaultSpeaker(DarodEndpoint& endpoint) {
  return isDone(endpoint.step(Events::SelectDefault{Type::LocalSpeaker}));
}

bool DarodEndpointSelectVideoContentShare(DarodEndpoint& endpoint, const std::shared_ptr<DarodLocalCamera>& camera) {
  return isDone(endpoint.step(Events::SelectAsContent{camera}));
}
bool DarodEndpointSelectAudioContentShare(DarodEndpoint& endpoint,
                                          const std::shared_ptr<DarodLocalMicrophone>& microphone) {
  return isDone(endpoint.step(Events::SelectAsContent{microphone}));
}

bool DarodEndpointSelectLocalMonitorAdvanced(DarodEndpoint& endpoint, const std::shared_ptr<DarodLocalMonitor>& monitor,
                                             const DarodShareOptions& options) {
  return selectShare(endpoint, monitor, options, DarodLocalMonitorSetBoundsConstraints, {"monitor", "monitor"});
}

bool DarodEndpointSelectLocalWindowShareAdvanced(DarodEndpoint& endpoint,
                                                 const std::shared_ptr<DarodLocalWindowShare>& window,
                                                 const DarodShareOptions& options) {
  return selectShare(endpoint, window, options, DarodLocalWindowShareSetBoundsConstraints, {"window share", "window"});
}

// ---- privacy and moderation

bool DarodEndpointSetCameraPrivacy(DarodEndpoint& endpoint, bool privacy) {
  if (!privacy && endpoint.read(&DarodEndpoint::selection).of(Type::LocalCamera).privacy) {
    ZAR_LOG(DeridUzuvizLog, Info, "Resume remote renderer.");
    endpoint.step(Events::SetModeratorCameraMute{!askAll(endpoint, &DarodConference::requestToResumeVideo)});
  }
  setPrivacy(endpoint, Type::LocalCamera, "camera", privacy);
  return true;
}

bool DarodEndpointSetMicrophonePrivacy(DarodEndpoint& endpoint, bool privacy) {
  const auto result = setPrivacy(endpoint, Type::LocalMicrophone, "microphone", privacy);
  if (privacy) muteAtOnce(endpoint);
  if (!privacy && result == Result::Unchanged)
    return restart(endpoint, Type::LocalMicrophone, "microphone", DarodLocalMicrophoneIsInterrupted,
                   DarodLocalMicrophoneResume);
  if (!privacy && result != Result::Unchanged) {
    ZAR_LOG(DeridUzuvizLog, Info, "Resume remote speaker.");
    askAll(endpoint, &DarodConference::requestToSpeak);
  }
  return isDone(result);
}

bool DarodEndpointSetSpeakerPrivacy(DarodEndpoint& endpoint, bool privacy) {
  const auto result = setPrivacy(endpoint, Type::LocalSpeaker, "speaker", privacy);
  if (!privacy && result == Result::Unchanged)
    return restart(endpoint, Type::LocalSpeaker, "speaker", DarodLocalSpeakerIsInterrupted, DarodLocalSpeakerResume);
  return isDone(result);
}

void DarodEndpointProcessModerationCameraMute(DarodEndpoint& endpoint, DarodRemoteRenderer& renderer, bool hard,
                                              bool mute) {
  moderate(DarodFarEndOf(renderer), "camera", hard, mute);
  endpoint.step(Events::SetModeratorCameraMute{mute});
  if (mute) DarodEndpointSetCameraPrivacy(endpoint, true);
}

void DarodEndpointProcessModerationMicrophoneMute(DarodEndpoint& endpoint, DarodRemoteSpeaker& speaker, bool hard,
                                                  bool mute) {
  moderate(DarodFarEndOf(speaker), "microphone", hard, mute);
  if (mute) DarodEndpointSetMicrophonePrivacy(endpoint, true);
}

void DarodEndpointSetSharingAllowed_(DarodEndpoint& endpoint, bool allowed) {
  endpoint.step(Events::SetSharingAllowed{allowed});
}

void DarodEndpointSetMediaGreenRoom(DarodEndpoint& endpoint) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointSetMediaGreenRoom");
  endpoint.step(Events::SetMode{DarodMediaMode::GreenRoom});
}

void DarodEndpointSetMediaLive(DarodEndpoint& endpoint) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointSetMediaLive");
  endpoint.step(Events::SetMode{DarodMediaMode::Live});
}

// ---- virtual sources

bool DarodEndpointRegisterEventListener(DarodEndpoint& endpoint, DarodVirtualVideoSourceEvents events) {
  std::shared_ptr<const void> replaced;
  std::unique_lock guard(endpoint.lock);
  replaced = endpoint.listener<VirtualEvents>().replace(std::move(events));
  const auto known = endpoint.selection.virtualSources;
  guard.unlock();
  const auto self = endpoint.shared_from_this();  // the listener may end the endpoint, or destroy a source
  for (const auto& source : known)
    if (self->read(&DarodEndpoint::selection).has(source))
      tellAtOnce(*self, &VirtualEvents::onAdded, DarodDeviceAs<DarodVirtualVideoSource>(source));
  return true;
}

bool DarodEndpointCreateVirtualVideoSource(DarodEndpoint& endpoint, DarodVirtualVideoSourceType type,
                                           const std::string& id, const std::string& name) {
  const auto source = DarodVirtualVideoSourceConstruct(endpoint.shared_from_this(), type, id, name);
  if (!source) return false;
  DarodVirtualVideoSourceRegisterEventListener(
      *source,
      {reporting(endpoint, DarodDeviceState::Started), reporting(endpoint, DarodDeviceState::ConfigurationChanged),
       reporting(endpoint, DarodDeviceState::Stopped)},
      [weak = endpoint.weak_from_this()](const VirtualSource& from, const std::uint8_t* buffer, std::size_t size) {
        const auto self = weak.lock();
        if (!self) return;
        // Also after its removal: the application frees the buffer on this.
        const std::lock_guard guard(self->lock);
        self->listener<VirtualEvents>().report(self->reports, &VirtualEvents::onBufferReleased, from, buffer, size);
      });
  if (!isDone(endpoint.step(Events::StateChanged{source, DarodDeviceState::Added}))) return false;
  ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointCreateVirtualVideoSource: Virtual video source %s added.", name.c_str());
  tellAtOnce(endpoint, &VirtualEvents::onAdded, source);
  return true;
}

bool DarodEndpointDestroyVirtualVideoSource(DarodEndpoint& endpoint, const VirtualSource& source) {
  if (!source) return false;
  ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointDestroyVirtualVideoSource: Remove virtual video source %s.",
          DarodDeviceGetName(source).c_str());
  if (isDone(endpoint.step(Events::StateChanged{source, DarodDeviceState::Removed})))
    tellAtOnce(endpoint, &VirtualEvents::onRemoved, source);
  return true;
}

bool DarodEndpointSelectVirtualCamera(DarodEndpoint& endpoint, const VirtualSource& source) {
  return selectVirtual(endpoint, DarodVirtualVideoSourceType::Camera, source, __func__, "virtual camera");
}

bool DarodEndpointSelectVirtualSourceWindowShare(DarodEndpoint& endpoint, const VirtualSource& source) {
  return selectVirtual(endpoint, DarodVirtualVideoSourceType::Share, source, __func__, "virtual window share");
}

bool DarodEndpointSwitchToVirtualMicrophoneSimple_(DarodEndpoint& endpoint,
                                                   const std::shared_ptr<DarodVirtualAudioSource>& source) {
  ZAR_LOG(DeridUzuvizLog, Info, "Switch virtual microphone from %s to %s",
          DarodDeviceLogName(endpoint.read(&DarodEndpoint::selection).virtualMicrophone).c_str(),
          DarodDeviceLogName(source).c_str());
  return isDone(endpoint.step(Events::SelectVirtualMicrophone{source}));
}

bool DarodEndpointAddVirtualWindowShare(DarodEndpoint& endpoint,
                                        const std::shared_ptr<DarodVirtualWindowShare>& share) {
  return share && isDone(endpoint.step(Events::StateChanged{share, DarodDeviceState::Added}));
}

bool DarodEndpointRemoveVirtualWindowShare(DarodEndpoint& endpoint,
                                           const std::shared_ptr<DarodVirtualWindowShare>& share) {
  return isDone(endpoint.step(Events::StateChanged{share, DarodDeviceState::Removed}));
}

void DarodEndpointSetPreviews(DarodEndpoint& endpoint, const DarodPreviews& previews) {
  endpoint.step(Events::SetPreviews{previews});
}

// ---- conferences

void DarodEndpointAddConference(DarodEndpoint& endpoint, const std::shared_ptr<DarodConference>& conference) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointOnRoomAdded");
  const ZarNotifier::Lock guard(endpoint.notifier, endpoint.lock);
  std::erase_if(endpoint.conferences, [&](const auto& weak) {
    return weak.expired() || !(weak.owner_before(conference) || conference.owner_before(weak));
  });
  endpoint.conferences.push_back(conference);
  endpoint.notifier.post([self = endpoint.shared_from_this(), conference, settings = endpoint.settings] {
    conference->selectionChanged(self->published);
    conference->settingsChanged(settings);
  });
}

void DarodEndpointRemoveConference(DarodEndpoint& endpoint, const DarodConference& conference) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointOnRoomRemoved");
  std::vector<std::shared_ptr<DarodConference>> all;  // may hold last references, which must go after unlocking
  const ZarNotifier::Lock guard(endpoint.notifier, endpoint.lock);
  std::erase_if(endpoint.conferences, [&](const auto& weak) {
    const auto& one = all.emplace_back(weak.lock());
    if (one.get() == &conference) endpoint.notifier.post([one] { one->selectionChanged({}); });
    return !one || one.get() == &conference;
  });
}
