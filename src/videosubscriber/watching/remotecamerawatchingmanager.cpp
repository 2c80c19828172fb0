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
    : occupantWatchingManager_(std::move(occupantWatchingManager)),
      participantInfoManager_(std::move(participantInfoManager)),
      context_(context),
      sharedSetting_(boost::make_shared<VideoView::SharedSetting>()),
      rxIsActiveSpeakerMode_(isActiveSpeakerMode),
      rxVideoFrameRateSettings_(defaultFrameRates()) {}

bool RemoteCameraWatchingManager::start(const VideoSources& sources) {
  return lifecycle_.start(bool(sources), VideoSources::kMissing, [&](const ManagerLifecycle::Run& run) {
    followParticipants(run, *sources.adapter);
    maintainViews(run, sources);
    return true;
  });
}

/// Who is there, in which order, and who has a camera.
void RemoteCameraWatchingManager::followParticipants(const ManagerLifecycle::Run& run, IRxDeridUzuviz& adapter) {
  const auto& worker = context_.coordination;
  const auto rankings = context_.rxIsInConference().combine_latest(
      worker, rxIsActiveSpeakerMode_.get_observable().distinct_until_changed(), adapter.rxDynamicParticipants(),
      rxMaxRemoteCameraViewCount_.get_observable().distinct_until_changed(),
      rxRemoteCameraParticipantKeys_.get_observable());
  pipeline({nullptr, run, {Need::InConference, Need::Running}}, rankings, weak_from_this(),
           [](Self& self, bool, bool isActiveSpeakerMode, const IRxDeridUzuviz::Participants& ranked,
              std::uint32_t maxViewCount, const Keys& withCamera) {
             ParticipantOrder current(ranked.begin(), ranked.end());
             const bool isSpeakerSeen = current.empty() || withCamera.contains(current.front()->key);
             // With a single place the ranking alone decides.
             if (!isSpeakerSeen && maxViewCount > 1) current = withFormerLeader(self.orderedParticipants_, current);
             self.orderedParticipants_ =
                 arrangeParticipants(self.orderedParticipants_, current, isActiveSpeakerMode, maxViewCount);
             self.rxOrderedParticipantsInfo_.on_next({self.orderedParticipants_, maxViewCount});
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
  const auto& worker = context_.coordination;
  const auto isInConference = context_.rxIsInConference();

  const auto inputs = isInConference.combine_latest(
      worker, rxOrderedParticipantsInfo_.get_observable(), rxRemoteCameraParticipantKeys_.get_observable(),
      rxSelectedParticipantKey_.get_observable().distinct_until_changed(), occupantWatchingManager_->rxOccupantState(),
      rxViewEnded_.get_observable());
  pipeline({nullptr, run}, inputs, weak_from_this(),
           [sources](Self& self, bool isInConference, const OrderedParticipantsInfo& ordered, const Keys& withCamera,
                     const std::optional<std::string>& selectedKey, const OccupantState& occupant, bool) {
             if (isInConference) {
               self.updateRemoteCameraViews(sources, ordered, withCamera, selectedKey, occupant);
             } else {
               self.dropAllViews();
             }
           });

  const auto frameRates = isInConference.combine_latest(worker, rxVideoFrameRateSettings_.get_observable(),
                                                        rxRemoteCameraViews_.get_observable());
  pipeline({nullptr, run, {Need::InConference, Need::Running}}, frameRates, weak_from_this(),
           [](Self& self, bool, const FrameRates& settings, const Views& listed) {
             const std::size_t entry = std::clamp<std::size_t>(listed.size(), 1, settings.size()) - 1;
             for (const auto& [key, watched] : self.remoteCameraViews_) {
               if (watched.view->isRendered()) watched.view->setRequestedFrameRate(settings[entry].frameRate);
             }
           });

  pipeline({nullptr, run}, participantInfoManager_->rxParticipantInfoAdded().observe_on(worker), weak_from_this(),
           [](Self& self, const ParticipantInfoManager::ParticipantInfo& info) {
             if (const View view = self.findView(info.participantId)) view->setDisplayName(info.displayName);
           });
}

void RemoteCameraWatchingManager::stop() {
  lifecycle_.stop([this] {
    dropAllViews();
    rxMaxRemoteCameraViewCount_.on_next(0);
    rxIsActiveSpeakerMode_.on_next(false);
    rxVideoFrameRateSettings_.on_next(defaultFrameRates());
    rxSelectedParticipantKey_.on_next(std::nullopt);
    rxOrderedParticipantsInfo_.on_next({});
    rxRemoteCameraParticipantKeys_.on_next({});
  });
}

void RemoteCameraWatchingManager::onRemoteCameraAdded(const std::string& participantKey) {
  // The selected participant keeps a view without a camera. If that participant has left and come back meanwhile, its
  // source will neither deliver pictures nor end. Once it is disposed, another view takes its place.
  const View waiting = findView(participantKey);
  if (waiting && !waiting->isFirstFrameReceived()) waiting->stop();

  Keys keys = rxRemoteCameraParticipantKeys_.get_value();
  keys.insert(participantKey);
  rxRemoteCameraParticipantKeys_.on_next(keys);
}

void RemoteCameraWatchingManager::onRemoteCameraRemoved(const std::string& participantKey) {
  Keys keys = rxRemoteCameraParticipantKeys_.get_value();
  if (keys.erase(participantKey) > 0) rxRemoteCameraParticipantKeys_.on_next(keys);
}

void RemoteCameraWatchingManager::onSelectionRequested(const View& view, bool isSelected) {
  // Compares the selected key, not the view's mark: a second request may come before the update that sets the mark.
  const std::string key = view->getParticipantId();
  if (isSelected) {
    rxSelectedParticipantKey_.on_next(key);
  } else if (rxSelectedParticipantKey_.get_value() == key) {
    rxSelectedParticipantKey_.on_next(std::nullopt);
  }
}

void RemoteCameraWatchingManager::updateRemoteCameraViews(const VideoSources& sources,
                                                          const OrderedParticipantsInfo& ordered,
                                                          const Keys& withCamera,
                                                          const std::optional<std::string>& selectedKey,
                                                          const OccupantState& occupant) {
  const auto occupantView = boost::dynamic_pointer_cast<RemoteCameraView>(occupant.view);
  shownParticipants_ = planRemoteViews({
      .order = ordered.participants,
      .maxViewCount = ordered.maxViewCount,
      .withCamera = withCamera,
      .selected = selectedKey ? sources.adapter->getRemoteParticipant(*selectedKey) : nullptr,
      .occupantKind = occupant.kind,
      .occupant = occupantView ? occupantView->getParticipant() : nullptr,
  });

  auto leftOver = std::exchange(remoteCameraViews_, {});
  for (const auto& [key, watched] : leftOver) watched.view->setMarked(key == selectedKey);
  for (const auto& participant : shownParticipants_) {
    const std::string& key = participant->key;
    const auto existing = leftOver.find(key);
    if (existing != leftOver.end() && !existing->second.view->isDisposed()) {
      remoteCameraViews_.insert(leftOver.extract(existing));
    } else if (!remoteCameraViews_.contains(key)) {
      remoteCameraViews_.emplace(key, createRemoteCameraView(sources, participant, key == selectedKey));
    }
  }
  publishAndEnd(leftOver);
}

void RemoteCameraWatchingManager::dropAllViews() {
  shownParticipants_.clear();
  publishAndEnd(std::exchange(remoteCameraViews_, {}));
}

void RemoteCameraWatchingManager::publishAndEnd(const WatchedViews& dropped) {
  publishRemoteCameraViews();  // first, so that nobody lays out a view that has been stopped
  for (const auto& [key, watched] : dropped) {
    watched.lifetime.unsubscribe();
    // A new view may watch the same camera, and stopping the old one would unwatch it.
    if (!remoteCameraViews_.contains(key)) watched.view->stop();
  }
}

RemoteCameraWatchingManager::Watched RemoteCameraWatchingManager::createRemoteCameraView(
    const VideoSources& sources, const boost::shared_ptr<Participant>& participant, bool isMarked) {
  const auto& worker = context_.coordination;
  const View view = boost::make_shared<RemoteCameraView>(
      sharedSetting_, sources.adapter, sources.imageProcessingManager,
      participantInfoManager_->getDisplayName(participant->key, {}), participant, isMarked, worker);
  view->start();

  const ViewFollower follower(weak_from_this(), view, lifecycle_.run(), worker);
  follower.onceSet(view->observeReady(),
                   [](Self& self, const View& view) { self.rxRenderedRemoteCameraView_.on_next(view); });
  follower.onceSet(view->observeFirstFrameReceived(), [](Self& self, const View&) { self.publishRemoteCameraViews(); });
  follower.onceSet(view->observeDisposed(), [](Self& self, const View&) { self.rxViewEnded_.on_next(true); });
  follower.onEach(view->observeRequest(), &Self::onSelectionRequested);
  follower.onEach(view->observeRendered(), [](Self& self, const View& view, bool) {
    if (view->isFirstFrameReceived()) self.publishRemoteCameraViews();
  });
  return {view, follower.lifetime()};
}

/// Lists who can be laid out: the views that are drawn and have something to show. While the latest speaker isn't among
/// them, the large picture stays where it was.
void RemoteCameraWatchingManager::publishRemoteCameraViews() {
  Views listed;
  bool isSpeakerMissing = false;
  for (const auto& participant : shownParticipants_) {
    const View view = findView(participant->key);
    if (view && view->isRendered() && view->isFirstFrameReceived()) {
      listed.push_back(view);
    } else if (listed.empty() && view && !view->isMarked()) {
      isSpeakerMissing = true;
    }
  }
  const Views before = rxRemoteCameraViews_.get_value();
  if (isSpeakerMissing && rxIsActiveSpeakerMode_.get_value() && !before.empty()) {
    const auto large = std::find(listed.begin(), listed.end(), before.front());
    if (large != listed.end()) std::rotate(listed.begin(), large, large + 1);
  }
  rxRemoteCameraViews_.on_next(listed);
}

RemoteCameraWatchingManager::View RemoteCameraWatchingManager::findView(const std::string& participantKey) const {
  const auto found = remoteCameraViews_.find(participantKey);
  return found == remoteCameraViews_.end() ? nullptr : found->second.view;
}

}  // namespace ovra5::core::conference
