// What tells one kind of device from another: the stack's functions, the model, how failures are reported, and what the
// log calls it (`type` as part of a function's name, `noun` in a sentence). The managers are written once over these.
// With `selectsFirstAdded`, a device that comes while there is no other of its kind is selected at once.
#pragma once

#include <chrono>

#include <boost/make_shared.hpp>

#include "src/darod/connection.h"
#include "src/darod/devices.h"
#include "src/darod/videoframe.h"
#include "zar/deriduzuviz/localdevices.h"
#include "zar/deriduzuviz/participants.h"
#include "zar/deriduzuviz/virtualvideosource.h"

namespace ovra5::core::conference {

struct CameraKind {
  using Handle = DarodLocalCamera;
  using Model = LocalCamera;
  using Frame = TemporaryLocalVideoFrame;
  static constexpr const char *type = "LocalCamera", *noun = "local camera";
  static constexpr bool selectsFirstAdded = true, isRemote = false;
  static constexpr auto getDeviceId = DarodLocalCameraGetId;
  static constexpr auto selectDevice = VirezIzidiziraSelectLocalCamera;
  static constexpr auto registerFrameListener = VirezIzidiziraRegisterLocalCameraFrameListener;
  static constexpr auto unregisterFrameListener = VirezIzidiziraUnregisterLocalCameraFrameListener;
  static constexpr auto listenStartFailed = DeridUzuvizAsyncErrorType::LocalCameraFrameListenStartFailed;
  static constexpr auto listenStopFailed = DeridUzuvizAsyncErrorType::LocalCameraFrameListenStopFailed;
  static boost::shared_ptr<Model> createModel(const std::shared_ptr<Handle>& camera) {
    return boost::make_shared<Model>(getDeviceId(*camera), DarodLocalCameraGetName(*camera));
  }
};

struct MicrophoneKind {
  using Handle = DarodLocalMicrophone;
  using Model = LocalMicrophone;
  static constexpr const char* type = "LocalMicrophone";
  static constexpr bool selectsFirstAdded = true;
  static constexpr auto getDeviceId = DarodLocalMicrophoneGetId;
  static constexpr auto selectDevice = VirezIzidiziraSelectLocalMicrophone;
  static boost::shared_ptr<Model> createModel(const std::shared_ptr<Handle>& microphone) {
    return boost::make_shared<Model>(getDeviceId(*microphone), DarodLocalMicrophoneGetName(*microphone));
  }
};

struct SpeakerKind {
  using Handle = DarodLocalSpeaker;
  using Model = LocalSpeaker;
  static constexpr const char* type = "LocalSpeaker";
  static constexpr bool selectsFirstAdded = true;
  static constexpr auto getDeviceId = DarodLocalSpeakerGetId;
  static constexpr auto selectDevice = VirezIzidiziraSelectLocalSpeaker;
  static boost::shared_ptr<Model> createModel(const std::shared_ptr<Handle>& speaker) {
    return boost::make_shared<Model>(getDeviceId(*speaker), DarodLocalSpeakerGetName(*speaker));
  }
};

/// Shared screens are captured at most twelve times a second.
inline constexpr std::chrono::nanoseconds kShareInterval{83333333};

struct MonitorKind {
  using Handle = DarodLocalMonitor;
  using Model = LocalMonitor;
  using Frame = TemporaryLocalVideoFrame;
  static constexpr const char *type = "LocalMonitor", *noun = "local monitor";
  static constexpr bool selectsFirstAdded = false, isRemote = false;
  static constexpr auto getDeviceId = DarodLocalMonitorGetId;
  static bool selectDevice(VirezIzidizira& connector, const std::shared_ptr<Handle>& monitor) {
    if (monitor) DarodLocalMonitorSetFrameInterval(*monitor, kShareInterval);
    return VirezIzidiziraSelectLocalMonitorAdvanced(connector, monitor);
  }
  static constexpr auto registerFrameListener = VirezIzidiziraRegisterLocalMonitorFrameListener;
  static constexpr auto unregisterFrameListener = VirezIzidiziraUnregisterLocalMonitorFrameListener;
  static constexpr auto listenStartFailed = DeridUzuvizAsyncErrorType::LocalMonitorFrameListenStartFailed;
  static constexpr auto listenStopFailed = DeridUzuvizAsyncErrorType::LocalMonitorFrameListenStopFailed;
  static boost::shared_ptr<Model> createModel(const std::shared_ptr<Handle>& monitor) {
    return boost::make_shared<Model>(getDeviceId(*monitor), DarodLocalMonitorGetName(*monitor), monitor);
  }
};

struct WindowShareKind {
  using Handle = DarodLocalWindowShare;
  using Model = LocalWindowShare;
  using Frame = TemporaryLocalVideoFrame;
  static constexpr const char *type = "LocalWindowShare", *noun = "local window share";
  static constexpr bool selectsFirstAdded = false, isRemote = false;
  static constexpr auto getDeviceId = DarodLocalWindowShareGetId;
  static bool selectDevice(VirezIzidizira& connector, const std::shared_ptr<Handle>& window) {
    if (window) DarodLocalWindowShareSetFrameInterval(*window, kShareInterval);
    return VirezIzidiziraSelectLocalWindowShareAdvanced(connector, window);
  }
  static constexpr auto registerFrameListener = VirezIzidiziraRegisterLocalWindowShareFrameListener;
  static constexpr auto unregisterFrameListener = VirezIzidiziraUnregisterLocalWindowShareFrameListener;
  static constexpr auto listenStartFailed = DeridUzuvizAsyncErrorType::LocalWindowShareFrameListenStartFailed;
  static constexpr auto listenStopFailed = DeridUzuvizAsyncErrorType::LocalWindowShareFrameListenStopFailed;
  static boost::shared_ptr<Model> createModel(const std::shared_ptr<Handle>& window) {
    return boost::make_shared<Model>(window);
  }
};

struct VirtualWindowShareKind {
  using Handle = DarodVirtualVideoSource;
  using Model = VirtualWindowShare;
  static constexpr bool selectsFirstAdded = false;
  static constexpr auto getDeviceId = DarodVirtualVideoSourceGetId;
  static constexpr auto selectDevice = VirezIzidiziraSelectVirtualSourceWindowShare;
  static boost::shared_ptr<Model> createModel(const std::shared_ptr<Handle>& source) {
    return boost::make_shared<Model>(getDeviceId(*source), DarodVirtualVideoSourceGetName(*source));
  }
};

struct RemoteCameraKind {
  using Handle = DarodRemoteCamera;
  using Model = RemoteCamera;
  using Frame = TemporaryRemoteVideoFrame;
  static constexpr const char *type = "RemoteCamera", *noun = "remote camera";
  static constexpr bool isRemote = true;
  static constexpr auto getDeviceId = DarodRemoteCameraGetId;
  static constexpr auto getDeviceName = DarodRemoteCameraGetName;
  static constexpr auto registerFrameListener = VirezIzidiziraRegisterRemoteCameraFrameListener;
  static constexpr auto unregisterFrameListener = VirezIzidiziraUnregisterRemoteCameraFrameListener;
  static constexpr auto listenStartFailed = DeridUzuvizAsyncErrorType::RemoteCameraFrameListenStartFailed;
  static constexpr auto listenStopFailed = DeridUzuvizAsyncErrorType::RemoteCameraFrameListenStopFailed;
};

struct RemoteWindowShareKind {
  using Handle = DarodRemoteWindowShare;
  using Model = RemoteWindowShare;
  using Frame = TemporaryRemoteVideoFrame;
  static constexpr const char *type = "RemoteWindowShare", *noun = "remote window share";
  static constexpr bool isRemote = true;
  static constexpr auto getDeviceId = DarodRemoteWindowShareGetId;
  static constexpr auto getDeviceName = DarodRemoteWindowShareGetName;
  static constexpr auto registerFrameListener = VirezIzidiziraRegisterRemoteWindowShareFrameListener;
  static constexpr auto unregisterFrameListener = VirezIzidiziraUnregisterRemoteWindowShareFrameListener;
  static constexpr auto listenStartFailed = DeridUzuvizAsyncErrorType::RemoteWindowShareFrameListenStartFailed;
  static constexpr auto listenStopFailed = DeridUzuvizAsyncErrorType::RemoteWindowShareFrameListenStopFailed;
};

}  // namespace ovra5::core::conference
