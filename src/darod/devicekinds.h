// What tells one kind of device from another: the stack's functions, the model, how failures are reported, and what the
// log calls it (`type` as part of a function's name, `noun` in a sentence). The managers are written once over these.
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
  static constexpr bool selectsFirstAdded = true, needsMeeting = false;
  static constexpr auto getId = DarodLocalCameraGetId;
  static constexpr auto select = VirezIzidiziraSelectLocalCamera;
  static constexpr auto listen = VirezIzidiziraRegisterLocalCameraFrameListener;
  static constexpr auto unlisten = VirezIzidiziraUnregisterLocalCameraFrameListener;
  static constexpr auto listenFailed = DeridUzuvizAsyncErrorType::LocalCameraFrameListenStartFailed;
  static constexpr auto unlistenFailed = DeridUzuvizAsyncErrorType::LocalCameraFrameListenStopFailed;
  static boost::shared_ptr<Model> model(const std::shared_ptr<Handle>& camera) {
    return boost::make_shared<Model>(getId(*camera), DarodLocalCameraGetName(*camera));
  }
};

struct MicrophoneKind {
  using Handle = DarodLocalMicrophone;
  using Model = LocalMicrophone;
  static constexpr const char* type = "LocalMicrophone";
  static constexpr bool selectsFirstAdded = true;
  static constexpr auto getId = DarodLocalMicrophoneGetId;
  static constexpr auto select = VirezIzidiziraSelectLocalMicrophone;
  static boost::shared_ptr<Model> model(const std::shared_ptr<Handle>& microphone) {
    return boost::make_shared<Model>(getId(*microphone), DarodLocalMicrophoneGetName(*microphone));
  }
};

struct SpeakerKind {
  using Handle = DarodLocalSpeaker;
  using Model = LocalSpeaker;
  static constexpr const char* type = "LocalSpeaker";
  static constexpr bool selectsFirstAdded = true;
  static constexpr auto getId = DarodLocalSpeakerGetId;
  static constexpr auto select = VirezIzidiziraSelectLocalSpeaker;
  static boost::shared_ptr<Model> model(const std::shared_ptr<Handle>& speaker) {
    return boost::make_shared<Model>(getId(*speaker), DarodLocalSpeakerGetName(*speaker));
  }
};

/// Shared screens are captured at most twelve times a second.
inline constexpr std::chrono::nanoseconds kShareInterval{83333333};

struct MonitorKind {
  using Handle = DarodLocalMonitor;
  using Model = LocalMonitor;
  using Frame = TemporaryLocalVideoFrame;
  static constexpr const char *type = "LocalMonitor", *noun = "local monitor";
  static constexpr bool selectsFirstAdded = false, needsMeeting = false;
  static constexpr auto getId = DarodLocalMonitorGetId;
  static bool select(VirezIzidizira& connector, const std::shared_ptr<Handle>& monitor) {
    if (monitor) DarodLocalMonitorSetFrameInterval(*monitor, kShareInterval);
    return VirezIzidiziraSelectLocalMonitorAdvanced(connector, monitor);
  }
  static constexpr auto listen = VirezIzidiziraRegisterLocalMonitorFrameListener;
  static constexpr auto unlisten = VirezIzidiziraUnregisterLocalMonitorFrameListener;
  static constexpr auto listenFailed = DeridUzuvizAsyncErrorType::LocalMonitorFrameListenStartFailed;
  static constexpr auto unlistenFailed = DeridUzuvizAsyncErrorType::LocalMonitorFrameListenStopFailed;
  static boost::shared_ptr<Model> model(const std::shared_ptr<Handle>& monitor) {
    return boost::make_shared<Model>(getId(*monitor), DarodLocalMonitorGetName(*monitor), monitor);
  }
};

struct WindowShareKind {
  using Handle = DarodLocalWindowShare;
  using Model = LocalWindowShare;
  using Frame = TemporaryLocalVideoFrame;
  static constexpr const char *type = "LocalWindowShare", *noun = "local window share";
  static constexpr bool selectsFirstAdded = false, needsMeeting = false;
  static constexpr auto getId = DarodLocalWindowShareGetId;
  static bool select(VirezIzidizira& connector, const std::shared_ptr<Handle>& window) {
    if (window) DarodLocalWindowShareSetFrameInterval(*window, kShareInterval);
    return VirezIzidiziraSelectLocalWindowShareAdvanced(connector, window);
  }
  static constexpr auto listen = VirezIzidiziraRegisterLocalWindowShareFrameListener;
  static constexpr auto unlisten = VirezIzidiziraUnregisterLocalWindowShareFrameListener;
  static constexpr auto listenFailed = DeridUzuvizAsyncErrorType::LocalWindowShareFrameListenStartFailed;
  static constexpr auto unlistenFailed = DeridUzuvizAsyncErrorType::LocalWindowShareFrameListenStopFailed;
  static boost::shared_ptr<Model> model(const std::shared_ptr<Handle>& window) {
    return boost::make_shared<Model>(window);
  }
};

struct VirtualWindowShareKind {
  using Handle = DarodVirtualVideoSource;
  using Model = VirtualWindowShare;
  static constexpr bool selectsFirstAdded = false;
  static constexpr auto getId = DarodVirtualVideoSourceGetId;
  static constexpr auto select = VirezIzidiziraSelectVirtualSourceWindowShare;
  static boost::shared_ptr<Model> model(const std::shared_ptr<Handle>& source) {
    return boost::make_shared<Model>(getId(*source), DarodVirtualVideoSourceGetName(*source));
  }
};

struct RemoteCameraKind {
  using Handle = DarodRemoteCamera;
  using Model = RemoteCamera;
  using Frame = TemporaryRemoteVideoFrame;
  static constexpr const char *type = "RemoteCamera", *noun = "remote camera";
  static constexpr bool needsMeeting = true;
  static constexpr auto getId = DarodRemoteCameraGetId;
  static constexpr auto getName = DarodRemoteCameraGetName;
  static constexpr auto listen = VirezIzidiziraRegisterRemoteCameraFrameListener;
  static constexpr auto unlisten = VirezIzidiziraUnregisterRemoteCameraFrameListener;
  static constexpr auto listenFailed = DeridUzuvizAsyncErrorType::RemoteCameraFrameListenStartFailed;
  static constexpr auto unlistenFailed = DeridUzuvizAsyncErrorType::RemoteCameraFrameListenStopFailed;
};

struct RemoteWindowShareKind {
  using Handle = DarodRemoteWindowShare;
  using Model = RemoteWindowShare;
  using Frame = TemporaryRemoteVideoFrame;
  static constexpr const char *type = "RemoteWindowShare", *noun = "remote window share";
  static constexpr bool needsMeeting = true;
  static constexpr auto getId = DarodRemoteWindowShareGetId;
  static constexpr auto getName = DarodRemoteWindowShareGetName;
  static constexpr auto listen = VirezIzidiziraRegisterRemoteWindowShareFrameListener;
  static constexpr auto unlisten = VirezIzidiziraUnregisterRemoteWindowShareFrameListener;
  static constexpr auto listenFailed = DeridUzuvizAsyncErrorType::RemoteWindowShareFrameListenStartFailed;
  static constexpr auto unlistenFailed = DeridUzuvizAsyncErrorType::RemoteWindowShareFrameListenStopFailed;
};

}  // namespace ovra5::core::conference
