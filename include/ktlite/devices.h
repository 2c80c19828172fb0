// Local cameras, microphones, speakers, and what this computer can share.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "ktlite/export.h"

enum KtDeviceType : std::int32_t { KT_DEVICE_SPEAKER = 1, KT_DEVICE_MICROPHONE = 2, KT_DEVICE_CAMERA = 3 };

/// Lists the devices of each kind and selects among them. A selection has taken effect when the sink says so.
class KTLITE_API KtDeviceConfiguration {
 public:
  using DeviceList = std::vector<std::pair<std::string, std::string>>;  ///< id, display name

  virtual ~KtDeviceConfiguration() = default;

  virtual bool getCurrentDeviceId(KtDeviceType type, std::string& id) const = 0;
  virtual bool getCurrentDeviceName(KtDeviceType type, std::string& name) const = 0;
  virtual DeviceList getDeviceList(KtDeviceType type) const = 0;
  virtual bool selectDevice(KtDeviceType type, const std::string& deviceId) = 0;
  virtual bool selectDefaultDevice(KtDeviceType type) = 0;
  virtual bool unselectDevice(KtDeviceType type) = 0;
};

/// Implemented by the application; override what you need. Called on the engine's threads.
class KTLITE_API IDeviceEventSink {
 public:
  virtual ~IDeviceEventSink() = default;

  virtual void onMicrophoneListChanged() {}
  virtual void onSpeakerListChanged() {}
  virtual void onCameraListChanged() {}
  virtual void onMicrophoneSelected(const std::string& /*id*/) {}
  virtual void onSpeakerSelected(const std::string& /*id*/) {}
  virtual void onCameraSelected(const std::string& /*id*/) {}
  virtual void onMicrophoneUnselected() {}
  virtual void onSpeakerUnselected() {}
  virtual void onCameraUnselected() {}
};

struct KtWindowInfo {
  std::string id;
  std::string name;             ///< the window's title now
  std::string applicationName;
  std::uint32_t handle = 0;     ///< the id as a number
};

struct KtDesktopInfo {
  std::string id;
  std::string name;
  std::int32_t x = 0, y = 0;
  std::uint32_t width = 0, height = 0;
};

/// What can be shared.
struct KtWindowsAndDesktops {
  std::vector<KtWindowInfo> windows;
  std::vector<KtDesktopInfo> desktops;
};

/// Implemented by the application; override what you need. Called on the engine's threads.
class KTLITE_API IShareEventSink {
 public:
  virtual ~IShareEventSink() = default;

  virtual void onLocalWindowShareListChanged() {}
  virtual void onLocalMonitorListChanged() {}
};
