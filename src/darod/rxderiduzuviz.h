// The engine's end of the conferencing stack.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>

#include "base/timer/timerservice.h"
#include "src/darod/connectmanager.h"
#include "src/darod/irxderiduzuviz.h"
#include "src/darod/localcameramanager.h"
#include "src/darod/participantmanager.h"
#include "src/darod/virtualwindowsharemanager.h"

namespace ovra5::core::conference {

/// Can be started and stopped again and again; subscriptions and wishes (what is watched, at which size, …) outlive
/// that.
class RxDeridUzuviz final : public IRxDeridUzuviz {
 public:
  /// Once per process, before any adapter starts and after the last one has stopped. `logFilter` says which of the
  /// stack's log records get into the engine's log.
  static bool initializeSdk(const std::string& logFilter);
  static void uninitializeSdk();

  /// Events are delivered on workers of `coordination`; `clock` paces the shares that the application feeds.
  explicit RxDeridUzuviz(const rxcpp::observe_on_one_worker& coordination,
                         std::shared_ptr<Clock> clock = TimerService::instance());
  ~RxDeridUzuviz() override;  ///< stops

  /// Afterwards camera, microphone and speaker are muted. False when it runs already or the stack can't be set up.
  bool start(unsigned remoteParticipantCount);

  /// Leaves the conference, if any. Afterwards nothing that the stack reports is heard any more. Waits, for at most two
  /// seconds, for subscribers that are being called (unless it is called from one of them), so hold no lock that these
  /// take.
  void stop();

  /// Current. False while an earlier connection, also one that was called off, is still being made or taken down: the
  /// stack then refuses connections and changes of their transport.
  rxcpp::observable<bool> rxIsFreeToConnect() const { return managers_->connections.isFreeToConnect.get_observable(); }
  bool conferenceConnect(const DarodConferenceConnectParams& params) override;
  void conferenceDisconnect() override;
  rxcpp::observable<std::shared_ptr<DarodIOConnectedResult>> rxConnected() override {
    return managers_->connections.connected.get_observable();
  }
  rxcpp::observable<std::shared_ptr<DarodIOConnectedResult>> rxConnectedByLobbyConnect() override {
    return managers_->connections.connectedByLobbyConnect.get_observable();
  }
  rxcpp::observable<std::shared_ptr<DarodIOConnectFailedResult>> rxConnectFailed() override {
    return managers_->connections.connectFailed.get_observable();
  }
  rxcpp::observable<std::shared_ptr<DarodIODisconnectResult>> rxDisconnected() override {
    return managers_->connections.disconnected.get_observable();
  }
  bool changeWebProxyTransportEnable(bool enable) override;
  void changeWebProxyAddress(const std::string& address, std::uint32_t port, const std::string& userName,
                             const std::string& password) override;
  bool changeTcpTransportEnable(bool enable) override;
  bool changeUdpTransportEnable(bool enable) override;

  Stream<Participant> rxLocalParticipantJoined() override {
    return managers_->participants.localJoined.get_observable();
  }
  Stream<Participant> rxRemoteParticipantJoined() override {
    return managers_->participants.remoteJoined.get_observable();
  }
  Stream<Participant> rxRemoteParticipantLeft() override { return managers_->participants.remoteLeft.get_observable(); }
  rxcpp::observable<Participants> rxDynamicParticipants() override {
    return managers_->participants.dynamicParticipants.get_observable();
  }
  boost::shared_ptr<Participant> getRemoteParticipant(const std::string& key) override {
    return managers_->participants.findRemoteParticipantWithKey(key);
  }

  Stream<LocalCamera> rxLocalCameraAdded() override { return managers_->cameras.added.get_observable(); }
  Stream<LocalCamera> rxLocalCameraRemoved() override { return managers_->cameras.removed.get_observable(); }
  Stream<LocalCamera> rxLocalCameraSelected() override { return managers_->cameras.rxSelected(); }
  bool changeIsLocalCameraMuted(bool isMuted) override;
  bool selectLocalCamera(const std::string& id) override;
  bool selectDefaultLocalCamera() override;
  bool unselectLocalCamera() override;
  void watchLocalCamera() override;
  void unwatchLocalCamera() override;
  bool changeLocalCameraFrameRate(std::uint32_t frameRate) override;
  bool changeLocalCameraFrameResolution(std::uint32_t width, std::uint32_t height) override;
  bool changeLocalCameraVideoQuality(std::uint32_t width, std::uint32_t height, std::uint32_t frameRate) override;
  LocalFrames rxLocalCameraFrame() override { return managers_->cameras.watch->frames.rxFrame(); }

  Stream<LocalMicrophone> rxLocalMicrophoneAdded() override { return managers_->microphones.added.get_observable(); }
  Stream<LocalMicrophone> rxLocalMicrophoneRemoved() override {
    return managers_->microphones.removed.get_observable();
  }
  Stream<LocalMicrophone> rxLocalMicrophoneSelected() override { return managers_->microphones.rxSelected(); }
  bool changeIsLocalMicrophoneMuted(bool isMuted) override;
  bool selectLocalMicrophone(const std::string& id) override;
  bool selectDefaultLocalMicrophone() override;
  bool unselectLocalMicrophone() override;
  bool changeIsLocalMicrophoneAudioEnergyEnabled(bool isEnabled) override;
  rxcpp::observable<LocalMicrophoneAudioEnergy> rxLocalMicrophoneAudioEnergy() override {
    return microphoneEnergy_.get_observable();
  }
  bool getLocalMicrophoneVolume(const std::string& id, std::uint32_t& volumePercent) override;
  bool setLocalMicrophoneVolume(const std::string& id, std::uint32_t volumePercent) override;
  bool getMicrophoneVoiceProcessing(const std::string& id, bool& isEnabled) override;
  bool setMicrophoneVoiceProcessing(const std::string& id, bool isEnabled, int mode) override;

  Stream<LocalSpeaker> rxLocalSpeakerAdded() override { return managers_->speakers.added.get_observable(); }
  Stream<LocalSpeaker> rxLocalSpeakerRemoved() override { return managers_->speakers.removed.get_observable(); }
  Stream<LocalSpeaker> rxLocalSpeakerSelected() override { return managers_->speakers.rxSelected(); }
  bool changeIsLocalSpeakerMuted(bool isMuted) override;
  bool selectLocalSpeaker(const std::string& id) override;
  bool selectDefaultLocalSpeaker() override;
  bool unselectLocalSpeaker() override;
  /// What plays the others' voices; empty while no speaker is selected.
  rxcpp::observable<std::weak_ptr<ZarAudioPlaybackDevice>> rxPlaybackDevice() const;
  bool changeAecEnable(bool enable) override;
  bool changeAgcEnable(bool enable) override;

  Stream<LocalMonitor> rxLocalMonitorAdded() override { return managers_->monitors.added.get_observable(); }
  Stream<LocalMonitor> rxLocalMonitorRemoved() override { return managers_->monitors.removed.get_observable(); }
  Stream<LocalMonitor> rxLocalMonitorSelected() override { return managers_->monitors.rxSelected(); }
  Stream<LocalMonitor> rxLocalMonitorStarted() override { return managers_->monitors.started.get_observable(); }
  bool selectLocalMonitor(const std::string& id) override;
  bool unselectLocalMonitor() override;
  void watchLocalMonitor() override;
  void unwatchLocalMonitor() override;
  bool changeLocalMonitorFrameRate(std::uint32_t frameRate) override;
  bool changeLocalMonitorFrameResolution(std::uint32_t width, std::uint32_t height) override;
  LocalFrames rxLocalMonitorFrame() override { return managers_->monitors.watch->frames.rxFrame(); }

  Stream<LocalWindowShare> rxLocalWindowShareAdded() override { return managers_->windowShares.added.get_observable(); }
  Stream<LocalWindowShare> rxLocalWindowShareRemoved() override {
    return managers_->windowShares.removed.get_observable();
  }
  Stream<LocalWindowShare> rxLocalWindowShareSelected() override { return managers_->windowShares.rxSelected(); }
  bool selectLocalWindowShare(const std::string& id) override;
  bool unselectLocalWindowShare() override;
  void watchLocalWindowShare() override;
  void unwatchLocalWindowShare() override;
  bool changeLocalWindowShareFrameRate(std::uint32_t frameRate) override;
  bool changeLocalWindowShareFrameResolution(std::uint32_t width, std::uint32_t height) override;
  LocalFrames rxLocalWindowShareFrame() override { return managers_->windowShares.watch->frames.rxFrame(); }

  Stream<RemoteCamera> rxRemoteCameraAdded() override { return managers_->participants.cameras.added.get_observable(); }
  Stream<RemoteCamera> rxRemoteCameraRemoved() override {
    return managers_->participants.cameras.removed.get_observable();
  }
  void watchRemoteCamera(const std::string& participantKey) override;
  void unwatchRemoteCamera(const std::string& participantKey) override;
  bool changeRemoteCameraFrameRate(const std::string& participantKey, std::uint32_t frameRate) override;
  bool changeRemoteCameraFrameResolution(const std::string& participantKey, std::uint32_t width,
                                         std::uint32_t height) override;
  RemoteFrames rxRemoteCameraFrame(const std::string& participantKey) override {
    return managers_->participants.cameras.rxFrame(participantKey);
  }

  Stream<RemoteWindowShare> rxRemoteWindowShareAdded() override {
    return managers_->participants.windowShares.added.get_observable();
  }
  Stream<RemoteWindowShare> rxRemoteWindowShareRemoved() override {
    return managers_->participants.windowShares.removed.get_observable();
  }
  void watchRemoteWindowShare(const std::string& participantKey) override;
  void unwatchRemoteWindowShare(const std::string& participantKey) override;
  bool changeRemoteWindowShareFrameRate(const std::string& participantKey, std::uint32_t frameRate) override;
  bool changeRemoteWindowShareFrameResolution(const std::string& participantKey, std::uint32_t width,
                                              std::uint32_t height) override;
  RemoteFrames rxRemoteWindowShareFrame(const std::string& participantKey) override {
    return managers_->participants.windowShares.rxFrame(participantKey);
  }

  bool readStatisticsInformation(KtDarodStatisticsInfo& statistics) override;
  bool changeMaxSendBitRateKbps(std::int32_t maxBitRate) override;
  bool getMaxSendBitRateKbps(std::uint32_t& kbps) override;
  bool changeMaxReceiveBitRateKbps(std::int32_t maxBitRate) override;
  bool getMaxReceiveBitRateKbps(std::uint32_t& kbps) override;

  Stream<VirtualWindowShare> rxVirtualWindowShareAdded() override {
    return managers_->virtualWindowShares.added.get_observable();
  }
  Stream<VirtualWindowShare> rxVirtualWindowShareRemoved() override {
    return managers_->virtualWindowShares.removed.get_observable();
  }
  Stream<VirtualWindowShare> rxVirtualWindowShareSelected() override {
    return managers_->virtualWindowShares.rxSelected();
  }
  bool createVirtualWindowShare(const std::string& id, const std::string& name) override;
  bool destroyVirtualWindowShare(const std::string& id) override;
  bool selectVirtualWindowShare(const std::string& id) override;
  bool unselectVirtualWindowShare() override;
  bool putVirtualWindowShareImageWithBgra(const std::string& id, const void* bgra, std::uint32_t size,
                                          std::uint32_t width, std::uint32_t height) override;

  rxcpp::observable<DeridUzuvizAsyncErrorType> rxAsyncError() override { return asyncError_.get_observable(); }

 private:
  /// What the stack's reports go to. Shared with the run.
  struct Managers {
    Managers(const rxcpp::observe_on_one_worker& coordination, std::shared_ptr<Clock> clock);

    DarodParticipantManager participants;
    DarodConnectManager connections;
    DarodLocalCameraManager cameras;
    DarodLocalMicrophoneManager microphones;
    DarodLocalSpeakerManager speakers;
    DarodLocalMonitorManager monitors;
    DarodLocalWindowShareManager windowShares;
    DarodVirtualWindowShareManager virtualWindowShares;
    std::atomic<bool> isMicrophoneMuted{true}, isSpeakerMuted{true};  ///< as last set

   private:
    void onMeetingOver(DarodRun& run);
  };

  // What the commands have in common. A trace names the command in the log; null for one that writes no lines.

  /// Enters the present run. Empty, with a line in the log, while there is none.
  DarodRun::Inside enter(const Trace& trace) const;
  /// A command that the stack may refuse: that is logged in the words of `failure` and reported as `error`.
  template <class Command>
  bool request(const Trace& trace, DeridUzuvizAsyncErrorType error, const char* failure, Command&& run) const;
  /// The same for the shares that the application feeds. A stopped adapter is reported like any other refusal.
  template <class Command>
  bool requestVirtualShare(const char* failure, Command&& run) const;
  /// Sets an input of a pipeline, which applies it on its worker.
  template <class Input, class Value>
  bool change(const Trace& trace, const Input& input, Value&& value) const;
  /// The same for a participant's watch. Nothing is remembered for somebody who isn't in the meeting.
  template <class Manager, class Input, class Value>
  bool changeRemote(const Manager& manager, const std::string& participantKey, Input Manager::Watch::*input,
                    const Value& value) const;
  bool changeTransport(const Trace& trace, bool (*set)(VirezIzidizira&, bool), bool enable) const;
  bool changeBitRate(Trace::Name name, bool (*set)(VirezIzidizira&, std::uint32_t), std::int32_t kbps) const;
  bool readBitRate(Trace::Name name, std::uint32_t (*get)(VirezIzidizira&), std::uint32_t& kbps) const;

  void requestVideoQuality(const CaptureQuality& quality) const;

  // Steps of `start`.
  void subscribe(DarodRun& run);
  void registerListeners(DarodRun& run);

  ManagerLifecycle lifecycle_{"RxDeridUzuviz", logLevel::Error};
  const rxcpp::observe_on_one_worker coordination_;
  const DarodRun::Errors asyncError_;
  mutable std::mutex mutex_;
  std::shared_ptr<DarodRun> run_;  // null while stopped
  const std::shared_ptr<Managers> managers_;

  const rxcpp::subjects::behavior<bool> isAecWanted_{false}, isAgcWanted_{false};
  const rxcpp::subjects::subject<LocalMicrophoneAudioEnergy> microphoneEnergy_;
  std::atomic<bool> isMicrophoneEnergyWanted_{false};
};

}  // namespace ovra5::core::conference
