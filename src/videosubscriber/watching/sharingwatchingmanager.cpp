#include "src/videosubscriber/watching/sharingwatchingmanager.h"

#include <functional>
#include <utility>

#include <boost/make_shared.hpp>

#include "base/log/log.h"
#include "src/videosubscriber/videoviews/viewkinds.h"
#include "src/videosubscriber/watching/viewfollower.h"

namespace ovra5::core::conference {
namespace {

using Kind = SharingVideo::Kind;

/// How long pictures and announcements may take to agree after the first publish list of a meeting.
constexpr std::chrono::seconds kFirstCheckDelay{2};

void stopTimer(boost::shared_ptr<Timer2>& timer) {
  if (timer) timer->stop();
  timer.reset();
}

}  // namespace

SharingWatchingManager::SharingWatchingManager(boost::shared_ptr<OccupantWatchingManager> occupantWatchingManager,
                                               boost::shared_ptr<ParticipantInfoManager> participantInfoManager,
                                               const WatchingContext& context)
    : occupantWatchingManager_(std::move(occupantWatchingManager)),
      participantInfoManager_(std::move(participantInfoManager)),
      context_(context) {}

bool SharingWatchingManager::start(const VideoSources& sources) {
  return lifecycle_.start(bool(sources), VideoSources::kMissing, [&](const ManagerLifecycle::Run& run) {
    sources_ = sources;
    followSharingVideos(run, *sources.adapter);
    followNames(run);
    maintainView(run);
    // Subscribed after the view's pipelines, so that they learn of the meeting's end first and make no new view then.
    pipeline({nullptr, run}, context_.rxIsInConference().observe_on(context_.coordination), weak_from_this(),
             [](Self& self, bool isInConference) {
               self.isInConference_ = isInConference;
               if (!isInConference) return self.onConferenceOver();
               if (self.isOwnWindowEarly_) self.onLocalShareSelected(Kind::LocalWindowShare);
             });
    return true;
  });
}

void SharingWatchingManager::stop() {
  lifecycle_.stop([this] {
    isInConference_ = false;
    onConferenceOver();
    registry_ = {};
    ownDevice_.reset();
    sources_ = {};
    rxFrontSharer_.on_next(std::nullopt);
    isPublishListCheckEnabled_ = false;
    rxIsLocalMonitorViewEnabled_.on_next(false);
    rxSharingViewSize_.on_next(kDefaultViewSize);
  });
}

// ---- pipelines

void SharingWatchingManager::followSharingVideos(const ManagerLifecycle::Run& run, IRxDeridUzuviz& adapter) {
  const auto& worker = context_.coordination;
  const auto followLocal = [&](const char* name, const auto& selected, Kind kind) {
    pipeline({name, run}, selected.observe_on(worker), weak_from_this(), [kind](Self& self, const auto& device) {
      if (device) {
        self.onLocalShareSelected(kind);
      } else {
        self.onLocalShareEnded(kind);
      }
    });
  };
  followLocal("rxLocalMonitorSelected().subscribe() :", adapter.rxLocalMonitorSelected(), Kind::LocalMonitor);
  followLocal("rxLocalWindowShareSelected().subscribe() :", adapter.rxLocalWindowShareSelected(),
              Kind::LocalWindowShare);
  followLocal("rxVirtualWindowShareSelected().subscribe() :", adapter.rxVirtualWindowShareSelected(),
              Kind::VirtualWindowShare);

  pipeline({"rxRemoteWindowShareAdded().subscribe() :", run}, adapter.rxRemoteWindowShareAdded().observe_on(worker),
           weak_from_this(), [](Self& self, const auto& share) { self.onRemoteShareAdded(*share->getParticipant()); });
  pipeline({"rxRemoteWindowShareRemoved().subscribe() :", run}, adapter.rxRemoteWindowShareRemoved().observe_on(worker),
           weak_from_this(),
           [](Self& self, const auto& share) { self.onRemoteShareRemoved(*share->getParticipant()); });
}

void SharingWatchingManager::followNames(const ManagerLifecycle::Run& run) {
  const auto& worker = context_.coordination;
  pipeline({"rxSelfDisplayName_().subscribe() :", run}, context_.selfDisplayName.get_observable().observe_on(worker),
           weak_from_this(), [](Self& self, const std::string& name) {
             if (self.sharingView_ && !self.sharingView_->isRemote()) self.sharingView_->setDisplayName(name);
           });
  pipeline({.name = "rxParticipantInfoAdded().subscribe() :",
            .run = run,
            .exitName = "rxPariticpantInfoAdded().subscribe() :"},  // misspelt in the logs that people search
           participantInfoManager_->rxParticipantInfoAdded().observe_on(worker), weak_from_this(),
           [](Self& self, const ParticipantInfoManager::ParticipantInfo& info) {
             self.registry_.onSharerBack(info.participantId);
             if (self.showsRemoteShareOf(info.participantId)) self.sharingView_->setDisplayName(info.displayName);
           });
}

void SharingWatchingManager::maintainView(const ManagerLifecycle::Run& run) {
  const auto& worker = context_.coordination;
  const auto isInConference = context_.rxIsInConference();

  const auto inputs = isInConference.combine_latest(worker, rxSharingVideosChanged_.get_observable(),
                                                    occupantWatchingManager_->rxOccupantState(),
                                                    rxIsLocalMonitorViewEnabled_.get_observable());
  pipeline({"rxNeedsUpdatingSharingView().subscribe() :", run, {Need::InConference, Need::Running}}, inputs,
           weak_from_this(), [](Self& self, bool, bool, const OccupantState& occupant, bool isLocalMonitorViewEnabled) {
             self.updateSharingViewIfNeeds(occupant.kind, isLocalMonitorViewEnabled);
           });

  const auto sizes = isInConference.combine_latest(worker, rxReadySharingView_.get_observable(),
                                                   rxSharingViewSize_.get_observable().distinct_until_changed());
  // Not a named pipeline: its log has no "Enter".
  sizes.subscribe(run.lifetime, [](bool isInConference, const View& view, const IVideoView::Size& size) {
    if (!isInConference) {
      KT_LOG(logLevel::Debug, "rxNeedsUpdatingSharingViewSize().subscribe() : Not in conference");
    } else if (view) {
      KT_LOG(logLevel::Debug, "rxNeedsUpdatingSharingViewSize().subscribe() : width = %u, height = %u", size.width,
             size.height);
      view->setRequestedResolution(size.width, size.height);
    }
    KT_LOG(logLevel::Debug, "rxNeedsUpdatingSharingViewSize().subscribe() : Exit");
  });
}

/// Runs a task from another thread on the worker, in order with the events of the conferencing stack and the meeting's
/// beginning and end. Outside a meeting it is dropped.
void SharingWatchingManager::onWorker(Task task) {
  context_.coordination.create_worker().schedule(
      [weak = weak_from_this(), gate = lifecycle_.run().gate, task = std::move(task)] {
        const auto self = weak.lock();
        const auto pass = gate->enter();
        if (self && pass && self->isInConference_) task(*self);
      });
}

boost::shared_ptr<Timer2> SharingWatchingManager::createTimer(std::chrono::milliseconds interval, bool repeat,
                                                              Task onExpiry) {
  const auto timer = Timer2::createTimer(interval, repeat, context_.clock);
  timer->connect([weak = weak_from_this(), onExpiry = std::move(onExpiry)] {
    if (const auto self = weak.lock()) self->onWorker(onExpiry);
  });
  return timer;
}

// ---- who shares

void SharingWatchingManager::onLocalShareSelected(Kind kind) {
  if (kind != Kind::VirtualWindowShare) ownDevice_ = kind;
  const auto own = participantInfoManager_->getSelfIds();
  isOwnWindowEarly_ = !own && kind == Kind::LocalWindowShare;
  if (own) publish(registry_.addSharingVideo({kind, own->participantId, own->mediaParticipantId}));
}

/// All own shares are one entry, which ends with any of them.
void SharingWatchingManager::onLocalShareUnselected() {
  isOwnWindowEarly_ = false;
  publish(registry_.removeLocalSharingVideo());
}

void SharingWatchingManager::onLocalShareEnded(Kind kind) {
  if (ownDevice_ == kind) ownDevice_.reset();
  onLocalShareUnselected();
  // The stack ends pictures late, perhaps after it has begun to share what replaces them.
  if (kind == Kind::VirtualWindowShare && ownDevice_) onLocalShareSelected(*ownDevice_);
}

void SharingWatchingManager::onRemoteShareAdded(const Participant& sharer) {
  publish(registry_.addSharingVideo({Kind::RemoteWindowShare, sharer.key, sharer.id}));
}

void SharingWatchingManager::onRemoteShareRemoved(const Participant& sharer) {
  // Stopped now: the participant may share again before the next decision, which must not take this view for the new
  // share's. Without a first picture it wouldn't end by itself.
  if (showsRemoteShareOf(sharer.key)) sharingView_->stop();
  publish(registry_.removeSharingVideo(sharer.key));
}

void SharingWatchingManager::onSharingStarted(const Share& share) {
  onWorker([share](Self& self) { self.publish(self.registry_.onSharingStarted(share)); });
}

void SharingWatchingManager::onSharingStopped(const std::string& participantId) {
  onWorker([participantId](Self& self) { self.publish(self.registry_.onSharingStopped(participantId)); });
}

void SharingWatchingManager::onSharerLeft(const std::string& participantId) {
  onWorker([participantId](Self& self) { self.publish(self.registry_.onSharerLeft(participantId)); });
}

void SharingWatchingManager::onCurrentPublishList(const std::vector<Share>& shares) {
  onWorker([shares](Self& self) {
    const bool isFirst = !self.registry_.hasPublishList();
    self.publish(self.registry_.applyCurrentPublishList(shares));
    if (!isFirst) return;
    self.firstCheckTimer_ = self.createTimer(kFirstCheckDelay, false, &Self::checkPublishListLater);
    self.firstCheckTimer_->start();
  });
}

void SharingWatchingManager::publish(const SharingRegistry::Events& events) {
  const SharingVideo* front = registry_.front();
  rxFrontSharer_.on_next(front ? std::optional(front->mediaParticipantId) : std::nullopt);
  for (const SharingEvent& each : events) {
    switch (each.type) {
      case SharingEvent::Type::OwnShare:
        rxIsSelfSharing_.on_next(each.share.isSelf);
        break;
      case SharingEvent::Type::Started:
        rxSharingStarted_.on_next(each.share);
        break;
      case SharingEvent::Type::Stopped:
        rxSharingStopped_.on_next(each.share);
        break;
      case SharingEvent::Type::Recheck:
        recheckShareStateConsistency();
        break;
      case SharingEvent::Type::Changed:
        rxSharingVideosChanged_.on_next(true);
        break;
    }
  }
}

/// The next meeting has its own shares, and this participant another id there.
void SharingWatchingManager::onConferenceOver() {
  stopTimer(requestTimer_);
  stopTimer(firstCheckTimer_);
  registry_.forgetAnnouncements();
  onLocalShareUnselected();
  dropView();
}

// ---- the view

void SharingWatchingManager::updateSharingViewIfNeeds(OccupantKind occupant, bool isLocalMonitorViewEnabled) {
  const Trace trace("SharingWatchingManager::updateSharingViewIfNeeds() :");
  SharingInputs inputs;
  inputs.occupantKind = occupant;
  inputs.isLocalMonitorViewEnabled = isLocalMonitorViewEnabled;
  if (const SharingVideo* front = registry_.front()) {
    inputs.front = *front;
    inputs.isConfirmed = !isPublishListCheckEnabled_ || registry_.isConfirmed(front->participantId);
  }
  std::optional<ShownShare> shown;
  if (sharingView_) {
    shown = {shownShare_.participantId, shownShare_.kind, sharingView_->isRendered(), sharingView_->isDisposed()};
  }

  const SharingDecision decision = decideSharing(inputs, shown);
  const View view = decision == SharingDecision::Replace ? makeView(*inputs.front) : nullptr;
  if (view) {
    showView(view, *inputs.front);
    trace.log(logLevel::Debug, "notify new sharing video view");
  } else if (decision != SharingDecision::Keep && sharingView_) {
    dropView();
    trace.log(logLevel::Debug, "notify null sharing video view");
  } else {
    trace.log(logLevel::Debug, "not notify a sharing video view. continuing the current sharing vidwo view.");
  }
}

/// Null while the participant isn't known.
SharingWatchingManager::View SharingWatchingManager::makeView(const SharingVideo& share) const {
  const auto& [adapter, images] = sources_;
  const auto& worker = context_.coordination;
  if (!share.isLocal()) {
    const auto participant = adapter->getRemoteParticipant(share.participantId);
    if (!participant) return nullptr;
    const std::string name = participantInfoManager_->getDisplayName(participant->key, {});
    return boost::make_shared<RemoteWindowShareView>(adapter, images, name, participant, worker);
  }
  const auto own = participantInfoManager_->getSelfIds();
  if (!own) return nullptr;
  const auto& [id, fullId] = *own;
  const std::string name = context_.selfDisplayName.get_value();
  if (share.kind == Kind::LocalMonitor) {
    return boost::make_shared<LocalMonitorView>(adapter, images, id, fullId, name, worker);
  }
  return boost::make_shared<LocalWindowShareView>(adapter, images, id, fullId, name, worker);
}

void SharingWatchingManager::showView(const View& view, const SharingVideo& share) {
  sharingViewLifetime_.unsubscribe();
  // The new view may watch the same device, and stopping the old one would unwatch it.
  const bool isSameSource = shownShare_.participantId == share.participantId && shownShare_.kind == share.kind;
  if (sharingView_ && !isSameSource) sharingView_->stop();
  sharingView_ = view;
  shownShare_ = share;
  rxReadySharingView_.on_next(nullptr);
  rxSharingViewCount_.on_next(1);
  view->start();

  const ViewFollower follower(weak_from_this(), view, lifecycle_.run(), context_.coordination);
  sharingViewLifetime_ = follower.lifetime();
  follower.onceSet(view->observeDisposed(),
                   [](Self& self, const View&) { self.rxSharingVideosChanged_.on_next(true); });
  follower.onEach(view->observeRendered(), [](Self& self, const View& view, bool isRendered) {
    self.rxSharingView_.on_next(isRendered ? view : nullptr);
  });
  follower.onceSet(view->observeReady(), [](Self& self, const View& view) { self.rxReadySharingView_.on_next(view); });
}

void SharingWatchingManager::dropView() {
  const View dropped = std::exchange(sharingView_, nullptr);
  if (!dropped) return;
  sharingViewLifetime_.unsubscribe();
  dropped->stop();
  rxReadySharingView_.on_next(nullptr);
  rxSharingViewCount_.on_next(0);
  rxSharingView_.on_next(nullptr);
}

bool SharingWatchingManager::showsRemoteShareOf(const std::string& participantId) const {
  return sharingView_ && !shownShare_.isLocal() && shownShare_.participantId == participantId;
}

// ---- keeping pictures and announcements in agreement

bool SharingWatchingManager::checkShareStateConsistency() const {
  if (!isInConference_ || !isPublishListCheckEnabled_) return true;
  KT_LOG(logLevel::Info, "checkShareStateConsistency in");
  KT_LOG(logLevel::Info, "checkShareStateConsistency out Pattern %d", static_cast<int>(registry_.pattern()));
  return registry_.isConsistent();
}

void SharingWatchingManager::recheckShareStateConsistency() {
  if (!checkShareStateConsistency()) requestPublishList();
}

void SharingWatchingManager::checkPublishListLater() {
  if (isPublishListCheckEnabled_ && !registry_.isConsistent()) requestPublishList();
}

void SharingWatchingManager::requestPublishList() {
  if (!registry_.hasPublishList()) return;  // the first one is still to come
  if (!requestTimer_) {
    requestTimer_ = createTimer(PublishListRequests::kInterval, true, &Self::onPublishListUpdateDelayTimer);
  }
  requests_.begin();
  KT_LOG(logLevel::Debug, "sharesPublishListUpdateDelayTimer  set sharesPublishListUpdateDelaySteps = %d",
         requests_.ticksLeft());
  requestTimer_->start();
  KT_LOG(logLevel::Info, "sharesPublishListUpdateDelayTimer start timer");
}

void SharingWatchingManager::onPublishListUpdateDelayTimer() {
  if (!requestTimer_ || !requestTimer_->isRunning()) return;
  KT_LOG(logLevel::Info, "sharesPublishListUpdateDelayTimer in");
  KT_LOG(logLevel::Debug, "sharesPublishListUpdateDelayTimer sharesPublishListUpdateDelaySteps = %d",
         requests_.ticksLeft());
  const auto action = requests_.tick([this] {
    KT_LOG(logLevel::Info, "sharesPublishListUpdateRequest called checkShareStateConsistency");
    return checkShareStateConsistency();
  });
  switch (action) {
    case PublishListRequests::Action::Wait:
      KT_LOG(logLevel::Debug, "sharesPublishListUpdateDelayTimer  sharesPublishListUpdateDelaySteps > 0");
      break;
    case PublishListRequests::Action::Send:
      KT_LOG(logLevel::Debug, "sharesPublishListUpdateDelayTimer  sharesPublishListUpdateDelaySteps == 0");
      KT_LOG(logLevel::Info, "getPublishList Send Request.");
      rxPublishList_.on_next(registry_.buildPublishList([this](const std::string& id) -> std::optional<std::string> {
        const auto participant = sources_.adapter->getRemoteParticipant(id);
        return participant ? std::optional(participant->name) : std::nullopt;
      }));
      KT_LOG(logLevel::Debug, "sharesPublishListUpdateDelayTimer  set sharesPublishListUpdateDelaySteps = %d",
             requests_.ticksLeft());
      KT_LOG(logLevel::Info, "sharesPublishListUpdateDelayTimer continue timer");
      KT_LOG(logLevel::Info, "sharedPublishListSendCnt = %d", requests_.requestsLeft());
      break;
    case PublishListRequests::Action::Agreed:
      KT_LOG(logLevel::Info, "getPublishList No Send Data.");
      requestTimer_->stop();
      publish(registry_.reannounce());
      KT_LOG(logLevel::Info, "sharesPublishListUpdateDelayTimer stop timer");
      break;
    case PublishListRequests::Action::Stop:
      KT_LOG(logLevel::Info, "sharesPublishListUpdateDelayTimer Stop.");
      KT_LOG(logLevel::Info, "isFromFirstCurrentPublishList = %s", registry_.hasPublishList() ? "false" : "true");
      KT_LOG(logLevel::Info, "sharedPublishListSendCnt = %d", requests_.requestsLeft());
      requestTimer_->stop();
      break;
  }
}

}  // namespace ovra5::core::conference
