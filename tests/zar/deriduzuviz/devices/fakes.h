// A host and sinks that note what a device does to them.
#pragma once

#include <gmock/gmock.h>

#include <atomic>
#include <future>
#include <mutex>
#include <vector>

#include "base/zartask/threadpool.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/wait.h"
#include "zar/deriduzuviz/devices/cameraeffect.h"
#include "zar/deriduzuviz/devices/sinks.h"

namespace test {

using namespace std::chrono_literals;
using State = DarodDeviceState;

/// A value that several threads use.
template <class Value>
class Shared {
 public:
  // Gives a copy, so a hook fetched this way runs without the lock. It may block, or replace
  // itself through set() or take(), without a deadlock.
  Value get() const {
    const std::lock_guard guard(lock_);
    return value_;
  }
  // Reads and empties in one step, so an item added by another thread is either in this result or
  // in the next, and not lost between.
  Value take() {
    const std::lock_guard guard(lock_);
    return std::exchange(value_, {});
  }
  void set(Value value) {
    const std::lock_guard guard(lock_);
    // Swapping leaves the old value in the parameter, which is destroyed after the guard. A
    // destructor with side effects thus runs without the lock.
    std::swap(value_, value);
  }
  void add(auto item) {
    const std::lock_guard guard(lock_);
    value_.push_back(std::move(item));
  }
  std::size_t size() const {
    const std::lock_guard guard(lock_);
    return value_.size();
  }

 private:
  mutable std::mutex lock_;
  Value value_{};
};

// Runs the devices' tasks on one worker and records their reports. The atomics and Shared members
// may be changed while devices run; the plain sizes and the effect should be set before another
// thread can read them.
struct Host : DarodDeviceHost {
  bool postTask(std::function<void()> task) override {
    // Counted before it is posted, so that a task which posts another has raised the count by the
    // time it ends, as settle() needs.
    ++posted;
    return worker.post(std::move(task));
  }
  void reportState(const DarodLocalDevice&, DarodDeviceState state) override { states.add(state); }
  void postEnergy(const std::shared_ptr<DarodLocalMicrophone>&, int energy) override { energies.add(energy); }
  bool isKnownAudioDevicePair(const DarodLocalMicrophone&, const DarodLocalSpeaker&) override { return knowsPair; }
  std::optional<ZarVideoCaptureFormat> bestCaptureFormat(const ZarVideoSourceConstraints&, float percent) override {
    // Any percentage other than exactly 100 gives bestAtEighty. The interval is about 30 frames a
    // second.
    return ZarVideoCaptureFormat{percent == 100 ? bestAtFull : bestAtEighty, 33'333'333ns};
  }
  std::shared_ptr<ovra5::Clock> clock() override { return time; }
  std::shared_ptr<DarodCameraEffect> cameraEffect() override { return effect; }

  /// Waits for all tasks, also those that they post, and gives what has been reported since the last call.
  std::vector<State> settle() {
    // Each round queues a marker and waits for it, relying on the worker to keep the order of
    // posting. With 2 tasks posted, the first round compares ~0 with 2 and waits; if one of them
    // posted a third, 2 differs from 3 and another round follows; then 3 equals 3 and it ends.
    // Markers go to the worker directly and aren't counted. Calling this from a task would wait
    // for itself.
    for (unsigned before = ~0u; std::exchange(before, posted.load()) != posted;) {
      // Shared with the task, because the promise must outlive set_value(), which may still be
      // returning when the waiter wakes.
      const auto done = std::make_shared<std::promise<void>>();
      worker.post([done] { done->set_value(); });
      done->get_future().wait();
    }
    return states.take();
  }

  ZarVideoSize bestAtFull{320, 180}, bestAtEighty{320, 180};
  std::atomic<bool> knowsPair = false;
  std::atomic<unsigned> posted = 0;
  Shared<std::vector<State>> states;
  Shared<std::vector<int>> energies;
  std::shared_ptr<DarodCameraEffect> effect;
  const std::shared_ptr<ManualClock> time = std::make_shared<ManualClock>();
  // Declared last, so it is destroyed first, while the members that tasks use still exist.
  ZarWorker worker{"host"};
};

/// A camera effect that changes nothing.
struct Engine final : DarodCameraEffectEngine {
  bool load(const DarodCameraEffectInfo& info) override { return info.type != DarodCameraEffectType::None; }
  void setIntensity(std::uint32_t now) override { intensity = now; }
  void setTexture(const std::string& file) override { texture.set(file); }
  std::optional<ZarVideoFrame> process(const ZarVideoFrame& frame) override {
    // The hook can hold a frame inside the effect for as long as a test wants.
    if (const auto wait = whileProcessing.get()) wait();
    return frame;
  }
  void setLogLevel(int now) override {
    // Called before the level is stored, so the hook still sees the previous one, or -1 if none
    // was set.
    if (const auto call = whileTold.get()) call();
    logLevel = now;
  }

  std::atomic<unsigned> intensity = 0;
  std::atomic<int> logLevel = -1;
  Shared<std::string> texture;
  Shared<std::function<void()>> whileProcessing, whileTold;
};

// Registers the effect for a null owner and checks whether it then belongs to that owner; if not,
// it counts as taken. `place` has to live until the check is done, so it can't be a discarded
// temporary.
inline bool isEffectTaken(const std::shared_ptr<DarodCameraEffect>& effect) {
  const auto place = DarodCameraEffectRegister(effect, nullptr, [](auto&) {});
  return !DarodCameraEffectIsFor(*effect, nullptr);
}

struct Pictures {
  // The hook runs first and the count rises last. Once a test sees the count rise, that frame's
  // hook has returned and `last` has been set; a frame whose hook hangs isn't counted.
  void take(const ZarVideoFrame& frame) {
    if (const auto call = hook.get()) call(frame);
    last.set(frame);
    ++count;
  }

  Shared<std::function<void(const ZarVideoFrame&)>> hook;
  Shared<ZarVideoFrame> last;
  std::atomic<unsigned> count = 0;
};

/// A remote renderer; its streams write into it.
struct Sender : DarodRemoteVideoSink, Pictures, std::enable_shared_from_this<Sender> {
  struct Stream : DarodRemoteVideoStream {
    explicit Stream(std::shared_ptr<Sender> sender) : sender(std::move(sender)) {}
    // Returns what it stores: with `refuses` set, `shared` becomes false and the caller is told of
    // the failure.
    bool enable() override { return sender->shared = !sender->refuses; }
    void disable() override { sender->shared = false; }
    void sendFrame(const ZarVideoFrame& frame) override { sender->take(frame); }
    void setConstraints(const ZarVideoSourceConstraints& offered) override { sender->constraints.set(offered); }
    void setLowLatencyProfile(bool on) override { sender->lowLatency = on; }
    void setTargetBitRate(std::uint32_t rate) override { sender->bitRate = rate; }
    void setCameraControlCapabilities(const std::string& id, const DarodCameraControlCapabilities& can) override {
      sender->controlId.set(id);
      sender->control.set(can);
    }
    std::optional<std::chrono::nanoseconds> minFrameInterval() const override { return sender->interval.get(); }
    void resetLastFrameTime() override { ++sender->resets; }
    DarodRemoteRendererStreamStats stats() const override { return {.name = "sent"}; }
    const std::shared_ptr<Sender> sender;
  };

  std::string name() const override { return "room"; }
  bool isPaused() const override { return paused; }
  std::shared_ptr<DarodRemoteVideoStream> createStream(const std::string&, ZarSourceType kind,
                                                       const ZarVideoSourceConstraints& offered,
                                                       std::function<void()> callback) override {
    ++streams;
    type = kind;
    constraints.set(offered);
    // Stored before whileCreating runs, so that hook can already call askFor().
    onConfigured.set(std::move(callback));
    if (const auto call = whileCreating.get()) call();
    return std::make_shared<Stream>(shared_from_this());
  }

  void askFor(std::chrono::nanoseconds wanted) {
    // The interval is set before the callback, so a device that reads minFrameInterval() from
    // within it gets the new value. A stream must have been created first, since calling an empty
    // std::function throws.
    interval.set(wanted);
    onConfigured.get()();
  }
  ZarVideoSize largest() const {
    // Needs constraints that carry capabilities. The last entry is taken as the largest, so this
    // depends on their ascending order; an empty list gives a default size.
    const auto sizes = constraints.get().capabilities.value();
    return sizes.empty() ? ZarVideoSize{} : ZarVideoSize{sizes.back().width, sizes.back().height};
  }

  std::atomic<bool> paused = false, refuses = false, shared = false, lowLatency = false;
  std::atomic<unsigned> streams = 0, resets = 0, bitRate = 0;
  std::atomic<ZarSourceType> type{};
  Shared<ZarVideoSourceConstraints> constraints;
  Shared<std::optional<std::chrono::nanoseconds>> interval;
  Shared<std::function<void()>> onConfigured, whileCreating;
  Shared<std::string> controlId;
  Shared<DarodCameraControlCapabilities> control;
};

/// A local renderer.
struct Viewer : DarodLocalVideoSink, Pictures, std::enable_shared_from_this<Viewer> {
  struct Stream : DarodLocalVideoStream {
    explicit Stream(std::shared_ptr<Viewer> viewer) : viewer(std::move(viewer)) {}
    void onFrame(const ZarVideoFrame& frame) override { viewer->take(frame); }
    // Here `streams` is the number still open, unlike in Sender, where it only grows. It is
    // signed, so one stop too many shows as -1.
    void stop() override { --viewer->streams; }
    void setLabel(const std::string& text, bool isStreamLabel) override {
      // The prefix tells the two kinds of label apart: "x" is noted as "stream x" for a stream
      // label and as "x" otherwise.
      viewer->label.set((isStreamLabel ? "stream " : "") + text);
    }
    void setCameraControl(bool show, DarodCameraControlHandler handler) override {
      // Hiding the controls stores an empty handler, so a test can check for them by testing the
      // handler.
      viewer->controls.set(show ? handler : nullptr);
    }
    bool setPosition(std::int32_t, std::int32_t, std::uint32_t, std::uint32_t, std::chrono::nanoseconds) override {
      return true;
    }
    DarodLocalRendererStreamStats stats() const override { return {.name = "shown"}; }
    const std::shared_ptr<Viewer> viewer;
  };

  std::string name() const override { return "view"; }
  std::shared_ptr<DarodLocalVideoStream> addStream(const DarodLocalDevice&, std::function<void()>) override {
    ++streams;
    return std::make_shared<Stream>(shared_from_this());
  }

  std::atomic<int> streams = 0;
  Shared<std::string> label;
  Shared<DarodCameraControlHandler> controls;
};

/// A remote speaker.
struct Listener : DarodRemoteAudioSink, std::enable_shared_from_this<Listener> {
  struct Stream : DarodRemoteAudioStream {
    explicit Stream(std::shared_ptr<Listener> listener) : listener(std::move(listener)) {}
    bool share() override { return listener->shared = true; }
    void unshare() override { listener->shared = false; }
    void sendFrame(const ZarAudioFrame& frame) override {
      // Runs before the frame is added, so a hook that blocks also keeps its frame out of
      // `frames`.
      if (const auto call = listener->hook.get()) call();
      listener->frames.add(frame);
    }
    void setCapability(const ZarAudioFormat& given, std::chrono::nanoseconds) override { listener->format.set(given); }
    void setPaused(bool on) override { listener->streamPaused = on; }
    void setSignalType(bool on) override { listener->unprocessed = on; }
    DarodRemoteSpeakerStreamStats stats() const override { return {.name = "sent"}; }
    const std::shared_ptr<Listener> listener;
  };

  std::string name() const override { return "room"; }
  bool isPaused() const override { return paused; }
  bool isClientCanResume() const override { return mayResume; }
  std::shared_ptr<DarodRemoteAudioStream> createStream(const std::string&) override {
    return std::make_shared<Stream>(shared_from_this());
  }

  /// Waits for this many new frames.
  std::vector<ZarAudioFrame> await(std::size_t count) {
    // Older frames are dropped first, so the result holds only later ones. It may hold more than
    // `count`, and after a timeout, which fails the test, fewer.
    frames.take();
    EXPECT_TRUE(waitFor([&] { return frames.size() >= count; }, 60s));
    return frames.take();
  }

  std::atomic<bool> paused = false, mayResume = true, shared = false, streamPaused = false, unprocessed = false;
  Shared<ZarAudioFormat> format;
  Shared<std::vector<ZarAudioFrame>> frames;
  Shared<std::function<void()>> hook;
};

struct DeviceTest : testing::Test {
  // Runs while the four members below still exist, but after those of a derived fixture are gone.
  // Tasks left over at that point must not refer to the latter.
  ~DeviceTest() override { host->worker.finish(); }

  const std::shared_ptr<Host> host = std::make_shared<Host>();
  const std::shared_ptr<Sender> sender = std::make_shared<Sender>();
  const std::shared_ptr<Viewer> viewer = std::make_shared<Viewer>();
  const std::shared_ptr<Listener> listener = std::make_shared<Listener>();
};

}  // namespace test

// googletest finds PrintTo by argument-dependent lookup, so it must stand in the type's own
// namespace, not in `test`. A failure then shows 320x180 instead of raw bytes.
inline void PrintTo(const ZarVideoSize& size, std::ostream* out) { *out << size.width << 'x' << size.height; }
inline void PrintTo(DarodDeviceState state, std::ostream* out) { *out << DarodDeviceStateToString(state); }
