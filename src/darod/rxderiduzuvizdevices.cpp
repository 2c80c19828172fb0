// The adapter's side of devices and participants.
#include "base/log/log.h"
#include "src/darod/rxderiduzuviz.h"

namespace ovra5::core::conference {
namespace {

using Error = DeridUzuvizAsyncErrorType;

const char* text(bool value) { return value ? "true" : "false"; }

/// The stack's modes of voice processing are 0 to 2; any other number stands for 0.
int voiceProcessingMode(int mode) { return mode == 1 || mode == 2 ? mode : 0; }

/// Mutes or unmutes microphone or speaker. The stack refuses the value that it has already, which is no failure. A
/// moderator may have muted the device, which isn't reported here; the stack refuses to mute a selected device for no
/// other reason. Without a selected device it refuses too: a failure, but it keeps the value for the next one.
template <class Manager>
bool setAudioPrivacy(DarodRun& run, bool (*set)(VirezIzidizira&, bool), const Manager& devices,
                     std::atomic<bool>& lastSet, bool isMuted) {
  const bool hasDevice = devices.selected.get_value().handle != nullptr;
  const bool isDone = set(run.connector(), isMuted) || isMuted == lastSet || (isMuted && hasDevice);
  if (isDone || !hasDevice) lastSet = isMuted;
  return isDone;
}

void applyAecSetting(DarodRun&, bool isWanted, const DarodLocalMicrophoneManager::Device& microphone,
                     const DarodLocalSpeakerManager::Device& speaker) {
  if (!microphone.handle || !speaker.handle) return;
  const bool isSet = DarodLocalMicrophoneSetEchoCancellation(*microphone.handle, speaker.handle, isWanted);
  KT_LOG(logLevel::Info, "AEC Setting Changed: %s, %s", text(isWanted), isSet ? "succeeded" : "failed");
}

void applyAgcSetting(DarodRun&, bool isWanted, const DarodLocalMicrophoneManager::Device& microphone) {
  if (!microphone.handle) return;
  const bool isSet = DarodLocalMicrophoneSetAutoGain(*microphone.handle, isWanted);
  KT_LOG(logLevel::Info, "AGC Setting Changed: %s, %s", text(isWanted), isSet ? "succeeded" : "failed");
}

/// Called for every recorded frame, so it neither goes through the worker nor writes lines of its own.
DarodLocalMicrophoneEnergyListener energyListener(DarodRun& run,
                                                  const rxcpp::subjects::subject<LocalMicrophoneAudioEnergy>& to) {
  return
      [weak = run.weak_from_this(), to](const std::shared_ptr<DarodLocalMicrophone>& microphone, std::int32_t energy) {
        const auto inside = DarodRun::enter(weak.lock());
        if (!inside) {
          KT_LOG(logLevel::Debug, "RxDeridUzuviz::onLocalMicrophoneEnergy() : No user data");
        } else if (!microphone) {
          KT_LOG(logLevel::Debug, "RxDeridUzuviz::onLocalMicrophoneEnergy() : Microphone is null");
        } else {
          to.on_next({DarodLocalMicrophoneGetId(*microphone), energy});
        }
      };
}

/// The listener that hands the stack's reports of a local kind to its manager.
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

/// The same for a remote kind. Devices of somebody who hasn't joined are ignored.
template <class Kind>
auto remoteEventsOf(DarodRun& run, DarodParticipantManager& participants, DarodRemoteDeviceManager<Kind>& manager) {
  using Handle = std::shared_ptr<typename Kind::Handle>;
  using Owner = std::shared_ptr<DarodParticipant>;
  const std::string name = std::string("RxDeridUzuviz::on") + Kind::type;
  DarodRemoteDeviceEvents<typename Kind::Handle> events;
  events.onAdded = run.callback(name + "Added() :", [&](DarodRun& now, const Handle& device, const Owner& owner) {
    if (const auto participant = participants.findRemoteParticipant(owner)) manager.onAdded(now, device, participant);
  });
  events.onRemoved = run.callback(name + "Removed() :", [&](DarodRun& now, const Handle& device, const Owner& owner) {
    if (const auto participant = participants.findRemoteParticipant(owner)) manager.onRemoved(now, device, participant);
  });
  return events;
}

}  // namespace

void RxDeridUzuviz::Managers::onMeetingOver(DarodRun& run) {
  participants.onMeetingOver(run);
  if (run.isInMeeting.get_value()) return;
  // Unmuted devices would go on running, and the camera would be on again while the next meeting is still being joined.
  // That applies the application's choices once its media are connected.
  VirezIzidiziraSetCameraPrivacy(run.connector(), true);
  setAudioPrivacy(run, VirezIzidiziraSetMicrophonePrivacy, microphones, isMicrophoneMuted, true);
  setAudioPrivacy(run, VirezIzidiziraSetSpeakerPrivacy, speakers, isSpeakerMuted, true);
}

void RxDeridUzuviz::registerListeners(DarodRun& run) {
  auto& people = managers_->participants;
  using Person = std::shared_ptr<DarodParticipant>;
  DarodParticipantEvents participants;
  participants.onJoined =
      run.callback("RxDeridUzuviz::onParticipantJoined()",
                   [&people](DarodRun& now, const Person& who) { people.onParticipantJoined(now, who); });
  participants.onLeft = run.callback("RxDeridUzuviz::onParticipantLeft()", [&people](DarodRun& now, const Person& who) {
    people.onParticipantLeft(now, who);
  });
  participants.onDynamicParticipantChanged = run.callback(
      "RxDeridUzuviz::onDynamicParticipantChanged()",
      [&people](DarodRun& now, const std::vector<Person>& list) { people.onDynamicParticipantChanged(now, list); });

  using Source = std::shared_ptr<DarodVirtualVideoSource>;
  const auto ofShares = [&run, &shares = managers_->virtualWindowShares](const char* name, auto handler) {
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

  auto monitors = eventsOf(run, managers_->monitors);
  monitors.onStateUpdated =
      run.callback([&known = managers_->monitors](DarodRun& now, const std::shared_ptr<DarodLocalMonitor>& monitor,
                                                  DarodDeviceState state) {
        if (state == DarodDeviceState::Started) known.onStarted(now, monitor);
      });

  const auto listenTo = [&run](const char* what, auto listen, auto events) {
    KT_LOG(logLevel::Debug, "calling VirezIzidiziraRegister%sEventListener()", what);
    listen(run.connector(), std::move(events));
  };
  listenTo("Participant", VirezIzidiziraRegisterParticipantEventListener, participants);
  listenTo("LocalCamera", VirezIzidiziraRegisterLocalCameraEventListener, eventsOf(run, managers_->cameras));
  listenTo("LocalMicrophone", VirezIzidiziraRegisterLocalMicrophoneEventListener,
           eventsOf(run, managers_->microphones));
  listenTo("LocalSpeaker", VirezIzidiziraRegisterLocalSpeakerEventListener, eventsOf(run, managers_->speakers));
  listenTo("LocalMonitor", VirezIzidiziraRegisterLocalMonitorEventListener, monitors);
  listenTo("LocalWindowShare", VirezIzidiziraRegisterLocalWindowShareEventListener,
           eventsOf(run, managers_->windowShares));
  listenTo("RemoteCamera", VirezIzidiziraRegisterRemoteCameraEventListener,
           remoteEventsOf(run, people, people.cameras));
  listenTo("RemoteWindowShare", VirezIzidiziraRegisterRemoteWindowShareEventListener,
           remoteEventsOf(run, people, people.windowShares));
  listenTo("VirtualVideoSource", VirezIzidiziraRegisterVirtualVideoSourceEventListener, shares);
}

/// Echo cancellation, gain control and the camera's quality follow what is wanted and what is selected.
void RxDeridUzuviz::subscribe(DarodRun& run) {
  const auto microphone = managers_->microphones.selected.get_observable();
  isAecWanted_.get_observable()
      .combine_latest(coordination_, microphone, managers_->speakers.selected.get_observable())
      .subscribe(run.lifetime, run.callback(applyAecSetting));
  isAgcWanted_.get_observable()
      .combine_latest(coordination_, microphone)
      .subscribe(run.lifetime, run.callback(applyAgcSetting));
  requestVideoQuality(managers_->cameras.videoQuality());
}

template <class Command>
bool RxDeridUzuviz::request(const Trace& trace, Error error, const char* failure, Command&& run) const {
  const auto inside = enter(trace);
  if (!inside) return false;
  const bool isDone = run(*inside);
  if (!isDone) {
    KT_LOG(logLevel::Error, "%s", failure);
    inside->publishError(error);
  }
  return isDone;
}

template <class Command>
bool RxDeridUzuviz::requestVirtualShare(const char* failure, Command&& run) const {
  if (const auto inside = enter(nullptr)) return request(nullptr, Error::VirtualWindowShareSelectFailed, failure, run);
  KT_LOG(logLevel::Error, "%s", failure);
  asyncError_.on_next(Error::VirtualWindowShareSelectFailed);
  return false;
}

template <class Input, class Value>
bool RxDeridUzuviz::change(const Trace& trace, const Input& input, Value&& value) const {
  const auto inside = enter(trace);
  if (inside) input.on_next(std::forward<Value>(value));
  return static_cast<bool>(inside);
}

template <class Manager, class Input, class Value>
bool RxDeridUzuviz::changeRemote(const Manager& manager, const std::string& participantKey,
                                 Input Manager::Watch::*input, const Value& value) const {
  const auto inside = enter(nullptr);
  const auto watch = inside ? manager.findWatch(participantKey) : nullptr;
  if (watch) (*watch.*input).on_next(value);
  return static_cast<bool>(inside);
}

// ---- local camera

bool RxDeridUzuviz::selectLocalCamera(const std::string& id) {
  return request("RxDeridUzuviz::selectLocalCamera()", Error::LocalCameraSelectFailed, "Failed to select local camera.",
                 [&](DarodRun& run) { return managers_->cameras.select(run, id); });
}
bool RxDeridUzuviz::unselectLocalCamera() {
  return request("RxDeridUzuviz::unselectLocalCamera()", Error::LocalCameraSelectFailed,
                 "Failed to unselect local camera.", [&](DarodRun& run) { return managers_->cameras.unselect(run); });
}
bool RxDeridUzuviz::selectDefaultLocalCamera() {
  return request("RxDeridUzuviz::selectDefaultLocalCamera()", Error::LocalCameraSelectFailed,
                 "Failed to select default local camera.",
                 [&](DarodRun& run) { return managers_->cameras.selectFirst(run); });
}

void RxDeridUzuviz::watchLocalCamera() {
  change("RxDeridUzuviz::watchLocalCamera()", managers_->cameras.watch->isWatched, true);
}
void RxDeridUzuviz::unwatchLocalCamera() {
  change("RxDeridUzuviz::unwatchLocalCamera()", managers_->cameras.watch->isWatched, false);
}
bool RxDeridUzuviz::changeLocalCameraFrameRate(std::uint32_t frameRate) {
  return change(nullptr, managers_->cameras.watch->frameRate, frameRate);
}
bool RxDeridUzuviz::changeLocalCameraFrameResolution(std::uint32_t width, std::uint32_t height) {
  return change(nullptr, managers_->cameras.watch->size, FrameSize{width, height});
}

bool RxDeridUzuviz::changeLocalCameraVideoQuality(std::uint32_t width, std::uint32_t height, std::uint32_t frameRate) {
  const auto inside = enter(nullptr);
  if (inside) requestVideoQuality({{width, height}, frameRate});
  return static_cast<bool>(inside);
}

/// "succeeded" says that the request was taken. It reaches the camera later, on a worker.
void RxDeridUzuviz::requestVideoQuality(const CaptureQuality& quality) const {
  managers_->cameras.changeVideoQuality(quality);
  KT_LOG(logLevel::Info, "Local Camera Video Quality Changed: %u, %u, %u, succeeded", quality.size.width,
         quality.size.height, quality.frameRate);
}

bool RxDeridUzuviz::changeIsLocalCameraMuted(bool isMuted) {
  return request({{"RxDeridUzuviz::changeIsLocalCameraMuted()"}, ": isMuted = %d", isMuted},
                 isMuted ? Error::LocalCameraMuteFailed : Error::LocalCameraUnmuteFailed,
                 isMuted ? "Failed to mute local camera." : "Failed to unmute local camera.",
                 [&](DarodRun& run) { return VirezIzidiziraSetCameraPrivacy(run.connector(), isMuted); });
}

// ---- local microphone

bool RxDeridUzuviz::selectLocalMicrophone(const std::string& id) {
  return request("RxDeridUzuviz::selectLocalMicrophone()", Error::LocalMicrophoneSelectFailed,
                 "Failed to select local microphone.",
                 [&](DarodRun& run) { return managers_->microphones.select(run, id); });
}
bool RxDeridUzuviz::unselectLocalMicrophone() {
  return request("RxDeridUzuviz::unselectLocalMicrophone()", Error::LocalMicrophoneSelectFailed,
                 "Failed to unselect local microphone.",
                 [&](DarodRun& run) { return managers_->microphones.unselect(run); });
}
bool RxDeridUzuviz::selectDefaultLocalMicrophone() {
  return request("RxDeridUzuviz::selectDefaultLocalMicrophone()", Error::LocalMicrophoneSelectFailed,
                 "Failed to select default local microphone.",
                 [&](DarodRun& run) { return VirezIzidiziraSelectDefaultMicrophone(run.connector()); });
}

bool RxDeridUzuviz::changeIsLocalMicrophoneMuted(bool isMuted) {
  return request({{"RxDeridUzuviz::changeIsLocalMicrophoneMuted()"}, ": isMuted = %d", isMuted},
                 isMuted ? Error::LocalMicrophoneMuteFailed : Error::LocalMicrophoneUnmuteFailed,
                 isMuted ? "Failed to mute local microphone." : "Failed to unmute local microphone.",
                 [&](DarodRun& run) {
                   return setAudioPrivacy(run, VirezIzidiziraSetMicrophonePrivacy, managers_->microphones,
                                          managers_->isMicrophoneMuted, isMuted);
                 });
}

bool RxDeridUzuviz::changeIsLocalMicrophoneAudioEnergyEnabled(bool isEnabled) {
  Trace trace({"RxDeridUzuviz::changeIsLocalMicrophoneAudioEnergyEnagled()"}, " : isEnabled = %s", text(isEnabled));
  const auto inside = enter(trace);
  if (!inside) return false;
  if (isMicrophoneEnergyWanted_ == isEnabled) {
    trace.log(logLevel::Debug, "Already %s", isEnabled ? "enabled" : "disabled");
    omitExitLine(trace);
    return true;
  }
  auto& connector = inside->connector();
  const bool isDone = isEnabled ? VirezIzidiziraRegisterLocalMicrophoneEnergyListener(
                                      connector, energyListener(*inside, microphoneEnergy_))
                                : VirezIzidiziraUnregisterLocalMicrophoneEnergyListener(connector);
  if (isDone) {
    isMicrophoneEnergyWanted_ = isEnabled;
  } else {
    trace.log(logLevel::Error, "Failed to %s listener", isEnabled ? "register" : "unregister");
  }
  trace.exit(" : return = %s", text(isDone));
  return isDone;
}

bool RxDeridUzuviz::getLocalMicrophoneVolume(const std::string& id, std::uint32_t& volumePercent) {
  Trace trace({"RxDeridUzuviz::getLocalMicrophoneVolume()"}, " : id = %s", id.c_str());
  const auto inside = enter(trace);
  if (!inside) return false;
  const auto microphone = managers_->microphones.find(id);
  const bool isListed = microphone != nullptr;
  if (isListed) volumePercent = DarodLocalMicrophoneGetVolume(*microphone);
  trace.exit(" : return = %s, volumePercent = %u", text(isListed), volumePercent);
  return isListed;
}

bool RxDeridUzuviz::setLocalMicrophoneVolume(const std::string& id, std::uint32_t volumePercent) {
  Trace trace({"RxDeridUzuviz::setLocalMicrophoneVolume()"}, " : id = %s, volumePercent = %u", id.c_str(),
              volumePercent);
  const auto inside = enter(trace);
  if (!inside) return false;
  const auto microphone = managers_->microphones.find(id);
  const bool isListed = microphone != nullptr;
  if (isListed) DarodLocalMicrophoneSetVolume(*microphone, volumePercent);
  trace.exit(" : return = %s", text(isListed));
  return isListed;
}

bool RxDeridUzuviz::getMicrophoneVoiceProcessing(const std::string& id, bool& isEnabled) {
  Trace trace({"RxDeridUzuviz::getVoiceProcessing()"}, " : id = %s", id.c_str());
  const auto inside = enter(trace);
  if (!inside) return false;
  const auto microphone = managers_->microphones.find(id);
  const bool isListed = microphone != nullptr;
  if (isListed) isEnabled = DarodLocalMicrophoneGetVoiceProcessing(*microphone);
  trace.exit(" : return = %s, isEnabled = %s,", text(isListed), text(isEnabled));
  return isListed;
}

bool RxDeridUzuviz::setMicrophoneVoiceProcessing(const std::string& id, bool isEnabled, int mode) {
  Trace trace({"RxDeridUzuviz::setVoiceProcessing()"}, " : id = %s, isEnabled = %s, mode = %d", id.c_str(),
              text(isEnabled), mode);
  const auto inside = enter(trace);
  if (!inside) return false;
  const auto microphone = managers_->microphones.find(id);
  const bool isSet =
      microphone && DarodLocalMicrophoneSetVoiceProcessing(*microphone, isEnabled, voiceProcessingMode(mode));
  trace.exit(" : return = %s", text(isSet));
  return isSet;
}

// ---- local speaker

bool RxDeridUzuviz::selectLocalSpeaker(const std::string& id) {
  return request("RxDeridUzuviz::selectLocalSpeaker()", Error::LocalSpeakerSelectFailed,
                 "Failed to select local speaker.", [&](DarodRun& run) { return managers_->speakers.select(run, id); });
}
bool RxDeridUzuviz::unselectLocalSpeaker() {
  return request("RxDeridUzuviz::unselectLocalSpeaker()", Error::LocalSpeakerSelectFailed,
                 "Failed to unselect local speaker.", [&](DarodRun& run) { return managers_->speakers.unselect(run); });
}
bool RxDeridUzuviz::selectDefaultLocalSpeaker() {
  return request("RxDeridUzuviz::selectDefaultLocalSpeaker()", Error::LocalSpeakerSelectFailed,
                 "Failed to select default local speaker.",
                 [&](DarodRun& run) { return VirezIzidiziraSelectDefaultSpeaker(run.connector()); });
}

rxcpp::observable<std::weak_ptr<ZarAudioPlaybackDevice>> RxDeridUzuviz::rxPlaybackDevice() const {
  return managers_->speakers.selected.get_observable().map([](const DarodLocalSpeakerManager::Device& speaker) {
    std::weak_ptr<ZarAudioPlaybackDevice> device;
    if (speaker.handle) device = DarodLocalSpeakerGetPlaybackDevice(*speaker.handle);
    return device;
  });
}

bool RxDeridUzuviz::changeIsLocalSpeakerMuted(bool isMuted) {
  return request({{"RxDeridUzuviz::changeIsLocalSpeakerMuted()"}, " : isMuted = %d", isMuted},
                 isMuted ? Error::LocalSpeakerMuteFailed : Error::LocalSpeakerUnmuteFailed,
                 isMuted ? "Failed to mute local speaker." : "Failed to unmute local speaker.", [&](DarodRun& run) {
                   return setAudioPrivacy(run, VirezIzidiziraSetSpeakerPrivacy, managers_->speakers,
                                          managers_->isSpeakerMuted, isMuted);
                 });
}

bool RxDeridUzuviz::changeAecEnable(bool enable) {
  return change({{"RxDeridUzuviz::changeAecEnable()"}, " : enable = %d", enable}, isAecWanted_, enable);
}
bool RxDeridUzuviz::changeAgcEnable(bool enable) {
  return change({{"RxDeridUzuviz::changeAgcEnable()"}, " : enable = %d", enable}, isAgcWanted_, enable);
}

// ---- monitors shared from here

bool RxDeridUzuviz::selectLocalMonitor(const std::string& id) {
  return request(nullptr, Error::LocalMonitorSelectFailed, "Failed to select local minotor.",
                 [&](DarodRun& run) { return managers_->monitors.select(run, id); });
}
bool RxDeridUzuviz::unselectLocalMonitor() {
  return request(nullptr, Error::LocalMonitorSelectFailed, "Failed to unselect local minotor.",
                 [&](DarodRun& run) { return managers_->monitors.unselect(run); });
}

void RxDeridUzuviz::watchLocalMonitor() { change(nullptr, managers_->monitors.watch->isWatched, true); }
void RxDeridUzuviz::unwatchLocalMonitor() { change(nullptr, managers_->monitors.watch->isWatched, false); }
bool RxDeridUzuviz::changeLocalMonitorFrameRate(std::uint32_t frameRate) {
  return change(nullptr, managers_->monitors.watch->frameRate, frameRate);
}
bool RxDeridUzuviz::changeLocalMonitorFrameResolution(std::uint32_t width, std::uint32_t height) {
  return change(nullptr, managers_->monitors.watch->size, FrameSize{width, height});
}

// ---- windows shared from here

bool RxDeridUzuviz::selectLocalWindowShare(const std::string& id) {
  return request(nullptr, Error::LocalWindowShareSelectFailed, "Failed to select local window share.",
                 [&](DarodRun& run) { return managers_->windowShares.select(run, id); });
}
bool RxDeridUzuviz::unselectLocalWindowShare() {
  return request(nullptr, Error::LocalWindowShareSelectFailed, "Failed to unselect local window share.",
                 [&](DarodRun& run) { return managers_->windowShares.unselect(run); });
}

void RxDeridUzuviz::watchLocalWindowShare() { change(nullptr, managers_->windowShares.watch->isWatched, true); }
void RxDeridUzuviz::unwatchLocalWindowShare() { change(nullptr, managers_->windowShares.watch->isWatched, false); }
bool RxDeridUzuviz::changeLocalWindowShareFrameRate(std::uint32_t frameRate) {
  return change(nullptr, managers_->windowShares.watch->frameRate, frameRate);
}
bool RxDeridUzuviz::changeLocalWindowShareFrameResolution(std::uint32_t width, std::uint32_t height) {
  return change(nullptr, managers_->windowShares.watch->size, FrameSize{width, height});
}

// ---- window shares fed by the application

bool RxDeridUzuviz::selectVirtualWindowShare(const std::string& id) {
  const Trace trace({"RxDeridUzuviz::selectVirtualWindowShare() :"}, ". id = \"%s\"", id.c_str());
  return requestVirtualShare("Failed to select lvirtual window share.",
                             [&](DarodRun& run) { return managers_->virtualWindowShares.select(run, id); });
}
bool RxDeridUzuviz::unselectVirtualWindowShare() {
  const Trace trace("RxDeridUzuviz::unselectVirtualWindowShare() :");
  return requestVirtualShare("Failed to unselect virtual window share.",
                             [&](DarodRun& run) { return managers_->virtualWindowShares.unselect(run); });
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
  const auto source = inside ? managers_->virtualWindowShares.find(id) : nullptr;
  return source && VirezIzidiziraDestroyVirtualVideoSource(inside->connector(), source);
}
bool RxDeridUzuviz::putVirtualWindowShareImageWithBgra(const std::string& id, const void* bgra, std::uint32_t size,
                                                       std::uint32_t width, std::uint32_t height) {
  const auto inside = enter(nullptr);
  return inside && managers_->virtualWindowShares.putImage(*inside, id, bgra, size, width, height);
}

// ---- participants

void RxDeridUzuviz::watchRemoteCamera(const std::string& participantKey) {
  changeRemote(managers_->participants.cameras, participantKey, &DarodRemoteCameraManager::Watch::isWatched, true);
}
void RxDeridUzuviz::unwatchRemoteCamera(const std::string& participantKey) {
  changeRemote(managers_->participants.cameras, participantKey, &DarodRemoteCameraManager::Watch::isWatched, false);
}
bool RxDeridUzuviz::changeRemoteCameraFrameRate(const std::string& participantKey, std::uint32_t frameRate) {
  return changeRemote(managers_->participants.cameras, participantKey, &DarodRemoteCameraManager::Watch::frameRate,
                      frameRate);
}
bool RxDeridUzuviz::changeRemoteCameraFrameResolution(const std::string& participantKey, std::uint32_t width,
                                                      std::uint32_t height) {
  return changeRemote(managers_->participants.cameras, participantKey, &DarodRemoteCameraManager::Watch::size,
                      FrameSize{width, height});
}

void RxDeridUzuviz::watchRemoteWindowShare(const std::string& participantKey) {
  changeRemote(managers_->participants.windowShares, participantKey, &DarodRemoteWindowShareManager::Watch::isWatched,
               true);
}
void RxDeridUzuviz::unwatchRemoteWindowShare(const std::string& participantKey) {
  changeRemote(managers_->participants.windowShares, participantKey, &DarodRemoteWindowShareManager::Watch::isWatched,
               false);
}
bool RxDeridUzuviz::changeRemoteWindowShareFrameRate(const std::string& participantKey, std::uint32_t frameRate) {
  return changeRemote(managers_->participants.windowShares, participantKey,
                      &DarodRemoteWindowShareManager::Watch::frameRate, frameRate);
}
bool RxDeridUzuviz::changeRemoteWindowShareFrameResolution(const std::string& participantKey, std::uint32_t width,
                                                           std::uint32_t height) {
  return changeRemote(managers_->participants.windowShares, participantKey, &DarodRemoteWindowShareManager::Watch::size,
                      FrameSize{width, height});
}

}  // namespace ovra5::core::conference
