/*
 * Turns frames that the application makes into pictures of a video source, and tells the
 * application when they are wanted and at what interval. A frame is converted to I420 and goes
 * through accept to deliver; a virtual camera may send it through the camera effect in between. In
 * the other direction, retune compares the wanted interval with the present state and calls the
 * matching function of the listener. Listeners are copied under the lock and called without it, so
 * they may call back into the source. The virtual video source reports released buffers through
 * its host, while the window share has no host and runs its tasks at once.
 */
#include "zar/deriduzuviz/devices/virtualvideo.h"

#include <utility>

#include "zar/deriduzuviz/devices/cameraeffect.h"
#include "zar/deriduzuviz/devices/sharesource_impl.h"
#include "zar/deriduzuviz/devices/videoframe.h"
#include "zar/deriduzuviz/devices/videorules.h"
#include "zar/deriduzuviz/log.h"

using namespace std::chrono_literals;
using std::chrono::nanoseconds;

namespace {

// One thirtieth of a second, so about 30 pictures per second.
constexpr auto kCameraInterval = 33'333'333ns;

constexpr DarodShareKind kVirtualShare{.type = "DarodVirtualVideoSource",
                                       .discreteSetter = "SetDiscreteConstraints_",
                                       .frameHandler = "OnFrame",
                                       .firstInterval = kCameraInterval,
                                       .isVirtual = true};
// Has the same type name as the virtual share; the application's choice of source type decides
// between them in the constructor.
constexpr DarodShareKind kVirtualCamera{.type = "DarodVirtualVideoSource",
                                        .discreteSetter = "SetDiscreteConstraints_",
                                        .frameHandler = "OnFrame",
                                        .sourceType = ZAR_SOURCETYPE_InteractiveVideo,
                                        .preference = 1,
                                        .longestInterval = 1s,
                                        .usualInterval = kCameraInterval,
                                        .firstInterval = kCameraInterval,
                                        .offersLadder = true,
                                        .isVirtual = true};
// Isn't marked as virtual, so describe leaves the format in its statistics as the base class set
// it.
constexpr DarodShareKind kVirtualWindow{.type = "DarodVirtualWindowShare",
                                        .discreteSetter = "SetDiscreteConstraints",
                                        .frameHandler = "OnFrame",
                                        .setsLowLatency = false};

}  // namespace

/// A share whose pictures the application makes. Instead of starting and stopping a capture it tells the application.
template <class Self>
struct DarodFedShare : DarodShareSource {
  DarodFedShare(const DarodShareKind& kind, std::weak_ptr<DarodDeviceHost> host, std::string id, std::string name)
      : DarodShareSource(kind, std::move(host), std::move(id), std::move(name)) {
    // Needs this-> because the parameter of the same name has already been moved from.
    ZAR_LOG(DeridUzuvizLog, Debug, "%sConstruct %s", type, this->id.c_str());
  }
  ~DarodFedShare() override { ZAR_LOG(DeridUzuvizLog, Debug, "%sDestruct %s", type, id.c_str()); }

  void setListener(DarodVirtualSourceListener<Self> listener) {
    const std::lock_guard guard(lock);
    // The former listener ends up in the parameter, which outlives the guard, so whatever its
    // functions captured is destroyed without the lock.
    std::swap(listener_, listener);
  }

  void onFrame(const ZarVideoFrame& frame) {
    // A frame that can't be converted is dropped silently.
    if (const auto converted = ZarVideoFrameToI420(frame, pool_)) accept(*converted);
  }

 protected:
  // Gets I420 frames only. An override has to see to it that the picture reaches deliver in the
  // end.
  virtual void accept(const ZarVideoFrame& frame) { deliver(frame); }
  // On the worker, before the listener hears of it.
  virtual void onStart() {}
  virtual void onRest() {}

  bool describe(DarodLocalVideoSourceStats& stats) const override {
    // Called just for the fields that it fills in; the answer is whether the application has been
    // asked for pictures.
    DarodShareSource::describe(stats);
    if (kind_.isVirtual) stats.format = DarodMediaFormat::I420;
    return isStarted_;
  }

 private:
  // No interval means that no pictures are wanted. For example, from rest, 33'333'333 ns calls
  // onStart, then 66'666'666 ns calls onReconfigure, the same value again calls nothing, and no
  // interval calls onStop.
  void retune(std::optional<nanoseconds> interval) override {
    // Before the lock is taken, because the override takes it itself. It also runs when the source
    // is at rest already, so it has to bear repetition.
    if (!interval) onRest();
    std::unique_lock guard(lock);
    const auto listener = listener_;
    const bool wasStarted = std::exchange(isStarted_, interval.has_value());
    // Without an interval the exchange is skipped, so the last one stays stored while the source
    // rests.
    const bool isOtherInterval = interval && std::exchange(captureInterval_, *interval) != interval;
    guard.unlock();
    if (!wasStarted && interval) onStart();
    // Keeps the source alive during the calls, even if the listener drops the application's last
    // pointer.
    const auto self = shared(static_cast<Self*>(this));
    if (wasStarted && !interval && listener.onStop) listener.onStop(self);
    // A changed interval implies that there is one, so it can be dereferenced. A source that has
    // just started hears its interval from onStart instead.
    if (wasStarted && isOtherInterval && listener.onReconfigure) listener.onReconfigure(self, *interval);
    if (!wasStarted && interval && listener.onStart) listener.onStart(self, *interval);
  }

  DarodVirtualSourceListener<Self> listener_;
  // Guarded by the lock. It changes before the listener is called, so a listener that asks for
  // statistics already sees the new state.
  bool isStarted_ = false;
};

struct DarodVirtualVideoSource final : DarodFedShare<DarodVirtualVideoSource> {
  DarodVirtualVideoSource(std::weak_ptr<DarodDeviceHost> host, DarodVirtualVideoSourceType sourceType, std::string id,
                          std::string name)
      : DarodFedShare(sourceType == DarodVirtualVideoSourceType::Camera ? kVirtualCamera : kVirtualShare, host,
                      std::move(id), std::move(name)),
        sourceType(sourceType) {
    // The base class got a copy of the weak pointer, so it is still usable here.
    const auto owner = host.lock();
    // Shares never get an effect, so for them every check of it fails at once.
    if (owner && sourceType == DarodVirtualVideoSourceType::Camera) effect_ = owner->cameraEffect();
  }

  void setBufferListener(DarodBufferReleasedListener listener) {
    const std::lock_guard guard(lock);
    onBufferReleased_.swap(listener);
  }

  /// The frame, with a deleter that reports the application's buffer as released. An encoder may keep a frame that
  /// needs no conversion, even for longer than the application keeps the source.
  ZarVideoFrame watched(const DarodVideoFrame& given) {
    ZarVideoFrame frame = given.frame;
    // Without a size there is nothing to report, and the frame keeps its own owner.
    if (given.bufferSize == 0) return frame;
    const std::uint8_t* const buffer = frame.planes[0].data;
    // Holds the source strongly, so the report can still be made when the application has dropped
    // the source before an encoder lets go of the frame.
    const auto tell = std::bind(&DarodVirtualVideoSource::reportReleased, shared(this), buffer, given.bufferSize);
    // Frees nothing itself. It holds the previous owner, so the pixels stay valid while a frame
    // uses them, and it schedules the report because the last reference may be dropped on any
    // thread.
    const auto release = [self = shared(this), tell, pixels = frame.buffer](const void*) { self->schedule(tell); };
    // Only this copy of the frame gets the new owner. Sending the same frame twice therefore makes
    // two owners and leads to two reports.
    frame.buffer = std::shared_ptr<const void>(buffer, release);
    return frame;
  }

  const DarodVirtualVideoSourceType sourceType;

 private:
  std::optional<DarodLocalDevice> handle() override { return shared(this); }
  void onLocalStreamAdded(const std::shared_ptr<DarodLocalVideoStream>& stream) override {
    // This function is called without the lock, but labelPreview needs it. The notifier's calls
    // follow once the lock is gone.
    const ZarNotifier::Lock guard(notifier, lock);
    labelPreview(stream, previewLabel_, false);
  }

  void reportReleased(const std::uint8_t* buffer, std::size_t size) {
    std::unique_lock guard(lock);
    // Looked up when the report is made, so a buffer that was sent under an earlier listener is
    // reported to the present one.
    const auto listener = onBufferReleased_;
    guard.unlock();
    if (listener) listener(shared(this), buffer, size);
  }

  void onStart() override {
    // Processed pictures come back through this callback straight into deliver and not into
    // accept, which would send them round again.
    if (effect_) take(DarodCameraEffectRegister(effect_, this, whileAlive(this, &DarodVirtualVideoSource::deliver)));
  }
  void onRest() override { take(nullptr); }
  void disable() override {
    DarodFedShare::disable();
    // Gives the place up here too, so it doesn't depend on a later retune.
    take(nullptr);
  }
  // Stores a new registration with the effect, or with null gives up the present one.
  void take(std::unique_ptr<ZarActivity> place) {
    // Declared before the guard and so destroyed after it: the old registration ends without the
    // lock.
    std::unique_ptr<ZarActivity> ending;
    const std::lock_guard guard(lock);
    // A disabled source keeps no place, so one that was being registered while disable ran is
    // dropped instead of staying behind.
    ending = std::exchange(place_, enabled ? std::move(place) : nullptr);
  }
  // The effect comes from the host and may be working for another source. Needs no lock, as the
  // pointer is set once, so describe can call it under the lock.
  bool hasEffect() const { return effect_ && DarodCameraEffectIsFor(*effect_, this); }

  void accept(const ZarVideoFrame& frame) override {
    // Until the effect is ready, pictures go out unprocessed, so the video doesn't wait for it.
    if (!hasEffect() || !DarodCameraEffectIsReady(*effect_)) return deliver(frame);
    const ZarVideoSize size = DarodVideoSnapToStandardSize(frame.size());
    const auto fitting = size == frame.size() ? frame : DarodVideoFrameResizeFrame(frame, size, kZarI420, false, pool_);
    // A picture that couldn't be resized is dropped. The result of the others arrives through the
    // callback that onStart registered.
    if (fitting) DarodCameraEffectProcessFrame(*effect_, this, *fitting);
  }

  bool describe(DarodLocalVideoSourceStats& stats) const override {
    if (hasEffect()) stats.cameraEffect = DarodCameraEffectGetAndResetStats(*effect_);
    return DarodFedShare::describe(stats);
  }

  std::shared_ptr<DarodCameraEffect> effect_;  // set once
  // The registration with the effect; null at rest. Guarded by the lock.
  std::unique_ptr<ZarActivity> place_;
  DarodBufferReleasedListener onBufferReleased_;
};

struct DarodVirtualWindowShare final : DarodFedShare<DarodVirtualWindowShare> {
  DarodVirtualWindowShare(std::string id, std::string name)
      : DarodFedShare(kVirtualWindow, {}, std::move(id), std::move(name)) {}

 private:
  // There is no host and so no worker. The task runs from the flush on the calling thread, which
  // is why the listener hears of an event before the operation that caused it returns.
  bool schedule(std::function<void()> task) override {
    notifier.post(std::move(task));
    notifier.flush();
    return true;
  }
};

std::shared_ptr<DarodVirtualVideoSource> DarodVirtualVideoSourceConstruct(const std::shared_ptr<DarodDeviceHost>& host,
                                                                          DarodVirtualVideoSourceType type,
                                                                          const std::string& id,
                                                                          const std::string& name) {
  return std::make_shared<DarodVirtualVideoSource>(host, type, id, name);
}

DarodVideoSource& DarodVideoSourceOf(DarodVirtualVideoSource& source) { return source; }
std::string DarodVirtualVideoSourceGetId(const DarodVirtualVideoSource& source) { return source.id; }
std::string DarodVirtualVideoSourceGetName(const DarodVirtualVideoSource& source) { return source.name(); }
DarodVirtualVideoSourceType DarodVirtualVideoSourceGetType(const DarodVirtualVideoSource& source) {
  return source.sourceType;
}
bool DarodVirtualVideoSourceIsSelected(const DarodVirtualVideoSource& source) {
  return !source.streams().remote.empty();
}

bool DarodVirtualVideoSourceRegisterEventListener(DarodVirtualVideoSource& source,
                                                  DarodVirtualSourceListener<DarodVirtualVideoSource> listener,
                                                  DarodBufferReleasedListener onBufferReleased) {
  source.setListener(std::move(listener));
  // Replaces the earlier one even when it is left out, so registering again without it ends the
  // reports about buffers.
  source.setBufferListener(std::move(onBufferReleased));
  return true;
}

void DarodVirtualVideoSourceSetPreviewLabel(DarodVirtualVideoSource& source, const std::string& label) {
  source.setPreviewLabel(label);
}

bool DarodVirtualVideoSourceSetBoundsConstraints(DarodVirtualVideoSource& source, const DarodFrameBounds& bounds) {
  return source.setBounds(bounds);
}

bool DarodVirtualVideoSourceSetDiscreteConstraints_(DarodVirtualVideoSource& source,
                                                    const DarodDiscreteFrames& frames) {
  return source.setDiscrete(frames);
}

void DarodVirtualVideoSourceOnFrame(DarodVirtualVideoSource& source, const std::shared_ptr<DarodVideoFrame>& frame) {
  // The frame is wrapped before the conversion, so the report waits for whichever is last to hold
  // the original pixels, be it the conversion or an encoder.
  if (frame) source.onFrame(source.watched(*frame));
}

std::shared_ptr<DarodVirtualWindowShare> DarodVirtualWindowShareConstruct(
    const std::string& id, const std::string& name, DarodVirtualSourceListener<DarodVirtualWindowShare> listener) {
  auto share = std::make_shared<DarodVirtualWindowShare>(id, name);
  // Set before anybody else has the share, so no event can be missed.
  share->setListener(std::move(listener));
  return share;
}

DarodVideoSource& DarodVideoSourceOf(DarodVirtualWindowShare& share) { return share; }
std::string DarodVirtualWindowShareGetId(const DarodVirtualWindowShare& share) { return share.id; }
std::string DarodVirtualWindowShareGetName(const DarodVirtualWindowShare& share) { return share.name(); }

bool DarodVirtualWindowShareSetDiscreteConstraints(DarodVirtualWindowShare& share, const DarodDiscreteFrames& frames) {
  // Refused constraints cause no reconfiguration. When they are accepted, the result is that of
  // the request.
  return share.setDiscrete(frames) && share.requestReconfigure();
}

void DarodVirtualWindowShareOnFrame(DarodVirtualWindowShare& share, const DarodVideoFrame& frame) {
  // Passed on without a wrapper, as a window share has no listener for released buffers.
  share.onFrame(frame.frame);
}
