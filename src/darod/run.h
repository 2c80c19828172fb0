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

/// Whatever acts for the adapter, on whatever thread, enters the run first and stays inside until it is done:
///
///   if (const auto inside = DarodRun::enter(run)) VirezIzidiziraDisconnect(inside->connector());
///
/// Once the run has ended nobody gets in any more. That is how a stop can be sure of what no longer happens without a
/// lock, which the callbacks would need too.
class DarodRun : public std::enable_shared_from_this<DarodRun> {
 public:
  using Errors = rxcpp::subjects::subject<DeridUzuvizAsyncErrorType>;

  /// `worker` delivers the events, one after another.
  DarodRun(const ManagerLifecycle::Run& run, std::shared_ptr<VirezIzidizira> connector,
           rxcpp::schedulers::worker worker, Errors errors)
      : lifetime(run.lifetime),
        m_gate(run.gate),
        m_connector(std::move(connector)),
        m_worker(std::move(worker)),
        m_errors(std::move(errors)) {}

  class Inside {
   public:
    explicit operator bool() const { return m_pass && *m_pass; }
    DarodRun* operator->() const { return m_run.get(); }
    DarodRun& operator*() const { return *m_run; }

   private:
    friend class DarodRun;
    explicit Inside(std::shared_ptr<DarodRun> run) : m_run(std::move(run)) {
      if (m_run) m_pass.emplace(m_run->m_gate->enter());
    }
    std::shared_ptr<DarodRun> m_run;
    std::optional<ZarCallbackGate::Pass> m_pass;  // left before the run can go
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
      const Trace trace(name.c_str());
      if (!call(weak, f, arguments...)) trace.refuse(logLevel::Debug, ": No user data");
    };
  }

  VirezIzidizira& connector() const { return *m_connector; }

  /// Delivers an event after all earlier ones. Only puts it into a queue, so that a lock may be held.
  void publish(std::function<void()> event) {
    m_worker.schedule(callback([event = std::move(event)](DarodRun&) { event(); }));
  }
  void fail(DeridUzuvizAsyncErrorType error) {
    publish([errors = m_errors, error] { errors.on_next(error); });
  }

  const rxcpp::composite_subscription lifetime;              ///< ends with the run
  const rxcpp::subjects::behavior<bool> isInMeeting{false};  ///< only then does the stack hand out remote pictures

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

  const std::shared_ptr<ZarCallbackGate> m_gate;
  const std::shared_ptr<VirezIzidizira> m_connector;
  const rxcpp::schedulers::worker m_worker;
  const Errors m_errors;
};

}  // namespace ovra5::core::conference
