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
    : m_occupantWatchingManager(std::move(occupantWatchingManager)),
      m_participantInfoManager(std::move(participantInfoManager)),
      m_context(context) {}

bool SharingWatchingManager::start(const VideoSources& sources) {
  return m_lifecycle.start(bool(sources), VideoSources::kMissing, [&](const ManagerLifecycle::Run& run) {
    m_sources = sources;
    followSharingVideos(run, *sources.adapter);
    followNames(run);
    maintainView(run);
    // After the view's pipelines, so that they know of the meeting's end first and make no new view then.
    pipeline({nullptr, run}, m_context.rxIsInConference().observe_on(m_context.coordination), weak_from_this(),
             [](Self& self, bool isInConference) {
               self.m_isInConference = isInConference;
               if (!isInConference) self.onConferenceOver();
             });
    return true;
  });
}

void SharingWatchingManager::stop() {
  m_lifecycle.stop([this] {
    m_isInConference = false;
    onConferenceOver();
    m_book = {};
    m_sources = {};
    m_rxFrontSharer.on_next(std::nullopt);
    m_isPublishListCheckEnabled = false;
    m_rxIsLocalMonitorViewEnabled.on_next(false);
    m_rxSharingViewSize.on_next(kDefaultViewSize);
  });
}

// ---- pipelines

void SharingWatchingManager::followSharingVideos(const ManagerLifecycle::Run& run, IRxDeridUzuviz& adapter) {
  const auto& worker = m_context.coordination;
  const auto followLocal = [&](const char* name, const auto& selected, Kind kind) {
    pipeline({name, run}, selected.observe_on(worker), weak_from_this(), [kind](Self& self, const auto& device) {
      if (device) {
        self.onLocalShareSelected(kind);
      } else {
        self.onLocalShareUnselected();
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
  const auto& worker = m_context.coordination;
  pipeline({"m_rxSelfDisplayName().subscribe() :", run}, m_context.selfDisplayName.get_observable().observe_on(worker),
           weak_from_this(), [](Self& self, const std::string& name) {
             if (self.m_sharingView && !self.m_sharingView->isRemote()) self.m_sharingView->setDisplayName(name);
           });
  pipeline({.name = "rxParticipantInfoAdded().subscribe() :",
            .run = run,
            .exitName = "rxPariticpantInfoAdded().subscribe() :"},  // misspelt in the logs that people search
           m_participantInfoManager->rxParticipantInfoAdded().observe_on(worker), weak_from_this(),
           [](Self& self, const ParticipantInfoManager::ParticipantInfo& info) {
             if (self.showsRemoteShareOf(info.participantId)) self.m_sharingView->setDisplayName(info.displayName);
           });
}

void SharingWatchingManager::maintainView(const ManagerLifecycle::Run& run) {
  const auto& worker = m_context.coordination;
  const auto isInConference = m_context.rxIsInConference();

  const auto wishes = isInConference.combine_latest(worker, m_rxSharingVideosChanged.get_observable(),
                                                    m_occupantWatchingManager->rxOccupantState(),
                                                    m_rxIsLocalMonitorViewEnabled.get_observable());
  pipeline({"rxNeedsUpdatingSharingView().subscribe() :", run, {Need::InConference, Need::Running}}, wishes,
           weak_from_this(), [](Self& self, bool, bool, const OccupantState& occupant, bool isLocalMonitorViewEnabled) {
             self.updateSharingViewIfNeeds(occupant.kind, isLocalMonitorViewEnabled);
           });

  const auto sizes = isInConference.combine_latest(worker, m_rxReadySharingView.get_observable(),
                                                   m_rxSharingViewSize.get_observable().distinct_until_changed());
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

/// What arrives on other threads takes its turn among the events of the conferencing stack and the meeting's beginning
/// and end. Outside a meeting it is dropped.
void SharingWatchingManager::onWorker(Task task) {
  m_context.coordination.create_worker().schedule(
      [weak = weak_from_this(), gate = m_lifecycle.run().gate, task = std::move(task)] {
        const auto self = weak.lock();
        const auto pass = gate->enter();
        if (self && pass && self->m_isInConference) task(*self);
      });
}

boost::shared_ptr<Timer2> SharingWatchingManager::createTimer(std::chrono::milliseconds interval, bool repeat,
                                                              Task onExpiry) {
  const auto timer = Timer2::createTimer(interval, repeat, m_context.clock);
  timer->connect([weak = weak_from_this(), onExpiry = std::move(onExpiry)] {
    if (const auto self = weak.lock()) self->onWorker(onExpiry);
  });
  return timer;
}

// ---- who shares

void SharingWatchingManager::onLocalShareSelected(Kind kind) {
  const auto own = m_participantInfoManager->getSelfIds();
  if (own) publish(m_book.addSharingVideo({kind, own->participantId, own->mediaParticipantId}));
}

/// All own shares are one entry, which ends with any of them.
void SharingWatchingManager::onLocalShareUnselected() { publish(m_book.removeLocalSharingVideo()); }

void SharingWatchingManager::onRemoteShareAdded(const Participant& sharer) {
  publish(m_book.addSharingVideo({Kind::RemoteWindowShare, sharer.key, sharer.id}));
}

void SharingWatchingManager::onRemoteShareRemoved(const Participant& sharer) {
  // The participant may share again before the next decision. This view must not pass for the new share's then, and
  // without a first picture it wouldn't end by itself.
  if (showsRemoteShareOf(sharer.key)) m_sharingView->stop();
  publish(m_book.removeSharingVideo(sharer.key));
}

void SharingWatchingManager::onSharingStarted(const Share& share) {
  onWorker([share](Self& self) { self.publish(self.m_book.onSharingStarted(share)); });
}

void SharingWatchingManager::onSharingStopped(const std::string& participantId) {
  onWorker([participantId](Self& self) { self.publish(self.m_book.onSharingStopped(participantId)); });
}

void SharingWatchingManager::onCurrentPublishList(const std::vector<Share>& shares) {
  onWorker([shares](Self& self) {
    const bool isFirst = !self.m_book.hasPublishList();
    self.publish(self.m_book.applyCurrentPublishList(shares));
    if (!isFirst) return;
    self.m_firstCheckTimer = self.createTimer(kFirstCheckDelay, false, &Self::checkPublishListLater);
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
  stopTimer(m_requestTimer);
  stopTimer(m_firstCheckTimer);
  m_book.forgetAnnouncements();
  onLocalShareUnselected();
  dropView();
}

// ---- the view

void SharingWatchingManager::updateSharingViewIfNeeds(OccupantKind occupant, bool isLocalMonitorViewEnabled) {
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
  const View view = decision == SharingDecision::Replace ? makeView(*wishes.first) : nullptr;
  if (view) {
    showView(view, *wishes.first);
    trace.log(logLevel::Debug, "notify new sharing video view");
  } else if (decision != SharingDecision::Keep && m_sharingView) {
    dropView();
    trace.log(logLevel::Debug, "notify null sharing video view");
  } else {
    trace.log(logLevel::Debug, "not notify a sharing video view. continuing the current sharing vidwo view.");
  }
}

/// Null while the participant isn't known.
SharingWatchingManager::View SharingWatchingManager::makeView(const SharingVideo& share) const {
  const auto& [adapter, images] = m_sources;
  const auto& worker = m_context.coordination;
  if (!share.isLocal()) {
    const auto participant = adapter->getRemoteParticipant(share.participantId);
    if (!participant) return nullptr;
    const std::string name = m_participantInfoManager->getDisplayName(participant->key, {});
    return boost::make_shared<RemoteWindowShareView>(adapter, images, name, participant, worker);
  }
  const auto own = m_participantInfoManager->getSelfIds();
  if (!own) return nullptr;
  const auto& [id, fullId] = *own;
  const std::string name = m_context.selfDisplayName.get_value();
  if (share.kind == Kind::LocalMonitor) {
    return boost::make_shared<LocalMonitorView>(adapter, images, id, fullId, name, worker);
  }
  return boost::make_shared<LocalWindowShareView>(adapter, images, id, fullId, name, worker);
}

void SharingWatchingManager::showView(const View& view, const SharingVideo& share) {
  m_sharingViewLifetime.unsubscribe();
  // A view whose pictures ended by themselves leaves its watched source to its successor.
  const bool isSameSource = m_shownShare.participantId == share.participantId && m_shownShare.kind == share.kind;
  if (m_sharingView && !isSameSource) m_sharingView->stop();
  m_sharingView = view;
  m_shownShare = share;
  m_rxReadySharingView.on_next(nullptr);
  m_rxSharingViewCount.on_next(1);
  view->start();

  const ViewFollower follower(weak_from_this(), view, m_lifecycle.run(), m_context.coordination);
  m_sharingViewLifetime = follower.lifetime();
  follower.onceSet(view->observeDisposed(),
                   [](Self& self, const View&) { self.m_rxSharingVideosChanged.on_next(true); });
  follower.onEach(view->observeRendered(), [](Self& self, const View& view, bool isRendered) {
    self.m_rxSharingView.on_next(isRendered ? view : nullptr);
  });
  follower.onceSet(view->observeReady(), [](Self& self, const View& view) { self.m_rxReadySharingView.on_next(view); });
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

bool SharingWatchingManager::showsRemoteShareOf(const std::string& participantId) const {
  return m_sharingView && !m_shownShare.isLocal() && m_shownShare.participantId == participantId;
}

// ---- keeping pictures and announcements in agreement

bool SharingWatchingManager::checkShareStateConsistency() const {
  if (!m_isInConference || !m_isPublishListCheckEnabled) return true;
  KT_LOG(logLevel::Info, "checkShareStateConsistency in");
  KT_LOG(logLevel::Info, "checkShareStateConsistency out Pattern %d", static_cast<int>(m_book.pattern()));
  return m_book.isConsistent();
}

void SharingWatchingManager::recheckShareStateConsistency() {
  if (!checkShareStateConsistency()) requestPublishList();
}

void SharingWatchingManager::checkPublishListLater() {
  if (m_isPublishListCheckEnabled && !m_book.isConsistent()) requestPublishList();
}

void SharingWatchingManager::requestPublishList() {
  if (!m_book.hasPublishList()) return;  // it is on its way
  if (!m_requestTimer) {
    m_requestTimer = createTimer(PublishListRequests::kInterval, true, &Self::onPublishListUpdateDelayTimer);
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
      m_rxPublishList.on_next(m_book.buildPublishList([this](const std::string& id) -> std::optional<std::string> {
        const auto participant = m_sources.adapter->getRemoteParticipant(id);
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
