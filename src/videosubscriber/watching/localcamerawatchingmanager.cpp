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
               self.m_decision = decideSelfView(isInConference, isRendered, camera != nullptr, occupant.kind);
               self.m_blankViews = 0;
               self.update(sources);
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

void LocalCameraWatchingManager::update(const VideoSources& sources) {
  // A view that was made just as its camera went has no pictures that could end, and would keep its place for nothing.
  const bool isBlank = m_localCameraView && !m_localCameraView->isFirstFrameReceived();
  if (m_decision == SelfViewDecision::Stop || (m_decision == SelfViewDecision::Keep && isBlank)) stopViews();
  if (m_decision != SelfViewDecision::Show || m_localCameraView) return;
  const auto own = m_participantInfoManager->getSelfIds();
  if (!own) return;

  m_localCameraView = boost::make_shared<LocalCameraView>(
      sources.adapter, sources.imageProcessingManager, own->participantId, own->mediaParticipantId,
      m_context.selfDisplayName.get_value(), m_context.coordination);
  m_localCameraView->start();
  m_localCameraView->setSelf(true);
  m_endedView.reset();  // the new view takes over the watched camera
  follow(sources, m_localCameraView);
}

/// The present view stays until it is disposed, so that there are never two.
void LocalCameraWatchingManager::stopViews() {
  if (m_localCameraView) m_localCameraView->stop();
  if (const View ended = std::exchange(m_endedView, nullptr)) ended->stop();
}

void LocalCameraWatchingManager::follow(const VideoSources& sources, const View& view) {
  using Self = LocalCameraWatchingManager;
  const ViewFollower follower(weak_from_this(), view, m_lifecycle.run(), m_context.coordination);

  follower.onceSet(view->observeReady(),
                   [](Self& self, const View& view) { self.m_rxReadyLocalCameraView.on_next(view); });
  follower.onEach(view->observeRendered(), [](Self& self, const View& view, bool isRendered) {
    self.m_rxLocalCameraView.on_next(isRendered ? view : nullptr);
  });
  follower.onceSet(view->observeDisposed(), [sources, lifetime = follower.lifetime()](Self& self, const View&) {
    lifetime.unsubscribe();
    self.onDisposed(sources);
  });
  // On the thread that brings the pictures: they don't last until the worker has time.
  pipeline({nullptr, follower.run()}, view->observeFrame(), weak_from_this(),
           [](Self& self, const TemporaryVideoViewFrame& frame) {
             if (frame.width == 0 || frame.height == 0) return;
             self.m_rxFrameAspectRatio.on_next({double(frame.width) / frame.height});
           });
}

/// The self view may be wanted again by now. A successor can be caught by the end of its predecessor's pictures, so
/// one that stays blank is replaced too; but not for ever, where the stack has no pictures to give.
void LocalCameraWatchingManager::onDisposed(const VideoSources& sources) {
  constexpr int kMostBlankViews = 5;
  m_endedView = std::exchange(m_localCameraView, nullptr);
  m_rxLocalCameraView.on_next(nullptr);
  m_blankViews = m_endedView->isFirstFrameReceived() ? 0 : m_blankViews + 1;
  if (m_decision == SelfViewDecision::Show && m_blankViews < kMostBlankViews) update(sources);
}

}  // namespace ovra5::core::conference
