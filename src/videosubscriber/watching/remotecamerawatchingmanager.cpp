#include "src/videosubscriber/watching/remotecamerawatchingmanager.h"

#include <algorithm>
#include <utility>

#include <boost/make_shared.hpp>

namespace ovra5::core::conference {
namespace {

RemoteCameraWatchingManager::FrameRates defaultFrameRates() {
  RemoteCameraWatchingManager::FrameRates settings;
  std::fill(settings.begin(), settings.begin() + 3, VideoFrameRateSettings{30, 20});
  std::fill(settings.begin() + 3, settings.end(), VideoFrameRateSettings{30, 15});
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
    using Self = RemoteCameraWatchingManager;
    const auto& worker = m_context.coordination;
    const auto isInConference = m_context.rxIsInConference();
    const Pipeline always{nullptr, run}, inConference{nullptr, run, {Need::InConference, Need::Running}};
    auto& adapter = *sources.adapter;

    pipeline(inConference,
             isInConference.combine_latest(worker, m_rxIsActiveSpeakerMode.get_observable().distinct_until_changed(),
                                           adapter.rxDynamicParticipants(),
                                           m_rxMaxRemoteCameraViewCount.get_observable().distinct_until_changed()),
             weak_from_this(),
             [](Self& self, bool, bool isActiveSpeakerMode, const IRxDeridUzuviz::Participants& participants,
                std::uint32_t maxViewCount) {
               self.m_orderedParticipants =
                   arrangeParticipants(self.m_orderedParticipants, {participants.begin(), participants.end()},
                                       isActiveSpeakerMode, maxViewCount);
               self.m_rxOrderedParticipantsInfo.on_next({self.m_orderedParticipants, maxViewCount});
             });

    pipeline(always, adapter.rxRemoteParticipantLeft().observe_on(worker), weak_from_this(),
             [](Self& self, const boost::shared_ptr<Participant>& participant) {
               self.changeKeys(participant->key, false);
             });
    pipeline(always, adapter.rxRemoteCameraAdded().observe_on(worker), weak_from_this(),
             [](Self& self, const boost::shared_ptr<RemoteCamera>& camera) {
               self.changeKeys(camera->getParticipant()->key, true);
             });
    pipeline(always, adapter.rxRemoteCameraRemoved().observe_on(worker), weak_from_this(),
             [](Self& self, const boost::shared_ptr<RemoteCamera>& camera) {
               self.changeKeys(camera->getParticipant()->key, false);
             });

    pipeline(always, isInConference.observe_on(worker), weak_from_this(), [](Self& self, bool isInConference) {
      // The next meeting has its own cameras, also those of participants who come along.
      if (!isInConference) self.dropAllViews();
    });
    pipeline(
        inConference,
        isInConference.combine_latest(worker, m_rxOrderedParticipantsInfo.get_observable(),
                                      m_rxRemoteCameraParticipantKeys.get_observable(),
                                      m_rxSelectedParticipantKey.get_observable().distinct_until_changed(),
                                      m_occupantWatchingManager->rxOccupantState(), m_rxViewEnded.get_observable()),
        weak_from_this(),
        [sources](Self& self, bool, const OrderedParticipantsInfo& ordered, const std::set<std::string>& withCamera,
                  const std::optional<std::string>& selectedKey, const OccupantState& occupant,
                  bool) { self.updateRemoteCameraViews(sources, ordered, withCamera, selectedKey, occupant); });

    pipeline(inConference,
             isInConference.combine_latest(worker, m_rxVideoFrameRateSettings.get_observable(),
                                           m_rxRemoteCameraViews.get_observable()),
             weak_from_this(), [](Self& self, bool, const FrameRates& settings, const Views& listed) {
               const std::size_t entry = std::clamp<std::size_t>(listed.size(), 1, settings.size()) - 1;
               for (const auto& [key, watched] : self.m_remoteCameraViews) {
                 if (watched.view->isRendered()) watched.view->setRequestedFrameRate(settings[entry].frameRate);
               }
             });
    pipeline(always, m_participantInfoManager->rxParticipantInfoAdded().observe_on(worker), weak_from_this(),
             [](Self& self, const ParticipantInfoManager::ParticipantInfo& info) {
               const auto found = self.m_remoteCameraViews.find(info.participantId);
               if (found != self.m_remoteCameraViews.end()) found->second.view->setDisplayName(info.displayName);
             });
    return true;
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

void RemoteCameraWatchingManager::changeKeys(const std::string& participantKey, bool hasCamera) {
  auto keys = m_rxRemoteCameraParticipantKeys.get_value();
  const bool isChanged = hasCamera ? keys.insert(participantKey).second : keys.erase(participantKey) > 0;
  if (isChanged) m_rxRemoteCameraParticipantKeys.on_next(keys);
}

void RemoteCameraWatchingManager::updateRemoteCameraViews(const VideoSources& sources,
                                                          const OrderedParticipantsInfo& ordered,
                                                          const std::set<std::string>& withCamera,
                                                          const std::optional<std::string>& selectedKey,
                                                          const OccupantState& occupant) {
  const auto occupantView = boost::dynamic_pointer_cast<RemoteCameraView>(occupant.view);
  const auto selected = selectedKey ? sources.adapter->getRemoteParticipant(*selectedKey) : nullptr;
  m_shownParticipants = planRemoteViews({ordered.participants, ordered.maxViewCount, withCamera, selected,
                                         occupant.kind, occupantView ? occupantView->getParticipant() : nullptr});

  std::map<std::string, Watched> wanted;
  for (const auto& participant : m_shownParticipants) {
    const auto existing = m_remoteCameraViews.find(participant->key);
    const bool isMarked = selected && participant->key == selected->key;
    if (existing != m_remoteCameraViews.end() && !existing->second.view->isDisposed()) {
      if (const View& view = existing->second.view; view->isMarked() != isMarked) view->setMarked(isMarked);
      wanted.insert(m_remoteCameraViews.extract(existing));
    } else {
      wanted.emplace(participant->key, createRemoteCameraView(sources, participant, isMarked));
    }
  }
  m_remoteCameraViews.swap(wanted);
  publishRemoteCameraViews();  // before the others end, so that nobody lays them out any more
  for (const auto& [key, dropped] : wanted) {
    dropped.lifetime.unsubscribe();
    // A view whose pictures ended by themselves leaves its watched camera to the new one.
    if (!m_remoteCameraViews.contains(key)) dropped.view->stop();
  }
}

void RemoteCameraWatchingManager::dropAllViews() {
  m_shownParticipants.clear();
  const auto dropped = std::exchange(m_remoteCameraViews, {});
  publishRemoteCameraViews();
  for (const auto& [key, each] : dropped) {
    each.lifetime.unsubscribe();
    each.view->stop();
  }
}

RemoteCameraWatchingManager::Watched RemoteCameraWatchingManager::createRemoteCameraView(
    const VideoSources& sources, const boost::shared_ptr<Participant>& participant, bool isMarked) {
  const auto& worker = m_context.coordination;
  const View view = boost::make_shared<RemoteCameraView>(
      m_sharedSetting, sources.adapter, sources.imageProcessingManager,
      m_participantInfoManager->getDisplayName(participant->key, {}), participant, isMarked, worker);
  view->start();

  ManagerLifecycle::Run run = m_lifecycle.run();
  const rxcpp::composite_subscription lifetime;
  run.lifetime.add(lifetime);
  run.lifetime = lifetime;
  const auto follow = [&](const rxcpp::observable<bool>& flag, auto handle) {
    pipeline({nullptr, run}, flag.observe_on(worker), weak_from_this(),
             [handle, weak = boost::weak_ptr<RemoteCameraView>(view)](RemoteCameraWatchingManager& self, bool isSet) {
               if (const auto view = weak.lock()) handle(self, view, isSet);
             });
  };
  using Self = RemoteCameraWatchingManager;
  follow(view->observeReady(), [](Self& self, const View& view, bool isReady) {
    if (isReady) self.m_rxRenderedRemoteCameraView.on_next(view);
  });
  follow(view->observeFirstFrameReceived(), [](Self& self, const View&, bool isReceived) {
    if (isReceived) self.publishRemoteCameraViews();
  });
  follow(view->observeDisposed(), [](Self& self, const View&, bool isDisposed) {
    if (isDisposed) self.m_rxViewEnded.on_next(true);  // whoever is still wanted gets a new view
  });
  follow(view->observeRequest(),
         [](Self& self, const View& view, bool isSelected) { self.onSelectionRequested(*view, isSelected); });
  follow(view->observeRendered().pairwise().map([](bool, bool isRendered) { return isRendered; }),
         [](Self& self, const View&, bool) { self.publishRemoteCameraViews(); });
  return {view, lifetime};
}

/// Lists who can be laid out: the views that are drawn and have something to show.
void RemoteCameraWatchingManager::publishRemoteCameraViews() {
  Views listed;
  for (const auto& participant : m_shownParticipants) {
    const auto found = m_remoteCameraViews.find(participant->key);
    if (found == m_remoteCameraViews.end()) continue;
    const View& view = found->second.view;
    if (view->isRendered() && view->isFirstFrameReceived()) listed.push_back(view);
  }
  m_rxRemoteCameraViews.on_next(listed);
}

void RemoteCameraWatchingManager::onSelectionRequested(const RemoteCameraView& view, bool isSelected) {
  if (isSelected == view.isMarked()) return;
  m_rxSelectedParticipantKey.on_next(isSelected ? std::optional(view.getParticipantId()) : std::nullopt);
}

}  // namespace ovra5::core::conference
