// The state of a component that starts, unsubscribes and stops, and the frame of its operations and pipelines.
//
//   class OccupantWatchingManager : public boost::enable_shared_from_this<OccupantWatchingManager> {
//    public:
//     bool start(boost::shared_ptr<IRxDeridUzuviz> adapter) {
//       return lifecycle_.start(adapter != nullptr, "rxDeridUzuviz is nullptr", [&](const auto& run) {
//         pipeline({"rxLocalCameraSelected().subscribe() :", run}, adapter->rxLocalCameraSelected(), weak_from_this(),
//                  [](OccupantWatchingManager& self, const Camera& camera) { self.show(camera); });
//         return true;
//       });
//     }
//     void unsubscribe() { lifecycle_.unsubscribe(); }
//     void stop() { lifecycle_.stop([&] { occupant_.on_next({}); }); }
//     bool isRunning() const { return lifecycle_.isRunning(); }
//     bool select(const std::string& id) {
//       return lifecycle_.command({{"OccupantWatchingManager::select()"}, ": id = %s", id.c_str()}, false,
//                                 [&] { return …; });
//     }
//    private:
//     ManagerLifecycle lifecycle_{"OccupantWatchingManager"};
//   };
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/lifecycle/trace.h"
#include "base/rxcpp/rx.hpp"
#include "base/zartask/callbackgate.h"

namespace ovra5 {

/// Runs `body` unless the component is at rest; then the line "… Not running" and the result `refused`.
/// `Component` has isRunning().
template <class Component, class Refused, class Body>
Refused command(const Component& component, const Trace& trace, Refused refused, Body&& body) {
  if (component.isRunning()) return std::forward<Body>(body)();
  trace.log(logLevel::Error, "Not running");
  return refused;
}
template <class Component, class Body>
void command(const Component& component, const Trace& trace, Body&& body) {
  command(component, trace, false, [&] {
    std::forward<Body>(body)();
    return true;
  });
}

class ManagerLifecycle {
 public:
  /// From one start to the stop. Copies share it.
  struct Run {
    rxcpp::composite_subscription lifetime;                                       ///< for what `start` subscribes
    std::shared_ptr<ZarCallbackGate> gate = std::make_shared<ZarCallbackGate>();  ///< what runs for the component
  };

  /// `component` is the class name that the lines begin with; without one there are none. Some components call it an
  /// error when they are stopped twice, most don't; and some say so without the colon: "…::stop() Not running".
  explicit ManagerLifecycle(const std::string& component, int levelOfNotRunning = logLevel::Debug,
                            const char* notRunning = ": Not running");
  ~ManagerLifecycle() { run().lifetime.unsubscribe(); }

  /// Refused while running, or without the handles that the component needs. `wire` gets the new run and may refuse too
  /// (false or an exception); it sees the component running already, since the first values may arrive before it
  /// returns.
  template <class Wire>
  bool start(bool hasHandles, const char* missing, Wire&& wire) {
    const Trace trace(names_.start.c_str());
    if (!hasHandles) {
      trace.log(logLevel::Error, "%s", missing);
      return false;
    }
    const auto begun = begin(trace);
    return begun && finishStart(trace, *begun, [&] { return wire(*begun); });
  }
  template <class Wire>
  bool start(Wire&& wire) {
    return start(true, "", std::forward<Wire>(wire));
  }

  /// Ends the subscriptions and then does `more`; the component counts as running until it is stopped.
  template <class More>
  void unsubscribe(More&& more) {
    const Trace trace(names_.unsubscribe.c_str());
    if (!isRunning()) {
      trace.refuse(levelOfNotRunning_, notRunning_);
      return;
    }
    run().lifetime.unsubscribe();
    more();
  }
  void unsubscribe() {
    unsubscribe([] {});
  }

  /// Ends the subscriptions, waits for the handlers of pipelines that run on other threads, and then runs `reset`. The
  /// component can start again only when `reset` is done.
  template <class Reset>
  void stop(Reset&& reset) {
    const Trace trace(names_.stop.c_str());
    if (!beginStop(trace)) return;
    const struct Done {
      ~Done() { self->setStopped(); }
      ManagerLifecycle* self;
    } done{this};
    reset();
  }
  void stop() {
    stop([] {});
  }

  /// `stop` returns at once when another thread is at it. This waits for that thread, at most two seconds; but not
  /// within a handler, for which that thread may be waiting.
  void awaitStop() const;

  bool isRunning() const;
  Run run() const;

  template <class Refused, class Body>
  Refused command(const Trace& trace, Refused refused, Body&& body) const {
    return ovra5::command(*this, trace, std::move(refused), std::forward<Body>(body));
  }
  template <class Body>
  void command(const Trace& trace, Body&& body) const {
    ovra5::command(*this, trace, std::forward<Body>(body));
  }

 private:
  enum class State { Stopped, Running, Stopping };

  std::optional<Run> begin(const Trace& trace);
  bool finishStart(const Trace& trace, const Run& begun, const std::function<bool()>& wire);
  bool beginStop(const Trace& trace);
  void setStopped();

  const struct { std::string start, unsubscribe, stop; } names_;
  const int levelOfNotRunning_;
  const char* const notRunning_;
  mutable std::mutex mutex_;
  mutable std::condition_variable stopped_;
  State state_ = State::Stopped;
  Run run_;
};

/// What a pipeline checks before it runs, in the order given.
enum class Need {
  Running,       // the run has not been stopped
  InConference,  // the first element of the value
};

struct Pipeline {
  Trace::Name name;  ///< what its lines begin with; null for a pipeline that writes none
  ManagerLifecycle::Run run;
  std::vector<Need> needs = {Need::Running};
  int levelOfRefusal = logLevel::Debug;
  const char* exitName = nullptr;  ///< what the last line begins with when the body has run, if that isn't `name`

  /// Runs `body` if the needs are met.
  void runIfMet(bool isInConference, const std::function<void()>& body) const;
};

/// Subscribes `body(owner, value)` to a stream. The owner is held only while it runs, and nothing happens once it is
/// gone or the run is over. A body for a stream of tuples may take the elements as separate arguments.
template <class T, class WeakOwner, class Body>
void pipeline(Pipeline options, const rxcpp::observable<T>& source, WeakOwner weakOwner, Body body) {
  const auto lifetime = options.run.lifetime;
  source.subscribe(lifetime, [options = std::move(options), weakOwner, body](const T& value) mutable {
    const auto owner = weakOwner.lock();
    if (!owner) return;
    bool isInConference = true;
    if constexpr (requires { std::get<0>(value) == true; }) isInConference = static_cast<bool>(std::get<0>(value));
    const auto call = [&] {
      if constexpr (std::is_invocable_v<Body&, decltype(*owner), const T&>) {
        body(*owner, value);
      } else {
        std::apply([&](const auto&... elements) { body(*owner, elements...); }, value);
      }
    };
    options.runIfMet(isInConference, std::ref(call));
  });
}

}  // namespace ovra5
