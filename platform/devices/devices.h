// All devices of this computer.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "platform/audio/audiocapturer.h"
#include "platform/audio/audioplayback.h"
#include "platform/camera/videocapturer.h"
#include "platform/screen/screen.h"

/// Constructed as it stands, every manager is empty, and a test plugs in what it needs:
///
///   managers.cameras->list().add(std::make_shared<ZarSyntheticCamera>());
struct ZarDeviceManagers {
  std::shared_ptr<ZarVideoCapturerManager> cameras = std::make_shared<ZarVideoCapturerManager>();
  std::shared_ptr<ZarAudioCapturerManager> microphones = std::make_shared<ZarAudioCapturerManager>();
  std::shared_ptr<ZarAudioPlaybackManager> speakers = std::make_shared<ZarAudioPlaybackManager>();
  std::shared_ptr<ZarScreenManager> screens = std::make_shared<ZarScreenManager>();
  std::shared_ptr<ZarWindowCapturerManager> windows = std::make_shared<ZarWindowCapturerManager>();
  /// A capturer of what the default speaker of this moment plays; null when there is none.
  std::function<std::shared_ptr<ZarAudioCapturer>()> loopback = [] { return nullptr; };
};

/// The value of KTLITE_SYNTHETIC_DEVICES, unless it is unset or empty; platform/synthetic/devices.h explains it.
std::optional<std::string> ZarSyntheticDevicesSetting();

/// The real devices; with that setting, a synthetic camera, microphone and speaker in place of the real ones. Nothing
/// is looked for before a manager is started.
ZarDeviceManagers ZarSystemDeviceManagers();

/// The microphone that has this id among the system's, without a manager: for a recording of one's own beside the one
/// that the meeting has. Null when there is none.
std::shared_ptr<ZarAudioCapturer> ZarSystemMicrophone(const std::string& id);
/// Likewise the only one of this name, or else the default one.
std::shared_ptr<ZarAudioCapturer> ZarSystemMicrophoneByName(const std::string& name);
