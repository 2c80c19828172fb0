#include "src/ktclientimpl/sharingcontrols.h"

#include <algorithm>
#include <utility>

#include <boost/make_shared.hpp>

#include "src/conference/conferenceclient.h"
#include "src/conference/desktopsharer.h"
#include "src/darod/irxderiduzuviz.h"
#include "src/ktclientimpl/clientcore.h"
#include "src/localsharingselector/localsharingselector.h"
#include "src/videosubscriber/videosubscriber.h"

namespace ovra5 {

using core::conference::IRxDeridUzuviz;
using core::conference::LocalMonitor;
using core::conference::LocalWindowShare;
using core::conference::VirtualWindowShare;

namespace {

constexpr KtSharingState_tag kNothing{0, false}, kDesktop{1, false}, kWindowOrImages{2, true};

}  // namespace

/// Tells the application what became of its choice. A refused one changes nothing; an earlier share then goes on.
void SharingControls::chosen(bool isSelected, const char* what, const KtSharingState_tag& state) {
  KT_LOG(isSelected ? logLevel::Info : logLevel::Error, "%s to start sharing %s", isSelected ? "Succeeded" : "Failed",
         what);
  if (isSelected) {
    core_.views->setLocalSharePointable(state.kind == kDesktop.kind && core_.media.joinExtension() != 2);
    core_.sinks->client.notify(&IClientEventSink::onSharingStateChanged, state);
  } else if (!isSharing_) {
    core_.sinks->client.notify(&IClientEventSink::onSharingStateChanged, kNothing);
  }
}

void SharingControls::shareDesktop(const std::string& id, bool isPointable) {
  KT_LOG(logLevel::Info, "shareSysDesktop : desktopID = %s, pointable = %s", id.c_str(),
         isPointable ? "true" : "false");
  const auto known = core_.shares->getWindowsAndDesktops();
  const auto found = std::find_if(known->desktops.begin(), known->desktops.end(),
                                  [&](const KtDesktopInfo& desktop) { return desktop.id == id; });
  if (found == known->desktops.end()) return;

  boost::shared_ptr<const LocalDesktopInfo> desktop =
      boost::make_shared<LocalDesktopInfo>(LocalDesktopInfo{*found, isPointable});
  {
    // It is there when the stack reports the share, and goes back if there is none.
    const std::lock_guard lock(mutex_);
    desktop_.swap(desktop);
  }
  const bool isSelected = core_.shares->selectLocalMonitor(id);
  if (!isSelected) {
    const std::lock_guard lock(mutex_);
    desktop_.swap(desktop);
  }
  chosen(isSelected, "desktop", kDesktop);
}

void SharingControls::shareWindow(const std::string& id) {
  KT_LOG(logLevel::Info, "shareAppWindow : windowId = %s", id.c_str());
  const bool isSelected = core_.shares->selectLocalWindowShare(id);
  if (isSelected) {
    const std::lock_guard lock(mutex_);
    desktop_.reset();
  }
  chosen(isSelected, "application window", kWindowOrImages);
}

void SharingControls::shareImages() {
  core_.shares->selectVirtualWindowShare(kLegacyWhiteboard);  // false also when it is selected already
  chosen(true, "images", kWindowOrImages);
}

void SharingControls::stop() {
  {
    const std::lock_guard lock(mutex_);
    desktop_.reset();
  }
  core_.shares->unselectLocalMonitor();
  core_.shares->unselectLocalWindowShare();
  core_.shares->unselectVirtualWindowShare();
  core_.views->setLocalSharePointable(false);
}

void SharingControls::follow(const ManagerLifecycle::Run& run, IRxDeridUzuviz& adapter) {
  const auto worker = core_.coordination.pinned();
  const auto monitor = adapter.rxLocalMonitorSelected();
  pipeline({nullptr, run}, monitor.observe_on(worker), core_.weak_from_this(),
           [](ClientCore& core, const boost::shared_ptr<LocalMonitor>& selected) {
             core.sharing.onDesktopShared(selected != nullptr);
           });
  // One share may take over from another one, so only the end of the last one is told.
  const auto isAny = [](const boost::shared_ptr<LocalMonitor>& desktop,
                        const boost::shared_ptr<LocalWindowShare>& window,
                        const boost::shared_ptr<VirtualWindowShare>& images) { return desktop || window || images; };
  pipeline(
      {nullptr, run},
      monitor
          .combine_latest(worker, isAny, adapter.rxLocalWindowShareSelected(), adapter.rxVirtualWindowShareSelected())
          .distinct_until_changed(),
      core_.weak_from_this(), [](ClientCore& core, bool isSharing) {
        const bool wasSharing = core.sharing.isSharing_.exchange(isSharing);
        if (wasSharing && !isSharing) core.sinks->client.notify(&IClientEventSink::onSharingStateChanged, kNothing);
      });
}

void SharingControls::onDesktopShared(bool isShared) {
  boost::shared_ptr<DesktopSharer> previous, next;
  {
    const std::lock_guard lock(mutex_);
    if (isShared) {
      if (!desktop_) return;
      next = boost::make_shared<DesktopSharer>(core_.values.selfFullId.get(), desktop_);
    }
    previous = std::exchange(sharer_, next);
  }
  if (previous) core_.sinks->visits.call([&] { previous->stopDesktopShare(*core_.signalling); });
  if (next) next->startDesktopShare(*core_.signalling);
}

void SharingControls::onMeetingOver() {
  const auto gone = std::make_shared<boost::shared_ptr<DesktopSharer>>();
  {
    const std::lock_guard lock(mutex_);
    gone->swap(sharer_);
  }
  // There is nobody left to tell but the application, which may take its time.
  if (*gone) core_.post([gone](ClientCore& core) { core.sinks->visits.call([&] { gone->reset(); }); });
  stop();
}

template <class Use>
void SharingControls::withSharer(Use use) const {
  std::unique_lock lock(mutex_);
  const auto sharer = sharer_;
  lock.unlock();
  if (sharer) core_.sinks->visits.call([&] { use(*sharer); });
}

void SharingControls::onRequestRemotePointing(const std::string& participantId, const std::string& displayName) {
  withSharer([&](DesktopSharer& sharer) {
    if (const auto pointer = sharer.addRemotePointer(participantId))
      core_.sinks->client.notify(&IClientEventSink::onRequestRemotePointing, pointer, displayName);
  });
}
void SharingControls::onReleaseRemotePointing(const std::string& participantId) {
  withSharer([&](DesktopSharer& sharer) { sharer.removeRemotePointer(participantId); });
}
void SharingControls::onRemotePointing(const std::string& participantId, const KtSize_tag& size,
                                       const KtPoint_tag& position) {
  withSharer([&](DesktopSharer& sharer) { sharer.moveRemotePointer(participantId, size, position); });
}

}  // namespace ovra5
