// Asks the stack for a source's pictures, but only while somebody looks at them.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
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
  return std::chrono::microseconds(frameRate == 0 ? 0 : 1000000 / frameRate);
}

/// The inputs may change at any time, also while the adapter is stopped; what they amount to is worked out on a worker.
template <class Kind>
class DarodFrameWatch : public std::enable_shared_from_this<DarodFrameWatch<Kind>> {
 public:
  using Handle = typename Kind::Handle;
  using Device = boost::shared_ptr<typename Kind::Model>;
  /// The stack's handle of a device; null once the device is gone.
  using Find = std::function<std::shared_ptr<Handle>(const Device&)>;

  DarodFrameWatch(const rxcpp::observe_on_one_worker& coordination, typename Kind::Frame blank = {})
      : frames(std::move(blank)), m_coordination(coordination.pinned()) {}

  const rxcpp::subjects::behavior<bool> isWatched{false};
  const rxcpp::subjects::behavior<std::uint32_t> frameRate{0};
  const rxcpp::subjects::behavior<FrameSize> size{FrameSize()};
  const rxcpp::subjects::behavior<CaptureQuality> quality{CaptureQuality()};  ///< a camera that changes it starts anew
  DarodVideoFrameStream<typename Kind::Frame> frames;

  void start(DarodRun& run, const rxcpp::observable<Device>& device, Find find) {
    m_lifetime = rxcpp::composite_subscription();
    run.lifetime.add(m_lifetime);
    isWatched.get_observable()
        .distinct_until_changed()
        .combine_latest(m_coordination, device, frameRate.get_observable().distinct_until_changed(),
                        size.get_observable().distinct_until_changed(),
                        quality.get_observable().distinct_until_changed(), run.isInMeeting.get_observable())
        .subscribe(
            m_lifetime, run.callback([self = this->weak_from_this(), find = std::move(find)](
                                         DarodRun& now, bool isWatched, const Device& device, std::uint32_t frameRate,
                                         FrameSize size, const CaptureQuality& quality, bool isInMeeting) {
              const auto alive = self.lock();
              if (!alive) return;
              const bool isThere = device && (isInMeeting || !Kind::needsMeeting);
              const auto wish =
                  isThere && isWatched ? std::optional(Wish{device->getId(), frameRate, size, quality}) : std::nullopt;
              alive->apply(now, wish, isThere, [&] { return find(device); });
            }));
  }

  /// For a source that won't come back: its pictures end on the worker, after whatever is under way there.
  void retire(DarodRun& run) {
    m_lifetime.unsubscribe();
    m_coordination.create_worker().schedule(
        run.callback([self = this->shared_from_this()](DarodRun& now) { self->stop(now.connector()); }));
  }

  /// Only while nothing else can act on the source: on its worker, or once the run has ended.
  void stop(VirezIzidizira& connector) {
    if (const auto ending = std::exchange(m_registration, std::nullopt)) unlisten(connector, ending->handle);
    frames.stop();
  }

 private:
  /// What the stack is asked for.
  struct Wish {
    std::string deviceId;
    std::uint32_t frameRate = 0;
    FrameSize size;
    CaptureQuality quality;
    bool operator==(const Wish&) const = default;
  };
  struct Registration {
    Wish wish;
    std::shared_ptr<Handle> handle;
  };

  void apply(DarodRun& run, const std::optional<Wish>& wish, bool isThere,
             const std::function<std::shared_ptr<Handle>()>& find) {
    if (m_registration) {
      if (wish == m_registration->wish) return;
      const auto ending = std::exchange(m_registration, std::nullopt);
      // With its source a listener goes too, and the stack may refuse to hear about it.
      if (!unlisten(run.connector(), ending->handle) && isThere) fail(run, "unregister", Kind::unlistenFailed);
    }
    if (const auto handle = wish ? find() : nullptr) {
      // A screen that doesn't change may send its first frame alone, so that one must find the stream running.
      const bool isBeginning = frames.start();
      if (listen(run, *wish, handle)) {
        m_registration = Registration{*wish, handle};
        return;
      }
      fail(run, "register", Kind::listenFailed);
      if (isBeginning) frames.retractStart();
    }
    // Subscribers don't notice a registration that replaces another. They are told last: they may stop the adapter.
    frames.stop();
  }

  bool listen(DarodRun& run, const Wish& wish, const std::shared_ptr<Handle>& handle) {
    const auto interval = frameInterval(wish.frameRate);
    const std::string id = Kind::needsMeeting ? "" : "id = " + wish.deviceId + ", ";
    KT_LOG(logLevel::Debug,
           "VirezIzidiziraRegister%sFrameListener() called. %swidth = %u, height = %u, frameInterval = %lld",
           Kind::type, id.c_str(), wish.size.width, wish.size.height, static_cast<long long>(interval.count()));
    const auto onFrame = [self = this->shared_from_this()](DarodRun&, const auto&... source) {
      self->frames.push(std::get<sizeof...(source) - 1>(std::tie(source...)));
    };
    return Kind::listen(run.connector(), run.callback(onFrame), handle, wish.size.width, wish.size.height, interval);
  }
  static bool unlisten(VirezIzidizira& connector, const std::shared_ptr<Handle>& handle) {
    KT_LOG(logLevel::Debug, "VirezIzidiziraUnregister%sFrameListener() called", Kind::type);
    return Kind::unlisten(connector, handle);
  }

  static void fail(DarodRun& run, const char* what, DeridUzuvizAsyncErrorType error) {
    KT_LOG(logLevel::Error, "Failed to %s %s frame listener", what, Kind::noun);
    run.fail(error);
  }

  const rxcpp::observe_on_one_worker m_coordination;
  rxcpp::composite_subscription m_lifetime;
  std::optional<Registration> m_registration;
};

}  // namespace ovra5::core::conference
