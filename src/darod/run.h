// One run of the adapter, from its start to its stop.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <tuple>
#include <type_traits>
#include <utility>

#include "base/lifecycle/managerlifecycle.h"
#include "base/rxcpp/rx.hpp"
#include "src/darod/connection.h"

struct VirezIzidizira;

namespace ovra5::core::conference {

/// For the ways out of an operation that write no "Exit" line.
inline void omitExitLine(Trace& trace) { trace.exitAs(nullptr); }

/// Code that acts for the adapter, on whatever thread, enters the run first and stays inside until it is done:
///
///   if (const auto inside = DarodRun::enter(run)) VirezIzidiziraDisconnect(inside->connector());
///
/// Once the run has ended, nothing can enter it. So a stop can wait until nothing is inside, without holding a lock
/// that the callbacks would need too.
class DarodRun : public std::enable_shared_from_this<DarodRun> {
 public:
  using Errors = rxcpp::subjects::subject<DeridUzuvizAsyncErrorType>;

  /// `worker` delivers the events, one after another. `managers` is whatever the callbacks refer to. It lives as long
  /// as the run, because a callback may outlast the adapter: one that releases it, or one that `stop` has given up on.
  DarodRun(const ManagerLifecycle::Run& run, std::shared_ptr<VirezIzidizira> connector,
           rxcpp::schedulers::worker worker, Errors errors, std::shared_ptr<const void> managers)
      : lifetime(run.lifetime),
        gate_(run.gate),
        connector_(std::move(connector)),
        worker_(std::move(worker)),
        errors_(std::move(errors)),
        managers_(std::move(managers)) {}

  /// False when the run had ended before.
  class Inside {
   public:
    explicit operator bool() const { return pass_ && *pass_; }
    DarodRun* operator->() const { return run_.get(); }
    DarodRun& operator*() const { return *run_; }

   private:
    friend class DarodRun;
    explicit Inside(std::shared_ptr<DarodRun> run) : run_(std::move(run)) {
      if (run_) pass_.emplace(run_->gate_->enter());
    }
    std::shared_ptr<DarodRun> run_;
    std::optional<ZarCallbackGate::Pass> pass_;  // destroyed before `run_`
  };
  static Inside enter(std::shared_ptr<DarodRun> run) { return Inside(std::move(run)); }

  /// A function for the stack or for a stream: it calls `f(run, arguments…)` inside the run, or does nothing. The
  /// values of a stream of tuples become separate arguments.
  template <class F>
  auto callback(F f) {
    return [weak = weak_from_this(), f = std::move(f)](const auto&... arguments) { call(weak, f, arguments...); };
  }
  /// The same for a report of the stack that the log tells of; `name` as for a Trace.
  template <class F>
  auto callback(std::string name, F f) {
    return [weak = weak_from_this(), name = std::move(name), f = std::move(f)](const auto&... arguments) {
      Trace trace(name.c_str());
      if (call(weak, f, arguments...)) return;
      trace.refuse(logLevel::Debug, ": No user data");
      omitExitLine(trace);
    };
  }

  VirezIzidizira& connector() const { return *connector_; }
  /// True as soon as a stop has begun, also for those who are still inside.
  bool isOver() const { return !lifetime.is_subscribed(); }

  /// Delivers an event after all earlier ones. Only puts it into a queue, so that a lock may be held.
  void publish(std::function<void()> event) {
    worker_.schedule(callback([event = std::move(event)](DarodRun&) { event(); }));
  }
  /// Appears on `rxAsyncError`.
  void publishError(DeridUzuvizAsyncErrorType error) {
    publish([errors = errors_, error] { errors.on_next(error); });
  }

  const rxcpp::composite_subscription lifetime;  ///< ends with the run
  /// The stack delivers remote pictures only while this is true. Published under a lock, so observe it on a worker.
  const rxcpp::subjects::behavior<bool> isInMeeting{false};

 private:
  template <class F, class... Arguments>
  static bool call(const std::weak_ptr<DarodRun>& run, const F& f, const Arguments&... arguments) {
    const auto inside = enter(run.lock());
    if (!inside) return false;
    if constexpr (std::is_invocable_v<const F&, DarodRun&, const Arguments&...>) {
      f(*inside, arguments...);
    } else {
      std::apply([&](const auto&... elements) { f(*inside, elements...); }, arguments...);
    }
    return true;
  }

  const std::shared_ptr<ZarCallbackGate> gate_;
  const std::shared_ptr<VirezIzidizira> connector_;
  const rxcpp::schedulers::worker worker_;
  const Errors errors_;
  const std::shared_ptr<const void> managers_;
};

}  // namespace ovra5::core::conference
