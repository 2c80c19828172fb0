/*
 * Decides where this computer's devices come from: watchers of the real hardware or, when the
 * setting is present, a synthetic camera, microphone and speaker. Screens and windows are watched
 * on the desktop in both cases. A synthetic device is either put into its list once, or handed to
 * a thread that polls for a mark file and plugs it in and out. The two microphone lookups obey the
 * same setting but go through no manager.
 */
#include "platform/devices/devices.h"

#include <cstdlib>

#include "platform/audio/soundserver.h"
#include "platform/camera/v4l2.h"
#include "platform/screen/desktop.h"
#include "platform/synthetic/devices.h"

namespace {

// A mark that appears and goes again between two looks is not noticed.
constexpr std::chrono::milliseconds kBetweenLooksAtAPlug{50};

// The type of the list alone settles `Device`, so a pointer to a synthetic class converts to the
// handle.
template <class Device>
void plugIn(ZarDeviceList<Device>& list, const std::type_identity_t<std::shared_ptr<Device>>& device) {
  // Adding comes first, since `setDefault` ignores a device that is not in the list.
  list.add(device);
  if (!std::is_same_v<Device, ZarVideoCapturer>) list.setDefault(device);
}

/// Unplugs a synthetic device while the file `mark` exists. As with a real one, what it was doing then fails, and it
/// comes back as a new object.
template <class Device, class Synthetic>
std::unique_ptr<ZarActivity> watchPlug(const std::string& setting,
                                       std::shared_ptr<Synthetic> ZarSyntheticDevices::*kind,
                                       const std::filesystem::path& mark, std::shared_ptr<ZarDeviceList<Device>> list) {
  // Everything is captured by value, because the thread goes on after this call has returned.
  return ZarStartThread("SyntheticPlug", [=](ZarWaiter& waiter) {
    std::shared_ptr<Synthetic> device;
    do {
      std::error_code unreadable;
      const bool isGone = std::filesystem::exists(mark, unreadable);
      if (!device && !isGone) {
        // Built anew from the setting each time, so a device that comes back shares no handle with
        // the one removed.
        plugIn(*list, device = ZarSyntheticDevicesFrom(setting).*kind);
      } else if (device && isGone) {
        device->refuseToStart(true);
        device->breakDown();
        // Emptying `device` is what lets a later turn, once the mark has gone, plug in a new one.
        list->remove(std::exchange(device, nullptr));
      }
      // Called at every turn, but the list passes on only the first. It follows the first look
      // even when the mark was there and nothing was added.
      list->finishListing();
    } while (waiter.sleepUntil(std::chrono::steady_clock::now() + kBetweenLooksAtAPlug));
    // The list outlives this thread, so a device left in it would stand beside the new one after
    // the next start. A null `device` is simply not found.
    list->remove(device);
  });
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
    const auto provide = [&]<class Device>(std::shared_ptr<ZarDeviceManager<Device>>& manager, auto kind,
                                           const char* name) {
      // Without a directory for marks the manager keeps its default form, which has no watcher,
      // and its list announces the device at `start`.
      if (devices.unplugged.empty()) return plugIn(manager->list(), devices.*kind);
      manager = std::make_shared<ZarDeviceManager<Device>>(
          [=, mark = devices.unplugged / name](auto list) { return watchPlug(*setting, kind, mark, std::move(list)); });
    };
    provide(managers.cameras, &ZarSyntheticDevices::camera, "camera");
    provide(managers.microphones, &ZarSyntheticDevices::microphone, "microphone");
    provide(managers.speakers, &ZarSyntheticDevices::speaker, "speaker");
    managers.loopback = [loopback = devices.loopback] { return loopback; };
    return managers;
  }
  const auto server = ZarSoundServerConstruct();
  managers.cameras = std::make_shared<ZarVideoCapturerManager>(std::bind_front(ZarV4l2WatchCameras, "/dev"));
  managers.microphones =
      std::make_shared<ZarAudioCapturerManager>(std::bind_front(ZarSoundServerWatchMicrophones, server));
  managers.speakers = std::make_shared<ZarAudioPlaybackManager>(std::bind_front(ZarSoundServerWatchSpeakers, server));
  // Looked up at each call, as the default speaker may have changed since the last.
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
  // The name is not compared: the only microphone is also the default one.
  if (const auto setting = ZarSyntheticDevicesSetting()) return ZarSyntheticDevicesFrom(*setting).microphone;
  return ZarSoundServerFindMicrophoneByName(*ZarSoundServerConstruct(), name);
}
