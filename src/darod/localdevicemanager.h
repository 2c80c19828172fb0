// The devices of one local kind: which there are, which one is selected, and the pictures of those that have some.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include <boost/shared_ptr.hpp>

#include "base/rxcpp/rx.hpp"
#include "src/darod/devicekinds.h"
#include "src/darod/framewatch.h"
#include "src/darod/run.h"

namespace ovra5::core::conference {

/// Events are queued under the lock and delivered without it, so their order is that of the changes to the table.
template <class Kind>
class DarodLocalDeviceManager {
 public:
  using Handle = typename Kind::Handle;
  using Model = boost::shared_ptr<typename Kind::Model>;
  /// Both null when no device is selected.
  struct Device {
    Model model;
    std::shared_ptr<Handle> handle;
  };

  const rxcpp::subjects::subject<Model> added, removed, started;
  const rxcpp::subjects::behavior<Device> selected{Device()};  ///< what the stack reports, not what was asked for
  rxcpp::observable<Model> rxSelected() const {
    return selected.get_observable().map([](const Device& device) { return device.model; });
  }

  // ---- the stack's reports

  void onAdded(DarodRun& run, const std::shared_ptr<Handle>& handle) {
    const Device device{Kind::createModel(handle), handle};
    {
      const std::lock_guard lock(mutex_);
      if (!devices_.emplace(device.model->getId(), device).second) return;
      run.publish([added = added, model = device.model] { added.on_next(model); });
      if (devices_.size() > 1) return;
    }
    if (Kind::selectsFirstAdded && selectsNext_) choose(run, handle);
  }

  /// The selection stays until the stack reports another one.
  void onRemoved(DarodRun& run, const std::shared_ptr<Handle>& handle) {
    const std::lock_guard lock(mutex_);
    if (const auto gone = devices_.extract(Kind::getDeviceId(*handle)))
      run.publish([removed = removed, model = gone.mapped().model] { removed.on_next(model); });
  }

  /// Null for no device. One that was never added is ignored.
  void onSelected(DarodRun& run, const std::shared_ptr<Handle>& handle) {
    const std::lock_guard lock(mutex_);
    const auto found = handle ? devices_.find(Kind::getDeviceId(*handle)) : devices_.end();
    if (handle && found == devices_.end()) return;
    run.publish([selected = selected, device = handle ? found->second : Device()] { selected.on_next(device); });
  }

  void onStarted(DarodRun& run, const std::shared_ptr<Handle>& handle) {
    const std::lock_guard lock(mutex_);
    const auto found = devices_.find(Kind::getDeviceId(*handle));
    if (found == devices_.end()) return;
    run.publish([started = started, model = found->second.model] { started.on_next(model); });
  }

  // ---- commands

  /// Null for an id that the stack hasn't reported.
  std::shared_ptr<Handle> find(const std::string& id) const {
    const std::lock_guard lock(mutex_);
    const auto found = devices_.find(id);
    return found == devices_.end() ? nullptr : found->second.handle;
  }

  /// True when the stack takes the request; `selected` changes with its report.
  bool select(DarodRun& run, const std::string& id) {
    const auto handle = find(id);
    return handle && choose(run, handle);
  }
  /// The device with the smallest id. While there is none this is false, but the next one to come is selected.
  bool selectFirst(DarodRun& run) {
    selectsNext_ = true;  // likewise first
    std::shared_ptr<Handle> first;
    {
      const std::lock_guard lock(mutex_);
      if (!devices_.empty()) first = devices_.begin()->second.handle;
    }
    return first && choose(run, first);
  }
  /// From then on no device is selected just because it comes, until another choice.
  bool unselect(DarodRun& run) { return choose(run, nullptr); }

  void start(DarodRun& run) {
    // What an earlier run left selected belongs to a connector that is gone.
    if (selected.get_value().model) selected.on_next(Device());
    Kind::selectDevice(run.connector(), nullptr);
    selectsNext_ = true;
  }
  /// Forgets the devices without an event.
  void stop(VirezIzidizira&) {
    std::map<std::string, Device> gone;
    const std::lock_guard lock(mutex_);
    gone.swap(devices_);
  }

 private:
  bool choose(DarodRun& run, const std::shared_ptr<Handle>& handle) {
    if (!handle) selectsNext_ = false;  // first, since a device may be coming just now
    if (!Kind::selectDevice(run.connector(), handle)) return false;
    selectsNext_ = false;
    return true;
  }

  /// Until there is a choice, also of none. From then on the stack replaces a lost device, and knows which is missed.
  std::atomic<bool> selectsNext_{true};
  mutable std::mutex mutex_;
  std::map<std::string, Device> devices_;  // by id
};

/// The same for a kind with pictures: those of the selected device can be watched.
template <class Kind>
class DarodLocalFrameDeviceManager : public DarodLocalDeviceManager<Kind> {
  using Base = DarodLocalDeviceManager<Kind>;

 public:
  explicit DarodLocalFrameDeviceManager(const rxcpp::observe_on_one_worker& coordination)
      : watch(std::make_shared<DarodFrameWatch<Kind>>(coordination)) {}

  const std::shared_ptr<DarodFrameWatch<Kind>> watch;

  void start(DarodRun& run) {
    Base::start(run);
    watch->start(run, this->rxSelected(),
                 [this](const typename Base::Model& device) { return this->find(device->getId()); });
  }
  void stop(VirezIzidizira& connector) {
    watch->stop(connector);
    Base::stop(connector);
  }
};

using DarodLocalMicrophoneManager = DarodLocalDeviceManager<MicrophoneKind>;
using DarodLocalSpeakerManager = DarodLocalDeviceManager<SpeakerKind>;
using DarodLocalMonitorManager = DarodLocalFrameDeviceManager<MonitorKind>;
using DarodLocalWindowShareManager = DarodLocalFrameDeviceManager<WindowShareKind>;

}  // namespace ovra5::core::conference
