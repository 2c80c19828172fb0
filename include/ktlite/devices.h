// Local cameras, microphones, speakers, and what this computer can share.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "ktlite/export.h"

enum KtDeviceType : std::int32_t { KT_DEVICE_SPEAKER = 1, KT_DEVICE_MICROPHONE = 2, KT_DEVICE_CAMERA = 3 };

/// Lists the devices of each kind and selects among them. Callable from any thread, also from within the sink. While
/// the client's logic isn't started, and for a type that doesn't exist, every operation gives false or an empty list.
/// `KtClient::stopLogic` forgets the selection; make it anew after each start.
class KTLITE_API KtDeviceConfiguration {
 public:
  using DeviceList = std::vector<std::pair<std::string, std::string>>;  ///< id, display name

  virtual ~KtDeviceConfiguration() = default;

  /// False, with `id` left as it is, while no device of the kind is selected.
  virtual bool getCurrentDeviceId(KtDeviceType type, std::string& id) const = 0;
  /// The same; also false when the selected device has just left the list.
  virtual bool getCurrentDeviceName(KtDeviceType type, std::string& name) const = 0;
  /// In the order in which the devices were found.
  virtual DeviceList getDeviceList(KtDeviceType type) const = 0;

  // These three are true when the request was accepted or nothing had to be done. The selection has taken effect when
  // the sink says so. A chosen device that has gone is selected again when it comes back, unless something else was
  // chosen meanwhile. So don't answer the sink with a choice: it would count as the person's.
  virtual bool selectDevice(KtDeviceType type, const std::string& deviceId) = 0;
  /// The system's default microphone or speaker, which is followed from then on, until another choice; of the cameras,
  /// the one with the smallest id.
  virtual bool selectDefaultDevice(KtDeviceType type) = 0;
  virtual bool unselectDevice(KtDeviceType type) = 0;
};

/// Implemented by the application; override what you need. Called on the engine's threads: in order for each kind
/// of device, but for different kinds possibly at the same time.
class KTLITE_API IDeviceEventSink {
 public:
  virtual ~IDeviceEventSink() = default;

  // A device has come or gone; KtDeviceConfiguration::getDeviceList has the new list.
  virtual void onMicrophoneListChanged() {}
  virtual void onSpeakerListChanged() {}
  virtual void onCameraListChanged() {}

  // Also told of what the engine selects by itself: the first device of a kind, or one in place of a lost one.
  virtual void onMicrophoneSelected(const std::string& /*id*/) {}
  virtual void onSpeakerSelected(const std::string& /*id*/) {}
  virtual void onCameraSelected(const std::string& /*id*/) {}
  virtual void onMicrophoneUnselected() {}
  virtual void onSpeakerUnselected() {}
  virtual void onCameraUnselected() {}
};

/// A window that can be shared.
struct KtWindowInfo {
  std::string id;
  std::string name;  ///< the window's title now
  std::string applicationName;
  std::uint32_t handle = 0;  ///< the id as a number
};

/// A monitor that can be shared, and its place on the whole desktop in pixels.
struct KtDesktopInfo {
  std::string id;
  std::string name;
  std::int32_t x = 0, y = 0;
  std::uint32_t width = 0, height = 0;
};

/// What can be shared. On a Wayland desktop one entry stands for all screens, and one for all of its own windows: the
/// person is asked which when it is shared. Until then it has the size of the first screen.
struct KtWindowsAndDesktops {
  std::vector<KtWindowInfo> windows;
  std::vector<KtDesktopInfo> desktops;
};

/// Implemented by the application; override what you need. Called on the engine's threads.
class KTLITE_API IShareEventSink {
 public:
  virtual ~IShareEventSink() = default;

  // A window or a monitor has come or gone.
  virtual void onLocalWindowShareListChanged() {}
  virtual void onLocalMonitorListChanged() {}
};
