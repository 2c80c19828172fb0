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
    const std::lock_guard lock(m_mutex);
    return m_devices;
  }
  /// The selected device may be one that isn't listed.
  std::optional<std::string> selectedId() const {
    const std::lock_guard lock(m_mutex);
    return m_selectedId;
  }
  /// The first listed device that has the selected id; empty when there is none.
  Device selected() const {
    const std::lock_guard lock(m_mutex);
    const auto found = m_selectedId ? find(*m_selectedId) : m_devices.end();
    return found == m_devices.end() ? Device() : *found;
  }
  /// Whether this device (none if empty) is selected and stays so: no other one is still to be reported.
  bool isSettled(const std::optional<std::string>& id) const {
    const std::lock_guard lock(m_mutex);
    return m_selectedId == id && std::ranges::all_of(m_requests.all(), [&](const Request& request) {
             return request == Request{id} || (request.isDefault && &request != &m_requests.all().back());
           });
  }
  /// Notes that `ask` requests this device (none if empty), and returns its answer: whether that was accepted.
  template <class Ask>
  bool request(const std::optional<std::string>& id, Ask&& ask) {
    return note(Request{id}, ask);
  }
  /// The same for the default device. No report can be told to be its answer, so nothing is settled until the next
  /// request has had its own.
  template <class Ask>
  bool requestDefault(Ask&& ask) {
    return note(Request{.id = std::nullopt, .isDefault = true}, ask);
  }

  void clear() {
    std::vector<Device> gone;
    const std::lock_guard lock(m_mutex);
    gone.swap(m_devices);
    m_selectedId.reset();
    m_requests.clear();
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
    std::unique_lock lock(m_mutex);
    const bool isRepeated = !m_requests.all().empty() && m_requests.all().back() == request;  // that is reported once
    if (!isRepeated) m_requests.add(request);
    lock.unlock();
    if (ask()) return true;
    if (isRepeated) return false;
    lock.lock();
    m_requests.withdraw(request);
    return false;
  }

  typename std::vector<Device>::const_iterator find(const std::string& id) const {
    return std::find_if(m_devices.begin(), m_devices.end(), [&](const Device& each) { return each->getId() == id; });
  }

  void add(const Device& device) {
    const std::lock_guard lock(m_mutex);
    m_devices.push_back(device);
  }
  void remove(const Device& device) {
    const std::lock_guard lock(m_mutex);
    const auto found = find(device->getId());
    if (found != m_devices.end()) m_devices.erase(found);
  }
  void select(const Device& device) {
    const std::lock_guard lock(m_mutex);
    const auto id = device ? std::optional(device->getId()) : std::nullopt;
    if (id == std::exchange(m_selectedId, id)) return;  // no answer, but what was so before
    m_requests.reported(Request{id});
  }

  mutable std::mutex m_mutex;
  std::vector<Device> m_devices;
  std::optional<std::string> m_selectedId;
  Awaited<Request> m_requests;
};

}  // namespace ovra5::core::conference
