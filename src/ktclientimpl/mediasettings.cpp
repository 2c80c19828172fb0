#include "src/ktclientimpl/mediasettings.h"

#include <utility>

#include "src/adjust/ktclientadjuster.h"
#include "src/conference/conferenceclient.h"
#include "src/darod/rxderiduzuviz.h"
#include "src/json/jsonobjectbuilder.h"
#include "src/ktclientimpl/clientcore.h"
#include "src/videosubscriber/videosubscriber.h"

namespace ovra5 {

using core::conference::JsonObjectBuilder;
using core::conference::RxDeridUzuviz;

namespace {

const char* text(bool flag) { return flag ? "true" : "false"; }

/// A supervisor's sources aren't the application's to change.
bool isRefusedToSupervisor(const ClientCore& core, const char* failure) {
  if (!core.values.isSourceControlled) return false;
  KT_LOG(logLevel::Info, "%s", failure);
  KT_LOG(logLevel::Info, "Send Source Conrtol ON.");
  return true;
}

struct Device {
  const char* name;
  bool (RxDeridUzuviz::*changeIsMuted)(bool);
};
constexpr Device kCamera{"Camera", &RxDeridUzuviz::changeIsLocalCameraMuted};
constexpr Device kMicrophone{"Microphone", &RxDeridUzuviz::changeIsLocalMicrophoneMuted};
constexpr Device kSpeaker{"Speaker", &RxDeridUzuviz::changeIsLocalSpeakerMuted};

/// Nothing is done without a media connection, since each one begins with the present choices.
bool mute(const ClientCore& core, const Device& device, bool isMuted) {
  const auto adapter = core.logic.adapter();
  if (!adapter || !isMediaConnected(core.session.state())) return false;
  const bool isDone = (*adapter.*device.changeIsMuted)(isMuted);
  if (!isDone) KT_LOG(logLevel::Error, "mute [Type : %s Mute] Call failed.", device.name);
  return isDone;
}

/// Sends {part: states} to the signalling service.
void sendStates(const ClientCore& core, const char* event, const char* part, JsonObjectBuilder& states) {
  JsonObjectBuilder data;
  data.setObject(part, *states.take());
  core.signalling->sendMessageToConference(event, core.values.selfParticipantId.get(), "system",
                                           core.values.conferenceId.get(), picojson::value(*data.take()));
}

}  // namespace

// ---- mute

void MediaSettings::Choices::muteCamera(bool isMuted) {
  wasCameraUnmuted = isCameraMuted && !isMuted;
  isCameraMuted = isMuted;
}

void MediaSettings::applyCameraMute() { mute(core_, kCamera, isCameraMuted()); }
void MediaSettings::applyMicrophoneMute() { mute(core_, kMicrophone, isMicrophoneMuted()); }
void MediaSettings::applySpeakerMute() { mute(core_, kSpeaker, isSpeakerMuted()); }

void MediaSettings::sendStatusUpdate(const char* member, bool isMuted) {
  if (!core_.session.isJoined()) return;
  JsonObjectBuilder states;
  states.setTriState(member, isMuted);
  sendStates(core_, "UpdateParticipantStatus", "update", states);
}

void MediaSettings::logIfStopped() const {
  if (!core_.logic.adapter()) KT_LOG(logLevel::Error, "rxDeridUzuvizPtr is null");
}

void MediaSettings::muteCamera(bool isMuted) {
  logIfStopped();
  {
    const std::lock_guard lock(mutex_);
    if (isRefusedToSupervisor(core_, "Mute Camera Failed.")) return;
    if (choices_.cameraToRestore) {
      KT_LOG(logLevel::Info, "Can not change because the camera is being disabled.");
      KT_LOG(logLevel::Info, "It is reflected when camera is activated.");
      KT_LOG(logLevel::Info, "Set value at restore (Camera Mute) : %s", text(isMuted));
      choices_.cameraToRestore->isMuted = isMuted;
      return;
    }
    choices_.muteCamera(isMuted);
  }
  onCameraChosen();
}

void MediaSettings::onCameraChosen() {
  const Choices now = choices();
  if (core_.session.isJoined()) KT_LOG(logLevel::Info, "send Camera Mute Request = %s\n", text(now.isCameraMuted));
  cameraUpdate_.run();
  if (now.selfViewRendering == ShownUnlessMuted) renderSelfView();
  cameraStatusUpdate_.run();
}

void MediaSettings::muteMicrophone(bool isMuted) {
  logIfStopped();
  {
    const std::lock_guard lock(mutex_);
    if (isRefusedToSupervisor(core_, "Microphone Mute state Change Failed.")) return;
    choices_.isMicrophoneMuted = isMuted;
  }
  microphoneUpdate_.run();
  microphoneStatusUpdate_.run();
}

void MediaSettings::muteSpeaker(bool isMuted) {
  logIfStopped();
  {
    const std::lock_guard lock(mutex_);
    choices_.isSpeakerMuted = isMuted;
  }
  speakerUpdate_.run();
}

// ---- camera control and self view

bool MediaSettings::mayChangeCameraControl(const char* failure) const {
  const bool isJoined = core_.session.isJoined();
  if (isJoined && !core_.values.isSourceControlled) return true;
  KT_LOG(logLevel::Info, "%s", failure);
  KT_LOG(logLevel::Error, "%s", isJoined ? "Send Source Control ON." : "Current Status is Not IN_CONFERENCE");
  return false;
}

bool MediaSettings::disableCameraControl() {
  if (!mayChangeCameraControl("Disable Camera Control Failed.")) return false;
  KT_LOG(logLevel::Info, "Disable Camera Control.");
  {
    const std::lock_guard lock(mutex_);
    if (choices_.cameraToRestore) return true;
    choices_.cameraToRestore = {choices_.isCameraMuted, choices_.selfViewRendering};
    choices_.muteCamera(true);
  }
  onCameraChosen();
  renderSelfView();
  return true;
}

bool MediaSettings::enableCameraControl() {
  if (!mayChangeCameraControl("Activate Camera Control Failed.")) return false;
  KT_LOG(logLevel::Info, "Activate Camera Control.");
  {
    const std::lock_guard lock(mutex_);
    const auto restored = std::exchange(choices_.cameraToRestore, std::nullopt);
    if (!restored) return true;  // it wasn't disabled, and a muted camera must stay so
    choices_.muteCamera(restored->isMuted);
    choices_.selfViewRendering = restored->selfViewRendering;
  }
  onCameraChosen();
  renderSelfView();
  return true;
}

void MediaSettings::setSelfViewRendering(int value) {
  KT_LOG(logLevel::Info, "selfViewRenderingRawFrame Call.");
  KT_LOG(logLevel::Info, "Set Value : %d", value);
  {
    const std::lock_guard lock(mutex_);
    if (choices_.joinExtension != JoinExtension::None) return;
    if (choices_.cameraToRestore) {
      KT_LOG(logLevel::Info, "Disable Camera Control.");
      KT_LOG(logLevel::Info, "It is reflected when camera is activated.");
      KT_LOG(logLevel::Info, "Set value at restore (Camera Control) : %d", value);
      choices_.cameraToRestore->selfViewRendering = value;
      return;
    }
    choices_.selfViewRendering = value;
  }
  renderSelfView();
}

void MediaSettings::applySelfView() {
  const Choices now = choices();
  const bool isPossible = now.joinExtension == JoinExtension::None && !now.cameraToRestore;
  const bool isWanted = now.selfViewRendering == Shown || (now.selfViewRendering != Hidden && !now.isCameraMuted);
  if (isPossible && isWanted) {
    core_.views->enableLocalCameraRendering();
  } else {
    core_.views->disableLocalCameraRendering();
  }
}

void MediaSettings::setJoinExtension(int value) {
  KT_LOG(logLevel::Info, "setJoinConferenceExtention Call.");
  KT_LOG(logLevel::Info, "Set Value : %d", value);
  const auto extension = static_cast<JoinExtension>(value);
  {
    const std::lock_guard lock(mutex_);
    choices_.joinExtension = extension;
  }
  if (extension != JoinExtension::None) core_.adjuster->changeMaxCameraViewCount(0);
  core_.views->setJoinConferenceExtention(extension == JoinExtension::SharingOnly);
}

// ---- volume and voice

void MediaSettings::setMicrophoneVolume(int volume) {
  if (isRefusedToSupervisor(core_, "Set Microphone Volume Failed.")) return;
  const bool isJoined = core_.session.isJoined();
  const std::lock_guard lock(mutex_);
  choices_.microphoneVolume = volume;
  if (!isJoined) return;
  // Each call with a volume flips the stored gain control; the devices hear of it with the next start of the logic.
  auto& gainControl = choices_.voice.automaticGainControl;
  if (volume != 0) choices_.savedGainControl = std::exchange(gainControl, false);
  if (!choices_.savedGainControl) gainControl = true;
}

int MediaSettings::microphoneVolume() const {
  return core_.session.isJoined() ? 0 : choices().microphoneVolume.value_or(kDefaultVolume);
}

void MediaSettings::setSpeakerVolume(int volume) {
  if (isMediaConnected(core_.session.state())) return;
  const std::lock_guard lock(mutex_);
  if (choices_.joinExtension != JoinExtension::SharingOnly) choices_.speakerVolume = volume;
}

int MediaSettings::speakerVolume() const { return core_.session.isJoined() ? 0 : choices().speakerVolume; }

void MediaSettings::setVoiceProcessing(const VoiceProcessingSettings& settings) {
  KT_LOG(logLevel::Info, "setVoiceProcessing in");
  KT_LOG(logLevel::Info, "echoCancellation in : %s", text(settings.echoCancellation));
  KT_LOG(logLevel::Info, "audioAGC in : %s", text(settings.automaticGainControl));
  {
    const std::lock_guard lock(mutex_);
    choices_.voice = settings;
  }
  voiceUpdate_.run();
}

void MediaSettings::applyVoiceProcessing() {
  const auto adapter = core_.logic.adapter();
  if (!adapter) return;
  const auto settings = voiceProcessing();
  adapter->changeAecEnable(settings.echoCancellation);
  adapter->changeAgcEnable(settings.automaticGainControl);
}

// ---- steps of a meeting

void MediaSettings::onLogicStarted() {
  voiceUpdate_.run();
  // The views forget this when they stop.
  core_.views->setJoinConferenceExtention(joinExtension() == JoinExtension::SharingOnly);
}

void MediaSettings::onMediaConnected() {
  if (const auto volume = choices().microphoneVolume) KT_LOG(logLevel::Info, "Microphone Volume : %d", *volume);
  speakerUpdate_.run();
  if (core_.values.isSourceControlled) {
    muteSources();
  } else {
    cameraUpdate_.run();
    microphoneUpdate_.run();
  }
}

/// A source counts as muted only when the conferencing stack has done it.
void MediaSettings::muteSources() {
  const auto silence = [this](const Device& device) {
    const bool isDone = mute(core_, device, true);
    if (isDone) KT_LOG(logLevel::Info, "Video Mute Set Success.");
    return isDone;
  };
  const Mutes done{silence(kCamera), silence(kMicrophone)};
  const std::lock_guard lock(mutex_);
  choices_.mutesToRestore = {choices_.isCameraMuted, choices_.isMicrophoneMuted};
  choices_.isCameraMuted |= done.camera;
  choices_.isMicrophoneMuted |= done.microphone;
}

void MediaSettings::sendJoinConference() {
  JsonObjectBuilder states;
  {
    const std::lock_guard lock(mutex_);
    choices_.mutesAtJoin = {choices_.isCameraMuted, choices_.isMicrophoneMuted};
    states.setTriState("cameraMuted", choices_.isCameraMuted);
    states.setTriState("microphoneMuted", choices_.isMicrophoneMuted);
  }
  sendStates(core_, "JoinConference", "participantStatus", states);
}

void MediaSettings::onJoined() {
  const Choices now = choices();
  const bool isSending = !core_.values.isSourceControlled;
  if (now.joinExtension == JoinExtension::None || now.joinExtension == JoinExtension::WithoutViews) {
    if (isSending) microphoneUpdate_.run();
    speakerUpdate_.run();
  }
  if (now.joinExtension == JoinExtension::None && isSending) cameraUpdate_.run();
  if (now.joinExtension != JoinExtension::SharingOnly) KT_LOG(logLevel::Info, "Speaker Volume : %d", now.speakerVolume);

  // The meeting doesn't know yet what was chosen after the request to join was sent.
  if (now.isCameraMuted != now.mutesAtJoin.camera) cameraStatusUpdate_.run();
  if (now.isMicrophoneMuted != now.mutesAtJoin.microphone) microphoneStatusUpdate_.run();
}

/// The request to come back told the service of the present states, but the others may have missed the latest news.
void MediaSettings::onReconnected() {
  cameraStatusUpdate_.run();
  microphoneStatusUpdate_.run();
}

void MediaSettings::onMeetingOver() {
  std::unique_lock lock(mutex_);
  core_.values.isSourceControlled = false;  // under the lock, so that no new choice is overwritten below
  const auto restored = std::exchange(choices_.mutesToRestore, std::nullopt);
  if (!restored) return;
  choices_.muteCamera(restored->camera);
  choices_.isMicrophoneMuted = restored->microphone;
  lock.unlock();
  onCameraChosen();
}

}  // namespace ovra5
