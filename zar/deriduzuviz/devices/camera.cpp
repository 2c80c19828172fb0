#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "zar/deriduzuviz/devices/camera_impl.h"
#include "zar/deriduzuviz/devices/framethreads.h"
#include "zar/deriduzuviz/log.h"
#include "zar/deriduzuviz/mediaformat/mediaformat.h"

using namespace std::chrono_literals;
using std::chrono::nanoseconds;

namespace {

constexpr std::size_t kSteeringWaiting = 8;
constexpr std::uint32_t kLeastGain = 120;  // percent of the frames that a smaller size must bring

/// "1280x720@30.00(MJPG)"
std::string textOf(const ZarVideoCaptureFormat& format) {
  return fmt::format("{}x{}@{:.2f}({})", format.size.width, format.size.height,
                     format.frameInterval > 0s ? 1. * 1s / format.frameInterval : 0., ZarFourCCName(format.format));
}

void logProfile(DarodTradeOffProfile profile) {
  switch (profile) {
    case DarodTradeOffProfile::High:
      ZAR_LOG(DeridUzuvizLog, Debug, "DarodLocalCameraConstruct use High CPU Profile");
      break;
    case DarodTradeOffProfile::Medium:
      ZAR_LOG(DeridUzuvizLog, Warning, "DarodLocalCameraConstruct use default CPU Profile");
      break;
    case DarodTradeOffProfile::Low:
      ZAR_LOG(DeridUzuvizLog, Debug, "DarodLocalCameraConstruct use Low CPU Profile");
      break;
    case DarodTradeOffProfile::LowAlt:
      ZAR_LOG(DeridUzuvizLog, Debug, "DarodLocalCameraConstruct use Low CPU Profile and then set values for low alt");
      ZAR_LOG(DeridUzuvizLog, Debug,
              "ZarResourceManagerCpuFactorsConstruct setting cpuFactors to 60 and 45 CPU Profile");
      ZAR_LOG(DeridUzuvizLog, Debug, "DarodLocalCameraConstruct setting cpuFactors to 60 and 45 CPU Profile- Done");
      break;
  }
}

/// The best format up to 720 lines and 30 frames a second; 720 lines only if 80 % of the processor can encode them.
ZarVideoCaptureFormat firstFormat(DarodDeviceHost& host) {
  constexpr std::uint32_t kMostLines = 720;
  constexpr auto kInterval = 33'333'333ns;
  logProfile(host.tradeOffProfile());
  ZarVideoSourceConstraints constraints;
  constraints.maxHeight.staticValue = kMostLines;
  constraints.minFrameInterval.staticValue = kInterval;
  constraints.preference.staticValue = 1;
  auto best = host.bestCaptureFormat(constraints, 100);
  if (best && best->size.height >= kMostLines) best = host.bestCaptureFormat(constraints, 80);
  return best && best->size.height > 0 ? *best : ZarVideoCaptureFormat{{320, 180}, kInterval};
}

bool setPaused(DarodLocalCamera& camera, const DarodRemoteVideoSink& renderer, bool paused) {
  if (const auto stream = camera.streams().remote.streamIn(renderer)) {
    if (paused)
      stream->disable();
    else
      stream->enable();
  }
  return camera.requestReconfigure();
}

}  // namespace

DarodLocalCamera::DarodLocalCamera(const std::shared_ptr<DarodDeviceHost>& host,
                                   std::shared_ptr<ZarVideoCapturer> device)
    : DarodVideoSource("DarodLocalCamera", host, device->id(), device->name()),
      capturer(std::move(device)),
      capabilities(capturer->capabilities()),
      motors(capabilitiesOf(capturer->motors().get()).canMove() ? capturer->motors() : nullptr),
      motorCapabilities(capabilitiesOf(motors.get())),
      controlId(makeControlId()),
      clock_(host->clock()),
      effect_(host->cameraEffect()),
      motorThread_(motors ? std::make_unique<ZarWorker>("CameraMotors", kSteeringWaiting) : nullptr) {}

void DarodLocalCamera::initialize(DarodDeviceHost& owner) {
  watchdog_ = ZarTimerConstruct(clock_, whileAlive(this, &DarodLocalCamera::watchFrameRate));
  moveTimer_ = ZarTimerConstruct(clock_, whileAlive(this, &DarodLocalCamera::endMove));
  const ZarVideoCaptureFormat first = firstFormat(owner);
  if (!choose(first.size, first.frameInterval, false))  // as for a telephone that is held upright
    choose({first.size.height, first.size.width}, first.frameInterval, false);
  ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalCameraConstruct %s Initial Camera capability: %ux%u (%s)", name_.c_str(),
          chosen_.capture.size.width, chosen_.capture.size.height, ZarFourCCName(chosen_.capture.format).c_str());
  ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalCameraConstruct %s", name_.c_str());
  actual_ = chosen_.capture;
}

DarodLocalCamera::~DarodLocalCamera() {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalCameraDestruct %s", name_.c_str());
  if (isMoving_) stopMotors();
}

void DarodLocalCamera::disable() {
  if (isMoving_) stopMotors();
  DarodVideoSource::disable();
}

bool DarodLocalCamera::choose(ZarVideoSize size, nanoseconds interval, bool restarts) {
  const auto choice = DarodLocalCameraChoose(capabilities, size, interval);
  if (!choice) {
    ZAR_LOG(DeridUzuvizLog, Error, "DarodLocalCameraSetMaxCapabilityConstraint %s failed to find closest capability",
            name().c_str());
    return false;
  }
  const ZarNotifier::Lock guard(notifier, lock);
  chosen_ = *choice;
  wanted_ = size;
  mustRestart_ = restarts;
  setConstraints(DarodLocalCameraLadder(constraints_, choice->sourceSize, choice->sourceInterval));
  return true;
}

std::string DarodLocalCamera::previewLabel() const {
  const std::lock_guard guard(lock);
  return isContent ? previewStreamLabel_ : previewLabel_;
}

void DarodLocalCamera::setPreviewStreamLabel(const std::string& label) {
  const ZarNotifier::Lock guard(notifier, lock);
  previewStreamLabel_ = label;
  labelPreviews(label, true);
}

bool DarodLocalCamera::setMaxConstraint(ZarVideoSize size, nanoseconds interval) {
  {
    const std::lock_guard guard(lock);
    beforeStep_.reset();
    isSlowAtAnySize_ = false;
  }
  return changeSize(size, interval);
}

bool DarodLocalCamera::changeSize(ZarVideoSize size, nanoseconds interval) {
  ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalCameraSetMaxConstraint %s %ux%u", name().c_str(), size.width, size.height);
  if (!choose(size, interval, true)) return false;
  requestReconfigure();
  return true;
}

void DarodLocalCamera::setConstraints(ZarVideoSourceConstraints constraints) {
  constraints_ = std::move(constraints);
  notifier.post([name = name_, width = constraints_.maxWidth.effective(), height = constraints_.maxHeight.effective()] {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalCameraSetResourceConstraints %s maxWidth: %u maxHeight: %u", name.c_str(),
            width.value_or(0), height.value_or(0));
  });
  applyConstraints(constraints_);
}

DarodVideoSource::Offer DarodLocalCamera::offer() {
  const std::lock_guard guard(lock);
  const bool content = isContent;
  return {.name = name_,
          .type = content ? ZAR_SOURCETYPE_NoninteractiveVideo : ZAR_SOURCETYPE_InteractiveVideo,
          .constraints = constraints_,
          .lowLatency = content,
          .targetBitRate = targetBitRate,
          .control = std::pair(controlId, advertisedControl()),
          .waitsWhilePaused = !content};
}

void DarodLocalCamera::reconfigure() {
  const Streams now = streams();
  const bool isShare = isContent;  // a pause is for cameras only
  const auto takesFrames = [isShare](const auto& link) { return isShare || !link.sink->isPaused(); };
  const bool mustRun = !suspended && (!now.local.empty() || std::ranges::any_of(now.remote, takesFrames));
  if (!mustRun) {
    if (!halt()) return;
    ZAR_LOG(DeridUzuvizLog, Info, "DarodLocalCameraReconfigure %s Stopped", name().c_str());
    return report(DarodDeviceState::Stopped);
  }

  std::unique_lock guard(lock);
  ZarVideoCaptureFormat wanted = chosen_.capture;
  const ZarVideoCaptureFormat before = actual_;
  const bool runs = activity_ != nullptr;
  const bool isMet = wanted.size == actual_.size && wanted.frameInterval == actual_.frameInterval &&
                     (wanted.format == kZarNoFormat || wanted.format == actual_.format);
  const bool restarts = std::exchange(mustRestart_, false) && !isMet;
  guard.unlock();
  if (runs && !restarts) return;

  const auto keptPlace = runs ? registerForEffect() : nullptr;  // so that it keeps the camera effect while it restarts
  if (runs) {
    halt();
    for (const auto& link : now.remote) link.stream->resetLastFrameTime();
  } else {
    wanted.format = kZarNoFormat;
  }
  // A camera may refuse what it offers, as when the bus has no room for so many bytes. It then does what it did last,
  // or what it was first meant to.
  if (!start(wanted, runs)) {
    if (before == wanted || !start(before, runs)) return report(DarodDeviceState::ConfigureError);
    guard.lock();
    const bool hasNewWish = mustRestart_;
    const nanoseconds interval = chosen_.sourceInterval;
    guard.unlock();
    if (!hasNewWish) choose(before.size, interval, false);  // so that the encoders don't expect more
  }
  if (!runs) report(DarodDeviceState::Started);
}

bool DarodLocalCamera::start(const ZarVideoCaptureFormat& format, bool isForced) {
  const std::string camera = name();
  const char* const prefix = isForced ? "DarodLocalCameraReconfigure Force" : "DarodLocalCamera";
  ZAR_LOG(DeridUzuvizLog, Info, "%s %s Starting with %s", prefix, camera.c_str(), textOf(format).c_str());

  const auto convert = [weak = std::weak_ptr(shared(this))](const ZarVideoFrame& frame) {
    const auto self = weak.lock();
    return self ? self->normalize(frame) : std::nullopt;
  };
  DarodFrameConverter converter("Video Frame Normalization Thread", DarodLocalCameraThreadCount(format.size.height), 1,
                                convert, whileAlive(this, &DarodLocalCamera::deliver));
  const auto onFrame = [add = converter.add](const ZarVideoFrame& frame) {
    if (add(frame)) return;
    ZAR_LOG(DeridUzuvizLog, Warning,
            "DarodVideoFrameNormalizationDataAddFrame Nomalization thread is not ready. Falling behind.");
  };
  {
    const std::lock_guard guard(lock);
    framesInPeriod_ = 0;
    lastFrame_.reset();
  }
  auto place = registerForEffect();
  ZarVideoCapture capture = capturer->start(format, onFrame, beginAttempt());
  if (!capture) {
    ZAR_LOG(DeridUzuvizLog, Error, "DarodLocalCamera %s%s failed to start with %s: %s", isForced ? "forced " : "",
            camera.c_str(), textOf(format).c_str(), capture.error.c_str());
    return false;
  }
  const auto now = clock_->now();
  adopt(DarodChain(std::move(capture.activity), DarodChain(std::move(converter.running), std::move(place))), [&] {
    actual_ = capture.format;
    started_ = now;
  });
  ZarTimerStartAt(*watchdog_, now + kDarodWatchdogPeriod);
  ZAR_LOG(DeridUzuvizLog, Info, "%s %s Started with %s", prefix, camera.c_str(), textOf(capture.format).c_str());
  return true;
}

std::unique_ptr<ZarActivity> DarodLocalCamera::registerForEffect() {
  if (!effect_ || isContent) return nullptr;
  return DarodCameraEffectRegister(effect_, this, whileAlive(this, &DarodLocalCamera::show));
}

std::optional<ZarVideoFrame> DarodLocalCamera::normalize(const ZarVideoFrame& captured) {
  const unsigned rotation = capturer->rotation();
  const auto upright = rotation == 0 ? captured : ZarVideoFrameRotate(captured, rotation, pool_);
  const ZarVideoFrame& frame = upright ? *upright : captured;
  std::unique_lock guard(lock);
  const bool isZoomed = digital_.zoom.position > 0;
  const auto crop = isZoomed ? DarodLocalCameraDigitalPtzCropRect(digital_, frame.size()) : std::nullopt;
  guard.unlock();
  const bool isTall = frame.height > frame.width;
  const auto [longer, shorter] = kDarodCameraAspect;
  const ZarVideoSize aspect = isTall ? ZarVideoSize{shorter, longer} : kDarodCameraAspect;
  const ZarVideoRect part = crop.value_or(DarodVideoFitAspect(frame.size(), aspect));
  ZarVideoSize size{part.width, part.height};
  if (hasEffect() && DarodCameraEffectIsReady(*effect_)) size = DarodVideoSnapToStandardSize(size);
  auto normalized = ZarVideoFrameScale(frame, part, size, pool_);
  if (!normalized)
    ZAR_LOG(DeridUzuvizLog, Warning, "DarodLocalCameraAddVideoFrame %s Failed to normalized video frame.",
            name().c_str());
  return normalized;
}

void DarodLocalCamera::deliver(const ZarVideoFrame& frame) {
  if (hasEffect() && DarodCameraEffectIsReady(*effect_))
    DarodCameraEffectProcessFrame(*effect_, this, frame);
  else
    show(frame);
}

void DarodLocalCamera::show(const ZarVideoFrame& frame) {
  {
    const std::lock_guard guard(lock);
    if (const auto last = std::exchange(lastFrame_, frame.times.elapsed))
      measuredInterval_ = frame.times.elapsed - *last;
    ++totalFrames_;
    ++framesInPeriod_;
  }
  send(frame);
}

/// The timer is never stopped: it runs out when it finds the camera at rest, and every start sets it anew.
void DarodLocalCamera::watchFrameRate() {
  const auto now = clock_->now();
  std::unique_lock guard(lock);
  if (!activity_ || now - started_ < kDarodWatchdogPeriod) return;
  const ZarVideoCaptureFormat actual = actual_;
  const auto verdict = DarodLocalCameraJudgeFrameRate(actual, std::exchange(framesInPeriod_, 0));
  std::optional<Step> next;
  if (!mustRestart_) {
    const auto before = std::exchange(beforeStep_, std::nullopt);
    if (before && 100 * verdict.measuredRate < kLeastGain * before->rate) {
      // In dim light a camera exposes longer, and smaller pictures come no faster. Then the larger ones are better, and
      // stay: at a rate near the limit, it would otherwise restart again and again. Where none came at all, as on a bus
      // without room, an even smaller size may help.
      isSlowAtAnySize_ = true;
      next = before;
    } else if (verdict.stepDownTo && !isSlowAtAnySize_) {
      next = {*verdict.stepDownTo, actual.frameInterval};
      beforeStep_ = {wanted_, chosen_.sourceInterval, verdict.measuredRate};
    }
  }
  guard.unlock();

  ZarTimerStart(*watchdog_, kDarodWatchdogPeriod);
  if (!next) return;
  ZAR_LOG(DeridUzuvizLog, Warning,
          "DarodLocalCameraFrameRateTimerCallback %s Failed keep framerate above %u(current %u) at %ux%u",
          name().c_str(), verdict.expectedRate, verdict.measuredRate, actual.size.width, actual.size.height);
  // New constraints reach the encoders and the far end, which is no work for the clock's thread.
  schedule(std::bind(whileAlive(this, &DarodLocalCamera::changeSize), next->wanted, next->interval));
}

bool DarodLocalCamera::describe(DarodLocalVideoSourceStats& stats) const {
  stats.width = actual_.size.width;
  stats.height = actual_.size.height;
  stats.frameIntervalSet = actual_.frameInterval.count();
  stats.frameIntervalMeasured = measuredInterval_.count();
  stats.totalFrames = totalFrames_;
  stats.format = DarodMediaFormatFromFourCC(actual_.format);
  stats.targetBitRate = targetBitRate.value_or(UINT32_MAX);
  if (activity_ && hasEffect()) stats.cameraEffect = DarodCameraEffectGetAndResetStats(*effect_);
  return activity_ != nullptr;
}

std::shared_ptr<DarodLocalCamera> DarodLocalCameraConstruct(const std::shared_ptr<DarodDeviceHost>& host,
                                                            std::shared_ptr<ZarVideoCapturer> capturer) {
  if (!host || !capturer) return nullptr;
  auto camera = std::make_shared<DarodLocalCamera>(host, std::move(capturer));
  camera->initialize(*host);
  return camera;
}

DarodVideoSource& DarodVideoSourceOf(DarodLocalCamera& camera) { return camera; }
std::string DarodLocalCameraGetId(const DarodLocalCamera& camera) { return camera.id; }
std::string DarodLocalCameraGetName(const DarodLocalCamera& camera) { return camera.name(); }
std::string DarodLocalCameraGetPreviewLabel(const DarodLocalCamera& camera) { return camera.previewLabel(); }
void DarodLocalCameraSetPreviewLabel(DarodLocalCamera& camera, const std::string& label) {
  camera.setPreviewLabel(label);
}
void DarodLocalCameraSetPreviewStreamLabel(DarodLocalCamera& camera, const std::string& label) {
  camera.setPreviewStreamLabel(label);
}
ZarCameraPosition DarodLocalCameraGetPosition(const DarodLocalCamera& camera) { return camera.capturer->position(); }

bool DarodLocalCameraIsVideoCapturer(const DarodLocalCamera& camera, const ZarVideoCapturer& capturer) {
  return camera.enabled && camera.capturer.get() == &capturer;
}

std::vector<DarodVideoCapability> DarodLocalCameraGetVideoCapabilities(const DarodLocalCamera& camera) {
  std::vector<DarodVideoCapability> all;
  for (const auto& capability : camera.capabilities) {
    auto& ranges = all.emplace_back(DarodVideoCapability{capability.size.width, capability.size.height}).ranges;
    for (const auto& range : capability.ranges) {
      ranges.push_back({range.longest, range.shortest, range.step});
      std::ranges::transform(range.formats, std::back_inserter(ranges.back().formats), DarodMediaFormatFromFourCC);
    }
  }
  return all;
}

bool DarodLocalCameraSetMaxConstraint(DarodLocalCamera& camera, std::uint32_t width, std::uint32_t height,
                                      nanoseconds minFrameInterval) {
  return camera.setMaxConstraint({width, height}, minFrameInterval);
}

bool DarodLocalCameraSetResourceConstraints(DarodLocalCamera& camera, const ZarVideoSourceConstraints& constraints) {
  const ZarNotifier::Lock guard(camera.notifier, camera.lock);
  camera.setConstraints(constraints);
  return true;
}

void DarodLocalCameraSetTargetBitRate(DarodLocalCamera& camera, std::uint32_t bitsPerSecond) {
  const ZarNotifier::Lock guard(camera.notifier, camera.lock);
  camera.targetBitRate = bitsPerSecond;
  camera.tellRemoteStreams([bitsPerSecond](DarodRemoteVideoStream& stream) { stream.setTargetBitRate(bitsPerSecond); });
}

void DarodLocalCameraSetSuspended(DarodLocalCamera& camera, bool suspended) {
  camera.suspended = suspended;
  camera.requestReconfigure();
}

bool DarodLocalCameraIsSuspended(const DarodLocalCamera& camera) { return camera.suspended; }
void DarodLocalCameraSetVideoContentShare(DarodLocalCamera& camera, bool isContent) { camera.isContent = isContent; }

bool DarodLocalCameraPauseRemoteRenderer(DarodLocalCamera& camera, const DarodRemoteVideoSink& renderer) {
  return setPaused(camera, renderer, true);
}

bool DarodLocalCameraResumeRemoteRenderer(DarodLocalCamera& camera, const DarodRemoteVideoSink& renderer) {
  return setPaused(camera, renderer, false);
}
