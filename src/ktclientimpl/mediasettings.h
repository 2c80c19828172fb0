// The participant's own camera, microphone and speaker, as the application wants them. What is chosen outside a meeting
// holds for the next one.
#pragma once

#include <mutex>
#include <optional>
#include <string>

#include <boost/shared_ptr.hpp>

#include "ktlite/types.h"
#include "src/ktclientimpl/update.h"

namespace ovra5 {

struct ClientCore;

class MediaSettings {
 public:
  explicit MediaSettings(ClientCore& core) : core_(core) {}

  // ---- mute
  void muteCamera(bool isMuted);
  void muteMicrophone(bool isMuted);
  void muteSpeaker(bool isMuted);
  bool isCameraMuted() const { return get(&Choices::isCameraMuted); }
  bool isMicrophoneMuted() const { return get(&Choices::isMicrophoneMuted); }
  bool isSpeakerMuted() const { return get(&Choices::isSpeakerMuted); }
  bool wasCameraUnmuted() const { return get(&Choices::wasCameraUnmuted); }

  /// Camera and self view stay off until the control is given back; what is chosen meanwhile counts from then on.
  bool disableCameraControl();
  bool enableCameraControl();
  void setSelfViewRendering(int value);
  int selfViewRendering() const { return get(&Choices::selfViewRendering); }

  /// How the meeting is joined: 0 as usual; otherwise without a self view, and with 2 without sound too.
  void setJoinExtension(int value);
  int joinExtension() const { return get(&Choices::joinExtension); }

  // ---- volume and voice
  void setMicrophoneVolume(int volume);
  int microphoneVolume() const;
  void setSpeakerVolume(int volume);
  int speakerVolume() const;
  void setVoiceProcessing(const VoiceProcessingSettings& settings);
  VoiceProcessingSettings voiceProcessing() const { return get(&Choices::voice); }
  void updateVoiceProcessing();

  // ---- the meeting's way
  void onMediaConnected();
  void sendJoinConference() { announce("JoinConference", "participantStatus", true, true); }
  void onJoined();
  void renderSelfView();
  void onMeetingOver();
  /// Tells the meeting the mute states, as a part of `event`.
  void announce(const char* event, const char* part, bool hasCamera, bool hasMicrophone);

 private:
  struct Choices {
    bool isCameraMuted = false, isMicrophoneMuted = false, isSpeakerMuted = false;
    bool wasCameraUnmuted = false;
    bool isCameraControlDisabled = false;
    int selfViewRendering = 0;  // 0 on, 1 off, anything else on while the camera isn't muted
    int joinExtension = 0;
    int microphoneVolume = 55000, speakerVolume = 55000;
    VoiceProcessingSettings voice;
    bool savedGainControl = false;
    // For the time after the camera control was disabled.
    bool cameraMuteToRestore = false;
    int selfViewToRestore = 0;
    // For the time after a meeting in which this client must not send.
    std::optional<bool> savedCameraMute, savedMicrophoneMute;
  };

  template <class T>
  T get(T Choices::*choice) const {
    const std::lock_guard lock(mutex_);
    return choices_.*choice;
  }
  bool isJoined() const;
  bool mayChangeCameraControl(const char* change) const;
  void changeCamera(bool isMuted);
  void updateCamera();
  void updateMicrophone();
  void updateSpeaker();

  ClientCore& core_;
  mutable std::mutex mutex_;
  Choices choices_;
  Update cameraUpdate_, microphoneUpdate_, speakerUpdate_, voiceUpdate_;
};

}  // namespace ovra5
