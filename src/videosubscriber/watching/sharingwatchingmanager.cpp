#include "src/videosubscriber/watching/sharingwatchingmanager.h"

#include <utility>

#include <boost/make_shared.hpp>

#include "base/log/log.h"
#include "src/videosubscriber/videoviews/viewkinds.h"

namespace ovra5::core::conference {

using Kind = SharingVideo::Kind;

/// How long pictures and announcements may take to agree after the first publish list of a meeting.
constexpr std::chrono::seconds kFirstCheckDelay{2};

SharingWatchingManager::SharingWatchingManager(boost::shared_ptr<OccupantWatchingManager> occupantWatchingManager,
                                               boost::shared_ptr<ParticipantInfoManager> participantInfoManager,
                                               const WatchingContext& context)
    : m_occupantWatchingManager(std::move(occupantWatchingManager)),
      m_participantInfoManager(std::move(participantInfoManager)),
      m_context(context) {}

bool SharingWatchingManager::start(const VideoSources& sources) {
  return m_lifecycle.start(bool(sources), VideoSources::kMissing, [&](const ManagerLifecycle::Run& run) {
    using Self = SharingWatchingManager;
    const auto& worker = m_context.coordination;
    const auto isInConference = m_context.rxIsInConference();
    auto& adapter = *sources.adapter;
    m_adapter = sources.adapter;

    followLocalShare(run, "rxLocalMonitorSelected().subscribe() :", adapter.rxLocalMonitorSelected(),
                     Kind::LocalMonitor);
    followLocalShare(run, "rxLocalWindowShareSelected().subscribe() :", adapter.rxLocalWindowShareSelected(),
                     Kind::LocalWindowShare);
    followLocalShare(run, "rxVirtualWindowShareSelected().subscribe() :", adapter.rxVirtualWindowShareSelected(),
                     Kind::VirtualWindowShare);
    pipeline({"rxRemoteWindowShareAdded().subscribe() :", run}, adapter.rxRemoteWindowShareAdded().observe_on(worker),
             weak_from_this(), [](Self& self, const boost::shared_ptr<RemoteWindowShare>& share) {
               const auto& participant = share->getParticipant();
               self.publish(self.m_book.addVideo({Kind::RemoteWindowShare, participant->key, participant->id}));
             });
    pipeline({"rxRemoteWindowShareRemoved().subscribe() :", run},
             adapter.rxRemoteWindowShareRemoved().observe_on(worker), weak_from_this(),
             [](Self& self, const boost::shared_ptr<RemoteWindowShare>& share) {
               self.publish(self.m_book.removeVideo(share->getParticipant()->key));
             });

    pipeline({"m_rxSelfDisplayName().subscribe() :", run},
             m_context.selfDisplayName.get_observable().observe_on(worker), weak_from_this(),
             [](Self& self, const std::string& name) {
               if (self.m_sharingView && !self.m_sharingView->isRemote()) self.m_sharingView->setDisplayName(name);
             });
    pipeline({.name = "rxParticipantInfoAdded().subscribe() :",
              .run = run,
              .exitName = "rxPariticpantInfoAdded().subscribe() :"},  // support searches for it like this
             m_participantInfoManager->rxParticipantInfoAdded().observe_on(worker), weak_from_this(),
             [](Self& self, const ParticipantInfoManager::ParticipantInfo& info) {
               const View& view = self.m_sharingView;
               if (view && view->isRemote() && view->getParticipantId() == info.participantId) {
                 view->setDisplayName(info.displayName);
               }
             });

    pipeline({nullptr, run}, isInConference.observe_on(worker), weak_from_this(), [](Self& self, bool isInConference) {
      if (!isInConference) self.onConferenceOver();
    });
    pipeline({"rxNeedsUpdatingSharingView().subscribe() :", run, {Need::InConference, Need::Running}},
             isInConference.combine_latest(worker, m_rxSharingVideosChanged.get_observable(),
                                           m_occupantWatchingManager->rxOccupantState(),
                                           m_rxIsLocalMonitorViewEnabled.get_observable()),
             weak_from_this(),
             [sources](Self& self, bool, bool, const OccupantState& occupant, bool isLocalMonitorViewEnabled) {
               self.updateSharingViewIfNeeds(sources, occupant.kind, isLocalMonitorViewEnabled);
             });
    pipeline({"rxNeedsUpdatingSharingViewSize().subscribe() :", run, {Need::InConference}},
             isInConference.combine_latest(worker, m_rxReadySharingView.get_observable(),
                                           m_rxSharingViewSize.get_observable().distinct_until_changed()),
             weak_from_this(), [](Self&, bool, const View& view, const IVideoView::Size& size) {
               if (!view) return;
               KT_LOG(logLevel::Debug, "rxNeedsUpdatingSharingViewSize().subscribe() : width = %u, height = %u",
                      size.width, size.height);
               view->setRequestedResolution(size.width, size.height);
             });
    return true;
  });
}

void SharingWatchingManager::stop() {
  m_lifecycle.stop([this] {
    onConferenceOver();
    m_book = {};
    m_adapter.reset();
    m_rxFrontSharer.on_next(std::nullopt);
    m_isPublishListCheckEnabled = false;
    m_rxIsLocalMonitorViewEnabled.on_next(false);
    m_rxSharingViewSize.on_next({});
  });
}

template <class Device>
void SharingWatchingManager::followLocalShare(const ManagerLifecycle::Run& run, const char* name,
                                              const rxcpp::observable<Device>& selected, Kind kind) {
  pipeline({name, run}, selected.observe_on(m_context.coordination), weak_from_this(),
           [kind](SharingWatchingManager& self, const Device& device) {
             // All own shares are one; with any of them it ends.
             if (!device) return self.publish(self.m_book.removeLocalVideo());
             const auto own = self.m_participantInfoManager->getSelfIds();
             if (own) self.publish(self.m_book.addVideo({kind, own->participantId, own->mediaParticipantId}));
           });
}

/// What arrives on other threads is handled between the events of the conferencing stack.
template <class Body>
void SharingWatchingManager::onWorker(Body body) {
  m_context.coordination.create_worker().schedule(
      [weak = weak_from_this(), gate = m_lifecycle.run().gate, body = std::move(body)] {
        const auto self = weak.lock();
        if (!self) return;
        const auto pass = gate->enter();
        if (pass && self->m_context.isInConference.get_value()) body(*self);
      });
}

// ---- who shares

void SharingWatchingManager::onSharingStarted(const Share& share) {
  onWorker([share](SharingWatchingManager& self) { self.publish(self.m_book.onStarted(share)); });
}

void SharingWatchingManager::onSharingStopped(const std::string& participantId) {
  onWorker([participantId](SharingWatchingManager& self) { self.publish(self.m_book.onStopped(participantId)); });
}

void SharingWatchingManager::onCurrentPublishList(const std::vector<Share>& shares) {
  onWorker([shares](SharingWatchingManager& self) {
    const bool isFirst = !self.m_book.hasPublishList();
    self.publish(self.m_book.onPublishList(shares));
    if (!isFirst) return;
    self.m_firstCheckTimer = Timer2::createTimer(kFirstCheckDelay, false, self.m_context.clock);
    self.m_firstCheckTimer->connect([weak = self.weak_from_this()] {
      if (const auto self = weak.lock())
        self->onWorker(std::mem_fn(&SharingWatchingManager::recheckShareStateConsistency));
    });
    self.m_firstCheckTimer->start();
  });
}

void SharingWatchingManager::publish(const SharingBook::News& news) {
  const SharingVideo* front = m_book.front();
  m_rxFrontSharer.on_next(front ? std::optional(front->mediaParticipantId) : std::nullopt);
  for (const SharingNews& each : news) {
    switch (each.what) {
      case SharingNews::What::OwnShare:
        m_rxIsSelfSharing.on_next(each.share.isSelf);
        break;
      case SharingNews::What::Started:
        m_rxSharingStarted.on_next(each.share);
        break;
      case SharingNews::What::Stopped:
        m_rxSharingStopped.on_next(each.share);
        break;
      case SharingNews::What::Recheck:
        recheckShareStateConsistency();
        break;
      case SharingNews::What::Changed:
        m_rxSharingVideosChanged.on_next(true);
        break;
    }
  }
}

/// The next meeting has its own shares, and this participant another id there.
void SharingWatchingManager::onConferenceOver() {
  for (auto* timer : {&m_requestTimer, &m_firstCheckTimer}) {
    if (const auto ending = std::exchange(*timer, nullptr)) ending->stop();
  }
  m_book.forgetAnnouncements();
  publish(m_book.removeLocalVideo());
  dropView();
}

// ---- the view

void SharingWatchingManager::updateSharingViewIfNeeds(const VideoSources& sources, OccupantKind occupant,
                                                      bool isLocalMonitorViewEnabled) {
  const Trace trace("SharingWatchingManager::updateSharingViewIfNeeds() :");
  SharingWishes wishes;
  wishes.occupantKind = occupant;
  wishes.isLocalMonitorViewEnabled = isLocalMonitorViewEnabled;
  if (const SharingVideo* front = m_book.front()) {
    wishes.first = *front;
    wishes.isConfirmed = !m_isPublishListCheckEnabled || m_book.isConfirmed(front->participantId);
  }
  std::optional<ShownShare> shown;
  if (m_sharingView) {
    shown = {m_shownShare.participantId, m_shownShare.kind, m_sharingView->isRendered(), m_sharingView->isDisposed()};
  }

  const SharingDecision decision = decideSharing(wishes, shown);
  const View view = decision == SharingDecision::Replace ? makeView(sources, *wishes.first) : nullptr;
  if (view) {
    // A share that was begun anew is watched already.
    const bool isSameDevice =
        m_shownShare.participantId == wishes.first->participantId && m_shownShare.kind == wishes.first->kind;
    if (m_sharingView && !isSameDevice) m_sharingView->stop();
    m_sharingView = view;
    m_shownShare = *wishes.first;
    m_rxReadySharingView.on_next(nullptr);
    m_rxSharingViewCount.on_next(1);
    view->start();
    follow(view);
    trace.log(logLevel::Debug, "notify new sharing video view");
  } else if (decision != SharingDecision::Keep && m_sharingView) {
    dropView();
    trace.log(logLevel::Debug, "notify null sharing video view");
  } else {
    trace.log(logLevel::Debug, "not notify a sharing video view. continuing the current sharing vidwo view.");
  }
}

/// Null while the participant isn't known.
SharingWatchingManager::View SharingWatchingManager::makeView(const VideoSources& sources,
                                                              const SharingVideo& share) const {
  const auto& worker = m_context.coordination;
  if (!share.isLocal()) {
    const auto participant = sources.adapter->getRemoteParticipant(share.participantId);
    if (!participant) return nullptr;
    return boost::make_shared<RemoteWindowShareView>(sources.adapter, sources.imageProcessingManager,
                                                     m_participantInfoManager->getDisplayName(participant->key, {}),
                                                     participant, worker);
  }
  const auto own = m_participantInfoManager->getSelfIds();
  if (!own) return nullptr;
  const auto make = [&]<class View>(boost::shared_ptr<View>) {
    return boost::make_shared<View>(sources.adapter, sources.imageProcessingManager, own->participantId,
                                    own->mediaParticipantId, m_context.selfDisplayName.get_value(), worker);
  };
  if (share.kind == Kind::LocalMonitor) return make(boost::shared_ptr<LocalMonitorView>());
  return make(boost::shared_ptr<LocalWindowShareView>());
}

void SharingWatchingManager::dropView() {
  const View dropped = std::exchange(m_sharingView, nullptr);
  if (!dropped) return;
  m_sharingViewLifetime.unsubscribe();
  dropped->stop();
  m_rxReadySharingView.on_next(nullptr);
  m_rxSharingViewCount.on_next(0);
  m_rxSharingView.on_next(nullptr);
}

void SharingWatchingManager::follow(const View& view) {
  const auto& worker = m_context.coordination;
  m_sharingViewLifetime.unsubscribe();
  m_sharingViewLifetime = {};
  ManagerLifecycle::Run run = m_lifecycle.run();
  run.lifetime.add(m_sharingViewLifetime);
  run.lifetime = m_sharingViewLifetime;
  const boost::weak_ptr<VideoView> weakView = view;

  pipeline({nullptr, run}, view->observeDisposed().observe_on(worker), weak_from_this(),
           [](SharingWatchingManager& self, bool isDisposed) {
             if (isDisposed) self.m_rxSharingVideosChanged.on_next(true);
           });
  pipeline({nullptr, run}, view->observeRendered().observe_on(worker), weak_from_this(),
           [weakView](SharingWatchingManager& self, bool isRendered) {
             self.m_rxSharingView.on_next(isRendered ? weakView.lock() : nullptr);
           });
  pipeline({nullptr, run}, view->observeReady().observe_on(worker), weak_from_this(),
           [weakView](SharingWatchingManager& self, bool isReady) {
             const auto view = weakView.lock();
             if (isReady && view) self.m_rxReadySharingView.on_next(view);
           });
}

// ---- keeping pictures and announcements in agreement

bool SharingWatchingManager::checkShareStateConsistency() const {
  if (!m_isPublishListCheckEnabled) return true;
  KT_LOG(logLevel::Info, "checkShareStateConsistency in");
  KT_LOG(logLevel::Info, "checkShareStateConsistency out Pattern %d", m_book.pattern());
  return m_book.isConsistent();
}

void SharingWatchingManager::recheckShareStateConsistency() {
  if (m_context.isInConference.get_value() && !checkShareStateConsistency()) requestPublishList();
}

void SharingWatchingManager::requestPublishList() {
  if (!m_book.hasPublishList()) return;  // it is on its way
  if (!m_requestTimer) {
    m_requestTimer = Timer2::createTimer(PublishListRequests::kInterval, true, m_context.clock);
    m_requestTimer->connect([weak = weak_from_this()] {
      if (const auto self = weak.lock()) {
        self->onWorker(std::mem_fn(&SharingWatchingManager::onPublishListUpdateDelayTimer));
      }
    });
  }
  m_requests.begin();
  KT_LOG(logLevel::Debug, "sharesPublishListUpdateDelayTimer  set sharesPublishListUpdateDelaySteps = %d",
         m_requests.ticksLeft());
  m_requestTimer->start();
  KT_LOG(logLevel::Info, "sharesPublishListUpdateDelayTimer start timer");
}

void SharingWatchingManager::onPublishListUpdateDelayTimer() {
  if (!m_requestTimer || !m_requestTimer->isRunning()) return;
  KT_LOG(logLevel::Info, "sharesPublishListUpdateDelayTimer in");
  KT_LOG(logLevel::Debug, "sharesPublishListUpdateDelayTimer sharesPublishListUpdateDelaySteps = %d",
         m_requests.ticksLeft());
  const auto action = m_requests.tick([this] {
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
      m_rxPublishList.on_next(m_book.publishList([this](const std::string& id) -> std::optional<std::string> {
        const auto participant = m_adapter->getRemoteParticipant(id);
        return participant ? std::optional(participant->name) : std::nullopt;
      }));
      KT_LOG(logLevel::Debug, "sharesPublishListUpdateDelayTimer  set sharesPublishListUpdateDelaySteps = %d",
             m_requests.ticksLeft());
      KT_LOG(logLevel::Info, "sharesPublishListUpdateDelayTimer continue timer");
      KT_LOG(logLevel::Info, "sharedPublishListSendCnt = %d", m_requests.requestsLeft());
      break;
    case PublishListRequests::Action::Agreed:
      KT_LOG(logLevel::Info, "getPublishList No Send Data.");
      m_requestTimer->stop();
      publish(m_book.reannounce());
      KT_LOG(logLevel::Info, "sharesPublishListUpdateDelayTimer stop timer");
      break;
    case PublishListRequests::Action::Stop:
      KT_LOG(logLevel::Info, "sharesPublishListUpdateDelayTimer Stop.");
      KT_LOG(logLevel::Info, "isFromFirstCurrentPublishList = %s", m_book.hasPublishList() ? "false" : "true");
      KT_LOG(logLevel::Info, "sharedPublishListSendCnt = %d", m_requests.requestsLeft());
      m_requestTimer->stop();
      break;
  }
}

}  // namespace ovra5::core::conference
