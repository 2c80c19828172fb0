// The adapter's devices of one kind, for those who ask rather than listen.
#pragma once

#include <algorithm>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include <boost/shared_ptr.hpp>

#include "base/lifecycle/managerlifecycle.h"
#include "src/darod/awaited.h"
#include "src/darod/irxderiduzuviz.h"

namespace ovra5::core::conference {

/// A copy of the list and the selection, kept up to date from the adapter's streams. Callable from any thread.
template <class Model>
class DeviceMirror {
 public:
  using Device = boost::shared_ptr<Model>;
  struct Stream {
    IRxDeridUzuviz::Stream<Model> (IRxDeridUzuviz::*get)();
    const char* name = nullptr;  ///< what the lines of its handler begin with; null for one that writes none
  };
  struct Streams {
    Stream added, removed, selected;
  };

  /// In the order in which they came. A device that is reported twice is listed twice.
  std::vector<Device> devices() const {
    const std::lock_guard lock(mutex_);
    return devices_;
  }
  /// The selected device may be one that isn't listed.
  std::optional<std::string> selectedId() const {
    const std::lock_guard lock(mutex_);
    return selectedId_;
  }
  /// The first listed device that has the selected id; empty when there is none.
  Device selected() const {
    const std::lock_guard lock(mutex_);
    const auto found = selectedId_ ? find(*selectedId_) : devices_.end();
    return found == devices_.end() ? Device() : *found;
  }
  /// Whether this device (none if empty) is selected and stays so: no other one is still to be reported.
  bool isSettled(const std::optional<std::string>& id) const {
    const std::lock_guard lock(mutex_);
    return selectedId_ == id && std::ranges::all_of(requests_.all(), [&](const Request& request) {
             return request == Request{id} || (request.isDefault && &request != &requests_.all().back());
           });
  }
  /// Notes that `ask` requests this device (none if empty), and returns its answer: whether that was accepted.
  template <class Ask>
  bool request(const std::optional<std::string>& id, Ask&& ask) {
    return note(Request{id}, ask);
  }
  /// The same for the default device. Its id isn't known here, so no report can be matched to this request, and
  /// `isSettled` is false until the next request.
  template <class Ask>
  bool requestDefault(Ask&& ask) {
    return note(Request{.id = std::nullopt, .isDefault = true}, ask);
  }

  void clear() {
    std::vector<Device> gone;
    const std::lock_guard lock(mutex_);
    gone.swap(devices_);
    selectedId_.reset();
    requests_.clear();
  }

  /// Follows the adapter for a run of `owner`, and tells it on the coordination's worker: `onListChanged(owner)`,
  /// `onSelected(owner, device)`, the latter also of the selection at the beginning. `mirror` is a member of the owner.
  template <class Owner, class ListChanged, class Selected>
  static void follow(const ManagerLifecycle::Run& run, const rxcpp::observe_on_one_worker& worker,
                     IRxDeridUzuviz& adapter, const Streams& streams, const boost::shared_ptr<Owner>& owner,
                     DeviceMirror Owner::*mirror, ListChanged onListChanged, Selected onSelected) {
    const boost::weak_ptr<Owner> weak = owner;
    const auto handle = [&](const Stream& stream, auto body) {
      pipeline({stream.name, run, {Need::Running}, logLevel::Error}, (adapter.*stream.get)().observe_on(worker), weak,
               body);
    };
    handle(streams.added, [=](Owner& self, const Device& device) {
      (self.*mirror).add(device);
      onListChanged(self);
    });
    handle(streams.removed, [=](Owner& self, const Device& device) {
      (self.*mirror).remove(device);
      onListChanged(self);
    });
    handle(streams.selected, [=](Owner& self, const Device& device) {
      (self.*mirror).select(device);
      onSelected(self, device);
    });
  }

 private:
  struct Request {
    std::optional<std::string> id;
    bool isDefault = false;
    bool operator==(const Request&) const = default;
  };

  template <class Ask>
  bool note(const Request& request, Ask& ask) {
    std::unique_lock lock(mutex_);
    const bool isRepeated = !requests_.all().empty() && requests_.all().back() == request;  // reported only once
    if (!isRepeated) requests_.add(request);
    lock.unlock();
    if (ask()) return true;
    if (isRepeated) return false;
    lock.lock();
    requests_.withdraw(request);
    return false;
  }

  typename std::vector<Device>::const_iterator find(const std::string& id) const {
    return std::find_if(devices_.begin(), devices_.end(), [&](const Device& each) { return each->getId() == id; });
  }

  void add(const Device& device) {
    const std::lock_guard lock(mutex_);
    devices_.push_back(device);
  }
  void remove(const Device& device) {
    const std::lock_guard lock(mutex_);
    const auto found = find(device->getId());
    if (found != devices_.end()) devices_.erase(found);
  }
  void select(const Device& device) {
    const std::lock_guard lock(mutex_);
    const auto id = device ? std::optional(device->getId()) : std::nullopt;
    if (id == std::exchange(selectedId_, id)) return;  // the state from before, not the answer to a request
    requests_.reported(Request{id});
  }

  mutable std::mutex mutex_;
  std::vector<Device> devices_;
  std::optional<std::string> selectedId_;
  Awaited<Request> requests_;
};

}  // namespace ovra5::core::conference
