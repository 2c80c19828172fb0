// The cameras or the shared windows of the other participants: at most one of each kind per participant.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include <boost/make_shared.hpp>
#include <boost/shared_ptr.hpp>

#include "base/rxcpp/rx.hpp"
#include "src/darod/devicekinds.h"
#include "src/darod/framewatch.h"
#include "src/darod/run.h"

namespace ovra5::core::conference {

/// Participants are named by their key. Each can be watched from joining to leaving, with or without a device.
template <class Kind>
class DarodRemoteDeviceManager {
 public:
  using Handle = typename Kind::Handle;
  using Model = boost::shared_ptr<typename Kind::Model>;
  using Watch = DarodFrameWatch<Kind>;

  explicit DarodRemoteDeviceManager(const rxcpp::observe_on_one_worker& coordination)
      : coordination_(coordination.pinned()) {}

  const rxcpp::subjects::subject<Model> added, removed;

  void onParticipantJoined(DarodRun& run, const boost::shared_ptr<Participant>& participant) {
    const std::lock_guard lock(mutex_);
    const auto [entry, isNew] = items_.try_emplace(participant->key);
    if (!isNew) return;
    TemporaryRemoteVideoFrame blank;
    blank.participant = participant;
    WatchingItem& item = entry->second;
    item.watch = std::make_shared<Watch>(coordination_, blank);
    item.watch->start(run, item.device.get_observable(), [this, key = participant->key](const Model& device) {
      const std::lock_guard lock(mutex_);
      const auto found = items_.find(key);
      return found != items_.end() && found->second.device.get_value() == device ? found->second.handle : nullptr;
    });
  }

  /// Also removes a device that the stack hasn't reported as removed.
  void onParticipantLeft(DarodRun& run, const boost::shared_ptr<Participant>& participant) {
    onRemoved(run, participant);
    const std::lock_guard lock(mutex_);
    const auto left = items_.extract(participant->key);
    if (!left) return;
    std::erase_if(retired_, [](const auto& watch) { return watch.expired(); });
    retired_.push_back(left.mapped().watch);
    left.mapped().watch->retire(run);
  }

  /// A second device of a participant is ignored.
  void onAdded(DarodRun& run, const std::shared_ptr<Handle>& handle,
               const boost::shared_ptr<Participant>& participant) {
    const auto model =
        boost::make_shared<typename Kind::Model>(Kind::getDeviceId(*handle), Kind::getDeviceName(*handle), participant);
    const std::lock_guard lock(mutex_);
    const auto found = items_.find(participant->key);
    if (found == items_.end() || found->second.handle) return;
    found->second.handle = handle;
    found->second.device.on_next(model);  // only the watch listens, on its worker
    run.publish([added = added, model] { added.on_next(model); });
  }

  /// Removes the participant's listed device, whichever of the participant's devices the stack has reported.
  void onRemoved(DarodRun& run, const boost::shared_ptr<Participant>& participant) {
    const std::lock_guard lock(mutex_);
    const auto found = items_.find(participant->key);
    if (found == items_.end() || !found->second.handle) return;
    found->second.handle = nullptr;
    run.publish([removed = removed, model = found->second.device.get_value()] { removed.on_next(model); });
    found->second.device.on_next(nullptr);
  }

  /// Null for somebody who isn't in the meeting.
  std::shared_ptr<Watch> findWatch(const std::string& key) const {
    const std::lock_guard lock(mutex_);
    const auto found = items_.find(key);
    return found == items_.end() ? nullptr : found->second.watch;
  }

  /// Frames never come for somebody who isn't in the meeting.
  rxcpp::observable<TemporaryRemoteVideoFrame> rxFrame(const std::string& key) const {
    const auto watch = findWatch(key);
    return watch ? watch->frames.rxFrame() : noFrames_.get_observable();
  }

  /// Ends all frames and forgets the devices without an event.
  void stop(VirezIzidizira& connector) {
    std::vector<std::shared_ptr<Watch>> ending;
    {
      const std::lock_guard lock(mutex_);
      for (const auto& [key, item] : items_) ending.push_back(item.watch);
      for (const auto& retired : retired_) {
        if (auto watch = retired.lock()) ending.push_back(std::move(watch));
      }
      items_.clear();
      retired_.clear();
    }
    for (const auto& watch : ending) watch->stop(connector);
  }

 private:
  struct WatchingItem {
    rxcpp::subjects::behavior<Model> device{nullptr};
    std::shared_ptr<Handle> handle;  // of `device`
    std::shared_ptr<Watch> watch;
  };

  // One worker for all watches. The stack identifies a listener by its device's id, so when somebody leaves and comes
  // back, the old listener has to be unregistered before the new one is registered.
  const rxcpp::observe_on_one_worker coordination_;
  const rxcpp::subjects::subject<TemporaryRemoteVideoFrame> noFrames_;
  mutable std::mutex mutex_;
  std::map<std::string, WatchingItem> items_;
  std::vector<std::weak_ptr<Watch>> retired_;  // may still have a listener to unregister
};

using DarodRemoteCameraManager = DarodRemoteDeviceManager<RemoteCameraKind>;
using DarodRemoteWindowShareManager = DarodRemoteDeviceManager<RemoteWindowShareKind>;

}  // namespace ovra5::core::conference
