// The adapter's devices of one kind, for those who ask rather than listen.
#pragma once

#include <algorithm>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include <boost/shared_ptr.hpp>

#include "base/lifecycle/managerlifecycle.h"
#include "src/darod/irxderiduzuviz.h"

namespace ovra5::core::conference {

template <class Model>
class DeviceMirror {
 public:
  using Device = boost::shared_ptr<Model>;
  using Stream = IRxDeridUzuviz::Stream<Model> (IRxDeridUzuviz::*)();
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
  bool isSelected(const std::string& id) const { return selectedId() == id; }
  /// For a selection that was accepted: it can be taken back before it is reported.
  bool accept(const std::string& id, bool isAccepted) {
    const std::lock_guard lock(m_mutex);
    if (isAccepted) m_selectedId = id;
    return isAccepted;
  }

  void clear() {
    std::vector<Device> gone;
    const std::lock_guard lock(m_mutex);
    gone.swap(m_devices);
    m_selectedId.reset();
  }

  /// Follows the adapter for a run of `owner`, and tells him on the coordination's worker: `onListChanged(owner)`,
  /// `onSelected(owner, device)`, the latter also of the selection at the beginning. `mirror` is a member of the owner.
  template <class Owner, class ListChanged, class Selected>
  static void follow(const ManagerLifecycle::Run& run, const rxcpp::observe_on_one_worker& worker,
                     IRxDeridUzuviz& adapter, const Streams& streams, const boost::shared_ptr<Owner>& owner,
                     DeviceMirror Owner::*mirror, ListChanged onListChanged, Selected onSelected) {
    const boost::weak_ptr<Owner> weak = owner;
    const Pipeline options{nullptr, run};
    pipeline(options, (adapter.*streams.added)().observe_on(worker), weak, [=](Owner& self, const Device& device) {
      (self.*mirror).add(device);
      onListChanged(self);
    });
    pipeline(options, (adapter.*streams.removed)().observe_on(worker), weak, [=](Owner& self, const Device& device) {
      (self.*mirror).remove(device);
      onListChanged(self);
    });
    pipeline(options, (adapter.*streams.selected)().observe_on(worker), weak, [=](Owner& self, const Device& device) {
      (self.*mirror).select(device);
      onSelected(self, device);
    });
  }

 private:
  void add(const Device& device) {
    const std::lock_guard lock(m_mutex);
    m_devices.push_back(device);
  }
  void remove(const Device& device) {
    const std::lock_guard lock(m_mutex);
    const auto found = std::find_if(m_devices.begin(), m_devices.end(),
                                    [&](const Device& each) { return each->getId() == device->getId(); });
    if (found != m_devices.end()) m_devices.erase(found);
  }
  void select(const Device& device) {
    const std::lock_guard lock(m_mutex);
    m_selectedId = device ? std::optional(device->getId()) : std::nullopt;
  }

  mutable std::mutex m_mutex;
  std::vector<Device> m_devices;
  std::optional<std::string> m_selectedId;
};

}  // namespace ovra5::core::conference
