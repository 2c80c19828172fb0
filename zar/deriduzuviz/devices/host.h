// What the devices of this computer need of the endpoint that owns them.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <variant>

#include "base/timer/clock.h"
#include "platform/camera/videocapturer.h"
#include "platform/devices/devices.h"
#include "zar/deriduzuviz/devices/tradeoffprofile.h"
#include "zar/deriduzuviz/localdevices.h"
#include "zar/deriduzuviz/virtualvideosource.h"
#include "zar/records/media/constraints.h"

struct DarodCameraEffect;
struct DarodVirtualAudioSource;
struct DarodVirtualWindowShare;

using DarodLocalDevice = std::variant<std::shared_ptr<DarodLocalCamera>, std::shared_ptr<DarodLocalMicrophone>,
                                      std::shared_ptr<DarodLocalMonitor>, std::shared_ptr<DarodLocalWindowShare>,
                                      std::shared_ptr<DarodLocalSpeaker>, std::shared_ptr<DarodVirtualVideoSource>>;

/// Devices hold their host weakly, and call it under none of their locks.
class DarodDeviceHost {
 public:
  virtual ~DarodDeviceHost() = default;

  /// Runs the task later on one serial worker, where it may block. False when the endpoint takes no more.
  virtual bool postTask(std::function<void()> task) = 0;
  /// Called from such a task.
  virtual void reportState(const DarodLocalDevice& device, DarodDeviceState state) = 0;
  /// For every frame of a microphone that is not paused, on the way of the sound: it must not wait.
  virtual void postEnergy(const std::shared_ptr<DarodLocalMicrophone>& microphone, int energy) = 0;

  /// Whether the two are one piece of hardware that cancels its own echo.
  virtual bool isKnownAudioDevicePair(const DarodLocalMicrophone& microphone, const DarodLocalSpeaker& speaker) = 0;
  /// These two are asked while a camera is constructed: the endpoint's profile, and the best size and interval within
  /// the constraints that this share of the processor can encode under it.
  virtual DarodTradeOffProfile tradeOffProfile() { return DarodTradeOffProfile::Medium; }
  virtual std::optional<ZarVideoCaptureFormat> bestCaptureFormat(const ZarVideoSourceConstraints& constraints,
                                                                 float cpuPercent) = 0;
  /// For the cameras' timers.
  virtual std::shared_ptr<ovra5::Clock> clock() = 0;
  /// The one that all cameras share; null without one.
  virtual std::shared_ptr<DarodCameraEffect> cameraEffect() { return nullptr; }
};

/// `ZarSystemDeviceManagers`, with a line in the log when the devices are synthetic.
ZarDeviceManagers DarodSystemDeviceManagers();

/// "DAROD_DEVICESTATE_Started"; "Unknown" for a value that is none.
const char* DarodDeviceStateToString(DarodDeviceState state);
