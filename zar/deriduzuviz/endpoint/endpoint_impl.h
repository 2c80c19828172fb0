#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <tuple>
#include <vector>

#include "base/zartask/callbackgate.h"
#include "base/zartask/notifier.h"
#include "zar/deriduzuviz/devices/cameraeffect.h"
#include "zar/deriduzuviz/devices/host.h"
#include "zar/deriduzuviz/endpoint/endpoint.h"
#include "zar/deriduzuviz/endpoint/logs.h"
#include "zar/deriduzuviz/endpoint/viewcameras.h"
#include "zar/deriduzuviz/log.h"

struct DarodFrameListener;
struct DarodVirtualLoopback;

struct DarodEnergyEvents {
  DarodLocalMicrophoneEnergyListener onEnergy{};
};
struct DarodRemoteEnergyEvents {
  DarodRemoteMicrophoneEnergyListener onEnergy{};
};

/// Whoever has `DarodEndpointConstruct`'s handle owns the endpoint. `shared_from_this` only keeps its memory, for the
/// calls that are still on their way when it ends.
struct DarodEndpoint final : DarodDeviceHost, std::enable_shared_from_this<DarodEndpoint> {
  struct RemoteDevice {
    DarodDevice device;
    std::shared_ptr<DarodParticipant> participant;
  };
  using Conferences = std::vector<std::weak_ptr<DarodConference>>;

  explicit DarodEndpoint(DarodEndpointSetup setup);

  bool postTask(std::function<void()> task) override { return tasks.post(std::move(task)); }
  void reportState(const DarodLocalDevice& device, DarodDeviceState state) override;
  void postEnergy(const std::shared_ptr<DarodLocalMicrophone>& microphone, int energy) override;
  bool isKnownAudioDevicePair(const DarodLocalMicrophone& microphone, const DarodLocalSpeaker& speaker) override;
  DarodTradeOffProfile tradeOffProfile() override { return DarodEndpointGetCpuTradeOffProfile(*this); }
  std::optional<ZarVideoCaptureFormat> bestCaptureFormat(const ZarVideoSourceConstraints& constraints,
                                                         float cpuPercent) override;
  std::shared_ptr<ovra5::Clock> clock() override { return setup.clock; }
  std::shared_ptr<DarodCameraEffect> cameraEffect() override { return effect; }

  /// The one way in which the selection changes: it queues the reports and has the devices follow.
  DarodSelectionResult step(const DarodSelectionEvents::Any& event);

  /// A copy, made under the lock.
  template <class Member>
  Member read(Member DarodEndpoint::*member) {
    const std::lock_guard guard(lock);
    return this->*member;
  }

  template <class Events>
  DarodListener<Events>& listener() {
    return std::get<DarodListener<Events>>(listeners);
  }

  const DarodEndpointSetup setup;
  const std::uint64_t maxEncodePixelRateInitial;
  DarodEndpointLogs logs;

  ZarWorker reports{"DarodReports"};
  ZarWorker tasks{"DarodTasks"};
  ZarWorker levels{"DarodLevels", 10};  ///< more are dropped, so that a slow application's meter doesn't lag behind
  /// Entered for calls to the application that aren't made on these workers' threads.
  const std::shared_ptr<ZarCallbackGate> applicationGate = std::make_shared<ZarCallbackGate>();
  std::atomic<bool> hasView = false, hasRemoteEnergyListener = false;

  /// Devices, managers and conferences are called through this: in order, and without the lock.
  ZarNotifier notifier;
  DarodSelectedDevices published;                  ///< only those calls touch it
  std::shared_ptr<DarodVirtualLoopback> loopback;  ///< set once
  const std::shared_ptr<DarodCameraEffect> effect = DarodCameraEffectConstruct();

  std::mutex lock;
  bool ended = false;
  DarodSelection selection;
  std::array<bool, DarodSelection::kKinds> detecting{};
  std::vector<RemoteDevice> remoteDevices;
  std::vector<std::shared_ptr<DarodFrameListener>> frameListeners;
  std::tuple<DarodListener<DarodLocalDeviceEvents<DarodLocalCamera>>,
             DarodListener<DarodLocalDeviceEvents<DarodLocalMicrophone>>,
             DarodListener<DarodLocalDeviceEvents<DarodLocalMonitor>>,
             DarodListener<DarodLocalDeviceEvents<DarodLocalWindowShare>>,
             DarodListener<DarodLocalDeviceEvents<DarodLocalSpeaker>>, DarodListener<DarodVirtualVideoSourceEvents>,
             DarodListener<DarodRemoteDeviceEvents<DarodRemoteCamera>>,
             DarodListener<DarodRemoteDeviceEvents<DarodRemoteWindowShare>>, DarodListener<DarodEnergyEvents>,
             DarodListener<DarodRemoteEnergyEvents>>
      listeners;
  Conferences conferences;
  DarodConferenceSettings settings;
  DarodEndpointView view;
  DarodEndpointMode mode = DarodEndpointMode::Default;
  std::function<void(DarodRendererSettings&)> rendererDefaults;
  DarodViewCameras viewCameras;
  DarodCodecPreference codecs = DarodCodecPreferenceBuild(true, true);
  DarodProductInfo productInfo;
  DarodUserSettings userSettings;
  std::array<std::chrono::system_clock::time_point, 5> marks{};  ///< by `DarodConnectMark`
  std::shared_ptr<ZarNetworkInterfaceMonitor> interfaceMonitor;
};

// ---- between the module's files

/// With the lock held.
void DarodEndpointQueueReport(DarodEndpoint& endpoint, const DarodSelectionReport& report);
void DarodEndpointStopDetection(DarodEndpoint& endpoint, DarodDeviceType type);

/// One of the calls of `notifier`: has devices, view and conferences go from one selection to the next.
void DarodEndpointRewire(DarodEndpoint& endpoint, const DarodSelection& before, const DarodSelection& after,
                         const DarodEndpoint::Conferences& conferences, bool isEnd);

/// "LocalCamera".
std::string DarodDeviceKindName(const DarodDevice& device);

/// With the lock held: ends the frame listeners whose devices have gone.
void DarodEndpointEndOrphanedFrameListeners(DarodEndpoint& endpoint);
/// With the lock held; null for a device that isn't there.
const DarodEndpoint::RemoteDevice* DarodEndpointFindRemoteDevice(DarodEndpoint& endpoint, const DarodDevice& device);

/// The options that concern one camera.
void DarodLocalCameraApplyOptions(DarodLocalCamera& camera, const DarodOptions& options);

/// Writes the machine's interfaces to the log, and then every change.
std::shared_ptr<ZarNetworkInterfaceMonitor> DarodNetworkInterfaceLogConstruct();
/// "WIRED".
const char* DarodNetworkInterfaceTypeName(ZarNetworkInterfaceType type);
