// The one interface through which the engine uses the conferencing stack.
//
// Streams work in every state, also before `start` and after `stop`; those marked "current" give a new subscriber the
// present value first. Only frames complete: when their source is no longer watched, or gone. Whoever wants those that
// come later asks for the stream again. Commands return false when the adapter isn't running or the request was
// refused; a refused selection or mute also appears on `rxAsyncError`. What is selected is what the stack reports
// afterwards on the "selected" stream. Local devices are named by id, remote devices by their participant's key.
//
// Watching is a flag, not a count. Frame rate and resolution say how a watched source is to be delivered; 0 leaves them
// to the source. Frames come on the stack's threads and are valid only during the call.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <string>

#include <boost/shared_ptr.hpp>

#include "base/rxcpp/rx.hpp"
#include "src/darod/connection.h"
#include "src/darod/devices.h"
#include "src/darod/videoframe.h"

struct KtDarodStatisticsInfo;

namespace ovra5::core::conference {

class IRxDeridUzuviz {
 public:
  template <class T>
  using Stream = rxcpp::observable<boost::shared_ptr<T>>;
  using LocalFrames = rxcpp::observable<TemporaryLocalVideoFrame>;
  using RemoteFrames = rxcpp::observable<TemporaryRemoteVideoFrame>;
  using Participants = std::list<boost::shared_ptr<Participant>>;

  virtual ~IRxDeridUzuviz() = default;

  // ---- connection
  /// True when the stack has begun to connect. The outcome comes on the four streams below.
  virtual bool conferenceConnect(const DarodConferenceConnectParams& params) = 0;
  /// Leaves the meeting. A join that is under way is called off, and those streams say nothing more of it.
  virtual void conferenceDisconnect() = 0;
  virtual rxcpp::observable<std::shared_ptr<DarodIOConnectedResult>> rxConnected() = 0;
  virtual rxcpp::observable<std::shared_ptr<DarodIOConnectedResult>> rxConnectedByLobbyConnect() = 0;
  virtual rxcpp::observable<std::shared_ptr<DarodIOConnectFailedResult>> rxConnectFailed() = 0;
  virtual rxcpp::observable<std::shared_ptr<DarodIODisconnectResult>> rxDisconnected() = 0;
  // Taken only between connections, and used from the next one on.
  virtual bool changeWebProxyTransportEnable(bool enable) = 0;
  virtual void changeWebProxyAddress(const std::string& address, std::uint32_t port, const std::string& userName,
                                     const std::string& password) = 0;
  virtual bool changeTcpTransportEnable(bool enable) = 0;
  virtual bool changeUdpTransportEnable(bool enable) = 0;

  // ---- participants
  virtual Stream<Participant> rxLocalParticipantJoined() = 0;
  virtual Stream<Participant> rxRemoteParticipantJoined() = 0;
  virtual Stream<Participant> rxRemoteParticipantLeft() = 0;
  virtual rxcpp::observable<Participants> rxDynamicParticipants() = 0;  ///< current
  virtual boost::shared_ptr<Participant> getRemoteParticipant(const std::string& key) = 0;

  // ---- local camera
  virtual Stream<LocalCamera> rxLocalCameraAdded() = 0;
  virtual Stream<LocalCamera> rxLocalCameraRemoved() = 0;
  virtual Stream<LocalCamera> rxLocalCameraSelected() = 0;  ///< current, empty when none
  virtual bool changeIsLocalCameraMuted(bool isMuted) = 0;
  virtual bool selectLocalCamera(const std::string& id) = 0;
  virtual bool selectDefaultLocalCamera() = 0;
  virtual bool unselectLocalCamera() = 0;
  virtual void watchLocalCamera() = 0;
  virtual void unwatchLocalCamera() = 0;
  virtual bool changeLocalCameraFrameRate(std::uint32_t frameRate) = 0;
  virtual bool changeLocalCameraFrameResolution(std::uint32_t width, std::uint32_t height) = 0;
  /// The most that the camera is captured with, for the meeting as well as for those who watch here.
  virtual bool changeLocalCameraVideoQuality(std::uint32_t width, std::uint32_t height, std::uint32_t frameRate) = 0;
  virtual LocalFrames rxLocalCameraFrame() = 0;

  // ---- local microphone
  virtual Stream<LocalMicrophone> rxLocalMicrophoneAdded() = 0;
  virtual Stream<LocalMicrophone> rxLocalMicrophoneRemoved() = 0;
  virtual Stream<LocalMicrophone> rxLocalMicrophoneSelected() = 0;  ///< current
  virtual bool changeIsLocalMicrophoneMuted(bool isMuted) = 0;
  virtual bool selectLocalMicrophone(const std::string& id) = 0;
  virtual bool selectDefaultLocalMicrophone() = 0;
  virtual bool unselectLocalMicrophone() = 0;
  virtual bool changeIsLocalMicrophoneAudioEnergyEnabled(bool isEnabled) = 0;
  virtual rxcpp::observable<LocalMicrophoneAudioEnergy> rxLocalMicrophoneAudioEnergy() = 0;
  virtual bool getLocalMicrophoneVolume(const std::string& id, std::uint32_t& volumePercent) = 0;
  virtual bool setLocalMicrophoneVolume(const std::string& id, std::uint32_t volumePercent) = 0;
  virtual bool getMicrophoneVoiceProcessing(const std::string& id, bool& isEnabled) = 0;
  virtual bool setMicrophoneVoiceProcessing(const std::string& id, bool isEnabled, int mode) = 0;

  // ---- local speaker
  virtual Stream<LocalSpeaker> rxLocalSpeakerAdded() = 0;
  virtual Stream<LocalSpeaker> rxLocalSpeakerRemoved() = 0;
  virtual Stream<LocalSpeaker> rxLocalSpeakerSelected() = 0;  ///< current
  virtual bool changeIsLocalSpeakerMuted(bool isMuted) = 0;
  virtual bool selectLocalSpeaker(const std::string& id) = 0;
  virtual bool selectDefaultLocalSpeaker() = 0;
  virtual bool unselectLocalSpeaker() = 0;
  virtual bool changeAecEnable(bool enable) = 0;
  virtual bool changeAgcEnable(bool enable) = 0;

  // ---- monitors and windows shared from here
  virtual Stream<LocalMonitor> rxLocalMonitorAdded() = 0;
  virtual Stream<LocalMonitor> rxLocalMonitorRemoved() = 0;
  virtual Stream<LocalMonitor> rxLocalMonitorSelected() = 0;  ///< current
  virtual Stream<LocalMonitor> rxLocalMonitorStarted() = 0;   ///< its capture begins; again when its size has changed
  virtual bool selectLocalMonitor(const std::string& id) = 0;
  virtual bool unselectLocalMonitor() = 0;
  virtual void watchLocalMonitor() = 0;
  virtual void unwatchLocalMonitor() = 0;
  virtual bool changeLocalMonitorFrameRate(std::uint32_t frameRate) = 0;
  virtual bool changeLocalMonitorFrameResolution(std::uint32_t width, std::uint32_t height) = 0;
  virtual LocalFrames rxLocalMonitorFrame() = 0;

  virtual Stream<LocalWindowShare> rxLocalWindowShareAdded() = 0;
  virtual Stream<LocalWindowShare> rxLocalWindowShareRemoved() = 0;
  virtual Stream<LocalWindowShare> rxLocalWindowShareSelected() = 0;  ///< current
  virtual bool selectLocalWindowShare(const std::string& id) = 0;
  virtual bool unselectLocalWindowShare() = 0;
  virtual void watchLocalWindowShare() = 0;
  virtual void unwatchLocalWindowShare() = 0;
  virtual bool changeLocalWindowShareFrameRate(std::uint32_t frameRate) = 0;
  virtual bool changeLocalWindowShareFrameResolution(std::uint32_t width, std::uint32_t height) = 0;
  virtual LocalFrames rxLocalWindowShareFrame() = 0;

  // ---- remote cameras and shares
  virtual Stream<RemoteCamera> rxRemoteCameraAdded() = 0;
  virtual Stream<RemoteCamera> rxRemoteCameraRemoved() = 0;
  virtual void watchRemoteCamera(const std::string& participantKey) = 0;
  virtual void unwatchRemoteCamera(const std::string& participantKey) = 0;
  virtual bool changeRemoteCameraFrameRate(const std::string& participantKey, std::uint32_t frameRate) = 0;
  virtual bool changeRemoteCameraFrameResolution(const std::string& participantKey, std::uint32_t width,
                                                 std::uint32_t height) = 0;
  virtual RemoteFrames rxRemoteCameraFrame(const std::string& participantKey) = 0;

  virtual Stream<RemoteWindowShare> rxRemoteWindowShareAdded() = 0;
  virtual Stream<RemoteWindowShare> rxRemoteWindowShareRemoved() = 0;
  virtual void watchRemoteWindowShare(const std::string& participantKey) = 0;
  virtual void unwatchRemoteWindowShare(const std::string& participantKey) = 0;
  virtual bool changeRemoteWindowShareFrameRate(const std::string& participantKey, std::uint32_t frameRate) = 0;
  virtual bool changeRemoteWindowShareFrameResolution(const std::string& participantKey, std::uint32_t width,
                                                      std::uint32_t height) = 0;
  virtual RemoteFrames rxRemoteWindowShareFrame(const std::string& participantKey) = 0;

  // ---- statistics and bit rates; a kilobit has 1024 bits
  virtual bool readStatisticsInformation(KtDarodStatisticsInfo& statistics) = 0;
  virtual bool changeMaxSendBitRateKbps(std::int32_t maxBitRate) = 0;
  virtual bool getMaxSendBitRateKbps(std::uint32_t& kbps) = 0;
  virtual bool changeMaxReceiveBitRateKbps(std::int32_t maxBitRate) = 0;
  virtual bool getMaxReceiveBitRateKbps(std::uint32_t& kbps) = 0;

  // ---- window shares fed by the application
  virtual Stream<VirtualWindowShare> rxVirtualWindowShareAdded() = 0;
  virtual Stream<VirtualWindowShare> rxVirtualWindowShareRemoved() = 0;
  virtual Stream<VirtualWindowShare> rxVirtualWindowShareSelected() = 0;  ///< current
  virtual bool createVirtualWindowShare(const std::string& id, const std::string& name) = 0;
  virtual bool destroyVirtualWindowShare(const std::string& id) = 0;
  virtual bool selectVirtualWindowShare(const std::string& id) = 0;
  virtual bool unselectVirtualWindowShare() = 0;
  /// Copies the picture. False unless that share is being sent and `size` bytes hold width x height pixels.
  virtual bool putVirtualWindowShareImageWithBgra(const std::string& id, const void* bgra, std::uint32_t size,
                                                  std::uint32_t width, std::uint32_t height) = 0;

  virtual rxcpp::observable<DeridUzuvizAsyncErrorType> rxAsyncError() = 0;
};

}  // namespace ovra5::core::conference
