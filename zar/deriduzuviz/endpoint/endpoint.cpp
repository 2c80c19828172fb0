/*
 * Makes and ends the endpoint, and carries out the steps that change its selection of devices. A
 * step computes the next selection under the lock, queues the reports for the listeners and posts
 * a task that rewires the conferences from the old selection to the new. Other calls copy what
 * they need under the same lock and then work on renderers and devices without it. Reports and
 * sound levels have a queue each, and both are closed first when the endpoint ends, while the logs
 * stay open until the tasks have finished.
 */
#include <algorithm>
#include <string_view>
#include <utility>

#include "base/zartask/handle.h"
#include "zar/client/resourcemanager/ideal.h"
#include "zar/deriduzuviz/devices/camera.h"
#include "zar/deriduzuviz/devices/microphone.h"
#include "zar/deriduzuviz/devices/speaker.h"
#include "zar/deriduzuviz/devices/virtualaudio.h"
#include "zar/deriduzuviz/endpoint/endpoint_impl.h"
#include "zar/deriduzuviz/endpoint/package.h"
#include "zar/deriduzuviz/endpoint/tradeoff.h"
#include "zar/deriduzuviz/participants/localrenderer.h"
#include "zar/xmpp/fecc.xsd.h"

namespace {

using Events = DarodSelectionEvents;

/// Headsets and speakerphones that cancel their own echo.
constexpr std::string_view kKnownAudioDevices[] = {
    // clang-format off
    "Microsoft LifeChat LX-3000", "Logitech ClearChat Comfort USB", "Plantronics Savi 7",
    "Plantronics Voyager PRO UC B230", "Voyager PRO", "Plantronics C435", "Plantronics C520-M", "Chat 60",
    "Logitech H820e", "Konftel 300 Audio", "BCC950 ConferenceCam", "Phnx MT202PCS", "Phnx MT202pcs", "Phnx Quattro3",
    "Chat 50", "Plantronics P420", "Calisto P800 Series", "Calisto 800 Series", "Yamaha PJP-20UR", "YAMAHA PJP-20UR",
    "Yamaha PJP-25UR", "YAMAHA PJP-25UR", "YAMAHA PJP-10UR", "Yamaha PJP-10UR",
    // clang-format on
};

// Runs on the queue for levels. It looks up the view only now, as the view may have been replaced
// or removed since the level was posted.
void showLevel(DarodEndpoint& endpoint, const std::string& participantId, std::int32_t energy) {
  if (const auto renderer = DarodEndpointGetDefaultRenderer_(endpoint))
    DarodLocalRendererSetParticipantAudioLevel(*renderer, participantId, energy, false);
}

/// A private source is detached from the conferences by a queued call, which another thread may delay. So its pictures
/// and sound are cut off here at once, also those of unselected cameras: one may still be waiting to be detached.
void withholdPrivateSources(const DarodSelection& selection) {
  if (const auto microphone = DarodDeviceAs<DarodVirtualAudioSource>(selection.virtualMicrophone))
    DarodVirtualAudioSourceSetPaused(*microphone, selection.of(DarodDeviceType::LocalMicrophone).privacy);
  const auto& cameras = selection.of(DarodDeviceType::LocalCamera);
  // While cameras are private each one is withheld, except one that is shared as content. The same
  // loop releases them when the privacy is lifted, since the flag is then false for all.
  for (const auto& camera : cameras.detected)
    DarodVideoSourceSetWithheld(*DarodDeviceGetVideoSource(camera), cameras.privacy && camera != cameras.content);
  // Privacy of the cameras covers only the virtual sources of type Camera; the others go on
  // sending.
  for (const auto& source : selection.virtualSources) {
    const auto type = DarodVirtualVideoSourceGetType(*DarodDeviceAs<DarodVirtualVideoSource>(source));
    DarodVideoSourceSetWithheld(*DarodDeviceGetVideoSource(source),
                                cameras.privacy && type == DarodVirtualVideoSourceType::Camera);
  }
}

// The clean-up that the handle is given. The application is silenced first, so nothing that
// follows reaches its listeners. Detection stops before the final step, and the logs close after
// the tasks have finished, so that whatever these write still arrives.
void end(DarodEndpoint& endpoint) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpointDestruct");
  DarodEndpointDisable(endpoint);
  for (std::size_t kind = 0; kind < DarodSelection::kKinds; ++kind)
    DarodEndpointStopDetection(endpoint, static_cast<DarodDeviceType>(kind));
  endpoint.step(Events::End{});
  {
    std::unique_lock guard(endpoint.lock);
    // Both are moved out under the lock but destroyed without it. The explicit unlock is needed
    // for that: as `ending` is declared after the guard, it would otherwise be destroyed before
    // the guard lets go.
    const auto ending = std::tuple(std::exchange(endpoint.listeners, {}), std::move(endpoint.interfaceMonitor));
    guard.unlock();
  }
  endpoint.tasks.finish();
  endpoint.logs.close();
  DeridUzuvizPackageUninitialize();
}

}  // namespace

// The first limit for encoding is the pixel rate that the resource manager finds ideal without
// constraints and with a CPU figure of 100.
DarodEndpoint::DarodEndpoint(DarodEndpointSetup setup)
    : setup(std::move(setup)),
      maxEncodePixelRateInitial(ZarResourceManagerComputeIdealVideoSourceConfiguration({}, 100).pixelRate) {}

// Applies one event to the selection. Reports, rewiring and the stored selection all change under
// one hold of the lock, so steps from several threads take effect one after another.
DarodSelectionResult DarodEndpoint::step(const DarodSelectionEvents::Any& event) {
  const ZarNotifier::Lock guard(notifier, lock);
  // Once the end has been stepped, each later event is refused with Unknown. The End event itself
  // still passes, so the conferences are rewired a last time with `isEnd` set.
  if (ended) return DarodSelectionResult::Unknown;
  ended = std::holds_alternative<Events::End>(event);
  if (ended) remoteDevices.clear();

  auto step = DarodSelectionStepOn(selection, event);
  for (const auto& report : step.actions) DarodEndpointQueueReport(*this, report);
  auto before = std::exchange(selection, std::move(step.next));
  withholdPrivateSources(selection);
  // Kept apart from the selection because the functions that post sound levels read it without
  // taking the lock.
  hasView = !DarodDeviceIsNone(selection.view);
  DarodEndpointEndOrphanedFrameListeners(*this);
  // The task has its own copies of both selections and of the conferences, so a later step can't
  // change what it works on. It also keeps the endpoint alive until it has run.
  notifier.post([self = shared_from_this(), before = std::move(before), after = selection, to = conferences,
                 isEnd = ended] { DarodEndpointRewire(*self, before, after, to, isEnd); });
  return step.result;
}

// Sends the level to the view, under the local participant's id, and to the energy listener.
// Without a view nothing is queued for it, but the listener is still told.
void DarodEndpoint::postEnergy(const std::shared_ptr<DarodLocalMicrophone>& microphone, int energy) {
  if (hasView) levels.post([self = shared_from_this(), energy] { showLevel(*self, kDarodLocalParticipantId, energy); });
  const std::lock_guard guard(lock);
  listener<DarodEnergyEvents>().report(levels, &DarodEnergyEvents::onEnergy, microphone, energy);
}

// Both names must contain the same known name; a microphone and a speaker that match different
// rows are no pair. The search is for a substring and minds capitals, so each spelling needs its
// own row.
bool DarodEndpoint::isKnownAudioDevicePair(const DarodLocalMicrophone& microphone, const DarodLocalSpeaker& speaker) {
  const auto microphoneName = DarodLocalMicrophoneGetName(microphone), speakerName = DarodLocalSpeakerGetName(speaker);
  return std::ranges::any_of(kKnownAudioDevices, [&](std::string_view known) {
    return microphoneName.find(known) != std::string::npos && speakerName.find(known) != std::string::npos;
  });
}

// Asks the resource manager for the ideal source under the constraints, the CPU figure and the
// present trade-off profile. Empty when it finds no source that fits.
std::optional<ZarVideoCaptureFormat> DarodEndpoint::bestCaptureFormat(const ZarVideoSourceConstraints& constraints,
                                                                      float cpuPercent) {
  const auto config = DarodTradeOffProfileGetConfig(tradeOffProfile());
  const auto best = ZarResourceManagerComputeIdealVideoSourceConfiguration(constraints, cpuPercent, config).source;
  if (!best) return std::nullopt;
  return ZarVideoCaptureFormat{{best->format.width, best->format.height}, best->format.frameInterval};
}

std::shared_ptr<DarodEndpoint> DarodEndpointConstruct(DarodEndpointSetup setup) {
  // The clock is checked first: without one the package isn't initialised, and so nothing has to
  // be undone.
  if (!setup.clock || !DeridUzuvizPackageInitialize()) return nullptr;
  // The handle gets `end`, which also undoes the initialisation of the package. The early returns
  // below therefore do no clean-up of their own.
  const auto endpoint = ZarHandleConstruct(std::make_shared<DarodEndpoint>(std::move(setup)), end);
  // This needs shared_from_this, which doesn't work yet in the endpoint's constructor.
  endpoint->loopback = DarodVirtualLoopbackConstruct(endpoint->shared_from_this());

  const auto& given = endpoint->setup;
  if (!given.consoleLogFilter.empty() && !endpoint->logs.enableConsole(given.consoleLogFilter)) return nullptr;
  // A log file that can't be opened makes the construction fail only if a name was given. The
  // console log has no such exception.
  if (!given.fileLogFilter.empty() && !endpoint->logs.enableFile(given.fileLogName, given.fileLogFilter) &&
      !given.fileLogName.empty())
    return nullptr;
  endpoint->interfaceMonitor = DarodNetworkInterfaceLogConstruct();
  DarodEndpointSetDefaultView_(*endpoint, given.view);
  ZAR_LOG(DeridUzuvizLog, Info, "%s", DarodEndpointGetStatsJson(*endpoint).c_str());
  return endpoint;
}

// Cuts the application off but leaves the endpoint itself in place. The queues close before the
// gate, so no further report starts while the gate waits for a listener that is still running, and
// that wait is limited. `end` calls this too, so it must bear being run twice.
void DarodEndpointDisable(DarodEndpoint& endpoint) {
  endpoint.reports.close();
  endpoint.levels.close();
  if (!endpoint.applicationGate->close(ZarThread::kPatience))
    ZAR_LOG(DeridUzuvizLog, Warning, "A listener has not returned; going on without it");
  DarodEndpointUnregisterLogEventListener(endpoint);
  DarodCameraEffectStop(*endpoint.effect);
}

ZarWorker& DarodEndpointGetReportQueue(DarodEndpoint& endpoint) { return endpoint.reports; }
bool DarodEndpointPostTask_(DarodEndpoint& endpoint, std::function<void()> task) {
  return endpoint.postTask(std::move(task));
}
std::shared_ptr<ovra5::Clock> DarodEndpointGetClock(const DarodEndpoint& endpoint) { return endpoint.setup.clock; }
std::shared_ptr<DarodCameraEffect> DarodEndpointGetCameraEffect(const DarodEndpoint& endpoint) {
  return endpoint.effect;
}

bool DarodEndpointRegisterLogEventListener(DarodEndpoint& endpoint, std::function<void(const ZarLogRecord&)> onLog,
                                           const std::string& filter) {
  return endpoint.logs.setListener(std::move(onLog), filter);
}

void DarodEndpointUnregisterLogEventListener(DarodEndpoint& endpoint) { endpoint.logs.setListener(nullptr, ""); }

bool DarodEndpointEnableFileLogger(DarodEndpoint& endpoint, const std::string& fileName, const std::string& filter) {
  return endpoint.logs.enableFile(fileName, filter);
}

// An empty listener takes the present one away. The result is true in either case.
bool DarodEndpointRegisterLocalMicrophoneEnergyListener(DarodEndpoint& endpoint,
                                                        DarodLocalMicrophoneEnergyListener listener) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodEndpoint%sLocalMicrophoneEnergyListener", listener ? "Register" : "Unregister");
  // Outlives the guard, so the old listener is freed without the lock, and whatever it captured
  // may call the endpoint from its destructor.
  std::shared_ptr<const void> replaced;
  const std::lock_guard guard(endpoint.lock);
  replaced = endpoint.listener<DarodEnergyEvents>().replace({std::move(listener)});
  return true;
}

void DarodEndpointRegisterRemoteMicrophoneEnergyListener(DarodEndpoint& endpoint,
                                                         DarodRemoteMicrophoneEnergyListener listener) {
  std::shared_ptr<const void> replaced;
  const std::lock_guard guard(endpoint.lock);
  // Lets DarodEndpointPostRemoteAudioLevel_ leave without taking the lock when nobody listens.
  endpoint.hasRemoteEnergyListener = listener != nullptr;
  replaced = endpoint.listener<DarodRemoteEnergyEvents>().replace({std::move(listener)});
}

void DarodEndpointPostRemoteAudioLevel_(DarodEndpoint& endpoint, const std::shared_ptr<DarodParticipant>& participant,
                                        const std::shared_ptr<DarodRemoteMicrophone>& microphone, std::int32_t energy) {
  // The task takes only the participant's id, so a level waiting for the view doesn't keep the
  // participant alive.
  if (endpoint.hasView)
    endpoint.levels.post([self = endpoint.shared_from_this(), id = DarodParticipantGetId(*participant), energy] {
      showLevel(*self, id, energy);
    });
  if (!endpoint.hasRemoteEnergyListener) return;  // this comes with every frame of sound
  const std::lock_guard guard(endpoint.lock);
  endpoint.listener<DarodRemoteEnergyEvents>().report(endpoint.levels, &DarodRemoteEnergyEvents::onEnergy, microphone,
                                                      participant, energy);
}

// Keeps the renderer if the view has the same id as before, and then only changes its settings.
// Another id gets a new renderer, and id 0 takes the view away. False when a view was asked for
// but there is no renderer for it.
bool DarodEndpointSetDefaultView_(DarodEndpoint& endpoint, const DarodEndpointView& view) {
  std::unique_lock guard(endpoint.lock);
  const bool isSame = std::exchange(endpoint.view, view).id == view.id;
  auto renderer = isSame ? DarodDeviceAs<DarodLocalRenderer>(endpoint.selection.view) : nullptr;
  // The defaults are for new renderers only; applied to one that is kept, they would undo what was
  // changed on it since.
  const auto defaults = renderer ? nullptr : endpoint.rendererDefaults;
  const bool isPaused = endpoint.mode == DarodEndpointMode::Background;
  // From here on the lock isn't held: `makeRenderer` is supplied from outside, and the step below
  // takes the lock itself.
  guard.unlock();

  if (!renderer && view.id != 0 && endpoint.setup.makeRenderer) renderer = endpoint.setup.makeRenderer(view);
  if (renderer) {
    DarodLocalRendererChangeSettings(*renderer, [&](DarodRendererSettings& settings) {
      if (defaults) defaults(settings);
      settings.paused = isPaused;
      settings.dynamicSlotCount = view.remoteParticipants;
      // For 4 participants this is 5. For the largest value the sum wraps round to 0, and the
      // maximum then keeps the value itself.
      settings.maxStreams = std::max(view.remoteParticipants + 1, view.remoteParticipants);  // with the preview
    });
  }
  // A null renderer is passed on as well, which leaves the selection without a view.
  endpoint.step(Events::SetView{renderer});
  return renderer || view.id == 0;
}

std::shared_ptr<DarodLocalRenderer> DarodEndpointGetDefaultRenderer_(DarodEndpoint& endpoint) {
  const std::lock_guard guard(endpoint.lock);
  return DarodDeviceAs<DarodLocalRenderer>(endpoint.selection.view);
}

std::uint32_t DarodEndpointGetViewCapacity(DarodEndpoint& endpoint) {
  return endpoint.read(&DarodEndpoint::view).remoteParticipants;
}

// Pauses the renderer in the background and resumes it otherwise. Without a view only the mode is
// stored, and DarodEndpointSetDefaultView_ applies it to a renderer that comes later. The owner is
// told last, without the lock.
void DarodEndpointSetMode(DarodEndpoint& endpoint, DarodEndpointMode mode) {
  std::unique_lock guard(endpoint.lock);
  endpoint.mode = mode;
  const auto renderer = DarodDeviceAs<DarodLocalRenderer>(endpoint.selection.view);
  guard.unlock();
  if (renderer)
    DarodLocalRendererChangeSettings(
        *renderer, [&](DarodRendererSettings& settings) { settings.paused = mode == DarodEndpointMode::Background; });
  if (const auto& tell = endpoint.setup.owner.onModeChanged) tell();
}

DarodEndpointMode DarodEndpointGetMode(DarodEndpoint& endpoint) { return endpoint.read(&DarodEndpoint::mode); }

// Affects only renderers made afterwards. The swap leaves the old function in the parameter, which
// outlives the guard, so it is freed without the lock.
void DarodEndpointSetRendererDefaults(DarodEndpoint& endpoint, std::function<void(DarodRendererSettings&)> change) {
  const std::lock_guard guard(endpoint.lock);
  endpoint.rendererDefaults.swap(change);
}

// False for a camera that the endpoint doesn't know. The check and the assignment share one hold
// of the lock, so the camera can't be removed between them.
bool DarodEndpointAssignCameraToView(DarodEndpoint& endpoint, const std::shared_ptr<DarodRemoteCamera>& camera,
                                     std::uint64_t windowSize) {
  const std::lock_guard guard(endpoint.lock);
  if (!DarodEndpointFindRemoteDevice(endpoint, camera)) return false;
  endpoint.viewCameras.assign(camera, windowSize);
  return true;
}

// More than a getter: the given size also updates what is kept for the view's cameras, hence the
// lock.
std::uint64_t DarodEndpointGetMediumWindowSize(DarodEndpoint& endpoint, std::uint64_t windowSize) {
  const std::lock_guard guard(endpoint.lock);
  return endpoint.viewCameras.updateMediumSize(windowSize);
}

void DarodEndpointProcessRemoteFecc_(DarodEndpoint& endpoint, const ZarXmppFeccCommands& commands,
                                     const std::string& sender) {
  bool taken = false;
  const auto selection = endpoint.read(&DarodEndpoint::selection);
  // Each camera gets the commands and answers whether they were for it. The `|=` doesn't stop at
  // the first that says yes, so the rest are asked too.
  for (const auto& camera : selection.of(DarodDeviceType::LocalCamera).detected)
    taken |= DarodLocalCameraControlProcessRemoteFecc_(*DarodDeviceAs<DarodLocalCamera>(camera), commands, sender);
  if (!taken)
    ZAR_LOG(DeridUzuvizLog, Warning,
            "DarodEndpointProcessRemoteFecc_ received remote control command for unknown camera %s.",
            commands.source.c_str());
}

// Works on a copy of the selection, so the resets run without the lock, and a device that is
// removed meanwhile lives until its reset is done. Speakers are reset before microphones.
void DarodEndpointResetAudioDevices_(DarodEndpoint& endpoint) {
  const auto selection = endpoint.read(&DarodEndpoint::selection);
  for (const auto& speaker : selection.of(DarodDeviceType::LocalSpeaker).detected)
    DarodLocalSpeakerReset(*DarodDeviceAs<DarodLocalSpeaker>(speaker));
  for (const auto& microphone : selection.of(DarodDeviceType::LocalMicrophone).detected)
    DarodLocalMicrophoneReset(*DarodDeviceAs<DarodLocalMicrophone>(microphone));
}

// Goes through the devices of all kinds, selected or not. Those without a video source give null
// and are passed over.
void DarodEndpointReconfigureLocalVideoSources_(DarodEndpoint& endpoint) {
  const auto selection = endpoint.read(&DarodEndpoint::selection);
  for (const auto& kind : selection.kinds)
    for (const auto& device : kind.detected)
      if (auto* source = DarodDeviceGetVideoSource(device)) DarodVideoSourceReconfigure(*source);
}

void DarodEndpointReconfigureLocalMicrophones_(DarodEndpoint& endpoint) {
  // The call goes through the notifier that also carries the rewiring of each step, so it takes
  // its turn among those tasks. If no microphone is selected, nothing is posted.
  const ZarNotifier::Lock guard(endpoint.notifier, endpoint.lock);
  // Selecting it again makes it look at what its streams need, and start if that had failed.
  if (const auto microphone =
          DarodDeviceAs<DarodLocalMicrophone>(endpoint.selection.of(DarodDeviceType::LocalMicrophone).selected))
    endpoint.notifier.post([microphone] { DarodLocalMicrophoneSetSelected(*microphone, true); });
}
