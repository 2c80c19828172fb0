#include "src/ktclientimpl/sharingcontrols.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include <boost/make_shared.hpp>

#include "platform/displays/displays.h"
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

bool logged(bool isSelected, const char* what) {
  KT_LOG(isSelected ? logLevel::Info : logLevel::Error, "%s to start sharing %s", isSelected ? "Succeeded" : "Failed",
         what);
  return isSelected;
}

bool canBePointedAt(const KtDesktopInfo& desktop) { return desktop.id != platform::kChosenDisplay; }

}  // namespace

void SharingControls::report() {
  std::unique_lock lock(mutex_);
  if (std::exchange(toldNews_, news_) == news_) return;  // another thread has told it
  const bool isDesktop = toldApplication_ == Kind::Desktop,
             isOther = toldApplication_ == Kind::Window || toldApplication_ == Kind::Images;
  const KtSharingState_tag state{isDesktop ? 1 : isOther ? 2 : 0, isOther};
  lock.unlock();
  core_.sinks->client.notify(&IClientEventSink::onSharingStateChanged, state);
}

void SharingControls::unselectAll() {
  core_.sharingSelector->unselectLocalMonitor();
  core_.sharingSelector->unselectLocalWindowShare();
  core_.sharingSelector->unselectVirtualWindowShare();
}

/// The stack would go on sharing a desktop beside a window, and the others would see only the first of the two. So the
/// earlier share is ended first, and selected again if the next one is refused.
bool SharingControls::replace(Kind kind, const Select& select) {
  std::unique_lock lock(mutex_);
  const Select earlier = chosen_;
  const Kind earlierKind = toldApplication_;
  lock.unlock();
  return selectAwaited(kind, [&] {
    unselectAll();
    if (select()) return true;
    // The stack may take the pictures back before it has ended them. It reports nothing then, so no report is awaited.
    if (earlier) earlierKind == Kind::Images ? earlier() : selectAwaited(earlierKind, earlier);
    return false;
  });
}

bool SharingControls::selectAwaited(Kind kind, const Select& select) {
  std::unique_lock lock(mutex_);
  awaited_.add(kind);
  lock.unlock();
  if (select()) return true;
  lock.lock();
  awaited_.withdraw(kind);
  return false;
}

void SharingControls::choose(Kind kind, const Select& select, bool isKnown) {
  std::unique_lock lock(mutex_);
  ++choosing_;
  const unsigned run = endedRuns_;
  const bool isAnother = isKnown && (isStopped_ || toldApplication_ != kind);
  const bool isReplacement = isAnother && !isStopped_ && toldApplication_ != Kind::Nothing;
  lock.unlock();
  const bool isUnderWay = kind == Kind::Images && !isAnother;  // the only source of pictures is selected already
  const bool isSelected = isUnderWay || (isReplacement ? replace(kind, select)
                                         : isAnother   ? selectAwaited(kind, select)
                                                       : select());
  if (isSelected) {
    const bool isSharingOnly = core_.media.joinExtension() == JoinExtension::SharingOnly;
    lock.lock();
    const auto desktop = desktop_;
    lock.unlock();
    core_.views->setLocalSharePointable(kind == Kind::Desktop && !isSharingOnly && desktop && canBePointedAt(*desktop));
  }
  const bool isRunning = core_.logic.adapter() != nullptr;

  lock.lock();
  --choosing_;
  if (run != endedRuns_) {
    // The logic has stopped meanwhile, and whatever was selected with it. So nothing is shared.
  } else if (isSelected) {
    toldApplication_ = kind;
    isStopped_ = false;
    chosen_ = select;
  } else if (isStopped_ || !isRunning) {
    toldApplication_ = Kind::Nothing;
  } else if (toldApplication_ != Kind::Nothing) {
    return;  // the earlier share goes on
  } else {
    toldApplication_ = reportedByStack_;  // nothing, unless a share has begun that is still to be told
  }
  ++news_;
  lock.unlock();
  report_.run();
}

void SharingControls::shareDesktop(const std::string& id, bool isPointable) {
  KT_LOG(logLevel::Info, "shareSysDesktop");
  KT_LOG(logLevel::Info, "desktopID : %s", id.c_str());
  KT_LOG(logLevel::Info, "pointable : %s", isPointable ? "true" : "false");
  const auto known = core_.sharingSelector->getWindowsAndDesktops();
  const auto found = std::find_if(known->desktops.begin(), known->desktops.end(),
                                  [&](const KtDesktopInfo& desktop) { return desktop.id == id; });
  if (found == known->desktops.end()) return;

  const LocalDesktopInfo chosen{*found, isPointable && canBePointedAt(*found)};
  choose(Kind::Desktop, [this, desktop = boost::make_shared<LocalDesktopInfo>(chosen)] {
    // Set first, since it is needed when the stack reports the share.
    const auto previous = exchangeDesktop(desktop);
    const bool isSelected = logged(core_.sharingSelector->selectLocalMonitor(desktop->id), "desktop");
    if (!isSelected) exchangeDesktop(previous);
    // The stack reports nothing new of a desktop that it shares already.
    const bool isSame = previous && previous->id == desktop->id;
    const auto announced = [](const LocalDesktopInfo& d) { return std::tie(d.pointable, d.x, d.y, d.width, d.height); };
    if (isSelected && isSame && announced(*previous) != announced(*desktop))
      steps_.on_next(&SharingControls::onPointingChanged);
    return isSelected;
  });
}

void SharingControls::shareWindow(const std::string& id) {
  KT_LOG(logLevel::Info, "shareAppWindow");
  KT_LOG(logLevel::Info, "windowId : %s", id.c_str());
  const auto known = core_.sharingSelector->getWindowsAndDesktops();
  const bool isKnown = std::ranges::count(known->windows, id, &KtWindowInfo::id) > 0;
  const auto select = [this, id] {
    const bool isSelected = logged(core_.sharingSelector->selectLocalWindowShare(id), "application window");
    if (isSelected) exchangeDesktop(nullptr);
    return isSelected;
  };
  choose(Kind::Window, select, isKnown);
}

void SharingControls::shareImages(int width, int height) {
  KT_LOG(logLevel::Info, "shareImageData");
  KT_LOG(logLevel::Info, "width : %d", width);
  KT_LOG(logLevel::Info, "height : %d", height);
  choose(Kind::Images, [this] { return core_.sharingSelector->selectVirtualWindowShare(kLegacyWhiteboard); });
}

boost::shared_ptr<const LocalDesktopInfo> SharingControls::exchangeDesktop(
    boost::shared_ptr<const LocalDesktopInfo> next) {
  const std::lock_guard lock(mutex_);
  return std::exchange(desktop_, std::move(next));
}

void SharingControls::stop() {
  {
    const std::lock_guard lock(mutex_);
    desktop_.reset();
    chosen_ = {};
    isStopped_ = true;
  }
  unselectAll();
  core_.views->setLocalSharePointable(false);
  endUnsentPictures();
}

/// The stack reports no end of pictures that it hasn't begun to take, so the application is told here.
void SharingControls::endUnsentPictures() {
  const bool isInMeeting = isMediaConnected(core_.session.state());
  {
    const std::lock_guard lock(mutex_);
    if (!isStopped_ || toldApplication_ != Kind::Images || reportedByStack_ == Kind::Images) return;
    // In a meeting it may have begun, and will report that and the end, perhaps after another share has been chosen.
    if (!isInMeeting) awaited_.withdraw(Kind::Images);
    toldApplication_ = Kind::Nothing;
    ++news_;
  }
  report_.run();
}

void SharingControls::follow(const ManagerLifecycle::Run& run, IRxDeridUzuviz& adapter) {
  {
    const std::lock_guard lock(mutex_);
    awaited_.clear();  // an earlier run reports no more
    selected_.clear();
  }
  const auto worker = core_.coordination.pinned();
  const auto monitor = adapter.rxLocalMonitorSelected();
  pipeline({nullptr, run}, monitor.observe_on(worker), core_.weak_from_this(),
           [](ClientCore& core, const boost::shared_ptr<LocalMonitor>& selected) {
             core.sharing.onDesktopShared(selected != nullptr);
           });
  pipeline({nullptr, run}, adapter.rxLocalMonitorStarted().observe_on(worker), core_.weak_from_this(),
           [](ClientCore& core, const boost::shared_ptr<LocalMonitor>& monitor) {
             core.sharing.onDesktopStarted(*monitor);
           });
  pipeline({nullptr, run}, steps_.get_observable().observe_on(worker), core_.weak_from_this(),
           [](ClientCore& core, auto step) { (core.sharing.*step)(); });
  const auto followKind = [&](Kind kind, const auto& selected) {
    pipeline({nullptr, run}, selected.observe_on(worker), core_.weak_from_this(),
             [kind](ClientCore& core, const auto& share) { core.sharing.onShared(kind, share != nullptr); });
  };
  followKind(Kind::Desktop, monitor);
  followKind(Kind::Window, adapter.rxLocalWindowShareSelected());
  followKind(Kind::Images, adapter.rxVirtualWindowShareSelected());
}

/// The application is told of each choice at once, and the stack's reports come later. So they may be about shares that
/// have been replaced since, and an end is told only if no chosen share is still to begin. Those about different kinds
/// may overtake each other.
void SharingControls::onShared(Kind changed, bool isShared) {
  {
    const std::lock_guard lock(mutex_);
    if (isShared) {
      selected_.insert(changed);
      awaited_.reported(changed);
    } else {
      selected_.erase(changed);
    }
    const Kind kind = selected_.empty() ? Kind::Nothing : *selected_.begin();
    const Kind before = std::exchange(reportedByStack_, kind);
    if (kind == before) return;
    const bool hasEnded =
        kind == Kind::Nothing && toldApplication_ != Kind::Nothing && (isStopped_ || awaited_.all().empty());
    const bool hasBegun = before == Kind::Nothing;
    const bool isUnreported = hasBegun && toldApplication_ == Kind::Nothing && choosing_ == 0 && !isStopped_;
    if (!hasEnded && !isUnreported) return;
    toldApplication_ = kind;
    ++news_;
  }
  report_.run();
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
  if (!previous && !next) return;
  if (core_.session.isJoined()) hasAnnounced_ = true;
  if (previous) core_.sinks->callTracker->call([&] { previous->stopDesktopShare(*core_.signalling); });
  if (next) next->startDesktopShare(*core_.signalling);
}

/// Announces a desktop that was shared before the join, when the id for the announcement wasn't known yet.
void SharingControls::announceEarlyDesktop() {
  boost::shared_ptr<DesktopSharer> unheard;
  {
    const std::lock_guard lock(mutex_);
    unheard.swap(sharer_);
  }
  if (!unheard) return;
  core_.sinks->callTracker->call([&] { unheard.reset(); });  // may call the dispose handler of a pointer
  onDesktopShared(true);
}

/// Announces the desktop again with the new setting. One that is still to begin will be announced with it anyway.
void SharingControls::onPointingChanged() {
  std::unique_lock lock(mutex_);
  const bool isAnnounced = sharer_ != nullptr;
  lock.unlock();
  if (isAnnounced) onDesktopShared(true);
}

/// The place may differ from the announced one: on a Wayland desktop the person chooses the screen afterwards, and any
/// monitor may be moved or change its resolution. Whoever pointed has to ask again.
void SharingControls::onDesktopStarted(const LocalMonitor& monitor) {
  const auto rect = monitor.getScreenRect();
  const auto width = static_cast<std::uint32_t>(rect.right - rect.left),
             height = static_cast<std::uint32_t>(rect.bottom - rect.top);
  {
    const std::lock_guard lock(mutex_);
    if (!sharer_ || !desktop_ || monitor.getId() != desktop_->id) return;
    const auto& known = *desktop_;
    if (std::tie(known.x, known.y, known.width, known.height) == std::tie(rect.left, rect.top, width, height)) return;
    const auto corrected = boost::make_shared<LocalDesktopInfo>(known);
    std::tie(corrected->x, corrected->y, corrected->width, corrected->height) =
        std::tie(rect.left, rect.top, width, height);
    desktop_ = corrected;
  }
  onDesktopShared(true);
}

/// All desktops of this participant are announced under the same URI, so the latest announcement replaces earlier ones.
/// Also one that was sent may be lost: a connection takes messages for seconds after the network has gone.
void SharingControls::announceDesktopAgain() {
  if (!hasAnnounced_) return;
  std::unique_lock lock(mutex_);
  const auto sharer = sharer_;
  lock.unlock();
  auto& client = *core_.signalling;
  if (sharer)
    sharer->startDesktopShare(client);
  else
    client.stopDesktopSharing(core_.values.selfFullId.get());
}

void SharingControls::onMeetingOver() {
  hasAnnounced_ = false;
  const auto gone = std::make_shared<boost::shared_ptr<DesktopSharer>>();
  {
    const std::lock_guard lock(mutex_);
    gone->swap(sharer_);
  }
  // Posted: only the dispose handlers of pointers are left to be called, and the application may block in them.
  if (*gone) core_.post([gone](ClientCore& core) { core.sinks->callTracker->call([&] { gone->reset(); }); });
  stop();
}

void SharingControls::onLogicStopped() {
  {
    const std::lock_guard lock(mutex_);
    ++endedRuns_;
    if (std::exchange(toldApplication_, Kind::Nothing) == Kind::Nothing) return;
    ++news_;
  }
  report_.run();
}

template <class Use>
void SharingControls::withSharer(Use use) const {
  std::unique_lock lock(mutex_);
  const auto sharer = sharer_;
  lock.unlock();
  if (sharer) core_.sinks->callTracker->call([&] { use(*sharer); });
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
