// The way on which events reach the application: one after another, in order, on a thread that holds no lock.
#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <functional>
#include <limits>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

/// A serial worker whose end never hangs on what it runs, be that the application or a device.
class DarodWorker {
 public:
  static constexpr std::size_t kUnbounded = std::numeric_limits<std::size_t>::max();
  /// How long an end waits for a task that doesn't return.
  static constexpr std::chrono::seconds kPatience{2};

  explicit DarodWorker(std::string name, std::size_t capacity = kUnbounded);
  DarodWorker(const DarodWorker&) = delete;
  DarodWorker& operator=(const DarodWorker&) = delete;
  ~DarodWorker() { close(); }

  /// Only queues, so any lock may be held. False when it is full or has ended. What a task throws is logged.
  bool post(std::function<void()> task);

  // Both may be called from a task; they don't wait then.
  void close();   ///< No task begins any more.
  void finish();  ///< Takes no more tasks, but runs those that wait.

 private:
  struct Tasks;
  const std::shared_ptr<Tasks> tasks_;
  std::mutex lock_;
  std::thread thread_;
};

/// The application's listener of one family of events. Its owner's lock guards it. A report is meant for the listener
/// of its time: one that has been replaced hears no more, and the new one nothing from before it came.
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

  /// The call, for whoever makes it without the lock.
  template <class Callback, class... Arguments>
  std::function<void()> call(Callback Events::*callback, Arguments... arguments) const {
    return [registered = present_, callback, ... arguments = std::move(arguments)] {
      if (registered && !registered->replaced && registered->events.*callback)
        (registered->events.*callback)(arguments...);
    };
  }

  bool has(auto Events::*callback) const { return present_ && present_->events.*callback; }

  template <class Callback, class... Arguments>
  void report(DarodWorker& queue, Callback Events::*callback, Arguments... arguments) const {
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
