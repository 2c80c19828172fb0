#pragma once

#include <functional>
#include <utility>

#include <boost/shared_ptr.hpp>
#include <boost/weak_ptr.hpp>

#include "base/lifecycle/managerlifecycle.h"
#include "base/rxcpp/rx.hpp"

namespace ovra5::core::conference {

/// Subscribes a watcher to what one of its views reports. The handlers run on the watcher's worker until `lifetime` or
/// the watcher's run ends, and keep neither the watcher nor the view alive.
template <class Watcher, class View>
class ViewFollower {
 public:
  ViewFollower(boost::weak_ptr<Watcher> watcher, const boost::shared_ptr<View>& view, const ManagerLifecycle::Run& run,
               rxcpp::observe_on_one_worker worker)
      : m_watcher(std::move(watcher)), m_view(view), m_run{{}, run.gate}, m_worker(std::move(worker)) {
    run.lifetime.add(m_run.lifetime);
  }

  /// Calls `handler(watcher, view, value)` for every value.
  template <class Handler>
  void onEach(const rxcpp::observable<bool>& flag, Handler handler) const {
    pipeline({nullptr, m_run}, flag.observe_on(m_worker), m_watcher,
             [weakView = m_view, handler](Watcher& watcher, bool value) {
               if (const auto view = weakView.lock()) std::invoke(handler, watcher, view, value);
             });
  }
  /// Calls `handler(watcher, view)` when the flag is true or becomes true.
  template <class Handler>
  void onceSet(const rxcpp::observable<bool>& flag, Handler handler) const {
    onEach(flag, [handler](Watcher& watcher, const boost::shared_ptr<View>& view, bool isSet) {
      if (isSet) std::invoke(handler, watcher, view);
    });
  }

  /// For a pipeline that must stay on the view's own thread.
  const ManagerLifecycle::Run& run() const { return m_run; }
  const rxcpp::composite_subscription& lifetime() const { return m_run.lifetime; }

 private:
  const boost::weak_ptr<Watcher> m_watcher;
  const boost::weak_ptr<View> m_view;
  const ManagerLifecycle::Run m_run;
  const rxcpp::observe_on_one_worker m_worker;
};

}  // namespace ovra5::core::conference
