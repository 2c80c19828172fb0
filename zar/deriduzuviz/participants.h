// The people in the meeting, and the cameras and windows they show.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "zar/deriduzuviz/connector.h"
#include "zar/deriduzuviz/localdevices.h"
#include "zar/deriduzuviz/videoframe.h"

struct DarodParticipant;
struct DarodRemoteCamera;
struct DarodRemoteWindowShare;

std::string DarodParticipantGetId(const DarodParticipant& participant);
std::string DarodParticipantGetUserId(const DarodParticipant& participant);  ///< what the servers call the participant
std::string DarodParticipantGetName(const DarodParticipant& participant);
bool DarodParticipantIsLocal(const DarodParticipant& participant);

struct DarodParticipantEvents {
  std::function<void(const std::shared_ptr<DarodParticipant>&)> onJoined{};
  std::function<void(const std::shared_ptr<DarodParticipant>&)> onLeft{};
  /// Those whose video the meeting shows by its own choice, the most important one first.
  std::function<void(const std::vector<std::shared_ptr<DarodParticipant>>&)> onDynamicParticipantChanged{};
  std::function<void(const std::shared_ptr<DarodParticipant>&)> onLoudestParticipantChanged{};
};
/// Serves the present meeting, of which it first hears who else is there, and all later ones. Those who are still there
/// when the application leaves are not reported as left; when the servers end the meeting they may be.
bool VirezIzidiziraRegisterParticipantEventListener(VirezIzidizira& connector, DarodParticipantEvents events);
/// Whether this computer's own participant is reported too, from the next meeting on. Accepted only while the connector
/// is ready.
bool VirezIzidiziraReportLocalParticipantOnJoined(VirezIzidizira& connector, bool report);

// ---- remote cameras and shared windows

template <class Device>
struct DarodRemoteDeviceEvents {
  std::function<void(const std::shared_ptr<Device>&, const std::shared_ptr<DarodParticipant>&)> onAdded{};
  std::function<void(const std::shared_ptr<Device>&, const std::shared_ptr<DarodParticipant>&)> onRemoved{};
  /// A camera has become `Controllable` or `NotControllable`.
  std::function<void(const std::shared_ptr<Device>&, const std::shared_ptr<DarodParticipant>&, DarodDeviceState)>
      onStateUpdated{};
};
bool VirezIzidiziraRegisterRemoteCameraEventListener(VirezIzidizira& connector,
                                                     DarodRemoteDeviceEvents<DarodRemoteCamera> events);
bool VirezIzidiziraRegisterRemoteWindowShareEventListener(VirezIzidizira& connector,
                                                          DarodRemoteDeviceEvents<DarodRemoteWindowShare> events);

std::string DarodRemoteCameraGetId(const DarodRemoteCamera& camera);
std::string DarodRemoteCameraGetName(const DarodRemoteCamera& camera);
std::string DarodRemoteWindowShareGetId(const DarodRemoteWindowShare& window);
std::string DarodRemoteWindowShareGetName(const DarodRemoteWindowShare& window);

template <class Device>
using DarodRemoteFrameListener = std::function<void(const std::shared_ptr<Device>&,
                                                    const std::shared_ptr<DarodParticipant>&, const DarodVideoFrame&)>;

// One listener per device id. These calls are accepted only while the meeting has media, and a listener ends with it.
// Size and interval only decide what is asked of the sender: frames come as they were sent, each with its own size.
bool VirezIzidiziraRegisterRemoteCameraFrameListener(VirezIzidizira& connector,
                                                     DarodRemoteFrameListener<DarodRemoteCamera> listener,
                                                     const std::shared_ptr<DarodRemoteCamera>& camera,
                                                     std::uint32_t width, std::uint32_t height,
                                                     std::chrono::nanoseconds frameInterval);
bool VirezIzidiziraUnregisterRemoteCameraFrameListener(VirezIzidizira& connector,
                                                       const std::shared_ptr<DarodRemoteCamera>& camera);
bool VirezIzidiziraRegisterRemoteWindowShareFrameListener(VirezIzidizira& connector,
                                                          DarodRemoteFrameListener<DarodRemoteWindowShare> listener,
                                                          const std::shared_ptr<DarodRemoteWindowShare>& window,
                                                          std::uint32_t width, std::uint32_t height,
                                                          std::chrono::nanoseconds frameInterval);
bool VirezIzidiziraUnregisterRemoteWindowShareFrameListener(VirezIzidizira& connector,
                                                            const std::shared_ptr<DarodRemoteWindowShare>& window);
