/*
 * Decides what a share offers its encoders and how often it captures. A source starts in a default
 * mode and moves to bounds or one discrete size when a setter is called, a virtual one also at its
 * first frame. Setters and frames of a new size change this state under the lock and pass the
 * outcome to the streams through apply(). offer() gives a new remote stream its first constraints
 * and forgets the last size, so that deliver() takes the next frame for a change. reconfigure()
 * gathers the intervals that encoders ask for and has retune() adjust the capture.
 */
#include <utility>
#include <vector>

#include "zar/deriduzuviz/devices/sharesource_impl.h"
#include "zar/deriduzuviz/devices/videorules.h"
#include "zar/deriduzuviz/log.h"
#include "zar/records/media/framerate.h"

using namespace std::chrono_literals;
using std::chrono::nanoseconds;

namespace {

// From ten frames a second on, a share is a moving picture.
constexpr auto kLongestLowLatencyInterval = 100ms;

/// Applications give a virtual source "30" and mean frames in a second.
nanoseconds asInterval(nanoseconds value) {
  // 30 becomes 1,000,000,000 / 30 = 33,333,333 ns. 119 is the last value read as a rate; 120 stays
  // 120 ns. Zero and negative values pass unchanged, so that areIntervals() still refuses them.
  return value > 0ns && value < 120ns ? nanoseconds(1s) / value.count() : value;
}

bool areIntervals(const char* type, const char* setter, nanoseconds longest, nanoseconds shortest) {
  if (longest > 0s && shortest > 0s) return true;
  ZAR_LOG(DeridUzuvizLog, Warning, "%s%s: frame interval cannot be 0, %ld-%ld", type, setter, longest.count(),
          shortest.count());
  return false;
}

void logDiscrete(const DarodShareKind& kind, const std::string& subject, const DarodDiscreteFrames& frames) {
  ZAR_LOG(DeridUzuvizLog, Info, "%s%s %s%s: %u X %u : %u-%u%s", kind.type, kind.discreteSetter, subject.c_str(),
          kind.beforeColon, frames.width, frames.height, ZarFrameRateOf(frames.maxFrameInterval),
          ZarFrameRateOf(frames.frameInterval),
          kind.isVirtual ? "" : (" scaleFactor: " + std::to_string(frames.scaleFactor)).c_str());
}

}  // namespace

DarodShareSource::DarodShareSource(const DarodShareKind& kind, std::weak_ptr<DarodDeviceHost> host, std::string id,
                                   std::string name)
    : DarodVideoSource(kind.type, std::move(host), std::move(id), std::move(name)),
      kind_(kind),
      captureInterval_(kind.usualInterval),
      discrete_{kind.longestInterval, kind.firstInterval} {}

// Default and Discrete both offer the one size in discrete_. Within bounds the size of the last
// frame goes along, which is why a resize has to work them out again.
ZarVideoSourceConstraints DarodShareSource::constraints() const {
  if (mode_ != Mode::Bounds) return DarodVideoCapabilityCreateDiscreteConstraints(discrete_, kind_.preference);
  return kind_.offersLadder ? DarodVideoCapabilityCreateLadderConstraints(bounds_, size_, kind_.preference)
                            : DarodVideoCapabilityCreateMaxSizeConstraints(bounds_, size_, kind_.preference);
}

bool DarodShareSource::wantsLowLatency() const {
  const nanoseconds shortest = mode_ == Mode::Bounds ? bounds_.minFrameInterval : discrete_.frameInterval;
  return kind_.setsLowLatency && shortest <= kLongestLowLatencyInterval;
}

// The caller holds the lock and has set the mode and its values first, because the constraints and
// the profile are both derived from them here.
void DarodShareSource::apply() {
  applyConstraints(constraints());
  // Only ever turned on: a stream can't leave that profile.
  if (wantsLowLatency()) tellRemoteStreams([](DarodRemoteVideoStream& stream) { stream.setLowLatencyProfile(true); });
}

bool DarodShareSource::setBounds(DarodFrameBounds bounds) {
  if (kind_.isVirtual) {
    bounds.maxFrameInterval = asInterval(bounds.maxFrameInterval);
    bounds.minFrameInterval = asInterval(bounds.minFrameInterval);
  }
  if (!areIntervals(type, "SetBoundsConstraints", bounds.maxFrameInterval, bounds.minFrameInterval)) return false;
  ZAR_LOG(DeridUzuvizLog, Info, "%sSetConstraints %s : %u-%u X %u-%u : %u-%u", type, subject().c_str(), bounds.maxWidth,
          bounds.minWidth, bounds.maxHeight, bounds.minHeight, ZarFrameRateOf(bounds.maxFrameInterval),
          ZarFrameRateOf(bounds.minFrameInterval));
  const ZarNotifier::Lock guard(notifier, lock);
  mode_ = Mode::Bounds;
  bounds_ = bounds;
  apply();
  return true;
}

bool DarodShareSource::setDiscrete(DarodDiscreteFrames frames) {
  // The rebuilt record leaves out the scale factor, so for a virtual source it falls back to 1
  // whatever the caller gave.
  if (kind_.isVirtual)
    frames = {asInterval(frames.maxFrameInterval), asInterval(frames.frameInterval), frames.width, frames.height};
  if (!areIntervals(type, kind_.discreteSetter, frames.maxFrameInterval, frames.frameInterval)) return false;
  logDiscrete(kind_, subject(), frames);
  const ZarNotifier::Lock guard(notifier, lock);
  mode_ = Mode::Discrete;
  discrete_ = frames;
  apply();
  return true;
}

bool DarodShareSource::setFrameInterval(nanoseconds interval) {
  if (interval <= 0s) {
    ZAR_LOG(DeridUzuvizLog, Warning, "%sSetFrameInterval: frame interval cannot be 0", type);
    return false;
  }
  DarodDiscreteFrames frames;
  {
    // In one step: a frame's new size that came in between would be overwritten, and never be offered again.
    const ZarNotifier::Lock guard(notifier, lock);
    mode_ = Mode::Discrete;
    // The size is that of the last frame, or 0 X 0 if none has come since the last offer;
    // deliver() fills it in then. The scale factor set earlier stays.
    frames = discrete_ = {kind_.longestInterval, interval, size_.width, size_.height, discrete_.scaleFactor};
    apply();
  }
  ZAR_LOG(DeridUzuvizLog, Info, "%sSetFrameInterval %s : %u X %u : %u-%u scaleFactor: %f", type, subject().c_str(),
          frames.width, frames.height, ZarFrameRateOf(frames.maxFrameInterval), ZarFrameRateOf(interval),
          frames.scaleFactor);
  logDiscrete(kind_, subject(), frames);
  return true;
}

DarodVideoSource::Offer DarodShareSource::offer() {
  const ZarVideoSize expected = enabled ? expectedSize() : ZarVideoSize{};
  std::unique_lock guard(lock);
  // With this emptied, constraints() below offers bounds without a picture size; the next frame
  // makes up for it through apply().
  size_ = {};
  if (mode_ == Mode::Default) {
    discrete_.width = expected.width;
    discrete_.height = expected.height;
  }
  const Mode mode = mode_;
  const DarodDiscreteFrames frames = discrete_;
  Offer first{.name = kind_.isVirtual ? id : name_,
              .type = kind_.sourceType,
              .constraints = constraints(),
              .lowLatency = mode != Mode::Default && wantsLowLatency()};
  // Must follow the copy and the constraints above: the first default offer still carries the
  // kind's firstInterval, later ones the usual interval.
  if (mode == Mode::Default) discrete_.frameInterval = kind_.usualInterval;
  guard.unlock();

  if (mode == Mode::Default) {
    ZAR_LOG(DeridUzuvizLog, Debug, "%sAddToRemoteRenderer %s default constraints: %u X %u : %u-%u scaleFactor: %f",
            type, subject().c_str(), frames.width, frames.height, ZarFrameRateOf(frames.maxFrameInterval),
            ZarFrameRateOf(frames.frameInterval), frames.scaleFactor);
  } else {
    ZAR_LOG(DeridUzuvizLog, Debug, "%sAddToRemoteRenderer %s set %s constraints", type, subject().c_str(),
            mode == Mode::Bounds ? "bounds" : "discrete");
  }
  return first;
}

void DarodShareSource::reconfigure() {
  std::unique_lock guard(lock);
  const Streams now = streams_;
  const nanoseconds previewInterval = discrete_.frameInterval;
  guard.unlock();
  std::vector<std::optional<nanoseconds>> encoders;
  // A stream whose encoder isn't configured yet adds an empty entry, so that
  // DarodShareCaptureNeed() learns of it too.
  for (const auto& link : now.remote) encoders.push_back(link.stream->minFrameInterval());
  const auto need = DarodShareCaptureNeed(encoders, !now.local.empty(), previewInterval, kind_.usualInterval);
  if (need.isGuess)
    ZAR_LOG(DeridUzuvizLog, Warning, "encodeFrameInterval is not set on any of the remote renderer streams");
  retune(need.interval);
}

void DarodShareSource::deliver(const ZarVideoFrame& frame) {
  std::optional<Mode> resizedIn;
  {
    const ZarNotifier::Lock guard(notifier, lock);
    ++frames_;
    // Frames of 1280 X 720 followed by some of 1920 X 1080 enter this block once for each size;
    // the others only raise the count.
    if (std::exchange(size_, frame.size()) != frame.size()) {
      // Taken before the mode may change below, so that the log line names the mode in which the
      // frame arrived.
      resizedIn = mode_;
      discrete_.width = frame.width;
      discrete_.height = frame.height;
      if (mode_ == Mode::Default && kind_.isVirtual) mode_ = Mode::Discrete;
      apply();
    }
  }
  if (resizedIn) {
    constexpr const char* kWords[] = {"changing default", "set bounds", "update discrete"};
    ZAR_LOG(DeridUzuvizLog, Debug, "%s%s %s %s constraints: %u X %u", type, kind_.frameHandler, subject().c_str(),
            kWords[static_cast<int>(*resizedIn)], frame.width, frame.height);
  }
  // Comes after apply(), so that the streams are offered a new size before its first frame, and
  // without the lock, as they may call back.
  send(frame);
}

// The figures are filled in whether or not there is an activity; only the result tells the two
// cases apart.
bool DarodShareSource::describe(DarodLocalVideoSourceStats& stats) const {
  stats.width = size_.width;
  stats.height = size_.height;
  stats.frameIntervalSet = captureInterval_.count();
  stats.totalFrames = frames_;
  return activity_ != nullptr;
}
