// Which devices of one kind this computer has, as they come and go.
#pragma once

#include <algorithm>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "platform/thread/activity.h"

enum class ZarDeviceEvent {
  Added,
  Removed,
  DefaultChanged,  ///< microphones and speakers: this one is the system's default now
  Changed,         ///< screens: another size or place
  InUse,           ///< cameras: another program has taken it
  Available,       ///< and has given it back
};

/// The devices that are there, kept by whoever watches them or by a test. From any thread.
template <class Device>
class ZarDeviceList {
 public:
  using Handle = std::shared_ptr<Device>;

  /// A device keeps its handle from `add` to `remove`. All but `add` ignore one that is not in the list.
  void add(const Handle& device) {
    const std::lock_guard guard(lock_);
    if (has(device)) return;
    devices_.push_back(device);
    tell(ZarDeviceEvent::Added, device);
  }

  void remove(const Handle& device) {
    const std::lock_guard guard(lock_);
    if (std::erase(devices_, device) == 0) return;
    if (default_ == device) default_ = nullptr;
    tell(ZarDeviceEvent::Removed, device);
  }

  /// Removes and adds what differs.
  void replace(const std::vector<Handle>& present) {
    for (const Handle& device : devices())
      if (std::ranges::find(present, device) == present.end()) remove(device);
    for (const Handle& device : present) add(device);
  }

  void setDefault(const Handle& device) {
    const std::lock_guard guard(lock_);
    if (has(device) && std::exchange(default_, device) != device) tell(ZarDeviceEvent::DefaultChanged, device);
  }

  /// Changed, InUse or Available.
  void report(ZarDeviceEvent event, const Handle& device) {
    const std::lock_guard guard(lock_);
    if (has(device)) tell(event, device);
  }

  /// For a watcher: its first look has ended.
  void finishListing() {
    const std::lock_guard guard(lock_);
    if (std::exchange(isListed_, true)) return;
    tell(ZarDeviceEvent::Added, nullptr);
  }

  std::vector<Handle> devices() const {
    const std::lock_guard guard(lock_);
    return devices_;
  }

  /// The first that fits, or null.
  template <class Predicate>
  Handle find(Predicate fits) const {
    for (const Handle& device : devices())
      if (fits(*device)) return device;
    return nullptr;
  }

 private:
  template <class>
  friend class ZarDeviceManager;

  struct Mailbox {
    const std::shared_ptr<ZarWaiter> reader = std::make_shared<ZarWaiter>();
    std::deque<std::pair<ZarDeviceEvent, Handle>> events;  ///< a null device marks the end of the first listing
  };

  bool has(const Handle& device) const { return std::ranges::find(devices_, device) != devices_.end(); }

  void tell(ZarDeviceEvent event, const Handle& device) {
    if (const auto mailbox = mailbox_.lock()) {
      mailbox->events.emplace_back(event, device);
      mailbox->reader->wake();
    }
  }

  std::shared_ptr<Mailbox> subscribe(bool isWatched) {
    const auto mailbox = std::make_shared<Mailbox>();
    const std::lock_guard guard(lock_);
    mailbox_ = mailbox;
    for (const Handle& device : devices_) tell(ZarDeviceEvent::Added, device);
    if (default_) tell(ZarDeviceEvent::DefaultChanged, default_);
    isListed_ = !isWatched;
    if (isListed_) tell(ZarDeviceEvent::Added, nullptr);
    return mailbox;
  }

  std::optional<std::pair<ZarDeviceEvent, Handle>> take(Mailbox& mailbox) {
    const std::lock_guard guard(lock_);
    if (mailbox.events.empty()) return std::nullopt;
    auto event = std::move(mailbox.events.front());
    mailbox.events.pop_front();
    return event;
  }

  mutable std::mutex lock_;
  std::vector<Handle> devices_;
  Handle default_;
  bool isListed_ = false;
  std::weak_ptr<Mailbox> mailbox_;
};

/// Tells one listener what is there and then every change, in order, on a thread of its own and under no lock. Where
/// the system has no such devices, or no server for them, there is nothing to tell.
template <class Device>
class ZarDeviceManager {
 public:
  using List = ZarDeviceList<Device>;
  /// Must not throw.
  using Listener = std::function<void(ZarDeviceEvent, const std::shared_ptr<Device>&)>;
  /// Keeps the list up to date until its result is dropped.
  using Watcher = std::function<std::unique_ptr<ZarActivity>(std::shared_ptr<List>)>;

  /// Without a watcher the list has what is put into it.
  explicit ZarDeviceManager(Watcher watcher = {}) : watcher_(std::move(watcher)) {}

  /// Replaces an earlier listener. `onListed` is called once, after the cameras that are there at the start; watchers
  /// of other devices don't tell.
  void start(Listener listener, std::function<void()> onListed = {}) {
    stop();
    const auto mailbox = list_->subscribe(watcher_ != nullptr);
    const auto deliver = [list = list_, mailbox, listener = std::move(listener),
                          onListed = std::move(onListed)](ZarWaiter& waiter) {
      while (!waiter.isStopped()) {
        const auto event = list->take(*mailbox);
        if (!event)
          waiter.wait();
        else if (event->second)
          listener(event->first, event->second);
        else if (onListed)
          onListed();
      }
    };
    // Under the lock, so that a listener that stops at its first call finds what it has to stop.
    Running replaced;
    const std::lock_guard guard(lock_);
    replaced = std::exchange(running_, {watcher_ ? watcher_(list_) : nullptr,
                                        ZarStartThread("DeviceManager", deliver, {}, mailbox->reader)});
  }

  /// As dropping a `ZarActivity`; the listener may call it. Dropping the manager does the same.
  void stop() {
    Running ending;
    const std::lock_guard guard(lock_);
    std::swap(ending, running_);
  }

  List& list() { return *list_; }

 private:
  struct Running {
    std::unique_ptr<ZarActivity> watching, delivering;
  };

  const Watcher watcher_;
  const std::shared_ptr<List> list_ = std::make_shared<List>();
  std::mutex lock_;
  Running running_;
};
