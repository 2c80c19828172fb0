// The adapter's side of devices and participants.
#include "base/log/log.h"
#include "src/darod/rxderiduzuviz.h"

namespace ovra5::core::conference {
namespace {

using Error = DeridUzuvizAsyncErrorType;

const char* text(bool value) { return value ? "true" : "false"; }

template <class Kind>
auto eventsOf(DarodRun& run, DarodLocalDeviceManager<Kind>& manager) {
  using Manager = DarodLocalDeviceManager<Kind>;
  using Handle = std::shared_ptr<typename Kind::Handle>;
  const auto to = [&](const char* event, void (Manager::*handler)(DarodRun&, const Handle&)) {
    return run.callback(std::string("RxDeridUzuviz::on") + Kind::type + event,
                        [&manager, handler](DarodRun& now, const Handle& device) { (manager.*handler)(now, device); });
  };
  DarodLocalDeviceEvents<typename Kind::Handle> events;
  events.onAdded = to("Added()", &Manager::onAdded);
  events.onRemoved = to("Removed()", &Manager::onRemoved);
  events.onSelected = to("Selected()", &Manager::onSelected);
  return events;
}

template <class Kind>
auto remoteEventsOf(DarodRun& run, DarodParticipantManager& participants, DarodRemoteDeviceManager<Kind>& manager) {
  using Handle = std::shared_ptr<typename Kind::Handle>;
  using Owner = std::shared_ptr<DarodParticipant>;
  const std::string name = std::string("RxDeridUzuviz::on") + Kind::type;
  DarodRemoteDeviceEvents<typename Kind::Handle> events;
  events.onAdded = run.callback(name + "Added() :", [&](DarodRun& now, const Handle& device, const Owner& owner) {
    if (const auto participant = participants.findRemote(owner)) manager.onAdded(now, device, participant);
  });
  events.onRemoved = run.callback(name + "Removed() :", [&](DarodRun& now, const Handle&, const Owner& owner) {
    if (const auto participant = participants.findRemote(owner)) manager.onRemoved(now, participant);
  });
  return events;
}

}  // namespace

void RxDeridUzuviz::listen(DarodRun& run) {
  auto& people = m_participants;
  using Person = std::shared_ptr<DarodParticipant>;
  DarodParticipantEvents participants;
  participants.onJoined = run.callback("RxDeridUzuviz::onParticipantJoined()",
                                       [&people](DarodRun& now, const Person& who) { people.onJoined(now, who); });
  participants.onLeft = run.callback("RxDeridUzuviz::onParticipantLeft()",
                                     [&people](DarodRun& now, const Person& who) { people.onLeft(now, who); });
  participants.onDynamicParticipantChanged = run.callback(
      "RxDeridUzuviz::onDynamicParticipantChanged()",
      [&people](DarodRun& now, const std::vector<Person>& list) { people.onDynamicParticipantChanged(now, list); });

  using Source = std::shared_ptr<DarodVirtualVideoSource>;
  const auto ofShares = [&run, &shares = m_virtualWindowShares](const char* name, auto handler) {
    return run.callback(name, [&shares, handler](DarodRun& now, const Source& source, const auto&... state) {
      if (DarodVirtualVideoSourceGetType(*source) == DarodVirtualVideoSourceType::Share)
        (shares.*handler)(now, source, state...);
    });
  };
  using Shares = DarodVirtualWindowShareManager;
  DarodVirtualVideoSourceEvents shares;
  shares.onAdded = ofShares("RxDeridUzuviz::OnVirtualVideoSourceAdded() :", &Shares::onAdded);
  shares.onRemoved = ofShares("RxDeridUzuviz::OnVirtualVideoSourceRemoved() :", &Shares::onRemoved);
  shares.onStateUpdated = ofShares("RxDeridUzuviz::OnVirtualVideoSourceStateUpdated() :", &Shares::onStateUpdated);

  const auto listenTo = [&run](const char* what, auto listen, auto events) {
    KT_LOG(logLevel::Debug, "calling VirezIzidiziraRegister%sEventListener()", what);
    listen(run.connector(), std::move(events));
  };
  listenTo("Participant", VirezIzidiziraRegisterParticipantEventListener, participants);
  listenTo("LocalCamera", VirezIzidiziraRegisterLocalCameraEventListener, eventsOf(run, m_cameras));
  listenTo("LocalMicrophone", VirezIzidiziraRegisterLocalMicrophoneEventListener, eventsOf(run, m_microphones));
  listenTo("LocalSpeaker", VirezIzidiziraRegisterLocalSpeakerEventListener, eventsOf(run, m_speakers));
  listenTo("LocalMonitor", VirezIzidiziraRegisterLocalMonitorEventListener, eventsOf(run, m_monitors));
  listenTo("LocalWindowShare", VirezIzidiziraRegisterLocalWindowShareEventListener, eventsOf(run, m_windowShares));
  listenTo("RemoteCamera", VirezIzidiziraRegisterRemoteCameraEventListener,
           remoteEventsOf(run, people, people.cameras));
  listenTo("RemoteWindowShare", VirezIzidiziraRegisterRemoteWindowShareEventListener,
           remoteEventsOf(run, people, people.windowShares));
  listenTo("VirtualVideoSource", VirezIzidiziraRegisterVirtualVideoSourceEventListener, shares);
}

/// Echo cancellation and gain control follow what is wanted and what is selected.
void RxDeridUzuviz::processVoice(DarodRun& run) {
  using Microphone = DarodLocalMicrophoneManager::Device;
  using Speaker = DarodLocalSpeakerManager::Device;
  const auto logOutcome = [](const char* what, bool isWanted, bool isSet) {
    KT_LOG(logLevel::Info, "%s Setting Changed: %s, %s", what, text(isWanted), isSet ? "succeeded" : "failed");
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
bool RxDeridUzuviz::request(const Trace& trace, Error error, const char* failure, Command&& run) const {
  const auto inside = enter(trace);
  if (!inside) return false;
  const bool isDone = run(*inside);
  if (!isDone) {
    KT_LOG(logLevel::Error, "%s", failure);
    inside->fail(error);
  }
  return isDone;
}

/// A new value for an input of a watch, which does the rest on its worker.
template <class Input, class Value>
bool RxDeridUzuviz::change(const Trace& trace, const Input& input, Value&& value) const {
  const auto inside = enter(trace);
  if (inside) input.on_next(std::forward<Value>(value));
  return static_cast<bool>(inside);
}

/// The same for somebody in the meeting. Nobody remembers it for one who isn't there.
template <class Manager, class Input, class Value>
bool RxDeridUzuviz::changeRemote(const Manager& manager, const std::string& participantKey,
                                 Input Manager::Watch::*input, const Value& value) const {
  const auto inside = enter(nullptr);
  const auto watch = inside ? manager.findWatch(participantKey) : nullptr;
  if (watch) (*watch.*input).on_next(value);
  return static_cast<bool>(inside);
}

template <class Call>
bool RxDeridUzuviz::withMicrophone(Trace& trace, const std::string& id, Call&& call) const {
  const auto inside = enter(trace);
  const auto microphone = inside ? m_microphones.find(id) : nullptr;
  const bool isDone = microphone && call(*microphone);
  trace.exit(" : return = %s", text(isDone));
  return isDone;
}

// ---- local camera

RxDeridUzuviz::Stream<LocalCamera> RxDeridUzuviz::rxLocalCameraAdded() { return m_cameras.added.get_observable(); }
RxDeridUzuviz::Stream<LocalCamera> RxDeridUzuviz::rxLocalCameraRemoved() { return m_cameras.removed.get_observable(); }
RxDeridUzuviz::Stream<LocalCamera> RxDeridUzuviz::rxLocalCameraSelected() { return m_cameras.rxSelected(); }

bool RxDeridUzuviz::selectLocalCamera(const std::string& id) {
  return request("RxDeridUzuviz::selectLocalCamera()", Error::LocalCameraSelectFailed, "Failed to select local camera.",
                 [&](DarodRun& run) { return m_cameras.select(run, id); });
}
bool RxDeridUzuviz::unselectLocalCamera() {
  return request("RxDeridUzuviz::unselectLocalCamera()", Error::LocalCameraSelectFailed,
                 "Failed to unselect local camera.", [&](DarodRun& run) { return m_cameras.unselect(run); });
}
bool RxDeridUzuviz::selectDefaultLocalCamera() {
  return request("RxDeridUzuviz::selectDefaultLocalCamera()", Error::LocalCameraSelectFailed,
                 "Failed to select default local camera.", [&](DarodRun& run) { return m_cameras.selectFirst(run); });
}

void RxDeridUzuviz::watchLocalCamera() {
  change("RxDeridUzuviz::watchLocalCamera()", m_cameras.watch->isWatched, true);
}
void RxDeridUzuviz::unwatchLocalCamera() {
  change("RxDeridUzuviz::unwatchLocalCamera()", m_cameras.watch->isWatched, false);
}
bool RxDeridUzuviz::changeLocalCameraFrameRate(std::uint32_t frameRate) {
  return change(nullptr, m_cameras.watch->frameRate, frameRate);
}
bool RxDeridUzuviz::changeLocalCameraFrameResolution(std::uint32_t width, std::uint32_t height) {
  return change(nullptr, m_cameras.watch->size, FrameSize{width, height});
}
RxDeridUzuviz::LocalFrames RxDeridUzuviz::rxLocalCameraFrame() { return m_cameras.watch->frames.observe(); }

bool RxDeridUzuviz::changeLocalCameraVideoQuality(std::uint32_t width, std::uint32_t height, std::uint32_t frameRate) {
  const bool isTaken = change(nullptr, m_cameras.maxQuality, CaptureQuality{{width, height}, frameRate});
  if (isTaken)
    KT_LOG(logLevel::Debug, "changeVideoQuality() called. maxWidth = %u, maxHeight = %u, maxFrameRate = %u", width,
           height, frameRate);
  return isTaken;
}

bool RxDeridUzuviz::changeIsLocalCameraMuted(bool isMuted) {
  return request({{"RxDeridUzuviz::changeIsLocalCameraMuted()"}, ": isMuted = %d", isMuted},
                 isMuted ? Error::LocalCameraMuteFailed : Error::LocalCameraUnmuteFailed,
                 isMuted ? "Failed to mute local camera." : "Failed to unmute local camera.",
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
  return request("RxDeridUzuviz::selectLocalMicrophone()", Error::LocalMicrophoneSelectFailed,
                 "Failed to select local microphone.", [&](DarodRun& run) { return m_microphones.select(run, id); });
}
bool RxDeridUzuviz::unselectLocalMicrophone() {
  return request("RxDeridUzuviz::unselectLocalMicrophone()", Error::LocalMicrophoneSelectFailed,
                 "Failed to unselect local microphone.", [&](DarodRun& run) { return m_microphones.unselect(run); });
}
bool RxDeridUzuviz::selectDefaultLocalMicrophone() {
  return request("RxDeridUzuviz::selectDefaultLocalMicrophone()", Error::LocalMicrophoneSelectFailed,
                 "Failed to select default local microphone.",
                 [&](DarodRun& run) { return VirezIzidiziraSelectDefaultMicrophone(run.connector()); });
}

// The stack refuses to set microphone and speaker to what they are. Asking twice is no failure, though.
bool RxDeridUzuviz::changeIsLocalMicrophoneMuted(bool isMuted) {
  return request({{"RxDeridUzuviz::changeIsLocalMicrophoneMuted()"}, ": isMuted = %d", isMuted},
                 isMuted ? Error::LocalMicrophoneMuteFailed : Error::LocalMicrophoneUnmuteFailed,
                 isMuted ? "Failed to mute local microphone." : "Failed to unmute local microphone.",
                 [&](DarodRun& run) {
                   const bool isRepeated = m_isMicrophoneMuted.exchange(isMuted) == isMuted;
                   return VirezIzidiziraSetMicrophonePrivacy(run.connector(), isMuted) || isRepeated;
                 });
}

bool RxDeridUzuviz::changeIsLocalMicrophoneAudioEnergyEnabled(bool isEnabled) {
  Trace trace({"RxDeridUzuviz::changeIsLocalMicrophoneAudioEnergyEnagled()"}, " : isEnabled = %s", text(isEnabled));
  const auto inside = enter(trace);
  if (!inside) return false;
  if (m_isMicrophoneEnergyWanted == isEnabled) {
    trace.log(logLevel::Debug, "Already %s", isEnabled ? "enabled" : "disabled");
    return true;
  }
  // Called for every frame that is recorded, and so without a detour over the worker.
  const auto onEnergy = [energies = m_microphoneEnergy](
                            DarodRun&, const std::shared_ptr<DarodLocalMicrophone>& microphone, std::int32_t energy) {
    energies.on_next({DarodLocalMicrophoneGetId(*microphone), energy});
  };
  const bool isDone =
      isEnabled ? VirezIzidiziraRegisterLocalMicrophoneEnergyListener(inside->connector(), inside->callback(onEnergy))
                : VirezIzidiziraUnregisterLocalMicrophoneEnergyListener(inside->connector());
  if (isDone)
    m_isMicrophoneEnergyWanted = isEnabled;
  else
    trace.log(logLevel::Error, "Failed to %s listener", isEnabled ? "register" : "unregister");
  trace.exit(" : return = %s", text(isDone));
  return isDone;
}
rxcpp::observable<LocalMicrophoneAudioEnergy> RxDeridUzuviz::rxLocalMicrophoneAudioEnergy() {
  return m_microphoneEnergy.get_observable();
}

bool RxDeridUzuviz::getLocalMicrophoneVolume(const std::string& id, std::uint32_t& volumePercent) {
  Trace trace({"RxDeridUzuviz::getLocalMicrophoneVolume()"}, " : id = %s", id.c_str());
  const bool isKnown = withMicrophone(trace, id, [&](DarodLocalMicrophone& microphone) {
    volumePercent = DarodLocalMicrophoneGetVolume(microphone);
    return true;
  });
  trace.exit(" : return = %s, volumePercent = %u", text(isKnown), volumePercent);
  return isKnown;
}
bool RxDeridUzuviz::setLocalMicrophoneVolume(const std::string& id, std::uint32_t volumePercent) {
  Trace trace({"RxDeridUzuviz::setLocalMicrophoneVolume()"}, " : id = %s, volumePercent = %u", id.c_str(),
              volumePercent);
  return withMicrophone(trace, id, [&](DarodLocalMicrophone& microphone) {
    DarodLocalMicrophoneSetVolume(microphone, volumePercent);
    return true;
  });
}
bool RxDeridUzuviz::getMicrophoneVoiceProcessing(const std::string& id, bool& isEnabled) {
  Trace trace({"RxDeridUzuviz::getVoiceProcessing()"}, " : id = %s", id.c_str());
  const bool isKnown = withMicrophone(trace, id, [&](DarodLocalMicrophone& microphone) {
    isEnabled = DarodLocalMicrophoneGetVoiceProcessing(microphone);
    return true;
  });
  trace.exit(" : return = %s, isEnabled = %s,", text(isKnown), text(isEnabled));
  return isKnown;
}
bool RxDeridUzuviz::setMicrophoneVoiceProcessing(const std::string& id, bool isEnabled, int mode) {
  Trace trace({"RxDeridUzuviz::setVoiceProcessing()"}, " : id = %s, isEnabled = %s, mode = %d", id.c_str(),
              text(isEnabled), mode);
  return withMicrophone(trace, id, [&](DarodLocalMicrophone& microphone) {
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
  return request("RxDeridUzuviz::selectLocalSpeaker()", Error::LocalSpeakerSelectFailed,
                 "Failed to select local speaker.", [&](DarodRun& run) { return m_speakers.select(run, id); });
}
bool RxDeridUzuviz::unselectLocalSpeaker() {
  return request("RxDeridUzuviz::unselectLocalSpeaker()", Error::LocalSpeakerSelectFailed,
                 "Failed to unselect local speaker.", [&](DarodRun& run) { return m_speakers.unselect(run); });
}
bool RxDeridUzuviz::selectDefaultLocalSpeaker() {
  return request("RxDeridUzuviz::selectDefaultLocalSpeaker()", Error::LocalSpeakerSelectFailed,
                 "Failed to select default local speaker.",
                 [&](DarodRun& run) { return VirezIzidiziraSelectDefaultSpeaker(run.connector()); });
}

bool RxDeridUzuviz::changeIsLocalSpeakerMuted(bool isMuted) {
  return request({{"RxDeridUzuviz::changeIsLocalSpeakerMuted()"}, " : isMuted = %d", isMuted},
                 isMuted ? Error::LocalSpeakerMuteFailed : Error::LocalSpeakerUnmuteFailed,
                 isMuted ? "Failed to mute local speaker." : "Failed to unmute local speaker.", [&](DarodRun& run) {
                   const bool isRepeated = m_isSpeakerMuted.exchange(isMuted) == isMuted;
                   return VirezIzidiziraSetSpeakerPrivacy(run.connector(), isMuted) || isRepeated;
                 });
}

bool RxDeridUzuviz::changeAecEnable(bool enable) {
  return change({{"RxDeridUzuviz::changeAecEnable()"}, " : enable = %d", enable}, m_isAecWanted, enable);
}
bool RxDeridUzuviz::changeAgcEnable(bool enable) {
  return change({{"RxDeridUzuviz::changeAgcEnable()"}, " : enable = %d", enable}, m_isAgcWanted, enable);
}

// ---- monitors shared from here

RxDeridUzuviz::Stream<LocalMonitor> RxDeridUzuviz::rxLocalMonitorAdded() { return m_monitors.added.get_observable(); }
RxDeridUzuviz::Stream<LocalMonitor> RxDeridUzuviz::rxLocalMonitorRemoved() {
  return m_monitors.removed.get_observable();
}
RxDeridUzuviz::Stream<LocalMonitor> RxDeridUzuviz::rxLocalMonitorSelected() { return m_monitors.rxSelected(); }

bool RxDeridUzuviz::selectLocalMonitor(const std::string& id) {
  return request(nullptr, Error::LocalMonitorSelectFailed, "Failed to select local minotor.",
                 [&](DarodRun& run) { return m_monitors.select(run, id); });
}
bool RxDeridUzuviz::unselectLocalMonitor() {
  return request(nullptr, Error::LocalMonitorSelectFailed, "Failed to unselect local minotor.",
                 [&](DarodRun& run) { return m_monitors.unselect(run); });
}

void RxDeridUzuviz::watchLocalMonitor() { change(nullptr, m_monitors.watch->isWatched, true); }
void RxDeridUzuviz::unwatchLocalMonitor() { change(nullptr, m_monitors.watch->isWatched, false); }
bool RxDeridUzuviz::changeLocalMonitorFrameRate(std::uint32_t frameRate) {
  return change(nullptr, m_monitors.watch->frameRate, frameRate);
}
bool RxDeridUzuviz::changeLocalMonitorFrameResolution(std::uint32_t width, std::uint32_t height) {
  return change(nullptr, m_monitors.watch->size, FrameSize{width, height});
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
  return request(nullptr, Error::LocalWindowShareSelectFailed, "Failed to select local window share.",
                 [&](DarodRun& run) { return m_windowShares.select(run, id); });
}
bool RxDeridUzuviz::unselectLocalWindowShare() {
  return request(nullptr, Error::LocalWindowShareSelectFailed, "Failed to unselect local window share.",
                 [&](DarodRun& run) { return m_windowShares.unselect(run); });
}

void RxDeridUzuviz::watchLocalWindowShare() { change(nullptr, m_windowShares.watch->isWatched, true); }
void RxDeridUzuviz::unwatchLocalWindowShare() { change(nullptr, m_windowShares.watch->isWatched, false); }
bool RxDeridUzuviz::changeLocalWindowShareFrameRate(std::uint32_t frameRate) {
  return change(nullptr, m_windowShares.watch->frameRate, frameRate);
}
bool RxDeridUzuviz::changeLocalWindowShareFrameResolution(std::uint32_t width, std::uint32_t height) {
  return change(nullptr, m_windowShares.watch->size, FrameSize{width, height});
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
  return request({{"RxDeridUzuviz::selectVirtualWindowShare() :"}, ". id = \"%s\"", id.c_str()},
                 Error::VirtualWindowShareSelectFailed, "Failed to select lvirtual window share.",
                 [&](DarodRun& run) { return m_virtualWindowShares.select(run, id); });
}
bool RxDeridUzuviz::unselectVirtualWindowShare() {
  return request("RxDeridUzuviz::unselectVirtualWindowShare() :", Error::VirtualWindowShareSelectFailed,
                 "Failed to unselect virtual window share.",
                 [&](DarodRun& run) { return m_virtualWindowShares.unselect(run); });
}

bool RxDeridUzuviz::createVirtualWindowShare(const std::string& id, const std::string& name) {
  const Trace trace({"RxDeridUzuviz::createVirtualWindowShare() :"}, ". id = \"%s\", name = \"%s\"", id.c_str(),
                    name.c_str());
  const auto inside = enter(nullptr);
  return inside &&
         VirezIzidiziraCreateVirtualVideoSource(inside->connector(), DarodVirtualVideoSourceType::Share, id, name);
}
bool RxDeridUzuviz::destroyVirtualWindowShare(const std::string& id) {
  const Trace trace({"RxDeridUzuviz::destroyVirtualWindowShare() :"}, ". id = \"%s\"", id.c_str());
  const auto inside = enter(nullptr);
  const auto source = inside ? m_virtualWindowShares.find(id) : nullptr;
  return source && VirezIzidiziraDestroyVirtualVideoSource(inside->connector(), source);
}
bool RxDeridUzuviz::putVirtualWindowShareImageWithBgra(const std::string& id, const void* bgra, std::uint32_t size,
                                                       std::uint32_t width, std::uint32_t height) {
  const auto inside = enter(nullptr);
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
  changeRemote(m_participants.cameras, participantKey, &DarodRemoteCameraManager::Watch::isWatched, true);
}
void RxDeridUzuviz::unwatchRemoteCamera(const std::string& participantKey) {
  changeRemote(m_participants.cameras, participantKey, &DarodRemoteCameraManager::Watch::isWatched, false);
}
bool RxDeridUzuviz::changeRemoteCameraFrameRate(const std::string& participantKey, std::uint32_t frameRate) {
  return changeRemote(m_participants.cameras, participantKey, &DarodRemoteCameraManager::Watch::frameRate, frameRate);
}
bool RxDeridUzuviz::changeRemoteCameraFrameResolution(const std::string& participantKey, std::uint32_t width,
                                                      std::uint32_t height) {
  return changeRemote(m_participants.cameras, participantKey, &DarodRemoteCameraManager::Watch::size,
                      FrameSize{width, height});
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
  changeRemote(m_participants.windowShares, participantKey, &DarodRemoteWindowShareManager::Watch::isWatched, true);
}
void RxDeridUzuviz::unwatchRemoteWindowShare(const std::string& participantKey) {
  changeRemote(m_participants.windowShares, participantKey, &DarodRemoteWindowShareManager::Watch::isWatched, false);
}
bool RxDeridUzuviz::changeRemoteWindowShareFrameRate(const std::string& participantKey, std::uint32_t frameRate) {
  return changeRemote(m_participants.windowShares, participantKey, &DarodRemoteWindowShareManager::Watch::frameRate,
                      frameRate);
}
bool RxDeridUzuviz::changeRemoteWindowShareFrameResolution(const std::string& participantKey, std::uint32_t width,
                                                           std::uint32_t height) {
  return changeRemote(m_participants.windowShares, participantKey, &DarodRemoteWindowShareManager::Watch::size,
                      FrameSize{width, height});
}
RxDeridUzuviz::RemoteFrames RxDeridUzuviz::rxRemoteWindowShareFrame(const std::string& participantKey) {
  return m_participants.windowShares.rxFrame(participantKey);
}

}  // namespace ovra5::core::conference
