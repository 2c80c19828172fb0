// This computer as a party to meetings: its devices, which of them are selected, and who listens to them. It hands the
// selection to its rooms and calls (conference.h), and hears of their participants' devices.
//
// What the door says of its functions holds for those of the same name here. Any thread may call, also from a callback.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/bytes/secret.h"
#include "base/timer/clock.h"
#include "platform/devices/devices.h"
#include "platform/network/networkinterface.h"
#include "zar/deriduzuviz/endpoint/codecs.h"
#include "zar/deriduzuviz/endpoint/conference.h"
#include "zar/deriduzuviz/endpoint/reports.h"
#include "zar/deriduzuviz/endpoint/selection.h"
#include "zar/deriduzuviz/localdevices.h"
#include "zar/deriduzuviz/participants.h"
#include "zar/deriduzuviz/statistics/statistics.h"
#include "zar/deriduzuviz/virtualvideosource.h"

struct DarodCameraEffect;
struct DarodEndpoint;
struct DarodRendererSettings;
struct ZarMediaCallbacks;
struct ZarXmppFeccCommands;

struct DarodProductInfo {
  ZarNameValuePairs product{}, features{};
  bool operator==(const DarodProductInfo&) const = default;
};

/// What those who sign in bring along.
struct DarodUserSettings {
  struct Location {
    double latitude = 0, longitude = 0;  ///< in degrees
    bool operator==(const Location&) const = default;
  };

  ZarSecretText turnServer{};  ///< "turn:…", in place of those that a room names
  std::optional<Location> location{};
  std::string pool{};
};

/// Callbacks to the owner of the users, the reconnection and the transports, on the thread that caused them.
struct DarodEndpointOwner {
  /// After every `DarodEndpointSetAdvancedOptions` that succeeded, with all that is stored.
  std::function<void(const DarodOptions&)> onOptionsChanged{};
  std::function<void(const DarodProductInfo&)> onProductInfoChanged{};
  std::function<void()> onUserSettingsChanged{};
  std::function<void()> onModeChanged{};
  /// Adds the users and the byte counters.
  std::function<void(DarodEndpointStats&)> onCollectStats{};
  /// A room has given up the others' pictures, or taken them up again.
  std::function<void(bool started)> onDisableVideoOnLowBw{};
};

/// A window of the application in which the endpoint shows the whole meeting. With one, there are no frame listeners.
struct DarodEndpointView {
  std::uintptr_t id = 0;  ///< 0: none
  int style = 0;
  std::uint32_t remoteParticipants = 0;
};

/// An application's own devices of some kinds, in place of the platform's. What isn't set isn't called.
struct DarodVirtualManager {
  std::function<bool()> startDetection{};  ///< without it there is none
  std::function<void()> stopDetection{};
  std::function<void(DarodMediaMode)> mediaState{};
};

struct DarodEndpointSetup {
  ZarDeviceManagers managers{};
  std::optional<DarodVirtualManager> virtualDevices{};  ///< for cameras, microphones and speakers
  std::optional<DarodVirtualManager> virtualShares{};   ///< for monitors and windows
  std::shared_ptr<ovra5::Clock> clock{};
  DarodEndpointOwner owner{};
  std::string cameraNudges{};  ///< see cameranudges.h
  /// An empty filter means no such log. Without a name the file is "DeridUzuviz.log" in the user's own folder
  /// (`stateFolder`), and where that can't be written, there is none.
  std::string consoleLogFilter{}, fileLogFilter{}, fileLogName{};
  DarodEndpointView view{};
  /// Makes the renderer of a view; without it, or when it gives null, the endpoint has no view.
  std::function<std::shared_ptr<DarodLocalRenderer>(const DarodEndpointView&)> makeRenderer{};
};

/// Null when the console's filter is wrong or the named log file can't be written. It looks for no device yet. Dropping
/// the last reference, in whichever callback, disables it, stops its devices and lets the tasks that wait run.
std::shared_ptr<DarodEndpoint> DarodEndpointConstruct(DarodEndpointSetup setup);

/// No callback to the application begins any more, and those that run on other threads are waited for, two seconds at
/// most. Tasks are still taken.
void DarodEndpointDisable(DarodEndpoint& endpoint);

/// The queue on which device, participant and connection events reach the application.
ZarWorker& DarodEndpointGetReportQueue(DarodEndpoint& endpoint);

/// For work that may block; it runs in turn with the devices' own.
bool DarodEndpointPostTask_(DarodEndpoint& endpoint, std::function<void()> task);

std::shared_ptr<ovra5::Clock> DarodEndpointGetClock(const DarodEndpoint& endpoint);

// ---- listeners. `Device` is a local camera, microphone, speaker, monitor or window share.

/// Looking for devices of a kind begins with its listener, or with this. Microphones and speakers begin and end
/// together.
bool DarodEndpointStartDetection(DarodEndpoint& endpoint, DarodDeviceType type);

template <class Device>
bool DarodEndpointRegisterEventListener(DarodEndpoint& endpoint, DarodLocalDeviceEvents<Device> events);

// These first hear of what is there. Empty events unregister.
bool DarodEndpointRegisterEventListener(DarodEndpoint& endpoint, DarodVirtualVideoSourceEvents events);
bool DarodEndpointRegisterEventListener(DarodEndpoint& endpoint, DarodRemoteDeviceEvents<DarodRemoteCamera> events);
bool DarodEndpointRegisterEventListener(DarodEndpoint& endpoint,
                                        DarodRemoteDeviceEvents<DarodRemoteWindowShare> events);

/// An empty listener unregisters.
bool DarodEndpointRegisterLocalMicrophoneEnergyListener(DarodEndpoint& endpoint,
                                                        DarodLocalMicrophoneEnergyListener listener);

/// False, and no listener, when the filter is invalid.
bool DarodEndpointRegisterLogEventListener(DarodEndpoint& endpoint, std::function<void(const ZarLogRecord&)> onLog,
                                           const std::string& filter);
void DarodEndpointUnregisterLogEventListener(DarodEndpoint& endpoint);

// Each device has one frame listener. It ends when its device goes, and is refused for one that has gone.
template <class Device>
bool DarodEndpointRegisterLocalFrameListener(DarodEndpoint& endpoint, DarodLocalFrameListener<Device> listener,
                                             const std::shared_ptr<Device>& device, std::uint32_t width,
                                             std::uint32_t height, std::chrono::nanoseconds frameInterval);
template <class Device>
bool DarodEndpointRegisterRemoteFrameListener(DarodEndpoint& endpoint, DarodRemoteFrameListener<Device> listener,
                                              const std::shared_ptr<Device>& device, std::uint32_t width,
                                              std::uint32_t height, std::chrono::nanoseconds frameInterval);
/// True also when there was none.
bool DarodEndpointUnregisterFrameListener(DarodEndpoint& endpoint, const DarodDevice& device);

// ---- selection. Null selects none; a device that has gone is refused.

bool DarodEndpointSelectLocalCamera(DarodEndpoint& endpoint, const std::shared_ptr<DarodLocalCamera>& camera);
bool DarodEndpointSelectLocalMicrophone(DarodEndpoint& endpoint,
                                        const std::shared_ptr<DarodLocalMicrophone>& microphone);
bool DarodEndpointSelectLocalSpeaker(DarodEndpoint& endpoint, const std::shared_ptr<DarodLocalSpeaker>& speaker);

bool DarodEndpointSelectDefaultMicrophone(DarodEndpoint& endpoint);
bool DarodEndpointSelectDefaultSpeaker(DarodEndpoint& endpoint);

bool DarodEndpointSetCameraPrivacy(DarodEndpoint& endpoint, bool privacy);
bool DarodEndpointSetMicrophonePrivacy(DarodEndpoint& endpoint, bool privacy);
bool DarodEndpointSetSpeakerPrivacy(DarodEndpoint& endpoint, bool privacy);

bool DarodEndpointSelectLocalMonitorAdvanced(DarodEndpoint& endpoint, const std::shared_ptr<DarodLocalMonitor>& monitor,
                                             const DarodShareOptions& options = {});
bool DarodEndpointSelectLocalWindowShareAdvanced(DarodEndpoint& endpoint,
                                                 const std::shared_ptr<DarodLocalWindowShare>& window,
                                                 const DarodShareOptions& options = {});

bool DarodEndpointCreateVirtualVideoSource(DarodEndpoint& endpoint, DarodVirtualVideoSourceType type,
                                           const std::string& id, const std::string& name);
bool DarodEndpointDestroyVirtualVideoSource(DarodEndpoint& endpoint,
                                            const std::shared_ptr<DarodVirtualVideoSource>& source);
/// It takes the place of a shared window.
bool DarodEndpointSelectVirtualSourceWindowShare(DarodEndpoint& endpoint,
                                                 const std::shared_ptr<DarodVirtualVideoSource>& source);

// ---- the view

/// Makes, changes or, without an id, removes it. False when its renderer can't be made.
bool DarodEndpointSetDefaultView_(DarodEndpoint& endpoint, const DarodEndpointView& view);
std::shared_ptr<DarodLocalRenderer> DarodEndpointGetDefaultRenderer_(DarodEndpoint& endpoint);
/// For how many remote participants the view was made.
std::uint32_t DarodEndpointGetViewCapacity(DarodEndpoint& endpoint);

/// A view of a remote camera with fewer pixels than this is a small one; 0 when none is. `windowSize` is one more view.
std::uint64_t DarodEndpointGetMediumWindowSize(DarodEndpoint& endpoint, std::uint64_t windowSize);

// ---- for rooms and calls

/// It is held weakly, and needs no removal when it is destroyed.
void DarodEndpointAddConference(DarodEndpoint& endpoint, const std::shared_ptr<DarodConference>& conference);
void DarodEndpointRemoveConference(DarodEndpoint& endpoint, const DarodConference& conference);
/// Fills the callbacks that are the same for all of them: what `DarodRouteMediaCallbacks` does, the choice of codecs,
/// and the devices' following of encoders and resources.
void DarodEndpointRouteMediaCallbacks(const std::shared_ptr<DarodEndpoint>& endpoint, ZarMediaCallbacks& callbacks);

/// Green room: before and after a meeting; it also forgets a moderator's mute of the camera. Live: during a meeting.
void DarodEndpointSetMediaGreenRoom(DarodEndpoint& endpoint);
void DarodEndpointSetMediaLive(DarodEndpoint& endpoint);

/// Empties the queues of speakers and microphones, so that nothing of one meeting is heard in the next.
void DarodEndpointResetAudioDevices_(DarodEndpoint& endpoint);

/// While it isn't, no share can be begun. One that runs goes on.
void DarodEndpointSetSharingAllowed_(DarodEndpoint& endpoint, bool allowed);

/// A mute pauses the room's renderer or speaker and turns privacy on; after a soft one the user may lift both. An
/// unmute only resumes.
void DarodEndpointProcessModerationCameraMute(DarodEndpoint& endpoint, DarodRemoteRenderer& renderer, bool hard,
                                              bool mute);
void DarodEndpointProcessModerationMicrophoneMute(DarodEndpoint& endpoint, DarodRemoteSpeaker& speaker, bool hard,
                                                  bool mute);

/// Offers a far end's commands to the cameras; the one that has their id takes them. `sender` is for the log.
void DarodEndpointProcessRemoteFecc_(DarodEndpoint& endpoint, const ZarXmppFeccCommands& commands,
                                     const std::string& sender);

/// Tells the application, and ends the frame listener of a device that is removed. A removal is told once.
void DarodEndpointOnRemoteDeviceEvent_(DarodEndpoint& endpoint, const DarodDevice& device, DarodConference* conference,
                                       const std::shared_ptr<DarodParticipant>& participant, DarodDeviceState state);
/// For a participant of whom the application has heard only now: it may have ignored his devices.
void DarodEndpointRepeatRemoteDevices(DarodEndpoint& endpoint, const DarodParticipant& participant);

/// Moves the participant's meter in the view, and tells the listener. Never waits, and drops what comes too fast.
void DarodEndpointPostRemoteAudioLevel_(DarodEndpoint& endpoint, const std::shared_ptr<DarodParticipant>& participant,
                                        const std::shared_ptr<DarodRemoteMicrophone>& microphone, std::int32_t energy);

/// When the resources or an encoder have changed.
void DarodEndpointReconfigureLocalVideoSources_(DarodEndpoint& endpoint);
void DarodEndpointReconfigureLocalMicrophones_(DarodEndpoint& endpoint);

/// A room's low-bandwidth mode has started or ended. Gives how many remote pictures it may show from now on.
std::uint32_t DarodEndpointOnDisableVideoOnLowBw(DarodEndpoint& endpoint, bool started);

// ---- settings

/// Stores the options (options.h), and applies all that are stored.
bool DarodEndpointSetAdvancedOptions(DarodEndpoint& endpoint, const std::string& json);

/// The option "cpuTradeOffProfile": "High", "Medium", "Low" or "LowAlt". It holds for cameras that appear and sign-ins
/// that begin from now on.
DarodTradeOffProfile DarodEndpointGetCpuTradeOffProfile(const DarodEndpoint& endpoint);

/// The option "endpointId", or else one that is derived from this machine's own id, without revealing that.
std::string DarodEndpointGetId(DarodEndpoint& endpoint);

void DarodEndpointSetAudioVideoCodecPreference(DarodEndpoint& endpoint, DarodCodecPreference codecs);
DarodCodecPreference DarodEndpointGetAudioVideoCodecPreference(DarodEndpoint& endpoint);

/// "ApplicationName" and "ApplicationOS" get the machine's architecture, once; "LectureMode" is enabled unless named.
void DarodEndpointSetProductInfo(DarodEndpoint& endpoint, DarodProductInfo info);
DarodProductInfo DarodEndpointGetProductInfo(DarodEndpoint& endpoint);

DarodUserSettings DarodEndpointGetUserSettings(DarodEndpoint& endpoint);

/// What stands for a bit rate that is not set.
inline constexpr std::uint32_t kDarodNoBitRateLimit = 0xFFFFFFFF;
void DarodEndpointSetMaxSendBitRate(DarodEndpoint& endpoint, std::uint32_t bitRate);
void DarodEndpointSetMaxReceiveBitRate(DarodEndpoint& endpoint, std::uint32_t bitRate);
std::uint32_t DarodEndpointGetMaxSendBitRate(DarodEndpoint& endpoint);
std::uint32_t DarodEndpointGetMaxReceiveBitRate(DarodEndpoint& endpoint);

/// Those that are up and not link-local. The loopback interface is among them only for a server on this machine.
std::vector<ZarNetworkInterface> DarodEndpointGetMediaNetworkInterfaces_(
    bool serverIsLoopback, std::vector<ZarNetworkInterface> interfaces = ZarNetworkInterfaceGetInterfaces());

// ---- statistics

enum class DarodConnectMark { ConnectStart, LoginDone, RoomEntered, MediaRouteAcquired, MediaEnabled };
/// The start forgets the later marks.
void DarodEndpointMark(DarodEndpoint& endpoint, DarodConnectMark mark,
                       std::chrono::system_clock::time_point time = std::chrono::system_clock::now());

DarodEndpointStats DarodEndpointCollectStats_(DarodEndpoint& endpoint);
std::string DarodEndpointGetStatsJson(DarodEndpoint& endpoint);

// ---- Called by tests alone ----

/// It rests until it is started (devices/cameraeffect.h), and stops with the endpoint.
std::shared_ptr<DarodCameraEffect> DarodEndpointGetCameraEffect(const DarodEndpoint& endpoint);

/// Ends the looking for such devices, and selects no camera, microphone or speaker.
template <class Device>
void DarodEndpointUnregisterEventListener(DarodEndpoint& endpoint);

using DarodRemoteMicrophoneEnergyListener =
    std::function<void(const std::shared_ptr<DarodRemoteMicrophone>& microphone,
                       const std::shared_ptr<DarodParticipant>& participant, std::int32_t energy)>;
/// An empty listener unregisters.
void DarodEndpointRegisterRemoteMicrophoneEnergyListener(DarodEndpoint& endpoint,
                                                         DarodRemoteMicrophoneEnergyListener listener);

/// It is shared in every room and call until it is removed.
bool DarodEndpointAddVirtualWindowShare(DarodEndpoint& endpoint, const std::shared_ptr<DarodVirtualWindowShare>& share);
bool DarodEndpointRemoveVirtualWindowShare(DarodEndpoint& endpoint,
                                           const std::shared_ptr<DarodVirtualWindowShare>& share);

void DarodEndpointSetPreviews(DarodEndpoint& endpoint, const DarodPreviews& previews);

/// In the background the view shows nothing, and the contacts aren't polled.
enum class DarodEndpointMode { Default, Foreground, Background };
void DarodEndpointSetMode(DarodEndpoint& endpoint, DarodEndpointMode mode);
DarodEndpointMode DarodEndpointGetMode(DarodEndpoint& endpoint);

/// Changes the settings of every view's renderer that is made from now on.
void DarodEndpointSetRendererDefaults(DarodEndpoint& endpoint, std::function<void(DarodRendererSettings&)> change);

/// Says that the application shows the camera in a view of this many pixels. False for one that isn't there.
bool DarodEndpointAssignCameraToView(DarodEndpoint& endpoint, const std::shared_ptr<DarodRemoteCamera>& camera,
                                     std::uint64_t windowSize);

/// False when there is one already, or the file can't be opened. It always takes ICE's lines.
bool DarodEndpointEnableFileLogger(DarodEndpoint& endpoint, const std::string& fileName, const std::string& filter);

/// For a user who is signed in, too. Rooms that have their media keep their connections.
void DarodEndpointSetUserSettings(DarodEndpoint& endpoint, DarodUserSettings settings);

/// The default camera is the newest one that can be used.
bool DarodEndpointSelectDefaultCamera(DarodEndpoint& endpoint);

// Null selects none; a device that has gone is refused.

/// Monitored, the user hears it on the speaker until the meeting begins.
bool DarodEndpointLocalMicrophoneSelectAdvanced(DarodEndpoint& endpoint,
                                                const std::shared_ptr<DarodLocalMicrophone>& microphone,
                                                bool isMonitored);

/// Sends it as a share. A device has one use: it stops being the selected camera or microphone, and the other way
/// round.
bool DarodEndpointSelectVideoContentShare(DarodEndpoint& endpoint, const std::shared_ptr<DarodLocalCamera>& camera);
bool DarodEndpointSelectAudioContentShare(DarodEndpoint& endpoint,
                                          const std::shared_ptr<DarodLocalMicrophone>& microphone);

/// It takes the place of the camera, and has its privacy.
bool DarodEndpointSelectVirtualCamera(DarodEndpoint& endpoint, const std::shared_ptr<DarodVirtualVideoSource>& source);

/// It takes the place of the microphone, and has its privacy. Until the meeting begins the user hears it on the
/// speaker.
bool DarodEndpointSwitchToVirtualMicrophoneSimple_(DarodEndpoint& endpoint,
                                                   const std::shared_ptr<DarodVirtualAudioSource>& source);
