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
      : watcher_(std::move(watcher)), view_(view), run_{{}, run.gate}, worker_(std::move(worker)) {
    run.lifetime.add(run_.lifetime);
  }

  /// Calls `handler(watcher, view, value)` for every value.
  template <class Handler>
  void onEach(const rxcpp::observable<bool>& flag, Handler handler) const {
    pipeline({nullptr, run_}, flag.observe_on(worker_), watcher_,
             [weakView = view_, handler](Watcher& watcher, bool value) {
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
  const ManagerLifecycle::Run& run() const { return run_; }
  const rxcpp::composite_subscription& lifetime() const { return run_.lifetime; }

 private:
  const boost::weak_ptr<Watcher> watcher_;
  const boost::weak_ptr<View> view_;
  const ManagerLifecycle::Run run_;
  const rxcpp::observe_on_one_worker worker_;
};

}  // namespace ovra5::core::conference
