#include "src/ktclientimpl/mediasettings.h"

#include <utility>

#include "src/adjust/ktclientadjuster.h"
#include "src/conference/conferenceclient.h"
#include "src/darod/rxderiduzuviz.h"
#include "src/json/jsonobjectbuilder.h"
#include "src/ktclientimpl/clientcore.h"
#include "src/videosubscriber/videosubscriber.h"

namespace ovra5 {
namespace {

const char* text(bool flag) { return flag ? "true" : "false"; }

}  // namespace

bool MediaSettings::isJoined() const { return core_.session.state() == SessionState::Joined; }

// ---- mute. Before the meeting is joined the choice is only kept.

void MediaSettings::updateCamera() {
  cameraUpdate_([this] {
    const auto adapter = core_.logic.adapter();
    if (adapter && isJoined()) adapter->changeIsLocalCameraMuted(isCameraMuted());
  });
}
void MediaSettings::updateMicrophone() {
  microphoneUpdate_([this] {
    const auto adapter = core_.logic.adapter();
    if (adapter && isJoined()) adapter->changeIsLocalMicrophoneMuted(isMicrophoneMuted());
  });
}
void MediaSettings::updateSpeaker() {
  speakerUpdate_([this] {
    const auto adapter = core_.logic.adapter();
    if (adapter && isJoined()) adapter->changeIsLocalSpeakerMuted(isSpeakerMuted());
  });
}

void MediaSettings::announce(const char* event, const char* part, bool hasCamera, bool hasMicrophone) {
  core::conference::JsonObjectBuilder states, data;
  if (hasCamera) states.setTriState("cameraMuted", isCameraMuted());
  if (hasMicrophone) states.setTriState("microphoneMuted", isMicrophoneMuted());
  data.setObject(part, *states.take());
  core_.signalling->sendMessageToConference(event, core_.values.selfParticipantId.get(), "system",
                                            core_.values.conferenceId.get(), picojson::value(*data.take()));
}

void MediaSettings::muteCamera(bool isMuted) {
  if (core_.values.isSourceControlled) {
    KT_LOG(logLevel::Info, "Mute Camera Failed. Send Source Control ON.");
    return;
  }
  {
    const std::lock_guard lock(mutex_);
    if (choices_.isCameraControlDisabled) {
      KT_LOG(logLevel::Info, "The camera is disabled; Set value at restore (Camera Mute) : %s", text(isMuted));
      choices_.cameraMuteToRestore = isMuted;
      return;
    }
  }
  changeCamera(isMuted);
}

void MediaSettings::changeCamera(bool isMuted) {
  int selfView;
  {
    const std::lock_guard lock(mutex_);
    choices_.wasCameraUnmuted = std::exchange(choices_.isCameraMuted, isMuted) && !isMuted;
    selfView = choices_.selfViewRendering;
  }
  updateCamera();
  if (selfView == 2) setSelfViewRendering(selfView);
  if (isJoined()) announce("UpdateParticipantStatus", "update", true, false);
}

void MediaSettings::muteMicrophone(bool isMuted) {
  if (core_.values.isSourceControlled) {
    KT_LOG(logLevel::Info, "Microphone Mute state Change Failed. Send Source Control ON.");
    return;
  }
  {
    const std::lock_guard lock(mutex_);
    choices_.isMicrophoneMuted = isMuted;
  }
  updateMicrophone();
  if (isJoined()) announce("UpdateParticipantStatus", "update", false, true);
}

void MediaSettings::muteSpeaker(bool isMuted) {
  {
    const std::lock_guard lock(mutex_);
    choices_.isSpeakerMuted = isMuted;
  }
  updateSpeaker();
}

// ---- camera control and self view

bool MediaSettings::mayChangeCameraControl(const char* change) const {
  const char* const reason = !isJoined()                       ? "Current Status is Not IN_CONFERENCE"
                             : core_.values.isSourceControlled ? "Send Source Control ON."
                                                               : nullptr;
  if (reason) KT_LOG(logLevel::Error, "%s Camera Control Failed. %s", change, reason);
  return !reason;
}

bool MediaSettings::disableCameraControl() {
  if (!mayChangeCameraControl("Disable")) return false;
  KT_LOG(logLevel::Info, "Disable Camera Control.");
  {
    const std::lock_guard lock(mutex_);
    if (!std::exchange(choices_.isCameraControlDisabled, true)) {
      choices_.cameraMuteToRestore = choices_.isCameraMuted;
      choices_.selfViewToRestore = choices_.selfViewRendering;
    }
  }
  changeCamera(true);
  renderSelfView();
  return true;
}

bool MediaSettings::enableCameraControl() {
  if (!mayChangeCameraControl("Activate")) return false;
  KT_LOG(logLevel::Info, "Activate Camera Control.");
  std::unique_lock lock(mutex_);
  choices_.isCameraControlDisabled = false;
  const bool isMuted = choices_.cameraMuteToRestore;
  const int selfView = choices_.selfViewToRestore;
  lock.unlock();
  changeCamera(isMuted);
  setSelfViewRendering(selfView);
  return true;
}

void MediaSettings::setSelfViewRendering(int value) {
  KT_LOG(logLevel::Info, "selfViewRenderingRawFrame : Set Value : %d", value);
  {
    const std::lock_guard lock(mutex_);
    if (choices_.joinExtension != 0) return;
    if (choices_.isCameraControlDisabled) {
      choices_.selfViewToRestore = value;
      return;
    }
    choices_.selfViewRendering = value;
  }
  renderSelfView();
}

void MediaSettings::renderSelfView() {
  std::unique_lock lock(mutex_);
  const auto& now = choices_;
  const bool isShown = now.joinExtension == 0 && !now.isCameraControlDisabled &&
                       (now.selfViewRendering == 0 || (now.selfViewRendering != 1 && !now.isCameraMuted));
  lock.unlock();
  if (isShown) {
    core_.views->enableLocalCameraRendering();
  } else {
    core_.views->disableLocalCameraRendering();
  }
}

void MediaSettings::setJoinExtension(int value) {
  KT_LOG(logLevel::Info, "setJoinConferenceExtention : Set Value : %d", value);
  {
    const std::lock_guard lock(mutex_);
    choices_.joinExtension = value;
  }
  if (value != 0) core_.adjuster->changeMaxCameraViewCount(0);
  core_.views->setJoinConferenceExtention(value == 2);
}

// ---- volume and voice

void MediaSettings::setMicrophoneVolume(int volume) {
  if (core_.values.isSourceControlled) {
    KT_LOG(logLevel::Info, "Set Microphone Volume Failed. Send Source Control ON.");
    return;
  }
  const bool isJoined = this->isJoined();
  const std::lock_guard lock(mutex_);
  choices_.microphoneVolume = volume;
  if (!isJoined) return;
  // The gain control comes back with every second call; applications count on it.
  auto& gainControl = choices_.voice.automaticGainControl;
  if (volume != 0) choices_.savedGainControl = std::exchange(gainControl, false);
  if (!choices_.savedGainControl) gainControl = true;
}

int MediaSettings::microphoneVolume() const { return isJoined() ? 0 : get(&Choices::microphoneVolume); }

void MediaSettings::setSpeakerVolume(int volume) {
  const auto state = core_.session.state();
  const std::lock_guard lock(mutex_);
  if (choices_.joinExtension != 2 && !isMediaConnected(state)) choices_.speakerVolume = volume;
}

int MediaSettings::speakerVolume() const { return isJoined() ? 0 : get(&Choices::speakerVolume); }

void MediaSettings::setVoiceProcessing(const VoiceProcessingSettings& settings) {
  KT_LOG(logLevel::Info, "setVoiceProcessing : echoCancellation = %s, audioAGC = %s", text(settings.echoCancellation),
         text(settings.automaticGainControl));
  {
    const std::lock_guard lock(mutex_);
    choices_.voice = settings;
  }
  updateVoiceProcessing();
}

void MediaSettings::updateVoiceProcessing() {
  voiceUpdate_([this] {
    const auto adapter = core_.logic.adapter();
    if (!adapter) return;
    const auto settings = voiceProcessing();
    adapter->changeAecEnable(settings.echoCancellation);
    adapter->changeAgcEnable(settings.automaticGainControl);
  });
}

// ---- the meeting's way

void MediaSettings::onMediaConnected() {
  const auto adapter = core_.logic.adapter();
  if (!adapter) return;
  const auto wanted = [this] {
    const std::lock_guard lock(mutex_);
    return choices_;
  }();
  adapter->changeIsLocalSpeakerMuted(wanted.isSpeakerMuted);
  if (!core_.values.isSourceControlled) {
    adapter->changeIsLocalCameraMuted(wanted.isCameraMuted);
    adapter->changeIsLocalMicrophoneMuted(wanted.isMicrophoneMuted);
    return;
  }
  const bool isCameraMuted = adapter->changeIsLocalCameraMuted(true);
  const bool isMicrophoneMuted = adapter->changeIsLocalMicrophoneMuted(true);
  KT_LOG(logLevel::Info, "Send Source Control ON. Camera muted : %s, microphone muted : %s", text(isCameraMuted),
         text(isMicrophoneMuted));
  const std::lock_guard lock(mutex_);
  choices_.savedCameraMute = wanted.isCameraMuted;
  choices_.savedMicrophoneMute = wanted.isMicrophoneMuted;
  choices_.isCameraMuted |= isCameraMuted;
  choices_.isMicrophoneMuted |= isMicrophoneMuted;
}

void MediaSettings::onJoined() {
  const int extension = joinExtension();
  if (extension > 1) return;
  updateSpeaker();
  if (core_.values.isSourceControlled) return;
  updateMicrophone();
  if (extension == 0) updateCamera();
}

void MediaSettings::onMeetingOver() {
  if (!core_.values.isSourceControlled.exchange(false)) return;
  const std::lock_guard lock(mutex_);
  if (const auto saved = std::exchange(choices_.savedCameraMute, std::nullopt)) choices_.isCameraMuted = *saved;
  if (const auto saved = std::exchange(choices_.savedMicrophoneMute, std::nullopt)) choices_.isMicrophoneMuted = *saved;
}

}  // namespace ovra5
