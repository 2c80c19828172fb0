// Decides for one media session at which size and rate each local video source is encoded, how the decoding is shared
// among the remote ones, and how many of those there is room for. It follows the sources' and renderers' constraints,
// the load of the processor, the bandwidth, and the encoders' PACE.
//
// Every operation may come from any thread, also from a callback. Those that change a constraint ask the session and
// call back before they return, so their caller holds no lock that the session's functions or the callbacks take.
// Callbacks come one at a time, in order, with no lock held; one that falls due while another runs is left to that
// one's thread.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/timer/clock.h"
#include "platform/processorload/processorload.h"
#include "zar/client/resourcemanager/config.h"
#include "zar/client/resourcemanager/resourceconstraints.h"
#include "zar/client/resourcemanager/resourceupdate.h"
#include "zar/codecs/pace/pace.h"
#include "zar/records/media/showrequest.h"
#include "zar/records/media/source.h"

/// The media session's senders at one moment. Rates are bits per second.
struct ZarResourceManagerSnapshot {
  struct Sender {
    std::string sourceId{};
    ZarSourceType type = ZAR_SOURCETYPE_InteractiveVideo;
    bool active = false;             ///< its encoder has started
    std::uint32_t targetBitRate{};   ///< what it was allocated
    std::uint32_t currentBitRate{};  ///< what its encoder spends
    std::uint32_t maximumBitRate{};  ///< the most that its encoder could spend
    std::uint32_t encodeFactor{};    ///< pixels per second and point of the CPU score; 0 when the encoder doesn't say
  };

  std::vector<Sender> senders{};
  std::uint32_t decodeFactor{};                    ///< the mean over the video decoders that say
  std::optional<std::uint32_t> receiveEstimate{};  ///< only for the log
};

/// What the resource manager needs of its media session. All are required. For a source without an encoder the last
/// three do nothing.
struct ZarResourceManagerSession {
  std::function<ZarResourceManagerSnapshot()> snapshot{};
  std::function<std::optional<std::uint32_t>(const std::string& sourceId, std::uint32_t width, std::uint32_t height,
                                             double framesPerSecond)>
      estimateKbps{};
  std::function<void(const ZarPaceSetUp&)> setUpPace{};  ///< for the encoder of its `sourceId`
  std::function<void(const std::string& sourceId, const ZarShowRequest&)> setShowRequest{};
};

/// All may be empty.
struct ZarResourceManagerCallbacks {
  std::function<void(const ZarEncoderChange&)> encoderConfig{};
  std::function<void()> update{};  ///< after a round of `encoderConfig`
  std::function<void(const ZarVideoSinkConfiguration&)> sinkConfig{};
  std::function<void(std::uint32_t count)> sinkCount{};
};

struct ZarResourceManagerOptions {
  bool enabled = true;  ///< else every operation that gives a boolean does nothing and gives false
  ZarResourceManagerConfig config{};
  ZarResourceConstraints constraints{};   ///< to begin with; their `processor` is replaced by the one below
  std::shared_ptr<ovra5::Clock> clock{};  ///< null: a thread of its own
  ovra5::platform::ProcessorDescription processor = ovra5::platform::processorDescription();
  std::function<std::optional<ovra5::platform::ProcessorTimes>()> readProcessorTimes =
      ovra5::platform::readProcessorTimes;
};

struct ZarResourceManager;

/// Null for a configuration that isn't valid. Dropping the last reference stops it and waits for a running callback.
std::shared_ptr<ZarResourceManager> ZarResourceManagerConstruct(ZarResourceManagerOptions options,
                                                                ZarResourceManagerSession session,
                                                                ZarResourceManagerCallbacks callbacks);

/// Begins to measure. The inputs below work without that.
void ZarResourceManagerStart(ZarResourceManager& manager);
/// Waits for a measurement that is under way, and forgets every source, sink and sample. It can be started again.
void ZarResourceManagerStop(ZarResourceManager& manager);

/// For a call: see `ZarResourceConstraints::singleLayer`.
void ZarResourceManagerSetSingleLayer(ZarResourceManager& manager, bool singleLayer);

// Local sources. A camera's sender should be in the snapshot by now: other sources keep their size, and only change
// their frame rate. A source for which there is no room is recorded all the same, and hears `kZarVideoNoCapability`.

bool ZarResourceManagerAddVideoSourceConstraints(ZarResourceManager& manager, ZarVideoSourceConstraints source);
bool ZarResourceManagerUpdateVideoSourceConstraints(ZarResourceManager& manager, ZarVideoSourceConstraints source);
/// True when there is room for all that are left.
bool ZarResourceManagerRemoveVideoSourceConstraints(ZarResourceManager& manager, const std::string& sourceId);

/// The session can reach the encoder by now. It gets its configuration, its PACE set-up and the last show request.
void ZarResourceManagerSetEncoderCreated(ZarResourceManager& manager, const std::string& sourceId);
void ZarResourceManagerSetEncoderDestroyed(ZarResourceManager& manager, const std::string& sourceId);
/// Always passes the request on to the session's `setShowRequest`.
void ZarResourceManagerSetSourceShow(ZarResourceManager& manager, const std::string& sourceId,
                                     const ZarShowRequest& request);

// Remote pictures. Changes count from the next `…AfterRenderingUpdate` on.

bool ZarResourceManagerUpdateVideoSinkConstraints(ZarResourceManager& manager, ZarVideoSinkConstraints sink);
/// No `sinkConfig` for this sink begins afterwards, and one that runs on another thread is waited for.
bool ZarResourceManagerRemoveVideoSinkConstraints(ZarResourceManager& manager, const ZarVideoSinkId& sink);
bool ZarResourceManagerProcessVideoSinkConstraintsAfterRenderingUpdate(ZarResourceManager& manager);
/// A maximum of 0 is recorded, but gives false and no `sinkCount`.
bool ZarResourceManagerSetMaxSinkCount(ZarResourceManager& manager, std::uint32_t count);

// Samples, in bits per second: one for each bandwidth feedback, one for each packet received. They only record.

void ZarResourceManagerAddSendSample(ZarResourceManager& manager, std::optional<std::uint32_t> available,
                                     std::uint32_t usage);
void ZarResourceManagerAddRecvSample(ZarResourceManager& manager, std::optional<std::uint32_t> available,
                                     std::uint32_t usage);

// Percentages for the room's statistics. The last one asks the session for estimates.

std::uint32_t ZarResourceManagerGetAverageCpuUsage(ZarResourceManager& manager);
std::uint32_t ZarResourceManagerGetAvailableEncodeCpu(ZarResourceManager& manager);
std::uint32_t ZarResourceManagerGetAvailableDecodeCpu(ZarResourceManager& manager);
std::uint32_t ZarResourceManagerGetAvailableRecvBandwidth(ZarResourceManager& manager);
std::uint32_t ZarResourceManagerGetAvailableSendBandwidth(ZarResourceManager& manager);
