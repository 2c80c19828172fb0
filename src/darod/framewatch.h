// Asks the stack for a source's pictures, but only while somebody looks at them.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <tuple>
#include <utility>

#include <boost/shared_ptr.hpp>

#include "base/log/log.h"
#include "src/darod/connection.h"
#include "src/darod/framestream.h"
#include "src/darod/run.h"

namespace ovra5::core::conference {

struct FrameSize {
  std::uint32_t width = 0, height = 0;
  bool operator==(const FrameSize&) const = default;
};

/// The limits a camera is captured with.
struct CaptureQuality {
  FrameSize size;
  std::uint32_t frameRate = 0;
  bool operator==(const CaptureQuality&) const = default;
};

/// Frames per second as the distance of two frames, in whole microseconds. 0 stands for every frame.
constexpr std::chrono::nanoseconds frameInterval(std::uint32_t frameRate) {
  constexpr std::chrono::microseconds oneSecond = std::chrono::seconds(1);
  return frameRate == 0 ? std::chrono::microseconds::zero() : oneSecond / frameRate;
}

/// The frame listener of one source: the selected device of a local kind, or one participant's device of a remote kind.
/// The inputs may change at any time, also while the adapter is stopped; a worker updates the listener.
template <class Kind>
class DarodFrameWatch : public std::enable_shared_from_this<DarodFrameWatch<Kind>> {
 public:
  using Handle = typename Kind::Handle;
  using Device = boost::shared_ptr<typename Kind::Model>;
  /// The stack's handle of a device; null once the device is gone.
  using Find = std::function<std::shared_ptr<Handle>(const Device&)>;

  /// Watches with the same pinned coordination call the stack one after another. Every frame starts as a copy of
  /// `blank`.
  explicit DarodFrameWatch(const rxcpp::observe_on_one_worker& coordination, typename Kind::Frame blank = {})
      : frames(std::move(blank)), coordination_(coordination.pinned()) {}

  const rxcpp::subjects::behavior<bool> isWatched{false};
  const rxcpp::subjects::behavior<std::uint32_t> frameRate{0};
  const rxcpp::subjects::behavior<FrameSize> size{FrameSize()};
  const rxcpp::subjects::behavior<CaptureQuality> quality{CaptureQuality()};  ///< a change restarts the camera
  DarodVideoFrameStream<typename Kind::Frame> frames;

  /// Follows the inputs and `device`, which is empty while there is none, until the run ends.
  void start(DarodRun& run, const rxcpp::observable<Device>& device, Find find) {
    lifetime_ = rxcpp::composite_subscription();
    run.lifetime.add(lifetime_);
    // The stack hands out remote pictures only during a meeting.
    const auto isAvailable = Kind::isRemote ? run.isInMeeting.get_observable() : rxcpp::observable<>::from(true);
    const auto makeInputs = [](const auto&... values) { return Inputs{values...}; };
    isWatched.get_observable()
        .distinct_until_changed()
        .combine_latest(coordination_, makeInputs, device, frameRate.get_observable().distinct_until_changed(),
                        size.get_observable().distinct_until_changed(),
                        quality.get_observable().distinct_until_changed(), isAvailable.distinct_until_changed())
        .subscribe(lifetime_, run.callback([self = this->weak_from_this(), find](DarodRun& now, const Inputs& inputs) {
          if (const auto alive = self.lock()) alive->updateFrameListener(now, inputs, find);
        }));
  }

  /// For a source that won't come back: ends its frames on the worker, after the tasks that wait there.
  void retire(DarodRun& run) {
    lifetime_.unsubscribe();
    coordination_.create_worker().schedule(
        run.callback([self = this->shared_from_this()](DarodRun& now) { self->stop(now.connector()); }));
  }

  /// Ends the listener and the frames. To be called on the worker, or anywhere once the run has ended.
  void stop(VirezIzidizira& connector) {
    if (const auto ending = takeRegistration()) unregisterFrameListener(connector, ending->handle);
    frames.stop();
  }

 private:
  /// What the stack is asked for.
  struct Request {
    std::string deviceId;
    std::uint32_t frameRate = 0;
    FrameSize size;
    CaptureQuality quality;
    bool operator==(const Request&) const = default;
  };
  struct Inputs {
    bool isWatched;
    Device device;
    std::uint32_t frameRate;
    FrameSize size;
    CaptureQuality quality;
    bool isAvailable;

    bool hasSource() const { return device && isAvailable; }
    std::optional<Request> request() const {
      if (!isWatched || !hasSource()) return std::nullopt;
      return Request{device->getId(), frameRate, size, quality};
    }
  };
  struct Registration {
    Request request;
    std::shared_ptr<Handle> handle;
  };

  void updateFrameListener(DarodRun& run, const Inputs& inputs, const Find& find) {
    const auto request = inputs.request();
    if (request && isRegistered(*request)) return;
    const auto ending = takeRegistration();
    // The stack puts a new listener of the same source in the place of the old one. Were that ended first, the sender
    // would be asked to stop, and with every change of the layout the picture would wait for an intra frame.
    const bool isReplaced =
        Kind::isRemote && ending && request && !run.isOver() && find(inputs.device) == ending->handle;
    if (isReplaced && listen(run, {*request, ending->handle})) return;
    if (ending) {
      // When the meeting ends, the stack drops the listeners of remote sources itself and refuses this call.
      const bool mayBeRefused = Kind::isRemote && !inputs.hasSource();
      if (!unregisterFrameListener(run.connector(), ending->handle) && !mayBeRefused) {
        notifyFailure(run, "unregister", Kind::listenStopFailed);
      }
    }
    const auto handle = request && !isReplaced && !run.isOver() ? find(inputs.device) : nullptr;
    if (handle && listen(run, {*request, handle})) return;
    // Not when one registration replaces another, which subscribers don't notice. Last, as they may stop the adapter.
    frames.stop();
  }

  /// False when no listener is registered afterwards.
  bool listen(DarodRun& run, const Registration& registration) {
    // Started first: an unchanging screen may send a single frame, which would be dropped before the start.
    const bool isBeginning = frames.start();
    if (!registerFrameListener(run, registration)) {
      notifyFailure(run, "register", Kind::listenStartFailed);
      if (isBeginning) frames.retractStart();
      return false;
    }
    if (keepRegistration(run, registration)) return true;
    unregisterFrameListener(run.connector(), registration.handle);
    return false;
  }

  bool isRegistered(const Request& request) const {
    const std::lock_guard lock(mutex_);
    return registration_ && registration_->request == request;
  }
  std::optional<Registration> takeRegistration() {
    const std::lock_guard lock(mutex_);
    return std::exchange(registration_, std::nullopt);
  }
  /// False when the run has ended meanwhile: `stop` may have found no registration yet, and the caller undoes this one.
  bool keepRegistration(const DarodRun& run, const Registration& registration) {
    const std::lock_guard lock(mutex_);
    if (run.isOver()) return false;
    registration_ = registration;
    return true;
  }

  bool registerFrameListener(DarodRun& run, const Registration& registration) {
    const Request& request = registration.request;
    const auto interval = frameInterval(request.frameRate);
    const std::string id = Kind::isRemote ? "" : "id = " + request.deviceId + ", ";
    KT_LOG(logLevel::Debug,
           "VirezIzidiziraRegister%sFrameListener() called. %swidth = %u, height = %u, frameInterval = %lld",
           Kind::type, id.c_str(), request.size.width, request.size.height, static_cast<long long>(interval.count()));
    // The frame is the last argument, after the device and, for a remote one, its owner.
    const auto onFrame = [self = this->shared_from_this()](DarodRun&, const auto&... arguments) {
      self->frames.pushFrame(std::get<const DarodVideoFrame&>(std::tie(arguments...)));
    };
    return Kind::registerFrameListener(run.connector(), run.callback(onFrame), registration.handle, request.size.width,
                                       request.size.height, interval);
  }
  static bool unregisterFrameListener(VirezIzidizira& connector, const std::shared_ptr<Handle>& handle) {
    KT_LOG(logLevel::Debug, "VirezIzidiziraUnregister%sFrameListener() called", Kind::type);
    return Kind::unregisterFrameListener(connector, handle);
  }

  static void notifyFailure(DarodRun& run, const char* verb, DeridUzuvizAsyncErrorType error) {
    // Leaving a meeting also ends the watching. The stack refuses these calls then, as it drops the listeners itself.
    if (Kind::isRemote && !run.isInMeeting.get_value()) return;
    KT_LOG(logLevel::Error, "Failed to %s %s frame listener", verb, Kind::noun);
    run.publishError(error);
  }

  const rxcpp::observe_on_one_worker coordination_;
  rxcpp::composite_subscription lifetime_;
  mutable std::mutex mutex_;
  std::optional<Registration> registration_;
};

}  // namespace ovra5::core::conference
