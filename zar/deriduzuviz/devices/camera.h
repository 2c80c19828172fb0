// A camera of this computer. zar/deriduzuviz/localdevices.h and videosource.h have its other operations.
//
// It reports Started, Stopped and ConfigureError, and Error when a capture breaks off.
#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <vector>

#include "platform/camera/videocapturer.h"
#include "zar/deriduzuviz/devices/videosource.h"

/// Asks the host for its clock and the best capture format.
std::shared_ptr<DarodLocalCamera> DarodLocalCameraConstruct(const std::shared_ptr<DarodDeviceHost>& host,
                                                            std::shared_ptr<ZarVideoCapturer> capturer);

/// False once it is disabled.
bool DarodLocalCameraIsVideoCapturer(const DarodLocalCamera& camera, const ZarVideoCapturer& capturer);
/// "Preview" until it is set. A camera that is sent as a share goes by its stream's label.
std::string DarodLocalCameraGetPreviewLabel(const DarodLocalCamera& camera);
ZarCameraPosition DarodLocalCameraGetPosition(const DarodLocalCamera& camera);

/// A suspended camera doesn't capture. Setting it asks for a reconfiguration.
void DarodLocalCameraSetSuspended(DarodLocalCamera& camera, bool suspended);
/// Streams that it makes from now on are shares, with low latency.
void DarodLocalCameraSetVideoContentShare(DarodLocalCamera& camera, bool isContent);

/// Disable and enable its stream in a renderer that has been paused or resumed.
bool DarodLocalCameraPauseRemoteRenderer(DarodLocalCamera& camera, const DarodRemoteVideoSink& renderer);
bool DarodLocalCameraResumeRemoteRenderer(DarodLocalCamera& camera, const DarodRemoteVideoSink& renderer);

// ---- pan, tilt and zoom

/// What the device itself can do.
DarodCameraControlCapabilities DarodLocalCameraGetControlCapabilities(const DarodLocalCamera& camera);
bool DarodLocalCameraSetNudgeTimes(DarodLocalCamera& camera, std::chrono::nanoseconds pan,
                                   std::chrono::nanoseconds tilt, std::chrono::nanoseconds zoom);
bool DarodLocalCameraShowCameraControl(DarodLocalCamera& camera, bool show);
/// Lets a camera that can't move crop its pictures instead.
void DarodLocalCameraSetControlDigital(DarodLocalCamera& camera, bool enable);
bool DarodLocalCameraAllowRemoteCameraControl(DarodLocalCamera& camera, bool allow);

/// True when the commands' `source` names this camera and the far end may steer it. `sender` is for the log: a display
/// name, else a user's id, else empty.
bool DarodLocalCameraControlProcessRemoteFecc_(DarodLocalCamera& camera, const ZarXmppFeccCommands& commands,
                                               const std::string& sender);

// ---- Called by tests alone ----

/// One size that a camera can capture.
struct DarodVideoCapability {
  struct Range {
    std::chrono::nanoseconds begin{}, end{};  ///< the longest frame interval, and the shortest
    std::chrono::nanoseconds step{};
    std::vector<DarodMediaFormat> formats{};
  };
  std::uint32_t width = 0, height = 0;
  std::vector<Range> ranges{};
};
std::vector<DarodVideoCapability> DarodLocalCameraGetVideoCapabilities(const DarodLocalCamera& camera);

void DarodLocalCameraSetPreviewLabel(DarodLocalCamera& camera, const std::string& label);
void DarodLocalCameraSetPreviewStreamLabel(DarodLocalCamera& camera, const std::string& label);

bool DarodLocalCameraIsSuspended(const DarodLocalCamera& camera);

/// These two are for the streams that it has, and those to come.
bool DarodLocalCameraSetResourceConstraints(DarodLocalCamera& camera, const ZarVideoSourceConstraints& constraints);
void DarodLocalCameraSetTargetBitRate(DarodLocalCamera& camera, std::uint32_t bitsPerSecond);
