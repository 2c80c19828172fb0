// The inside of a resource manager.
#pragma once

#include <mutex>

#include "base/zartask/callbackgate.h"
#include "base/zartask/notifier.h"
#include "base/zartimer/timer.h"
#include "zar/client/resourcemanager/resourcemanager.h"
#include "zar/client/resourcemanager/sinkcount.h"
#include "zar/client/resourcemanager/utilization.h"

/// All that a stop forgets.
struct ZarResourceState {
  struct Source {
    enum class Encoder { Awaited, InUse, Gone };

    std::string sourceId;
    Encoder encoder = Encoder::Awaited;
    std::optional<ZarShowRequest> request{};
    std::optional<ZarPaceOperatingPoint> limit{};  // as last solved for; PACE stays at or below it
  };
  struct SinkGate {
    ZarVideoSinkId sink;
    std::shared_ptr<ZarCallbackGate> gate;
  };

  ZarResourceConstraints constraints{};
  ZarResourceUpdate applied{};
  std::vector<Source> sources{};
  std::vector<SinkGate> sinkGates{};

  std::int64_t ticks = 0;
  ZarCpuMeter cpu{};
  ZarBandwidthMeter send{}, receive{};
  ZarSinkCountSampler sinkCount{};

  // A first source has yet to find the bandwidth: until its usage has been normal for a while, or it has run out of
  // steps, it may jump.
  bool sendHold = false;
  ovra5::Clock::Time normalSince{};
  ZarUsageLevel sendLevel = ZarUsageLevel::Normal;
  std::string adjustSourceId{};  // the source that takes the next step
};

struct ZarResourceManager : std::enable_shared_from_this<ZarResourceManager> {
  ZarResourceManager(ZarResourceManagerOptions options, ZarResourceManagerSession session,
                     ZarResourceManagerCallbacks callbacks);

  const ZarResourceManagerOptions options;
  const ZarResourceManagerSession session;
  const ZarResourceManagerCallbacks callbacks;
  std::shared_ptr<ZarTimer> timer;
  ZarNotifier notifier;
  ZarCallbackGate paceGate;  // encoders may outlive the session

  std::mutex lock;
  bool running = false;
  ZarResourceState state;
};

/// One change of a resource manager. It asks the session what it needs to know, then holds the lock for as long as it
/// lives, and calls back when it has unlocked.
class ZarResourceStep {
 public:
  explicit ZarResourceStep(ZarResourceManager& manager);

  /// Solves any constraints, also others than those in force.
  ZarVideoSourceConfigurations solveSources(const ZarResourceConstraints& constraints);
  static bool allFit(const ZarVideoSourceConfigurations& solved);

  /// Tells the sources what follows for them; `failure` is logged when one has no room.
  bool updateSources(const ZarResourceConstraints& constraints, const char* failure = "Unable to satisfy constraints.");
  bool updateSinks();
  bool updateSinkCount();

  /// With every source at its new configuration at once, cameras too.
  void applyToAll(const ZarVideoSourceConfigurations& solved);
  /// Sources that had no room come back. Cameras that run only hear of their new limit, through PACE.
  void applyThroughPace(const ZarVideoSourceConfigurations& solved);
  void applyRecommendation(const ZarPaceUpdateInfo& info);
  void notifyFailure(const ZarVideoSourceConfigurations& solved, const char* failure);

  /// Gives a camera's encoder the points that it may choose among. `enable` is for a new encoder.
  void setUpPace(const std::string& sourceId, bool enable);
  /// True when there were any.
  bool tellEncoders(const ZarEncoderChanges& changes);
  void tellUpdate();
  void passOnRequest(const std::string& sourceId, const ZarShowRequest& request);

  void logUpdate(const char* entryPoint) const;

  const std::shared_ptr<ZarResourceManager> manager;
  const ZarResourceManagerConfig& config;
  ZarResourceState& state;
  const ZarResourceManagerSnapshot snapshot;
  const ovra5::Clock::Time now;

 private:
  bool isCamera(const std::string& sourceId) const;
  void limitCameras(const ZarVideoSourceConfigurations& solved);
  template <class Call>
  void post(Call call);

  const ZarNotifier::Lock guard_;
};

// updatecycle.cpp

/// The timer's callback: measures, and acts on what it finds.
void ZarResourceManagerComputeUtilization(ZarResourceManager& manager);
