#include "src/videosubscriber/watching/localcamerawatchingmanager.h"

#include <utility>

#include <boost/make_shared.hpp>

#include "base/log/log.h"
#include "src/videosubscriber/watching/viewfollower.h"

namespace ovra5::core::conference {

LocalCameraWatchingManager::LocalCameraWatchingManager(
    boost::shared_ptr<OccupantWatchingManager> occupantWatchingManager,
    boost::shared_ptr<ParticipantInfoManager> participantInfoManager, const WatchingContext& context)
    : m_occupantWatchingManager(std::move(occupantWatchingManager)),
      m_participantInfoManager(std::move(participantInfoManager)),
      m_context(context) {}

bool LocalCameraWatchingManager::start(const VideoSources& sources) {
  return m_lifecycle.start(bool(sources), VideoSources::kMissing, [&](const ManagerLifecycle::Run& run) {
    const auto& worker = m_context.coordination;
    pipeline({nullptr, run}, m_context.selfDisplayName.get_observable().observe_on(worker), weak_from_this(),
             [](LocalCameraWatchingManager& self, const std::string& name) {
               if (self.m_localCameraView) self.m_localCameraView->setDisplayName(name);
             });
    pipeline({nullptr, run},
             m_context.rxIsInConference().combine_latest(
                 worker, m_rxIsRendered.get_observable().distinct_until_changed(),
                 sources.adapter->rxLocalCameraSelected(), m_occupantWatchingManager->rxOccupantState()),
             weak_from_this(),
             [sources](LocalCameraWatchingManager& self, bool isInConference, bool isRendered,
                       const boost::shared_ptr<LocalCamera>& camera, const OccupantState& occupant) {
               KT_LOG(logLevel::Debug, "rxNeedsStarting::subscribe() : isInConfurence = %d", isInConference);
               KT_LOG(logLevel::Debug, "rxNeedsStarting::subscribe() : isRendered = %d", isRendered);
               KT_LOG(logLevel::Debug, "rxNeedsStarting::subscribe() : selectedLocalCamera = %d", camera != nullptr);
               self.update(sources, decideSelfView(isInConference, isRendered, camera != nullptr, occupant.kind));
             });
    return true;
  });
}

void LocalCameraWatchingManager::stop() {
  m_lifecycle.stop([this] {
    stopViews();
    m_localCameraView.reset();
    m_rxLocalCameraView.on_next(nullptr);
    m_rxFrameAspectRatio.on_next({});
    m_rxIsRendered.on_next(false);
  });
}

void LocalCameraWatchingManager::update(const VideoSources& sources, SelfViewDecision decision) {
  if (decision == SelfViewDecision::Stop) stopViews();
  if (decision != SelfViewDecision::Show || m_localCameraView) return;
  const auto own = m_participantInfoManager->getSelfIds();
  if (!own) return;

  m_localCameraView = boost::make_shared<LocalCameraView>(
      sources.adapter, sources.imageProcessingManager, own->participantId, own->mediaParticipantId,
      m_context.selfDisplayName.get_value(), m_context.coordination);
  m_localCameraView->start();
  m_localCameraView->setSelf(true);
  m_endedView.reset();  // the new view takes over the watched camera
  follow(m_localCameraView);
}

/// The present view stays until it is disposed, so that there are never two.
void LocalCameraWatchingManager::stopViews() {
  if (m_localCameraView) m_localCameraView->stop();
  if (const View ended = std::exchange(m_endedView, nullptr)) ended->stop();
}

void LocalCameraWatchingManager::follow(const View& view) {
  using Self = LocalCameraWatchingManager;
  const ViewFollower follower(weak_from_this(), view, m_lifecycle.run(), m_context.coordination);

  follower.onceSet(view->observeReady(),
                   [](Self& self, const View& view) { self.m_rxReadyLocalCameraView.on_next(view); });
  follower.onEach(view->observeRendered(), [](Self& self, const View& view, bool isRendered) {
    self.m_rxLocalCameraView.on_next(isRendered ? view : nullptr);
  });
  follower.onceSet(view->observeDisposed(), [lifetime = follower.lifetime()](Self& self, const View&) {
    lifetime.unsubscribe();
    self.m_endedView = std::exchange(self.m_localCameraView, nullptr);
    self.m_rxLocalCameraView.on_next(nullptr);
  });
  // On the thread that brings the pictures: they don't last until the worker has time.
  pipeline({nullptr, follower.run()}, view->observeFrame(), weak_from_this(),
           [](Self& self, const TemporaryVideoViewFrame& frame) {
             if (frame.width == 0 || frame.height == 0) return;
             self.m_rxFrameAspectRatio.on_next({double(frame.width) / frame.height});
           });
}

}  // namespace ovra5::core::conference
