// The participant's own camera, microphone and speaker, as the application wants them. What is chosen outside a meeting
// holds for the next one.
#pragma once

#include <mutex>
#include <optional>

#include "ktlite/types.h"
#include "src/ktclientimpl/update.h"

namespace ovra5 {

struct ClientCore;

/// How the application takes part in a meeting. Unknown numbers are kept and count as "not as usual".
enum class JoinExtension { None, WithoutViews, SharingOnly };

class MediaSettings {
 public:
  explicit MediaSettings(ClientCore& core) : core_(core) {}

  // ---- mute
  void muteCamera(bool isMuted);
  void muteMicrophone(bool isMuted);
  void muteSpeaker(bool isMuted);
  bool isCameraMuted() const { return choices().isCameraMuted; }
  bool isMicrophoneMuted() const { return choices().isMicrophoneMuted; }
  bool isSpeakerMuted() const { return choices().isSpeakerMuted; }
  bool wasCameraUnmuted() const { return choices().wasCameraUnmuted; }

  /// Camera and self view stay off until the control is given back; what is chosen meanwhile counts from then on.
  bool disableCameraControl();
  bool enableCameraControl();
  void setSelfViewRendering(int value);
  int selfViewRendering() const { return choices().selfViewRendering; }

  void setJoinExtension(int value);
  JoinExtension joinExtension() const { return choices().joinExtension; }

  // ---- volume and voice
  void setMicrophoneVolume(int volume);
  int microphoneVolume() const;
  void setSpeakerVolume(int volume);
  int speakerVolume() const;
  void setVoiceProcessing(const VoiceProcessingSettings& settings);
  VoiceProcessingSettings voiceProcessing() const { return choices().voice; }

  // ---- steps of a meeting
  void onLogicStarted();
  void onMediaConnected();
  /// Asks the signalling service for a place in the meeting; the request carries the mute states.
  void sendJoinConference();
  void onJoined();
  void onReconnected();
  void renderSelfView() { selfViewUpdate_.run(); }
  void onMeetingOver();

 private:
  enum SelfView { Shown, Hidden, ShownUnlessMuted };  // the application's numbers; any other counts as the last
  static constexpr int kDefaultVolume = 55000;

  struct CameraChoice {
    bool isMuted;
    int selfViewRendering;
  };
  struct Mutes {
    bool camera, microphone;
  };
  struct Choices {
    /// Also sets `wasCameraUnmuted`.
    void muteCamera(bool isMuted);

    bool isCameraMuted = false;
    bool isMicrophoneMuted = false;
    bool isSpeakerMuted = false;
    bool wasCameraUnmuted = false;
    int selfViewRendering = Shown;
    JoinExtension joinExtension = JoinExtension::None;
    std::optional<int> microphoneVolume;
    int speakerVolume = kDefaultVolume;
    VoiceProcessingSettings voice;
    bool savedGainControl = false;
    std::optional<CameraChoice> cameraToRestore;  // while the camera control is disabled
    std::optional<Mutes> mutesToRestore;          // while this client must not send
    Mutes mutesAtJoin{};                          // as the request to join gave them
  };

  Choices choices() const {
    const std::lock_guard lock(mutex_);
    return choices_;
  }
  void logIfStopped() const;
  bool mayChangeCameraControl(const char* failure) const;
  void onCameraChosen();
  void muteSources();

  // What the updates below do.
  void applyCameraMute();
  void applyMicrophoneMute();
  void applySpeakerMute();
  void applySelfView();
  void applyVoiceProcessing();
  void sendStatusUpdate(const char* member, bool isMuted);

  ClientCore& core_;
  mutable std::mutex mutex_;
  Choices choices_;
  Update cameraUpdate_{[this] { applyCameraMute(); }};
  Update microphoneUpdate_{[this] { applyMicrophoneMute(); }};
  Update speakerUpdate_{[this] { applySpeakerMute(); }};
  Update selfViewUpdate_{[this] { applySelfView(); }};
  Update voiceUpdate_{[this] { applyVoiceProcessing(); }};
  // Apart from the devices: a failure to send is reported to the application, which must not hold up a mute.
  Update cameraStatusUpdate_{[this] { sendStatusUpdate("cameraMuted", isCameraMuted()); }};
  Update microphoneStatusUpdate_{[this] { sendStatusUpdate("microphoneMuted", isMicrophoneMuted()); }};
};

}  // namespace ovra5
