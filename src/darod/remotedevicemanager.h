// The cameras or the shared windows of the other participants: one of each kind per participant at a time.
#pragma once

#include <algorithm>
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
      return found != items_.end() && found->second.device.get_value() == device ? found->second.handles.front()
                                                                                 : nullptr;
    });
  }

  /// Also removes a device that the stack hasn't reported as removed.
  void onParticipantLeft(DarodRun& run, const boost::shared_ptr<Participant>& participant) {
    const std::lock_guard lock(mutex_);
    auto left = items_.extract(participant->key);
    if (!left) return;
    show(run, left.mapped(), nullptr);
    std::erase_if(retired_, [](const auto& watch) { return watch.expired(); });
    retired_.push_back(left.mapped().watch);
    left.mapped().watch->retire(run);
  }

  /// The first device of a participant counts, and another one only when that has gone.
  void onAdded(DarodRun& run, const std::shared_ptr<Handle>& handle,
               const boost::shared_ptr<Participant>& participant) {
    const std::lock_guard lock(mutex_);
    const auto found = items_.find(participant->key);
    if (found == items_.end() || findHandle(found->second, *handle) != found->second.handles.end()) return;
    found->second.handles.push_back(handle);
    if (found->second.handles.size() == 1) show(run, found->second, participant);
  }

  void onRemoved(DarodRun& run, const std::shared_ptr<Handle>& handle,
                 const boost::shared_ptr<Participant>& participant) {
    const std::lock_guard lock(mutex_);
    const auto found = items_.find(participant->key);
    if (found == items_.end()) return;
    auto& handles = found->second.handles;
    const auto gone = findHandle(found->second, *handle);
    if (gone == handles.end()) return;
    const bool wasShown = gone == handles.begin();
    handles.erase(gone);
    if (wasShown) show(run, found->second, participant);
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
    std::vector<std::shared_ptr<Handle>> handles;  // in the order of their arrival; the first is that of `device`
    std::shared_ptr<Watch> watch;
  };

  static auto findHandle(const WatchingItem& item, const Handle& handle) {
    return std::ranges::find(item.handles, Kind::getDeviceId(handle),
                             [](const auto& each) { return Kind::getDeviceId(*each); });
  }

  /// Reports the former device as removed and the present first one as added; none for an empty `owner`.
  void show(DarodRun& run, WatchingItem& item, const boost::shared_ptr<Participant>& owner) {
    if (const Model gone = item.device.get_value()) {
      run.publish([removed = removed, gone] { removed.on_next(gone); });
      item.device.on_next(nullptr);  // only the watch listens, on its worker
    }
    if (!owner || item.handles.empty()) return;
    const Handle& first = *item.handles.front();
    const auto model =
        boost::make_shared<typename Kind::Model>(Kind::getDeviceId(first), Kind::getDeviceName(first), owner);
    item.device.on_next(model);
    run.publish([added = added, model] { added.on_next(model); });
  }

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
