// The way on which events reach the application: one after another, in order, on a thread that holds no lock.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <utility>

#include "base/zartask/threadpool.h"

/// The application's listener of one family of events. Its owner's lock guards it. A report only goes to the listener
/// that was registered when it was queued, and is dropped when that has been replaced.
///
///   cameras.report(queue, &DarodLocalDeviceEvents<DarodLocalCamera>::onAdded, camera);
template <class Events>
class DarodListener {
 public:
  /// Gives back the one before, to be dropped when the lock is released: it may hold anything.
  [[nodiscard]] std::shared_ptr<const void> replace(Events events) {
    if (present_) present_->replaced = true;
    return std::exchange(present_, std::make_shared<Registered>(std::move(events)));
  }

  /// Gives the call of one callback, to be made without the lock.
  template <class Callback, class... Arguments>
  std::function<void()> call(Callback Events::*callback, Arguments... arguments) const {
    return [registered = present_, callback, ... arguments = std::move(arguments)] {
      if (registered && !registered->replaced && registered->events.*callback)
        (registered->events.*callback)(arguments...);
    };
  }

  bool has(auto Events::*callback) const { return present_ && present_->events.*callback; }

  template <class Callback, class... Arguments>
  void report(ZarWorker& queue, Callback Events::*callback, Arguments... arguments) const {
    if (has(callback)) queue.post(call(callback, std::move(arguments)...));
  }

 private:
  struct Registered {
    explicit Registered(Events events) : events(std::move(events)) {}
    const Events events;
    std::atomic<bool> replaced = false;
  };
  std::shared_ptr<Registered> present_;
};
