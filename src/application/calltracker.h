// The application as the engine sees it: its event sinks, and who is inside one of its functions at the moment.
#pragma once

#include <chrono>
#include <functional>
#include <list>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>

#include <boost/shared_ptr.hpp>
#include <boost/weak_ptr.hpp>

namespace ovra5 {

/// Every call into the application goes through here. Before waiting for one of the engine's threads, check whether the
/// wait might never end: because the waiting thread is inside a handler, or another handler doesn't return.
class ApplicationCallTracker {
 public:
  using Time = std::chrono::steady_clock::time_point;

  /// An exception from the application is logged and goes no further.
  void call(const std::function<void()>& function);

  bool isInside() const;                       ///< the calling thread
  std::optional<Time> beginOfLongest() const;  ///< of those under way

 private:
  struct Call {
    std::thread::id thread;
    Time begin;
  };
  mutable std::mutex mutex_;
  std::list<Call> calls_;  // in the order in which they began
};

/// Holds one sink of the application weakly. Callable from any thread.
template <class Sink>
class SinkBox {
 public:
  explicit SinkBox(boost::shared_ptr<ApplicationCallTracker> callTracker, boost::weak_ptr<Sink> sink = {})
      : callTracker_(std::move(callTracker)), sink_(std::move(sink)) {}

  void set(boost::weak_ptr<Sink> sink) {
    const std::lock_guard lock(mutex_);
    sink_.swap(sink);
  }
  boost::weak_ptr<Sink> get() const {
    const std::lock_guard lock(mutex_);
    return sink_;
  }

  /// Calls an operation of the sink, if the application still has one there.
  template <class... Parameters, class... Arguments>
  void notify(void (Sink::*event)(Parameters...), Arguments&&... arguments) const {
    notify([&](Sink& sink) { (sink.*event)(std::forward<Arguments>(arguments)...); });
  }
  void notify(const std::function<void(Sink&)>& event) const {
    auto sink = get().lock();
    if (!sink) return;
    callTracker_->call([&] {
      event(*sink);
      sink.reset();  // inside the call: the last reference runs the application's destructor
    });
  }

 private:
  const boost::shared_ptr<ApplicationCallTracker> callTracker_;
  mutable std::mutex mutex_;
  boost::weak_ptr<Sink> sink_;
};

}  // namespace ovra5
