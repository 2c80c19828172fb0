#include "zar/deriduzuviz/participants/remoterenderer.h"

#include <algorithm>
#include <utility>

#include "base/zartask/notifier.h"
#include "zar/codecs/encoder.h"
#include "zar/deriduzuviz/devices/videoframe.h"
#include "zar/deriduzuviz/log.h"
#include "zar/deriduzuviz/participants/counter.h"
#include "zar/deriduzuviz/participants/farend_impl.h"
#include "zar/records/media/framerate.h"

using namespace std::chrono_literals;

namespace {

/// A device's clock is not that even.
constexpr auto kIntervalTolerance = 2500us;

bool isUsable(const ZarVideoCapability& format) {
  return format.width != 0 && format.height != 0 && format.frameInterval > 0ns;
}

/// What `change` leaves out stays as it is.
void merge(ZarEncoderConfiguration& kept, const ZarEncoderConfiguration& change) {
  const auto take = [&](auto member) {
    if (change.*member) kept.*member = change.*member;
  };
  using Configuration = ZarEncoderConfiguration;
  take(&Configuration::format);
  take(&Configuration::operatingMode);
  take(&Configuration::threads);
  take(&Configuration::bitRate);
  take(&Configuration::minBitRate);
}

ZarCameraControlCapabilities describe(const std::string& id, const DarodCameraControlCapabilities& can) {
  const struct {
    bool has;
    const char *axis, *way;
  } ways[] = {
      {can.panTiltHasRubberBand, "pan-tilt", "fit"},    {can.panTiltHasContinuousMove, "pan-tilt", "relative"},
      {can.panTiltHasNudge, "pan-tilt", "nudge"},       {can.zoomHasRubberBand, "zoom", "fit"},
      {can.zooomHasContinuousMove, "zoom", "relative"}, {can.zoomHasNudge, "zoom", "nudge"},
  };
  ZarCameraControlCapabilities described{id};
  for (const auto& way : ways)
    if (way.has) described.parameters[way.axis][way.way];
  if (can.hasPhotoCapture) described.parameters["capture"];
  return described;
}

class DarodRemoteRendererStream final : public DarodRemoteVideoStream,
                                        public std::enable_shared_from_this<DarodRemoteRendererStream> {
 public:
  DarodRemoteRendererStream(std::shared_ptr<DarodFarEnd> renderer, std::shared_ptr<ZarLocalSource> source,
                            std::string name, ZarSourceType type, std::function<void()> onConfigured)
      : offered_(std::move(renderer), std::move(source)),
        name_(std::move(name)),
        isCamera_(type == ZAR_SOURCETYPE_InteractiveVideo),
        onConfigured_(std::move(onConfigured)) {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodRemoteRendererStreamConstruct %s", offered_.logName().c_str());
  }

  ~DarodRemoteRendererStream() override {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodRemoteRendererStreamDestruct %s", offered_.logName().c_str());
  }

  bool enable() override {
    if (!offered_.share()) return false;
    if (lowLatency_) ZarLocalSourceSetLowLatency(offered_.source(), true);  // only a shared source has a shaper
    return true;
  }

  void disable() override { offered_.unshare(); }

  void sendFrame(const ZarVideoFrame& frame) override {
    std::unique_lock guard(lock_);
    auto limits = limits_;
    // The limits are for landscape. A portrait picture gets them with swapped sides, or it would be cropped.
    const bool isTall = frame.height > frame.width;
    if (isTall && limits.maxSize.width > limits.maxSize.height) std::swap(limits.maxSize.width, limits.maxSize.height);
    const auto time = frame.times.elapsed;
    const auto verdict =
        DarodFrameVerdictOf(limits, frame.size(), lastTime_ ? std::optional(time - *lastTime_) : std::nullopt);
    lastSize_ = frame.size();
    if (verdict != DarodFrameVerdict::DropForInterval) lastTime_ = time - latenessOf(time, limits);
    guard.unlock();

    if (verdict == DarodFrameVerdict::DropForInterval || verdict == DarodFrameVerdict::DropForSize) {
      ++dropped_;
      ZAR_LOG(DeridUzuvizLog, Debug, "DarodRemoteRendererStreamSendFrame %s could not send, overconstrained %s",
              offered_.logName().c_str(), verdict == DarodFrameVerdict::DropForSize ? "size" : "frame interval");
    } else if (isCamera_ && offered_.farEnd().paused) {
      return;
    } else if (verdict == DarodFrameVerdict::Send) {
      offered_.send(frame);
    } else if (auto resized = DarodVideoFrameResizeFrame(frame, limits.maxSize, kZarI420, false, pool_)) {
      offered_.send(std::move(*resized));
    } else {
      ++dropped_;
      ZAR_LOG(DeridUzuvizLog, Warning,
              "DarodRemoteRendererStreamSendFrame %s could not resize width: %u, height: %u framerate: %u",
              offered_.logName().c_str(), limits.maxSize.width, limits.maxSize.height,
              ZarFrameRateOf(limits.minInterval.value_or(0ns)));
    }
  }

  void setConstraints(const ZarVideoSourceConstraints& constraints) override {
    ZarLocalSourceSetConstraints(offered_.source(), constraints);
  }

  void setLowLatencyProfile(bool on) override {
    if (!on && lowLatency_) {
      ZAR_LOG(DeridUzuvizLog, Warning,
              "DarodRemoteRendererStreamSetLowLatencyProfile cannot disable low latency mode once it is enabled");
      return;
    }
    ZAR_LOG(DeridUzuvizLog, Info, "DarodRemoteRendererStreamSetLowLatencyProfile %s", on ? "true" : "false");
    if (!on || lowLatency_.exchange(true)) return;
    ZarLocalSourceSetAttribute(offered_.source(), "content-semantic", "interactive-video");
    ZarLocalSourceNotifyUpdated(offered_.source());
    ZarLocalSourceSetLowLatency(offered_.source(), true);
  }

  void setTargetBitRate(std::uint32_t bitsPerSecond) override {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodRemoteRendererStreamSetTargetBitRate: %u", bitsPerSecond);
    ZarLocalSourceSetMaxEncodeBitRate(offered_.source(), bitsPerSecond);
  }

  void setCameraControlCapabilities(const std::string& id, const DarodCameraControlCapabilities& can) override {
    ZarLocalSourceSetCameraControlCapabilities(offered_.source(), describe(id, can));
    ZarLocalSourceNotifyUpdated(offered_.source());
  }

  std::optional<std::chrono::nanoseconds> minFrameInterval() const override {
    const std::lock_guard guard(lock_);
    return limits_.minInterval;
  }

  void resetLastFrameTime() override {
    const std::lock_guard guard(lock_);
    lastTime_.reset();
  }

  DarodRemoteRendererStreamStats stats() const override {
    std::unique_lock guard(lock_);
    DarodRemoteRendererStreamStats stats{.name = name_,
                                         .width = limits_.maxSize.width,
                                         .height = limits_.maxSize.height,
                                         .fps = ZarFrameRateOf(limits_.minInterval.value_or(0ns)),
                                         .framesDropped = dropped_,
                                         .lastWidth = lastSize_.width,
                                         .lastHeight = lastSize_.height,
                                         .codecLayers = spatialLayers_};
    guard.unlock();
    stats.codecName = offered_.codecName();
    if (const auto sent = ZarLocalSourceGetSenderStatistics(offered_.source())) {
      // The encoder may stay below its limits: it halves a picture that the viewers want small.
      if (sent->width && sent->width < stats.width)
        std::tie(stats.width, stats.height) = std::pair(sent->width, sent->height);
      stats.fpsInput = sent->inputFrameRate;
      stats.fpsSent = sent->sentFrameRate;
      stats.codecIFrames = DarodCounterOf(sent->intraStartsSent);
      stats.codecFir = DarodCounterOf(sent->firsAnswered);
      stats.codecNacks = DarodCounterOf(sent->nacksReceived);
      stats.sendNetworkBitRate = sent->sendBitRate;
      stats.sendNetworkRtt = sent->roundTripTime.value_or(0ns).count();
    }
    return stats;
  }

  void configure(const ZarEncoderConfiguration& change) {
    const ZarNotifier::Lock guard(configuring_, lock_);
    merge(configuration_, change);
    if (change.format) limits_ = {{change.format->width, change.format->height}, change.format->frameInterval};
    configuring_.post([self = shared_from_this(), change] {
      if (self->announce(change.format)) self->passOn(change, ZarLocalSourceGetEncoder(self->offered_.source()));
    });
  }

  void configureAgain(std::shared_ptr<ZarEncoder> encoder) {
    const ZarNotifier::Lock guard(configuring_, lock_);
    if (!configuration_.format || !isUsable(*configuration_.format)) return;
    configuring_.post([self = shared_from_this(), all = configuration_, encoder = std::move(encoder)] {
      ZAR_LOG(DeridUzuvizLog, Debug,
              "DarodRemoteRendererStreamOnEncoderCreated is called after "
              "DarodRemoteRendererStreamUpdateEncoderConfiguration");
      self->passOn(all, encoder);
    });
  }

 private:
  /// A late frame must not make the next one early: a source that keeps exactly to the interval would lose it. Under
  /// the lock.
  std::chrono::nanoseconds latenessOf(std::chrono::nanoseconds time, const DarodFrameLimits& limits) const {
    if (!lastTime_ || !limits.minInterval) return 0ns;
    return std::clamp<std::chrono::nanoseconds>(time - *lastTime_ - *limits.minInterval, 0ns, *limits.minInterval / 2);
  }

  /// False for a format with which nothing can be sent.
  bool announce(const std::optional<ZarVideoCapability>& format) const {
    if (!format) return true;
    const auto rate = ZarFrameRateOf(format->frameInterval);
    if (!isUsable(*format)) {
      ZAR_LOG(DeridUzuvizLog, Warning,
              "DarodRemoteRendererStreamUpdateEncoderConfiguration %s over constrainted width: %u, height: %u, "
              "framerate: %u",
              offered_.logName().c_str(), format->width, format->height, rate);
      return false;
    }
    ZAR_LOG(DeridUzuvizLog, Info,
            "DarodRemoteRendererStreamUpdateEncoderConfiguration %s width: %u, height: %u, framerate: %u",
            offered_.logName().c_str(), format->width, format->height, rate);
    if (onConfigured_) onConfigured_();
    return true;
  }

  void passOn(ZarEncoderConfiguration configuration, const std::shared_ptr<ZarEncoder>& encoder) {
    if (!configuration.operatingMode && !configuration.threads && !configuration.bitRate && !configuration.minBitRate)
      ZAR_LOG(DeridUzuvizLog, Info,
              "DarodRemoteRendererStreamUpdateEncoderConfiguration Failed to get Encoder Operating Mode");
    if (!encoder) {
      ZAR_LOG(DeridUzuvizLog, Info, "DarodRemoteRendererStreamUpdateEncoderConfiguration Failed to get Encoder");
      return;
    }
    const char* codec = encoder->codec().name.c_str();
    if (auto& mode = configuration.operatingMode) {
      // A share's text can't be read in a smaller spatial layer.
      if (!isCamera_ && !lowLatency_) mode->s = ZarVideoOperatingModeLevel::Low;
      spatialLayers_ = static_cast<std::uint32_t>(mode->s) + 1;
      ZAR_LOG(
          DeridUzuvizLog, Info,
          "DarodRemoteRendererStreamUpdateEncoderConfiguration %s setting %s operating mode (s,c,b,f):(%d,%d,%d,%u)",
          offered_.logName().c_str(), codec, static_cast<int>(mode->s), static_cast<int>(mode->c),
          static_cast<int>(mode->b), mode->d);
    }
    if (configuration.threads)
      ZAR_LOG(DeridUzuvizLog, Info,
              "DarodRemoteRendererStreamUpdateEncoderConfiguration %s setting %s encoder threads to %u",
              offered_.logName().c_str(), codec, *configuration.threads);
    encoder->configure(configuration);
  }

  DarodOfferedSource offered_;
  const std::string name_;
  const bool isCamera_;
  const std::function<void()> onConfigured_;
  ZarBufferPool pool_;
  std::atomic<bool> lowLatency_ = false;
  std::atomic<std::uint32_t> dropped_ = 0, spatialLayers_ = 0;

  mutable std::mutex lock_;
  ZarNotifier configuring_;  // so that an encoder ends with the newest configuration
  ZarEncoderConfiguration configuration_;
  DarodFrameLimits limits_;
  ZarVideoSize lastSize_;
  std::optional<std::chrono::nanoseconds> lastTime_;
};

constexpr DarodFarEndKind kRemoteRenderer{.type = "DarodRemoteRenderer",
                                          .added = "DarodEndpointRemoteRendererAdded",
                                          .removed = "DarodEndpointRemoteRendererRemoved",
                                          .paused = "DarodEndpointRemoteRendererPaused",
                                          .resumed = "DarodEndpointRemoteRendererResumed"};

}  // namespace

struct DarodRemoteRenderer final : DarodFarEnd,
                                   DarodRemoteVideoSink,
                                   std::enable_shared_from_this<DarodRemoteRenderer> {
  using DarodFarEnd::DarodFarEnd;

  std::string name() const override { return id; }
  bool isPaused() const override { return paused; }

  std::shared_ptr<DarodRemoteVideoStream> createStream(const std::string& name, ZarSourceType type,
                                                       const ZarVideoSourceConstraints& constraints,
                                                       std::function<void()> onConfigured) override {
    const auto room = owner.lock();
    const auto source = room ? room->createLocalSource({type, name, constraints}) : nullptr;
    if (!source) return nullptr;
    const auto stream =
        std::make_shared<DarodRemoteRendererStream>(shared_from_this(), source, name, type, std::move(onConfigured));
    ZarLocalSourceSetUserData(*source, stream);
    return stream;
  }
};

std::shared_ptr<DarodRemoteRenderer> DarodRemoteRendererConstruct(std::string name,
                                                                  std::weak_ptr<DarodRoomOrCall> owner) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodRemoteRenderer Enabled");
  return std::make_shared<DarodRemoteRenderer>(kRemoteRenderer, std::move(name), std::move(owner));
}

DarodFarEnd& DarodFarEndOf(DarodRemoteRenderer& renderer) { return renderer; }

std::shared_ptr<DarodRemoteVideoSink> DarodRemoteRendererGetSink(const std::shared_ptr<DarodRemoteRenderer>& renderer) {
  return renderer;
}

void DarodRemoteRendererStreamUpdateEncoderConfiguration(const ZarEncoderChange& change) {
  if (const auto stream = std::static_pointer_cast<DarodRemoteRendererStream>(change.userData.lock()))
    stream->configure(change.configuration);
}

void DarodRemoteRendererStreamOnEncoderCreated(ZarLocalSource& source, std::shared_ptr<ZarEncoder> encoder) {
  if (const auto stream = std::static_pointer_cast<DarodRemoteRendererStream>(ZarLocalSourceGetUserData(source)))
    stream->configureAgain(std::move(encoder));
}

DarodFrameVerdict DarodFrameVerdictOf(const DarodFrameLimits& limits, ZarVideoSize size,
                                      std::optional<std::chrono::nanoseconds> sinceLast) {
  if (limits.maxSize.width == 0 || limits.maxSize.height == 0) return DarodFrameVerdict::DropForSize;
  if (const auto interval = limits.minInterval;
      interval && (*interval <= 0ns || (sinceLast && *sinceLast < *interval - kIntervalTolerance)))
    return DarodFrameVerdict::DropForInterval;
  const bool fits = size.width <= limits.maxSize.width && size.height <= limits.maxSize.height;
  return fits ? DarodFrameVerdict::Send : DarodFrameVerdict::Resize;
}
