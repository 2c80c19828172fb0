// A participant's camera or shared window. It gives its pictures to the renderers that it has been added to, and asks
// the sender for what those need. device.h adds it to renderers; zar/deriduzuviz/participants.h has its id and name.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>

#include "zar/deriduzuviz/devices/cameracontrol.h"
#include "zar/deriduzuviz/participants/localrenderer.h"
#include "zar/deriduzuviz/participants/participant.h"

/// What both kinds are.
struct DarodRemoteVideo;
DarodRemoteVideo& DarodRemoteVideoOf(DarodRemoteCamera& camera);
DarodRemoteVideo& DarodRemoteVideoOf(DarodRemoteWindowShare& share);

/// What a participant's device is made of.
struct DarodRemoteDeviceSetup {
  std::shared_ptr<ZarRemoteSource> source;
  std::weak_ptr<DarodParticipant> participant;
  std::weak_ptr<DarodRoomOrCall> owner;
  std::shared_ptr<ovra5::Clock> clock;
};

std::shared_ptr<DarodRemoteCamera> DarodRemoteCameraConstruct(DarodRemoteDeviceSetup setup);
std::shared_ptr<DarodRemoteWindowShare> DarodRemoteWindowShareConstruct(DarodRemoteDeviceSetup setup);

/// "Participant (Camera)".
std::string DarodRemoteVideoGetLabel(const DarodRemoteVideo& video);

/// A renderer that has it already keeps its mode. False once it is disabled, and when the renderer refuses.
bool DarodRemoteVideoAddToLocalRenderer(DarodRemoteVideo& video, const std::shared_ptr<DarodLocalRenderer>& renderer,
                                        bool isStatic);
void DarodRemoteVideoRemoveFromLocalRenderer(DarodRemoteVideo& video, const DarodLocalRenderer& renderer);
bool DarodRemoteVideoSetPositionInLocalRenderer(DarodRemoteVideo& video, const DarodLocalRenderer& renderer,
                                                std::uint32_t width, std::uint32_t height,
                                                std::chrono::nanoseconds frameInterval);

void DarodRemoteVideoAddFrame(DarodRemoteVideo& video, const ZarVideoFrame& frame);
void DarodRemoteVideoUpdateDebugShowParams(DarodRemoteVideo& video, const DarodShowParams& params);

/// For good: it leaves its renderers, is asked for no more and lets go of its source. True the first time.
bool DarodRemoteVideoDisable(DarodRemoteVideo& video);

/// Nothing when it is disabled, or has had no frame in the last 100 seconds.
std::optional<DarodRemoteVideoSourceStats> DarodRemoteVideoGetStats(const DarodRemoteVideo& video);

// ---- only a camera

DarodShowMode DarodRemoteCameraGetShowMode(const DarodRemoteCamera& camera);

bool DarodRemoteCameraIsControllable(const DarodRemoteCamera& camera);
DarodCameraControlCapabilities DarodRemoteCameraGetControlCapabilities(const DarodRemoteCamera& camera);
/// True when they differ from before.
bool DarodRemoteCameraSetControlCapabilities_(DarodRemoteCamera& camera, const ZarCameraControlCapabilities& described);
/// Whether its renderers offer controls while it can be steered.
void DarodRemoteCameraShowCameraControl(DarodRemoteCamera& camera, bool show);

/// When a frame was to be presented, by the wall clock, and when it came.
struct DarodFrameArrival {
  std::optional<std::chrono::system_clock::time_point> timestamp{};
  ovra5::Clock::Time arrival{};
};

void DarodRemoteCameraSetStreamDelay(DarodRemoteCamera& camera, DarodDelayWindow window);
/// Does nothing while either timestamp is unknown.
void DarodRemoteCameraSetMicrophoneDeltaStats(DarodRemoteCamera& camera, const DarodFrameArrival& audio);

// ---- Called by tests alone ----

std::uint64_t DarodRemoteCameraGetShowPixelCount(const DarodRemoteCamera& camera);
