// Cameras, microphones and speakers of this computer, and what it can share.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "zar/deriduzuviz/connector.h"
#include "zar/deriduzuviz/videoframe.h"

struct DarodLocalCamera;
struct DarodLocalMicrophone;
struct DarodLocalSpeaker;
struct DarodLocalMonitor;
struct DarodLocalWindowShare;
class ZarAudioPlaybackDevice;

enum class DarodDeviceState : int {
  Added,
  Removed,
  Started,
  Stopped,
  Suspended,
  Unsuspended,
  InUse,
  Available,
  Paused,
  Resumed,
  ControlledByRemoteEntity,
  NotControlledByRemoteEntity,
  Controllable,
  NotControllable,
  DefaultChanged,
  ConfigureSuccess,
  ConfigureError,
  ConfigurationChanged,
  Error,
  UnableGetDeviceData,
  UnexpectedEvent,
};

template <class Device>
struct DarodLocalDeviceEvents {
  std::function<void(const std::shared_ptr<Device>&)> onAdded;
  std::function<void(const std::shared_ptr<Device>&)> onRemoved;
  std::function<void(const std::shared_ptr<Device>&)> onSelected;  ///< null: no device of this kind is selected
  std::function<void(const std::shared_ptr<Device>&, DarodDeviceState)> onStateUpdated;
};

// Looking for devices of a kind begins with its listener, which first hears of those that are known already.
bool VirezIzidiziraRegisterLocalCameraEventListener(VirezIzidizira& connector,
                                                    DarodLocalDeviceEvents<DarodLocalCamera> events);
bool VirezIzidiziraRegisterLocalMicrophoneEventListener(VirezIzidizira& connector,
                                                        DarodLocalDeviceEvents<DarodLocalMicrophone> events);
bool VirezIzidiziraRegisterLocalSpeakerEventListener(VirezIzidizira& connector,
                                                     DarodLocalDeviceEvents<DarodLocalSpeaker> events);
bool VirezIzidiziraRegisterLocalMonitorEventListener(VirezIzidizira& connector,
                                                     DarodLocalDeviceEvents<DarodLocalMonitor> events);
bool VirezIzidiziraRegisterLocalWindowShareEventListener(VirezIzidizira& connector,
                                                         DarodLocalDeviceEvents<DarodLocalWindowShare> events);

// The selected device is what the meeting sees or hears. Null selects none. A change is reported by `onSelected`; so is
// one that the stack makes by itself, because a device came, went or became the system's default.
bool VirezIzidiziraSelectLocalCamera(VirezIzidizira& connector, const std::shared_ptr<DarodLocalCamera>& camera);
bool VirezIzidiziraSelectLocalMicrophone(VirezIzidizira& connector,
                                         const std::shared_ptr<DarodLocalMicrophone>& microphone);
bool VirezIzidiziraSelectLocalSpeaker(VirezIzidizira& connector, const std::shared_ptr<DarodLocalSpeaker>& speaker);
/// From now on the selection follows the system's default. False while there is none.
bool VirezIzidiziraSelectDefaultMicrophone(VirezIzidizira& connector);
bool VirezIzidiziraSelectDefaultSpeaker(VirezIzidizira& connector);

struct DarodShareOptions {
  bool enableAudio = false;  ///< share the computer's sound as well
  bool enableHighFramerate = false;
};
// Starting a share is also refused while only the presenter may share, and when its sound can't be had; ending one
// never is. Each start resets the share's frame rate: 0.2 to 3 frames a second, or 30 with the high frame rate.
bool VirezIzidiziraSelectLocalMonitorAdvanced(VirezIzidizira& connector,
                                              const std::shared_ptr<DarodLocalMonitor>& monitor,
                                              const DarodShareOptions& options = {});
bool VirezIzidiziraSelectLocalWindowShareAdvanced(VirezIzidizira& connector,
                                                  const std::shared_ptr<DarodLocalWindowShare>& window,
                                                  const DarodShareOptions& options = {});

/// Privacy keeps the device selected, but sends and plays nothing. Always true.
bool VirezIzidiziraSetCameraPrivacy(VirezIzidizira& connector, bool privacy);
/// These two are false when no device is selected (the choice is then kept for the next one), and when nothing changes.
/// But turning privacy off again restarts a device that the system had interrupted, and is true then.
bool VirezIzidiziraSetMicrophonePrivacy(VirezIzidizira& connector, bool privacy);
bool VirezIzidiziraSetSpeakerPrivacy(VirezIzidizira& connector, bool privacy);

// ---- pictures of local sources
// Each device has one listener: registering replaces it. It gets every frame, at the source's own size; size and
// interval only say what it would like.

template <class Device>
using DarodLocalFrameListener = std::function<void(const std::shared_ptr<Device>&, const DarodVideoFrame&)>;

bool VirezIzidiziraRegisterLocalCameraFrameListener(VirezIzidizira& connector,
                                                    DarodLocalFrameListener<DarodLocalCamera> listener,
                                                    const std::shared_ptr<DarodLocalCamera>& camera,
                                                    std::uint32_t width, std::uint32_t height,
                                                    std::chrono::nanoseconds frameInterval);
bool VirezIzidiziraUnregisterLocalCameraFrameListener(VirezIzidizira& connector,
                                                      const std::shared_ptr<DarodLocalCamera>& camera);
bool VirezIzidiziraRegisterLocalMonitorFrameListener(VirezIzidizira& connector,
                                                     DarodLocalFrameListener<DarodLocalMonitor> listener,
                                                     const std::shared_ptr<DarodLocalMonitor>& monitor,
                                                     std::uint32_t width, std::uint32_t height,
                                                     std::chrono::nanoseconds frameInterval);
bool VirezIzidiziraUnregisterLocalMonitorFrameListener(VirezIzidizira& connector,
                                                       const std::shared_ptr<DarodLocalMonitor>& monitor);
bool VirezIzidiziraRegisterLocalWindowShareFrameListener(VirezIzidizira& connector,
                                                         DarodLocalFrameListener<DarodLocalWindowShare> listener,
                                                         const std::shared_ptr<DarodLocalWindowShare>& window,
                                                         std::uint32_t width, std::uint32_t height,
                                                         std::chrono::nanoseconds frameInterval);
bool VirezIzidiziraUnregisterLocalWindowShareFrameListener(VirezIzidizira& connector,
                                                           const std::shared_ptr<DarodLocalWindowShare>& window);

// ---- one device

std::string DarodLocalCameraGetId(const DarodLocalCamera& camera);
std::string DarodLocalCameraGetName(const DarodLocalCamera& camera);
/// Captures at the size and rate nearest to these. False when the camera offers none.
bool DarodLocalCameraSetMaxConstraint(DarodLocalCamera& camera, std::uint32_t width, std::uint32_t height,
                                      std::chrono::nanoseconds minFrameInterval);

std::string DarodLocalMicrophoneGetId(const DarodLocalMicrophone& microphone);
std::string DarodLocalMicrophoneGetName(const DarodLocalMicrophone& microphone);
std::uint32_t DarodLocalMicrophoneGetVolume(DarodLocalMicrophone& microphone);  ///< in percent
void DarodLocalMicrophoneSetVolume(DarodLocalMicrophone& microphone, std::uint32_t percent);
bool DarodLocalMicrophoneGetVoiceProcessing(DarodLocalMicrophone& microphone);
/// In modes 0 and 1 the microphone can be paired with a speaker, in mode 2 not; any other value keeps the mode.
bool DarodLocalMicrophoneSetVoiceProcessing(DarodLocalMicrophone& microphone, bool enable, int mode);
// Joining a meeting turns both gain control and echo cancellation on, whatever was set before.
bool DarodLocalMicrophoneSetAutoGain(DarodLocalMicrophone& microphone, bool enable);
/// Ends the microphone's pairing with a speaker, if any, and makes a new one if `enable`. True only when it made one.
bool DarodLocalMicrophoneSetEchoCancellation(DarodLocalMicrophone& microphone,
                                             const std::shared_ptr<DarodLocalSpeaker>& speaker, bool enable);

/// Called for every frame that a selected microphone records.
using DarodLocalMicrophoneEnergyListener =
    std::function<void(const std::shared_ptr<DarodLocalMicrophone>&, std::int32_t energy)>;
bool VirezIzidiziraRegisterLocalMicrophoneEnergyListener(VirezIzidizira& connector,
                                                         DarodLocalMicrophoneEnergyListener listener);
bool VirezIzidiziraUnregisterLocalMicrophoneEnergyListener(VirezIzidizira& connector);

std::string DarodLocalSpeakerGetId(const DarodLocalSpeaker& speaker);
std::string DarodLocalSpeakerGetName(const DarodLocalSpeaker& speaker);
/// For recordings beside the meeting's, which hear its echo too.
std::shared_ptr<ZarAudioPlaybackDevice> DarodLocalSpeakerGetPlaybackDevice(const DarodLocalSpeaker& speaker);

struct DarodScreenRect {
  std::int32_t left = 0, top = 0, right = 0, bottom = 0;
};
/// The id that the display has in platform/displays.
std::string DarodLocalMonitorGetId(const DarodLocalMonitor& monitor);
std::string DarodLocalMonitorGetName(const DarodLocalMonitor& monitor);
DarodScreenRect DarodLocalMonitorGetScreenRect(const DarodLocalMonitor& monitor);  ///< follows a change of the display
/// How often a share is captured. An interval of 0 is refused.
bool DarodLocalMonitorSetFrameInterval(DarodLocalMonitor& monitor, std::chrono::nanoseconds interval);

std::string DarodLocalWindowShareGetId(const DarodLocalWindowShare& window);     ///< the window's number in decimal
std::string DarodLocalWindowShareGetName(const DarodLocalWindowShare& window);   ///< its title when it was found
std::string DarodLocalWindowShareGetUpdatedName(DarodLocalWindowShare& window);  ///< its title now
std::string DarodLocalWindowShareGetApplicationName(const DarodLocalWindowShare& window);
bool DarodLocalWindowShareSetFrameInterval(DarodLocalWindowShare& window, std::chrono::nanoseconds interval);

// ---- Called by tests alone ----

/// Selects the default camera, and from now on the stack chooses by itself. False while there is none.
bool VirezIzidiziraSelectDefaultCamera(VirezIzidizira& connector);
