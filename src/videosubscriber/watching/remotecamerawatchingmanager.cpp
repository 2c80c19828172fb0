#include "src/videosubscriber/watching/remotecamerawatchingmanager.h"

#include <algorithm>
#include <utility>

#include <boost/make_shared.hpp>

#include "src/videosubscriber/watching/viewfollower.h"

namespace ovra5::core::conference {
namespace {

RemoteCameraWatchingManager::FrameRates defaultFrameRates() {
  constexpr std::size_t kFewViews = 3;
  RemoteCameraWatchingManager::FrameRates settings;
  settings.fill({.frameRate = 30, .secondFrameRate = 15});
  std::fill_n(settings.begin(), kFewViews, VideoFrameRateSettings{.frameRate = 30, .secondFrameRate = 20});
  return settings;
}

}  // namespace

RemoteCameraWatchingManager::RemoteCameraWatchingManager(
    boost::shared_ptr<OccupantWatchingManager> occupantWatchingManager,
    boost::shared_ptr<ParticipantInfoManager> participantInfoManager, bool isActiveSpeakerMode,
    const WatchingContext& context)
    : m_occupantWatchingManager(std::move(occupantWatchingManager)),
      m_participantInfoManager(std::move(participantInfoManager)),
      m_context(context),
      m_sharedSetting(boost::make_shared<VideoView::SharedSetting>()),
      m_rxIsActiveSpeakerMode(isActiveSpeakerMode),
      m_rxVideoFrameRateSettings(defaultFrameRates()) {}

bool RemoteCameraWatchingManager::start(const VideoSources& sources) {
  return m_lifecycle.start(bool(sources), VideoSources::kMissing, [&](const ManagerLifecycle::Run& run) {
    followParticipants(run, *sources.adapter);
    maintainViews(run, sources);
    return true;
  });
}

/// Who is there, in which order, and who has a camera.
void RemoteCameraWatchingManager::followParticipants(const ManagerLifecycle::Run& run, IRxDeridUzuviz& adapter) {
  const auto& worker = m_context.coordination;
  const auto rankings = m_context.rxIsInConference().combine_latest(
      worker, m_rxIsActiveSpeakerMode.get_observable().distinct_until_changed(), adapter.rxDynamicParticipants(),
      m_rxMaxRemoteCameraViewCount.get_observable().distinct_until_changed());
  pipeline({nullptr, run, {Need::InConference, Need::Running}}, rankings, weak_from_this(),
           [](Self& self, bool, bool isActiveSpeakerMode, const IRxDeridUzuviz::Participants& ranked,
              std::uint32_t maxViewCount) {
             self.m_orderedParticipants = arrangeParticipants(
                 self.m_orderedParticipants, {ranked.begin(), ranked.end()}, isActiveSpeakerMode, maxViewCount);
             self.m_rxOrderedParticipantsInfo.on_next({self.m_orderedParticipants, maxViewCount});
           });

  pipeline({nullptr, run}, adapter.rxRemoteParticipantLeft().observe_on(worker), weak_from_this(),
           [](Self& self, const auto& participant) { self.onRemoteCameraRemoved(participant->key); });
  pipeline({nullptr, run}, adapter.rxRemoteCameraAdded().observe_on(worker), weak_from_this(),
           [](Self& self, const auto& camera) { self.onRemoteCameraAdded(camera->getParticipant()->key); });
  pipeline({nullptr, run}, adapter.rxRemoteCameraRemoved().observe_on(worker), weak_from_this(),
           [](Self& self, const auto& camera) { self.onRemoteCameraRemoved(camera->getParticipant()->key); });
}

/// Which views there are, and their frame rates and names.
void RemoteCameraWatchingManager::maintainViews(const ManagerLifecycle::Run& run, const VideoSources& sources) {
  const auto& worker = m_context.coordination;
  const auto isInConference = m_context.rxIsInConference();

  const auto wishes = isInConference.combine_latest(
      worker, m_rxOrderedParticipantsInfo.get_observable(), m_rxRemoteCameraParticipantKeys.get_observable(),
      m_rxSelectedParticipantKey.get_observable().distinct_until_changed(),
      m_occupantWatchingManager->rxOccupantState(), m_rxViewEnded.get_observable());
  pipeline({nullptr, run}, wishes, weak_from_this(),
           [sources](Self& self, bool isInConference, const OrderedParticipantsInfo& ordered, const Keys& withCamera,
                     const std::optional<std::string>& selectedKey, const OccupantState& occupant, bool) {
             if (isInConference) {
               self.updateRemoteCameraViews(sources, ordered, withCamera, selectedKey, occupant);
             } else {
               self.dropAllViews();
             }
           });

  const auto frameRates = isInConference.combine_latest(worker, m_rxVideoFrameRateSettings.get_observable(),
                                                        m_rxRemoteCameraViews.get_observable());
  pipeline({nullptr, run, {Need::InConference, Need::Running}}, frameRates, weak_from_this(),
           [](Self& self, bool, const FrameRates& settings, const Views& listed) {
             const std::size_t entry = std::clamp<std::size_t>(listed.size(), 1, settings.size()) - 1;
             for (const auto& [key, watched] : self.m_remoteCameraViews) {
               if (watched.view->isRendered()) watched.view->setRequestedFrameRate(settings[entry].frameRate);
             }
           });

  pipeline({nullptr, run}, m_participantInfoManager->rxParticipantInfoAdded().observe_on(worker), weak_from_this(),
           [](Self& self, const ParticipantInfoManager::ParticipantInfo& info) {
             if (const View view = self.findView(info.participantId)) view->setDisplayName(info.displayName);
           });
}

void RemoteCameraWatchingManager::stop() {
  m_lifecycle.stop([this] {
    dropAllViews();
    m_rxMaxRemoteCameraViewCount.on_next(0);
    m_rxIsActiveSpeakerMode.on_next(false);
    m_rxVideoFrameRateSettings.on_next(defaultFrameRates());
    m_rxSelectedParticipantKey.on_next(std::nullopt);
    m_rxOrderedParticipantsInfo.on_next({});
    m_rxRemoteCameraParticipantKeys.on_next({});
  });
}

void RemoteCameraWatchingManager::onRemoteCameraAdded(const std::string& participantKey) {
  // The selected participant keeps a view without a camera. If that participant has left and come back meanwhile, it
  // waits at a source that will neither bring pictures nor end. Once it is disposed, another view takes its place.
  const View waiting = findView(participantKey);
  if (waiting && !waiting->isFirstFrameReceived()) waiting->stop();

  Keys keys = m_rxRemoteCameraParticipantKeys.get_value();
  keys.insert(participantKey);
  m_rxRemoteCameraParticipantKeys.on_next(keys);
}

void RemoteCameraWatchingManager::onRemoteCameraRemoved(const std::string& participantKey) {
  Keys keys = m_rxRemoteCameraParticipantKeys.get_value();
  if (keys.erase(participantKey) > 0) m_rxRemoteCameraParticipantKeys.on_next(keys);
}

void RemoteCameraWatchingManager::onSelectionRequested(const View& view, bool isSelected) {
  // Not the view's mark: that follows only with the next update, and a second request may come before it.
  const std::string key = view->getParticipantId();
  if (isSelected) {
    m_rxSelectedParticipantKey.on_next(key);
  } else if (m_rxSelectedParticipantKey.get_value() == key) {
    m_rxSelectedParticipantKey.on_next(std::nullopt);
  }
}

void RemoteCameraWatchingManager::updateRemoteCameraViews(const VideoSources& sources,
                                                          const OrderedParticipantsInfo& ordered,
                                                          const Keys& withCamera,
                                                          const std::optional<std::string>& selectedKey,
                                                          const OccupantState& occupant) {
  const auto occupantView = boost::dynamic_pointer_cast<RemoteCameraView>(occupant.view);
  m_shownParticipants = planRemoteViews({
      .order = ordered.participants,
      .maxViewCount = ordered.maxViewCount,
      .withCamera = withCamera,
      .selected = selectedKey ? sources.adapter->getRemoteParticipant(*selectedKey) : nullptr,
      .occupantKind = occupant.kind,
      .occupant = occupantView ? occupantView->getParticipant() : nullptr,
  });

  auto leftOver = std::exchange(m_remoteCameraViews, {});
  for (const auto& [key, watched] : leftOver) watched.view->setMarked(key == selectedKey);
  for (const auto& participant : m_shownParticipants) {
    const std::string& key = participant->key;
    const auto existing = leftOver.find(key);
    if (existing != leftOver.end() && !existing->second.view->isDisposed()) {
      m_remoteCameraViews.insert(leftOver.extract(existing));
    } else if (!m_remoteCameraViews.contains(key)) {
      m_remoteCameraViews.emplace(key, createRemoteCameraView(sources, participant, key == selectedKey));
    }
  }
  publishAndEnd(leftOver);
}

void RemoteCameraWatchingManager::dropAllViews() {
  m_shownParticipants.clear();
  publishAndEnd(std::exchange(m_remoteCameraViews, {}));
}

void RemoteCameraWatchingManager::publishAndEnd(const WatchedViews& dropped) {
  publishRemoteCameraViews();  // first, so that nobody lays out a view that has been stopped
  for (const auto& [key, watched] : dropped) {
    watched.lifetime.unsubscribe();
    // A view whose pictures ended by themselves leaves its watched camera to its successor.
    if (!m_remoteCameraViews.contains(key)) watched.view->stop();
  }
}

RemoteCameraWatchingManager::Watched RemoteCameraWatchingManager::createRemoteCameraView(
    const VideoSources& sources, const boost::shared_ptr<Participant>& participant, bool isMarked) {
  const auto& worker = m_context.coordination;
  const View view = boost::make_shared<RemoteCameraView>(
      m_sharedSetting, sources.adapter, sources.imageProcessingManager,
      m_participantInfoManager->getDisplayName(participant->key, {}), participant, isMarked, worker);
  view->start();

  const ViewFollower follower(weak_from_this(), view, m_lifecycle.run(), worker);
  follower.onceSet(view->observeReady(),
                   [](Self& self, const View& view) { self.m_rxRenderedRemoteCameraView.on_next(view); });
  follower.onceSet(view->observeFirstFrameReceived(), [](Self& self, const View&) { self.publishRemoteCameraViews(); });
  follower.onceSet(view->observeDisposed(), [](Self& self, const View&) { self.m_rxViewEnded.on_next(true); });
  follower.onEach(view->observeRequest(), &Self::onSelectionRequested);
  follower.onEach(view->observeRendered(), [](Self& self, const View& view, bool) {
    if (view->isFirstFrameReceived()) self.publishRemoteCameraViews();
  });
  return {view, follower.lifetime()};
}

/// Lists who can be laid out: the views that are drawn and have something to show.
void RemoteCameraWatchingManager::publishRemoteCameraViews() {
  Views listed;
  for (const auto& participant : m_shownParticipants) {
    const View view = findView(participant->key);
    if (view && view->isRendered() && view->isFirstFrameReceived()) listed.push_back(view);
  }
  m_rxRemoteCameraViews.on_next(listed);
}

RemoteCameraWatchingManager::View RemoteCameraWatchingManager::findView(const std::string& participantKey) const {
  const auto found = m_remoteCameraViews.find(participantKey);
  return found == m_remoteCameraViews.end() ? nullptr : found->second.view;
}

}  // namespace ovra5::core::conference
