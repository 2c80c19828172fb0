// The conferencing adapter without a conference: devices and participants come and go as the test says, and what the
// engine asks for is written down.
//
//   const auto adapter = boost::make_shared<test::FakeAdapter>();
//   adapter->join("alice");
//   adapter->addRemoteCamera("alice");
//   …
//   adapter->send("RemoteCamera alice", test::Picture(test::Picture::Format::I420, 640, 360, {235, 128, 128}));
//   EXPECT_THAT(adapter->takeCalls(), Contains("changeRemoteCameraFrameRate alice 15"));
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "src/darod/irxderiduzuviz.h"
#include "tests/kit/picture.h"

namespace test {

namespace conference = ovra5::core::conference;

/// Streams deliver on the thread that calls; no lock is held meanwhile.
class FakeAdapter final : public conference::IRxDeridUzuviz {
 public:
  using Text = std::string;
  using U32 = std::uint32_t;
  using Participant = conference::Participant;
  template <class T>
  using Pointer = boost::shared_ptr<T>;

  // ---- participants; the engine knows them by their keys

  /// The full id is "participant:KEY;1"; the name is the key unless another one is given.
  Pointer<Participant> join(const Text& key, const Text& name = {});
  void leave(const Text& key);
  Pointer<Participant> joinLocally(const Text& key, const Text& name = {});
  void setDynamicParticipants(const std::vector<Text>& keys);  ///< who speaks, the latest first

  // ---- devices; an empty id selects none

  void selectCamera(const Text& id);
  void selectMonitor(const Text& id);
  void selectWindow(const Text& id);
  void addRemoteCamera(const Text& key);
  void removeRemoteCamera(const Text& key);
  void addRemoteWindowShare(const Text& key);
  void removeRemoteWindowShare(const Text& key);

  // ---- frames, of "LocalCamera", "LocalMonitor", "LocalWindowShare", "RemoteCamera KEY" and "RemoteWindowShare KEY"

  void send(const Text& source, const Picture& picture);
  void endFrames(const Text& source);  ///< completes the stream; those who ask later get a new one
  bool isWatched(const Text& source) const;

  /// The commands since the last time, each with its arguments.
  std::vector<Text> takeCalls();

  // ---- everything else that a test may let happen

  template <class T>
  struct Devices {
    rxcpp::subjects::subject<Pointer<T>> added, removed, started;
    rxcpp::subjects::behavior<Pointer<T>> selected{nullptr};
  };
  Devices<conference::LocalCamera> cameras;
  Devices<conference::LocalMicrophone> microphones;
  Devices<conference::LocalSpeaker> speakers;
  Devices<conference::LocalMonitor> monitors;
  Devices<conference::LocalWindowShare> windows;
  Devices<conference::VirtualWindowShare> virtualWindows;
  Devices<conference::RemoteCamera> remoteCameras;
  Devices<conference::RemoteWindowShare> remoteWindowShares;
  rxcpp::subjects::subject<std::shared_ptr<conference::DarodIOConnectedResult>> connected, connectedByLobby;
  rxcpp::subjects::subject<std::shared_ptr<conference::DarodIOConnectFailedResult>> connectFailed;
  rxcpp::subjects::subject<std::shared_ptr<conference::DarodIODisconnectResult>> disconnected;
  rxcpp::subjects::subject<conference::LocalMicrophoneAudioEnergy> microphoneEnergy;
  rxcpp::subjects::subject<conference::DeridUzuvizAsyncErrorType> asyncErrors;
  std::function<bool(KtDarodStatisticsInfo&)> onReadStatistics;  ///< fills the record; it stays empty without this

  // ---- the adapter's interface

  bool conferenceConnect(const conference::DarodConferenceConnectParams& p) override { return note(__func__, p.host); }
  void conferenceDisconnect() override { note(__func__); }
  rxcpp::observable<std::shared_ptr<conference::DarodIOConnectedResult>> rxConnected() override {
    return connected.get_observable();
  }
  rxcpp::observable<std::shared_ptr<conference::DarodIOConnectedResult>> rxConnectedByLobbyConnect() override {
    return connectedByLobby.get_observable();
  }
  rxcpp::observable<std::shared_ptr<conference::DarodIOConnectFailedResult>> rxConnectFailed() override {
    return connectFailed.get_observable();
  }
  rxcpp::observable<std::shared_ptr<conference::DarodIODisconnectResult>> rxDisconnected() override {
    return disconnected.get_observable();
  }
  bool changeWebProxyTransportEnable(bool isEnabled) override { return note(__func__, isEnabled); }
  void changeWebProxyAddress(const Text& address, U32 port, const Text&, const Text&) override {
    note(__func__, address, port);
  }
  bool changeTcpTransportEnable(bool isEnabled) override { return note(__func__, isEnabled); }
  bool changeUdpTransportEnable(bool isEnabled) override { return note(__func__, isEnabled); }

  Stream<Participant> rxLocalParticipantJoined() override { return localJoined_.get_observable(); }
  Stream<Participant> rxRemoteParticipantJoined() override { return remoteJoined_.get_observable(); }
  Stream<Participant> rxRemoteParticipantLeft() override { return remoteLeft_.get_observable(); }
  rxcpp::observable<Participants> rxDynamicParticipants() override { return dynamicParticipants_.get_observable(); }
  Pointer<Participant> getRemoteParticipant(const Text& key) override;

  Stream<conference::LocalCamera> rxLocalCameraAdded() override { return cameras.added.get_observable(); }
  Stream<conference::LocalCamera> rxLocalCameraRemoved() override { return cameras.removed.get_observable(); }
  Stream<conference::LocalCamera> rxLocalCameraSelected() override { return cameras.selected.get_observable(); }
  bool changeIsLocalCameraMuted(bool isMuted) override { return note(__func__, isMuted); }
  bool selectLocalCamera(const Text& id) override { return note(__func__, id); }
  bool selectDefaultLocalCamera() override { return note(__func__); }
  bool unselectLocalCamera() override { return note(__func__); }
  void watchLocalCamera() override { watch("LocalCamera", true); }
  void unwatchLocalCamera() override { watch("LocalCamera", false); }
  bool changeLocalCameraFrameRate(U32 rate) override { return note(__func__, rate); }
  bool changeLocalCameraFrameResolution(U32 width, U32 height) override { return note(__func__, width, height); }
  bool changeLocalCameraVideoQuality(U32 width, U32 height, U32 rate) override {
    return note(__func__, width, height, rate);
  }
  LocalFrames rxLocalCameraFrame() override { return localFrames("LocalCamera"); }

  Stream<conference::LocalMicrophone> rxLocalMicrophoneAdded() override { return microphones.added.get_observable(); }
  Stream<conference::LocalMicrophone> rxLocalMicrophoneRemoved() override {
    return microphones.removed.get_observable();
  }
  Stream<conference::LocalMicrophone> rxLocalMicrophoneSelected() override {
    return microphones.selected.get_observable();
  }
  bool changeIsLocalMicrophoneMuted(bool isMuted) override { return note(__func__, isMuted); }
  bool selectLocalMicrophone(const Text& id) override { return note(__func__, id); }
  bool selectDefaultLocalMicrophone() override { return note(__func__); }
  bool unselectLocalMicrophone() override { return note(__func__); }
  bool changeIsLocalMicrophoneAudioEnergyEnabled(bool isEnabled) override { return note(__func__, isEnabled); }
  rxcpp::observable<conference::LocalMicrophoneAudioEnergy> rxLocalMicrophoneAudioEnergy() override {
    return microphoneEnergy.get_observable();
  }
  bool getLocalMicrophoneVolume(const Text& id, U32&) override { return note(__func__, id); }
  bool setLocalMicrophoneVolume(const Text& id, U32 percent) override { return note(__func__, id, percent); }
  bool getMicrophoneVoiceProcessing(const Text& id, bool&) override { return note(__func__, id); }
  bool setMicrophoneVoiceProcessing(const Text& id, bool isEnabled, int mode) override {
    return note(__func__, id, isEnabled, mode);
  }

  Stream<conference::LocalSpeaker> rxLocalSpeakerAdded() override { return speakers.added.get_observable(); }
  Stream<conference::LocalSpeaker> rxLocalSpeakerRemoved() override { return speakers.removed.get_observable(); }
  Stream<conference::LocalSpeaker> rxLocalSpeakerSelected() override { return speakers.selected.get_observable(); }
  bool changeIsLocalSpeakerMuted(bool isMuted) override { return note(__func__, isMuted); }
  bool selectLocalSpeaker(const Text& id) override { return note(__func__, id); }
  bool selectDefaultLocalSpeaker() override { return note(__func__); }
  bool unselectLocalSpeaker() override { return note(__func__); }
  bool changeAecEnable(bool isEnabled) override { return note(__func__, isEnabled); }
  bool changeAgcEnable(bool isEnabled) override { return note(__func__, isEnabled); }

  Stream<conference::LocalMonitor> rxLocalMonitorAdded() override { return monitors.added.get_observable(); }
  Stream<conference::LocalMonitor> rxLocalMonitorRemoved() override { return monitors.removed.get_observable(); }
  Stream<conference::LocalMonitor> rxLocalMonitorSelected() override { return monitors.selected.get_observable(); }
  Stream<conference::LocalMonitor> rxLocalMonitorStarted() override { return monitors.started.get_observable(); }
  bool selectLocalMonitor(const Text& id) override { return note(__func__, id); }
  bool unselectLocalMonitor() override { return note(__func__); }
  void watchLocalMonitor() override { watch("LocalMonitor", true); }
  void unwatchLocalMonitor() override { watch("LocalMonitor", false); }
  bool changeLocalMonitorFrameRate(U32 rate) override { return note(__func__, rate); }
  bool changeLocalMonitorFrameResolution(U32 width, U32 height) override { return note(__func__, width, height); }
  LocalFrames rxLocalMonitorFrame() override { return localFrames("LocalMonitor"); }

  Stream<conference::LocalWindowShare> rxLocalWindowShareAdded() override { return windows.added.get_observable(); }
  Stream<conference::LocalWindowShare> rxLocalWindowShareRemoved() override { return windows.removed.get_observable(); }
  Stream<conference::LocalWindowShare> rxLocalWindowShareSelected() override {
    return windows.selected.get_observable();
  }
  bool selectLocalWindowShare(const Text& id) override { return note(__func__, id); }
  bool unselectLocalWindowShare() override { return note(__func__); }
  void watchLocalWindowShare() override { watch("LocalWindowShare", true); }
  void unwatchLocalWindowShare() override { watch("LocalWindowShare", false); }
  bool changeLocalWindowShareFrameRate(U32 rate) override { return note(__func__, rate); }
  bool changeLocalWindowShareFrameResolution(U32 width, U32 height) override { return note(__func__, width, height); }
  LocalFrames rxLocalWindowShareFrame() override { return localFrames("LocalWindowShare"); }

  Stream<conference::RemoteCamera> rxRemoteCameraAdded() override { return remoteCameras.added.get_observable(); }
  Stream<conference::RemoteCamera> rxRemoteCameraRemoved() override { return remoteCameras.removed.get_observable(); }
  void watchRemoteCamera(const Text& key) override { watch("RemoteCamera " + key, true); }
  void unwatchRemoteCamera(const Text& key) override { watch("RemoteCamera " + key, false); }
  bool changeRemoteCameraFrameRate(const Text& key, U32 rate) override { return note(__func__, key, rate); }
  bool changeRemoteCameraFrameResolution(const Text& key, U32 width, U32 height) override {
    return note(__func__, key, width, height);
  }
  RemoteFrames rxRemoteCameraFrame(const Text& key) override { return frames("RemoteCamera " + key).get_observable(); }

  Stream<conference::RemoteWindowShare> rxRemoteWindowShareAdded() override {
    return remoteWindowShares.added.get_observable();
  }
  Stream<conference::RemoteWindowShare> rxRemoteWindowShareRemoved() override {
    return remoteWindowShares.removed.get_observable();
  }
  void watchRemoteWindowShare(const Text& key) override { watch("RemoteWindowShare " + key, true); }
  void unwatchRemoteWindowShare(const Text& key) override { watch("RemoteWindowShare " + key, false); }
  bool changeRemoteWindowShareFrameRate(const Text& key, U32 rate) override { return note(__func__, key, rate); }
  bool changeRemoteWindowShareFrameResolution(const Text& key, U32 width, U32 height) override {
    return note(__func__, key, width, height);
  }
  RemoteFrames rxRemoteWindowShareFrame(const Text& key) override {
    return frames("RemoteWindowShare " + key).get_observable();
  }

  bool readStatisticsInformation(KtDarodStatisticsInfo& to) override {
    return onReadStatistics ? onReadStatistics(to) : note(__func__);
  }
  bool changeMaxSendBitRateKbps(std::int32_t kbps) override { return note(__func__, kbps); }
  bool getMaxSendBitRateKbps(U32&) override { return note(__func__); }
  bool changeMaxReceiveBitRateKbps(std::int32_t kbps) override { return note(__func__, kbps); }
  bool getMaxReceiveBitRateKbps(U32&) override { return note(__func__); }

  Stream<conference::VirtualWindowShare> rxVirtualWindowShareAdded() override {
    return virtualWindows.added.get_observable();
  }
  Stream<conference::VirtualWindowShare> rxVirtualWindowShareRemoved() override {
    return virtualWindows.removed.get_observable();
  }
  Stream<conference::VirtualWindowShare> rxVirtualWindowShareSelected() override {
    return virtualWindows.selected.get_observable();
  }
  bool createVirtualWindowShare(const Text& id, const Text& name) override { return note(__func__, id, name); }
  bool destroyVirtualWindowShare(const Text& id) override { return note(__func__, id); }
  bool selectVirtualWindowShare(const Text& id) override { return note(__func__, id); }
  bool unselectVirtualWindowShare() override { return note(__func__); }
  bool putVirtualWindowShareImageWithBgra(const Text& id, const void*, U32 size, U32 width, U32 height) override {
    return note(__func__, id, size, width, height);
  }

  rxcpp::observable<conference::DeridUzuvizAsyncErrorType> rxAsyncError() override {
    return asyncErrors.get_observable();
  }

 private:
  using Frames = rxcpp::subjects::subject<conference::TemporaryRemoteVideoFrame>;

  static Text textOf(const Text& text) { return text; }
  static Text textOf(auto number) { return std::to_string(number); }
  bool note(const char* command, const auto&... arguments) { return add((command + ... + (' ' + textOf(arguments)))); }
  bool add(Text call);
  void watch(const Text& source, bool isWatched);
  Frames frames(const Text& source);
  LocalFrames localFrames(const Text& source);

  rxcpp::subjects::subject<Pointer<Participant>> localJoined_, remoteJoined_, remoteLeft_;
  rxcpp::subjects::behavior<Participants> dynamicParticipants_{{}};

  mutable std::mutex mutex_;  // guards the rest
  std::map<Text, Pointer<Participant>> participants_;
  std::map<Text, Frames> frames_;
  std::set<Text> watched_;
  std::vector<Text> calls_;
};

}  // namespace test
