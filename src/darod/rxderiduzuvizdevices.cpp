// The adapter's side of devices and participants.
#include "base/log/log.h"
#include "src/darod/rxderiduzuviz.h"

namespace ovra5::core::conference {
namespace {

using Error = DeridUzuvizAsyncErrorType;

template <class Manager>
auto eventsOf(DarodRun& run, Manager& manager) {
  using Handle = std::shared_ptr<typename Manager::Handle>;
  DarodLocalDeviceEvents<typename Manager::Handle> events;
  events.onAdded = run.callback([&manager](DarodRun& now, const Handle& device) { manager.onAdded(now, device); });
  events.onRemoved = run.callback([&manager](DarodRun& now, const Handle& device) { manager.onRemoved(now, device); });
  events.onSelected =
      run.callback([&manager](DarodRun& now, const Handle& device) { manager.onSelected(now, device); });
  return events;
}

template <class Manager>
auto remoteEventsOf(DarodRun& run, DarodParticipantManager& participants, Manager& manager) {
  using Handle = std::shared_ptr<typename Manager::Handle>;
  using Owner = std::shared_ptr<DarodParticipant>;
  DarodRemoteDeviceEvents<typename Manager::Handle> events;
  events.onAdded = run.callback([&](DarodRun& now, const Handle& device, const Owner& owner) {
    if (const auto participant = participants.findRemote(owner)) manager.onAdded(now, device, participant);
  });
  events.onRemoved = run.callback([&](DarodRun& now, const Handle&, const Owner& owner) {
    if (const auto participant = participants.findRemote(owner)) manager.onRemoved(now, participant);
  });
  return events;
}

}  // namespace

void RxDeridUzuviz::listen(DarodRun& run) {
  auto& connector = run.connector();
  auto& people = m_participants;
  using Person = std::shared_ptr<DarodParticipant>;
  DarodParticipantEvents participantEvents;
  participantEvents.onJoined = run.callback([&people](DarodRun& now, const Person& who) { people.onJoined(now, who); });
  participantEvents.onLeft = run.callback([&people](DarodRun& now, const Person& who) { people.onLeft(now, who); });
  participantEvents.onDynamicParticipantChanged = run.callback(
      [&people](DarodRun& now, const std::vector<Person>& list) { people.onDynamicParticipantChanged(now, list); });
  VirezIzidiziraRegisterParticipantEventListener(connector, std::move(participantEvents));

  VirezIzidiziraRegisterLocalCameraEventListener(connector, eventsOf(run, m_cameras));
  VirezIzidiziraRegisterLocalMicrophoneEventListener(connector, eventsOf(run, m_microphones));
  VirezIzidiziraRegisterLocalSpeakerEventListener(connector, eventsOf(run, m_speakers));
  VirezIzidiziraRegisterLocalMonitorEventListener(connector, eventsOf(run, m_monitors));
  VirezIzidiziraRegisterLocalWindowShareEventListener(connector, eventsOf(run, m_windowShares));
  VirezIzidiziraRegisterRemoteCameraEventListener(connector, remoteEventsOf(run, people, people.cameras));
  VirezIzidiziraRegisterRemoteWindowShareEventListener(connector, remoteEventsOf(run, people, people.windowShares));

  using Source = std::shared_ptr<DarodVirtualVideoSource>;
  const auto ofShares = [&run, &shares = m_virtualWindowShares](auto handler) {
    return run.callback([&shares, handler](DarodRun& now, const Source& source, const auto&... state) {
      if (DarodVirtualVideoSourceGetType(*source) == DarodVirtualVideoSourceType::Share)
        (shares.*handler)(now, source, state...);
    });
  };
  DarodVirtualVideoSourceEvents shareEvents;
  shareEvents.onAdded = ofShares(&DarodVirtualWindowShareManager::onAdded);
  shareEvents.onRemoved = ofShares(&DarodVirtualWindowShareManager::onRemoved);
  shareEvents.onStateUpdated = ofShares(&DarodVirtualWindowShareManager::onStateUpdated);
  VirezIzidiziraRegisterVirtualVideoSourceEventListener(connector, std::move(shareEvents));
}

/// Echo cancellation and gain control follow what is wanted and what is selected.
void RxDeridUzuviz::processVoice(DarodRun& run) {
  using Microphone = DarodLocalMicrophoneManager::Device;
  using Speaker = DarodLocalSpeakerManager::Device;
  const auto logOutcome = [](const char* what, bool isWanted, bool isSet) {
    KT_LOG(logLevel::Info, "%s Setting Changed: %s, %s", what, isWanted ? "true" : "false",
           isSet ? "succeeded" : "failed");
  };
  m_isAecWanted.get_observable()
      .combine_latest(m_coordination, m_microphones.selected.get_observable(), m_speakers.selected.get_observable())
      .subscribe(run.lifetime, run.callback([logOutcome](DarodRun&, bool isWanted, const Microphone& microphone,
                                                         const Speaker& speaker) {
        if (!microphone.handle || !speaker.handle) return;
        const bool isOn = DarodLocalMicrophoneSetEchoCancellation(*microphone.handle, speaker.handle, isWanted);
        logOutcome("AEC", isWanted, isOn == isWanted);
      }));
  m_isAgcWanted.get_observable()
      .combine_latest(m_coordination, m_microphones.selected.get_observable())
      .subscribe(run.lifetime, run.callback([logOutcome](DarodRun&, bool isWanted, const Microphone& microphone) {
        if (!microphone.handle) return;
        logOutcome("AGC", isWanted, DarodLocalMicrophoneSetAutoGain(*microphone.handle, isWanted));
      }));
}

template <class Command>
bool RxDeridUzuviz::request(const char* command, Error error, Command&& run) const {
  const auto inside = enter(command);
  if (!inside) return false;
  const bool isDone = run(*inside);
  KT_LOG(isDone ? logLevel::Debug : logLevel::Error, "RxDeridUzuviz::%s() %s", command,
         isDone ? "succeeded" : "failed");
  if (!isDone) inside->fail(error);
  return isDone;
}

/// The same for somebody in the meeting. Nobody remembers it for one who isn't there.
template <class Manager, class Input, class Value>
bool RxDeridUzuviz::changeRemote(const char* command, const Manager& manager, const std::string& participantKey,
                                 Input Manager::Watch::*input, const Value& value) const {
  const auto inside = enter(command);
  const auto watch = inside ? manager.findWatch(participantKey) : nullptr;
  if (watch) (*watch.*input).on_next(value);
  return static_cast<bool>(inside);
}

template <class Call>
bool RxDeridUzuviz::withMicrophone(const char* command, const std::string& id, Call&& call) const {
  const auto inside = enter(command);
  const auto microphone = inside ? m_microphones.find(id) : nullptr;
  return microphone && call(*microphone);
}

/// A new value for an input of a watch, which does the rest on its worker.
template <class Input, class Value>
bool RxDeridUzuviz::change(const char* command, const Input& input, Value&& value) const {
  const auto inside = enter(command);
  if (inside) input.on_next(std::forward<Value>(value));
  return static_cast<bool>(inside);
}

// ---- local camera

RxDeridUzuviz::Stream<LocalCamera> RxDeridUzuviz::rxLocalCameraAdded() { return m_cameras.added.get_observable(); }
RxDeridUzuviz::Stream<LocalCamera> RxDeridUzuviz::rxLocalCameraRemoved() { return m_cameras.removed.get_observable(); }
RxDeridUzuviz::Stream<LocalCamera> RxDeridUzuviz::rxLocalCameraSelected() { return m_cameras.rxSelected(); }

bool RxDeridUzuviz::selectLocalCamera(const std::string& id) {
  return request("selectLocalCamera", Error::LocalCameraSelectFailed,
                 [&](DarodRun& run) { return m_cameras.select(run, id); });
}
bool RxDeridUzuviz::unselectLocalCamera() {
  return request("unselectLocalCamera", Error::LocalCameraSelectFailed,
                 [&](DarodRun& run) { return m_cameras.unselect(run); });
}
bool RxDeridUzuviz::selectDefaultLocalCamera() {
  return request("selectDefaultLocalCamera", Error::LocalCameraSelectFailed,
                 [&](DarodRun& run) { return m_cameras.selectFirst(run); });
}

void RxDeridUzuviz::watchLocalCamera() { change("watchLocalCamera", m_cameras.watch->isWatched, true); }
void RxDeridUzuviz::unwatchLocalCamera() { change("unwatchLocalCamera", m_cameras.watch->isWatched, false); }
bool RxDeridUzuviz::changeLocalCameraFrameRate(std::uint32_t frameRate) {
  return change("changeLocalCameraFrameRate", m_cameras.watch->frameRate, frameRate);
}
bool RxDeridUzuviz::changeLocalCameraFrameResolution(std::uint32_t width, std::uint32_t height) {
  return change("changeLocalCameraFrameResolution", m_cameras.watch->size, FrameSize{width, height});
}
RxDeridUzuviz::LocalFrames RxDeridUzuviz::rxLocalCameraFrame() { return m_cameras.watch->frames.observe(); }

bool RxDeridUzuviz::changeLocalCameraVideoQuality(std::uint32_t width, std::uint32_t height, std::uint32_t frameRate) {
  return change("changeLocalCameraVideoQuality", m_cameras.maxQuality, CaptureQuality{{width, height}, frameRate});
}

bool RxDeridUzuviz::changeIsLocalCameraMuted(bool isMuted) {
  return request(isMuted ? "muteLocalCamera" : "unmuteLocalCamera",
                 isMuted ? Error::LocalCameraMuteFailed : Error::LocalCameraUnmuteFailed,
                 [&](DarodRun& run) { return VirezIzidiziraSetCameraPrivacy(run.connector(), isMuted); });
}

// ---- local microphone

RxDeridUzuviz::Stream<LocalMicrophone> RxDeridUzuviz::rxLocalMicrophoneAdded() {
  return m_microphones.added.get_observable();
}
RxDeridUzuviz::Stream<LocalMicrophone> RxDeridUzuviz::rxLocalMicrophoneRemoved() {
  return m_microphones.removed.get_observable();
}
RxDeridUzuviz::Stream<LocalMicrophone> RxDeridUzuviz::rxLocalMicrophoneSelected() { return m_microphones.rxSelected(); }

bool RxDeridUzuviz::selectLocalMicrophone(const std::string& id) {
  return request("selectLocalMicrophone", Error::LocalMicrophoneSelectFailed,
                 [&](DarodRun& run) { return m_microphones.select(run, id); });
}
bool RxDeridUzuviz::unselectLocalMicrophone() {
  return request("unselectLocalMicrophone", Error::LocalMicrophoneSelectFailed,
                 [&](DarodRun& run) { return m_microphones.unselect(run); });
}
bool RxDeridUzuviz::selectDefaultLocalMicrophone() {
  return request("selectDefaultLocalMicrophone", Error::LocalMicrophoneSelectFailed,
                 [&](DarodRun& run) { return VirezIzidiziraSelectDefaultMicrophone(run.connector()); });
}

// The stack refuses to set microphone and speaker to what they are. Asking twice is no failure, though.
bool RxDeridUzuviz::changeIsLocalMicrophoneMuted(bool isMuted) {
  return request(isMuted ? "muteLocalMicrophone" : "unmuteLocalMicrophone",
                 isMuted ? Error::LocalMicrophoneMuteFailed : Error::LocalMicrophoneUnmuteFailed, [&](DarodRun& run) {
                   const bool isRepeated = m_isMicrophoneMuted.exchange(isMuted) == isMuted;
                   return VirezIzidiziraSetMicrophonePrivacy(run.connector(), isMuted) || isRepeated;
                 });
}

bool RxDeridUzuviz::changeIsLocalMicrophoneAudioEnergyEnabled(bool isEnabled) {
  const auto inside = enter("changeIsLocalMicrophoneAudioEnergyEnabled");
  if (!inside) return false;
  if (m_isMicrophoneEnergyWanted == isEnabled) return true;
  // Called for every frame that is recorded, and so without a detour over the worker.
  const auto onEnergy = [energies = m_microphoneEnergy](
                            DarodRun&, const std::shared_ptr<DarodLocalMicrophone>& microphone, std::int32_t energy) {
    energies.on_next({DarodLocalMicrophoneGetId(*microphone), energy});
  };
  const bool isDone =
      isEnabled ? VirezIzidiziraRegisterLocalMicrophoneEnergyListener(inside->connector(), inside->callback(onEnergy))
                : VirezIzidiziraUnregisterLocalMicrophoneEnergyListener(inside->connector());
  if (isDone) m_isMicrophoneEnergyWanted = isEnabled;
  return isDone;
}
rxcpp::observable<LocalMicrophoneAudioEnergy> RxDeridUzuviz::rxLocalMicrophoneAudioEnergy() {
  return m_microphoneEnergy.get_observable();
}

bool RxDeridUzuviz::getLocalMicrophoneVolume(const std::string& id, std::uint32_t& volumePercent) {
  return withMicrophone("getLocalMicrophoneVolume", id, [&](DarodLocalMicrophone& microphone) {
    volumePercent = DarodLocalMicrophoneGetVolume(microphone);
    return true;
  });
}
bool RxDeridUzuviz::setLocalMicrophoneVolume(const std::string& id, std::uint32_t volumePercent) {
  return withMicrophone("setLocalMicrophoneVolume", id, [&](DarodLocalMicrophone& microphone) {
    DarodLocalMicrophoneSetVolume(microphone, volumePercent);
    return true;
  });
}
bool RxDeridUzuviz::getMicrophoneVoiceProcessing(const std::string& id, bool& isEnabled) {
  return withMicrophone("getMicrophoneVoiceProcessing", id, [&](DarodLocalMicrophone& microphone) {
    isEnabled = DarodLocalMicrophoneGetVoiceProcessing(microphone);
    return true;
  });
}
bool RxDeridUzuviz::setMicrophoneVoiceProcessing(const std::string& id, bool isEnabled, int mode) {
  return withMicrophone("setMicrophoneVoiceProcessing", id, [&](DarodLocalMicrophone& microphone) {
    return DarodLocalMicrophoneSetVoiceProcessing(microphone, isEnabled, mode == 1 || mode == 2 ? mode : 0);
  });
}

// ---- local speaker

RxDeridUzuviz::Stream<LocalSpeaker> RxDeridUzuviz::rxLocalSpeakerAdded() { return m_speakers.added.get_observable(); }
RxDeridUzuviz::Stream<LocalSpeaker> RxDeridUzuviz::rxLocalSpeakerRemoved() {
  return m_speakers.removed.get_observable();
}
RxDeridUzuviz::Stream<LocalSpeaker> RxDeridUzuviz::rxLocalSpeakerSelected() { return m_speakers.rxSelected(); }

bool RxDeridUzuviz::selectLocalSpeaker(const std::string& id) {
  return request("selectLocalSpeaker", Error::LocalSpeakerSelectFailed,
                 [&](DarodRun& run) { return m_speakers.select(run, id); });
}
bool RxDeridUzuviz::unselectLocalSpeaker() {
  return request("unselectLocalSpeaker", Error::LocalSpeakerSelectFailed,
                 [&](DarodRun& run) { return m_speakers.unselect(run); });
}
bool RxDeridUzuviz::selectDefaultLocalSpeaker() {
  return request("selectDefaultLocalSpeaker", Error::LocalSpeakerSelectFailed,
                 [&](DarodRun& run) { return VirezIzidiziraSelectDefaultSpeaker(run.connector()); });
}

bool RxDeridUzuviz::changeIsLocalSpeakerMuted(bool isMuted) {
  return request(isMuted ? "muteLocalSpeaker" : "unmuteLocalSpeaker",
                 isMuted ? Error::LocalSpeakerMuteFailed : Error::LocalSpeakerUnmuteFailed, [&](DarodRun& run) {
                   const bool isRepeated = m_isSpeakerMuted.exchange(isMuted) == isMuted;
                   return VirezIzidiziraSetSpeakerPrivacy(run.connector(), isMuted) || isRepeated;
                 });
}

bool RxDeridUzuviz::changeAecEnable(bool enable) { return change("changeAecEnable", m_isAecWanted, enable); }
bool RxDeridUzuviz::changeAgcEnable(bool enable) { return change("changeAgcEnable", m_isAgcWanted, enable); }

// ---- monitors shared from here

RxDeridUzuviz::Stream<LocalMonitor> RxDeridUzuviz::rxLocalMonitorAdded() { return m_monitors.added.get_observable(); }
RxDeridUzuviz::Stream<LocalMonitor> RxDeridUzuviz::rxLocalMonitorRemoved() {
  return m_monitors.removed.get_observable();
}
RxDeridUzuviz::Stream<LocalMonitor> RxDeridUzuviz::rxLocalMonitorSelected() { return m_monitors.rxSelected(); }

bool RxDeridUzuviz::selectLocalMonitor(const std::string& id) {
  return request("selectLocalMonitor", Error::LocalMonitorSelectFailed,
                 [&](DarodRun& run) { return m_monitors.select(run, id); });
}
bool RxDeridUzuviz::unselectLocalMonitor() {
  return request("unselectLocalMonitor", Error::LocalMonitorSelectFailed,
                 [&](DarodRun& run) { return m_monitors.unselect(run); });
}

void RxDeridUzuviz::watchLocalMonitor() { change("watchLocalMonitor", m_monitors.watch->isWatched, true); }
void RxDeridUzuviz::unwatchLocalMonitor() { change("unwatchLocalMonitor", m_monitors.watch->isWatched, false); }
bool RxDeridUzuviz::changeLocalMonitorFrameRate(std::uint32_t frameRate) {
  return change("changeLocalMonitorFrameRate", m_monitors.watch->frameRate, frameRate);
}
bool RxDeridUzuviz::changeLocalMonitorFrameResolution(std::uint32_t width, std::uint32_t height) {
  return change("changeLocalMonitorFrameResolution", m_monitors.watch->size, FrameSize{width, height});
}
RxDeridUzuviz::LocalFrames RxDeridUzuviz::rxLocalMonitorFrame() { return m_monitors.watch->frames.observe(); }

// ---- windows shared from here

RxDeridUzuviz::Stream<LocalWindowShare> RxDeridUzuviz::rxLocalWindowShareAdded() {
  return m_windowShares.added.get_observable();
}
RxDeridUzuviz::Stream<LocalWindowShare> RxDeridUzuviz::rxLocalWindowShareRemoved() {
  return m_windowShares.removed.get_observable();
}
RxDeridUzuviz::Stream<LocalWindowShare> RxDeridUzuviz::rxLocalWindowShareSelected() {
  return m_windowShares.rxSelected();
}

bool RxDeridUzuviz::selectLocalWindowShare(const std::string& id) {
  return request("selectLocalWindowShare", Error::LocalWindowShareSelectFailed,
                 [&](DarodRun& run) { return m_windowShares.select(run, id); });
}
bool RxDeridUzuviz::unselectLocalWindowShare() {
  return request("unselectLocalWindowShare", Error::LocalWindowShareSelectFailed,
                 [&](DarodRun& run) { return m_windowShares.unselect(run); });
}

void RxDeridUzuviz::watchLocalWindowShare() { change("watchLocalWindowShare", m_windowShares.watch->isWatched, true); }
void RxDeridUzuviz::unwatchLocalWindowShare() {
  change("unwatchLocalWindowShare", m_windowShares.watch->isWatched, false);
}
bool RxDeridUzuviz::changeLocalWindowShareFrameRate(std::uint32_t frameRate) {
  return change("changeLocalWindowShareFrameRate", m_windowShares.watch->frameRate, frameRate);
}
bool RxDeridUzuviz::changeLocalWindowShareFrameResolution(std::uint32_t width, std::uint32_t height) {
  return change("changeLocalWindowShareFrameResolution", m_windowShares.watch->size, FrameSize{width, height});
}
RxDeridUzuviz::LocalFrames RxDeridUzuviz::rxLocalWindowShareFrame() { return m_windowShares.watch->frames.observe(); }

// ---- window shares fed by the application

RxDeridUzuviz::Stream<VirtualWindowShare> RxDeridUzuviz::rxVirtualWindowShareAdded() {
  return m_virtualWindowShares.added.get_observable();
}
RxDeridUzuviz::Stream<VirtualWindowShare> RxDeridUzuviz::rxVirtualWindowShareRemoved() {
  return m_virtualWindowShares.removed.get_observable();
}
RxDeridUzuviz::Stream<VirtualWindowShare> RxDeridUzuviz::rxVirtualWindowShareSelected() {
  return m_virtualWindowShares.rxSelected();
}

bool RxDeridUzuviz::selectVirtualWindowShare(const std::string& id) {
  return request("selectVirtualWindowShare", Error::VirtualWindowShareSelectFailed,
                 [&](DarodRun& run) { return m_virtualWindowShares.select(run, id); });
}
bool RxDeridUzuviz::unselectVirtualWindowShare() {
  return request("unselectVirtualWindowShare", Error::VirtualWindowShareSelectFailed,
                 [&](DarodRun& run) { return m_virtualWindowShares.unselect(run); });
}

bool RxDeridUzuviz::createVirtualWindowShare(const std::string& id, const std::string& name) {
  const auto inside = enter("createVirtualWindowShare");
  return inside &&
         VirezIzidiziraCreateVirtualVideoSource(inside->connector(), DarodVirtualVideoSourceType::Share, id, name);
}
bool RxDeridUzuviz::destroyVirtualWindowShare(const std::string& id) {
  const auto inside = enter("destroyVirtualWindowShare");
  const auto source = inside ? m_virtualWindowShares.find(id) : nullptr;
  return source && VirezIzidiziraDestroyVirtualVideoSource(inside->connector(), source);
}
bool RxDeridUzuviz::putVirtualWindowShareImageWithBgra(const std::string& id, const void* bgra, std::uint32_t size,
                                                       std::uint32_t width, std::uint32_t height) {
  const auto inside = enter("putVirtualWindowShareImageWithBgra");
  return inside && m_virtualWindowShares.putImage(*inside, id, bgra, size, width, height);
}

// ---- participants

RxDeridUzuviz::Stream<Participant> RxDeridUzuviz::rxLocalParticipantJoined() {
  return m_participants.localJoined.get_observable();
}
RxDeridUzuviz::Stream<Participant> RxDeridUzuviz::rxRemoteParticipantJoined() {
  return m_participants.remoteJoined.get_observable();
}
RxDeridUzuviz::Stream<Participant> RxDeridUzuviz::rxRemoteParticipantLeft() {
  return m_participants.remoteLeft.get_observable();
}
rxcpp::observable<RxDeridUzuviz::Participants> RxDeridUzuviz::rxDynamicParticipants() {
  return m_participants.dynamicParticipants.get_observable();
}
boost::shared_ptr<Participant> RxDeridUzuviz::getRemoteParticipant(const std::string& key) {
  return m_participants.findRemoteWithKey(key);
}

RxDeridUzuviz::Stream<RemoteCamera> RxDeridUzuviz::rxRemoteCameraAdded() {
  return m_participants.cameras.added.get_observable();
}
RxDeridUzuviz::Stream<RemoteCamera> RxDeridUzuviz::rxRemoteCameraRemoved() {
  return m_participants.cameras.removed.get_observable();
}
void RxDeridUzuviz::watchRemoteCamera(const std::string& participantKey) {
  changeRemote("watchRemoteCamera", m_participants.cameras, participantKey, &DarodRemoteCameraManager::Watch::isWatched,
               true);
}
void RxDeridUzuviz::unwatchRemoteCamera(const std::string& participantKey) {
  changeRemote("unwatchRemoteCamera", m_participants.cameras, participantKey,
               &DarodRemoteCameraManager::Watch::isWatched, false);
}
bool RxDeridUzuviz::changeRemoteCameraFrameRate(const std::string& participantKey, std::uint32_t frameRate) {
  return changeRemote("changeRemoteCameraFrameRate", m_participants.cameras, participantKey,
                      &DarodRemoteCameraManager::Watch::frameRate, frameRate);
}
bool RxDeridUzuviz::changeRemoteCameraFrameResolution(const std::string& participantKey, std::uint32_t width,
                                                      std::uint32_t height) {
  return changeRemote("changeRemoteCameraFrameResolution", m_participants.cameras, participantKey,
                      &DarodRemoteCameraManager::Watch::size, FrameSize{width, height});
}
RxDeridUzuviz::RemoteFrames RxDeridUzuviz::rxRemoteCameraFrame(const std::string& participantKey) {
  return m_participants.cameras.rxFrame(participantKey);
}

RxDeridUzuviz::Stream<RemoteWindowShare> RxDeridUzuviz::rxRemoteWindowShareAdded() {
  return m_participants.windowShares.added.get_observable();
}
RxDeridUzuviz::Stream<RemoteWindowShare> RxDeridUzuviz::rxRemoteWindowShareRemoved() {
  return m_participants.windowShares.removed.get_observable();
}
void RxDeridUzuviz::watchRemoteWindowShare(const std::string& participantKey) {
  changeRemote("watchRemoteWindowShare", m_participants.windowShares, participantKey,
               &DarodRemoteWindowShareManager::Watch::isWatched, true);
}
void RxDeridUzuviz::unwatchRemoteWindowShare(const std::string& participantKey) {
  changeRemote("unwatchRemoteWindowShare", m_participants.windowShares, participantKey,
               &DarodRemoteWindowShareManager::Watch::isWatched, false);
}
bool RxDeridUzuviz::changeRemoteWindowShareFrameRate(const std::string& participantKey, std::uint32_t frameRate) {
  return changeRemote("changeRemoteWindowShareFrameRate", m_participants.windowShares, participantKey,
                      &DarodRemoteWindowShareManager::Watch::frameRate, frameRate);
}
bool RxDeridUzuviz::changeRemoteWindowShareFrameResolution(const std::string& participantKey, std::uint32_t width,
                                                           std::uint32_t height) {
  return changeRemote("changeRemoteWindowShareFrameResolution", m_participants.windowShares, participantKey,
                      &DarodRemoteWindowShareManager::Watch::size, FrameSize{width, height});
}
RxDeridUzuviz::RemoteFrames RxDeridUzuviz::rxRemoteWindowShareFrame(const std::string& participantKey) {
  return m_participants.windowShares.rxFrame(participantKey);
}

}  // namespace ovra5::core::conference
