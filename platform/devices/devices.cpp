#include "platform/devices/devices.h"

#include <cstdlib>

#include "platform/audio/soundserver.h"
#include "platform/camera/v4l2.h"
#include "platform/screen/desktop.h"
#include "platform/synthetic/devices.h"

namespace {

template <class List, class Device>
void plugInAsDefault(List& list, const Device& device) {
  list.add(device);
  list.setDefault(device);
}

}  // namespace

std::optional<std::string> ZarSyntheticDevicesSetting() {
  const char* const setting = std::getenv("KTLITE_SYNTHETIC_DEVICES");
  return setting && *setting ? std::optional<std::string>(setting) : std::nullopt;
}

ZarDeviceManagers ZarSystemDeviceManagers() {
  ZarDeviceManagers managers;
  managers.screens = std::make_shared<ZarScreenManager>(ZarDesktopWatchScreens);
  managers.windows = std::make_shared<ZarWindowCapturerManager>(ZarDesktopWatchWindows);
  if (const auto setting = ZarSyntheticDevicesSetting()) {
    const ZarSyntheticDevices devices = ZarSyntheticDevicesFrom(*setting);
    managers.cameras->list().add(devices.camera);
    plugInAsDefault(managers.microphones->list(), devices.microphone);
    plugInAsDefault(managers.speakers->list(), devices.speaker);
    managers.loopback = [loopback = devices.loopback] { return loopback; };
    return managers;
  }
  const auto server = ZarSoundServerConstruct();
  managers.cameras = std::make_shared<ZarVideoCapturerManager>(std::bind_front(ZarV4l2WatchCameras, "/dev"));
  managers.microphones =
      std::make_shared<ZarAudioCapturerManager>(std::bind_front(ZarSoundServerWatchMicrophones, server));
  managers.speakers = std::make_shared<ZarAudioPlaybackManager>(std::bind_front(ZarSoundServerWatchSpeakers, server));
  managers.loopback = [server] { return ZarSoundServerFindLoopback(*server); };
  return managers;
}

std::shared_ptr<ZarAudioCapturer> ZarSystemMicrophone(const std::string& id) {
  const auto setting = ZarSyntheticDevicesSetting();
  if (!setting) return ZarSoundServerFindMicrophone(*ZarSoundServerConstruct(), id);
  const auto microphone = ZarSyntheticDevicesFrom(*setting).microphone;
  return microphone->id() == id ? microphone : nullptr;
}

std::shared_ptr<ZarAudioCapturer> ZarSystemMicrophoneByName(const std::string& name) {
  if (const auto setting = ZarSyntheticDevicesSetting()) return ZarSyntheticDevicesFrom(*setting).microphone;
  return ZarSoundServerFindMicrophoneByName(*ZarSoundServerConstruct(), name);
}
