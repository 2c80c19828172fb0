#include "src/videosubscriber/watching/localcamerawatchingmanager.h"

#include <utility>

#include <boost/make_shared.hpp>

#include "base/log/log.h"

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
    for (View* view : {&m_localCameraView, &m_endedView}) {
      if (const View ending = std::exchange(*view, nullptr)) ending->stop();
    }
    m_rxLocalCameraView.on_next(nullptr);
    m_rxFrameAspectRatio.on_next({});
    m_rxIsRendered.on_next(false);
  });
}

void LocalCameraWatchingManager::update(const VideoSources& sources, SelfViewDecision decision) {
  if (decision == SelfViewDecision::Stop) {
    if (m_localCameraView) m_localCameraView->stop();
    if (const View ended = std::exchange(m_endedView, nullptr)) ended->stop();
  }
  if (decision != SelfViewDecision::Show || m_localCameraView) return;
  const auto self = m_participantInfoManager->getSelfIds();
  if (!self) return;

  m_localCameraView = boost::make_shared<LocalCameraView>(
      sources.adapter, sources.imageProcessingManager, self->participantId, self->mediaParticipantId,
      m_context.selfDisplayName.get_value(), m_context.coordination);
  m_localCameraView->start();
  m_localCameraView->setSelf(true);
  m_endedView.reset();
  follow(m_localCameraView);
}

void LocalCameraWatchingManager::follow(const View& view) {
  const auto& worker = m_context.coordination;
  ManagerLifecycle::Run run = m_lifecycle.run();
  const rxcpp::composite_subscription lifetime;
  run.lifetime.add(lifetime);
  run.lifetime = lifetime;
  const boost::weak_ptr<LocalCameraView> weakView = view;

  pipeline({nullptr, run}, view->observeReady().observe_on(worker), weak_from_this(),
           [weakView](LocalCameraWatchingManager& self, bool isReady) {
             const auto view = weakView.lock();
             if (isReady && view) self.m_rxReadyLocalCameraView.on_next(view);
           });
  // Straight from the thread that brings the pictures: a ratio is cheap, and it seldom changes.
  view->observeFrame().subscribe(lifetime, [rxFrameAspectRatio = m_rxFrameAspectRatio,
                                            last = FrameAspectRatio{0}](const TemporaryVideoViewFrame& frame) mutable {
    if (frame.width == 0 || frame.height == 0) return;
    const FrameAspectRatio ratio{double(frame.width) / frame.height};
    if (ratio == last) return;
    last = ratio;
    rxFrameAspectRatio.on_next(ratio);
  });
  pipeline({nullptr, run}, view->observeRendered().observe_on(worker), weak_from_this(),
           [weakView](LocalCameraWatchingManager& self, bool isRendered) {
             self.m_rxLocalCameraView.on_next(isRendered ? weakView.lock() : nullptr);
           });
  pipeline({nullptr, run}, view->observeDisposed().observe_on(worker), weak_from_this(),
           [lifetime](LocalCameraWatchingManager& self, bool isDisposed) {
             if (!isDisposed) return;
             lifetime.unsubscribe();
             self.m_endedView = std::exchange(self.m_localCameraView, nullptr);
             self.m_rxLocalCameraView.on_next(nullptr);
           });
}

}  // namespace ovra5::core::conference
