// What passes between the adapter and its users around a connection, and what can go wrong with devices.
#pragma once

#include <cstdint>
#include <string>

#include "ktlite/audioenergy.h"

namespace ovra5::core::conference {

/// Which of the stack's ways of signing in and naming the room is taken.
enum class DarodConferenceConnectType : std::int32_t {
  Connect,
  AsGuest,
  WithId,
  WithKey,
  WithTokenAndId,
  WithTokenAndKey,
};

/// Every type needs `host` and the texts for its way of signing in and naming the room; `roomPin` may stay empty.
struct DarodConferenceConnectParams {
  bool isLobbyConnect = false;  ///< report success on the connected-by-lobby stream
  DarodConferenceConnectType connectType = DarodConferenceConnectType::Connect;
  std::string host;
  std::string token;
  std::string displayName;
  std::string userName;
  std::string password;
  std::string roomId;
  std::string roomKey;
  std::string resourceId;
  std::string roomPin;
};

/// Results carry the stack's reason when it is 0 to 6, else 999.
template <class Tag>
class DarodIOResult {
 public:
  explicit DarodIOResult(int code = 0) : code_(code) {}
  virtual ~DarodIOResult() = default;
  int getCode() const { return code_; }

 private:
  int code_;
};
using DarodIOConnectedResult = DarodIOResult<struct ConnectedTag>;
using DarodIOConnectFailedResult = DarodIOResult<struct ConnectFailedTag>;
using DarodIODisconnectResult = DarodIOResult<struct DisconnectedTag>;

/// The values reach the application and must not change.
enum class DeridUzuvizAsyncErrorType : std::int32_t {
  LocalCameraMuteFailed,
  LocalCameraUnmuteFailed,
  LocalMicrophoneMuteFailed,
  LocalMicrophoneUnmuteFailed,
  LocalSpeakerMuteFailed,
  LocalSpeakerUnmuteFailed,
  LocalCameraSelectFailed,
  LocalMicrophoneSelectFailed,
  LocalSpeakerSelectFailed,
  LocalMonitorSelectFailed,
  LocalWindowShareSelectFailed,
  VirtualWindowShareSelectFailed,
  LocalCameraFrameListenStartFailed,
  LocalCameraFrameListenStopFailed,
  LocalMonitorFrameListenStartFailed,
  LocalMonitorFrameListenStopFailed,
  LocalWindowShareFrameListenStartFailed,
  LocalWindowShareFrameListenStopFailed,
  RemoteCameraFrameListenStartFailed,
  RemoteCameraFrameListenStopFailed,
  RemoteWindowShareFrameListenStartFailed,
  RemoteWindowShareFrameListenStopFailed,
};

}  // namespace ovra5::core::conference
