#include "src/videosubscriber/watching/localcamerawatchingmanager.h"

#include <utility>

#include <boost/make_shared.hpp>

#include "base/log/log.h"
#include "src/videosubscriber/watching/viewfollower.h"

namespace ovra5::core::conference {

LocalCameraWatchingManager::LocalCameraWatchingManager(
    boost::shared_ptr<OccupantWatchingManager> occupantWatchingManager,
    boost::shared_ptr<ParticipantInfoManager> participantInfoManager, const WatchingContext& context)
    : occupantWatchingManager_(std::move(occupantWatchingManager)),
      participantInfoManager_(std::move(participantInfoManager)),
      context_(context) {}

bool LocalCameraWatchingManager::start(const VideoSources& sources) {
  return lifecycle_.start(bool(sources), VideoSources::kMissing, [&](const ManagerLifecycle::Run& run) {
    const auto& worker = context_.coordination;
    pipeline({nullptr, run}, context_.selfDisplayName.get_observable().observe_on(worker), weak_from_this(),
             [](LocalCameraWatchingManager& self, const std::string& name) {
               if (self.localCameraView_) self.localCameraView_->setDisplayName(name);
             });
    pipeline({nullptr, run},
             context_.rxIsInConference().combine_latest(worker, rxIsRendered_.get_observable().distinct_until_changed(),
                                                        sources.adapter->rxLocalCameraSelected(),
                                                        occupantWatchingManager_->rxOccupantState()),
             weak_from_this(),
             [sources](LocalCameraWatchingManager& self, bool isInConference, bool isRendered,
                       const boost::shared_ptr<LocalCamera>& camera, const OccupantState& occupant) {
               KT_LOG(logLevel::Debug, "rxNeedsStarting::subscribe() : isInConfurence = %d", isInConference);
               KT_LOG(logLevel::Debug, "rxNeedsStarting::subscribe() : isRendered = %d", isRendered);
               KT_LOG(logLevel::Debug, "rxNeedsStarting::subscribe() : selectedLocalCamera = %d", camera != nullptr);
               self.decision_ = decideSelfView(isInConference, isRendered, camera != nullptr, occupant.kind);
               self.blankViews_ = 0;
               self.update(sources);
             });
    return true;
  });
}

void LocalCameraWatchingManager::stop() {
  lifecycle_.stop([this] {
    stopViews();
    localCameraView_.reset();
    rxLocalCameraView_.on_next(nullptr);
    rxFrameAspectRatio_.on_next({});
    rxIsRendered_.on_next(false);
  });
}

void LocalCameraWatchingManager::update(const VideoSources& sources) {
  // A view without a first picture doesn't end by itself when its camera goes, and would keep its place for nothing.
  const bool isBlank = localCameraView_ && !localCameraView_->isFirstFrameReceived();
  if (decision_ == SelfViewDecision::Stop || (decision_ == SelfViewDecision::Keep && isBlank)) stopViews();
  if (decision_ != SelfViewDecision::Show || localCameraView_) return;
  const auto own = participantInfoManager_->getSelfIds();
  if (!own) return;

  localCameraView_ = boost::make_shared<LocalCameraView>(sources.adapter, sources.imageProcessingManager,
                                                         own->participantId, own->mediaParticipantId,
                                                         context_.selfDisplayName.get_value(), context_.coordination);
  localCameraView_->start();
  localCameraView_->setSelf(true);
  endedView_.reset();  // the new view takes over the watched camera
  follow(sources, localCameraView_);
}

/// The present view stays until it is disposed, so that there are never two.
void LocalCameraWatchingManager::stopViews() {
  if (localCameraView_) localCameraView_->stop();
  if (const View ended = std::exchange(endedView_, nullptr)) ended->stop();
}

void LocalCameraWatchingManager::follow(const VideoSources& sources, const View& view) {
  using Self = LocalCameraWatchingManager;
  const ViewFollower follower(weak_from_this(), view, lifecycle_.run(), context_.coordination);

  follower.onceSet(view->observeReady(),
                   [](Self& self, const View& view) { self.rxReadyLocalCameraView_.on_next(view); });
  follower.onEach(view->observeRendered(), [](Self& self, const View& view, bool isRendered) {
    self.rxLocalCameraView_.on_next(isRendered ? view : nullptr);
  });
  follower.onceSet(view->observeDisposed(), [sources, lifetime = follower.lifetime()](Self& self, const View&) {
    lifetime.unsubscribe();
    self.onDisposed(sources);
  });
  // Handled on the thread that delivers the pictures, as they are valid only during the call.
  pipeline({nullptr, follower.run()}, view->observeFrame(), weak_from_this(),
           [](Self& self, const TemporaryVideoViewFrame& frame) {
             if (frame.width == 0 || frame.height == 0) return;
             self.rxFrameAspectRatio_.on_next({double(frame.width) / frame.height});
           });
}

/// Makes a new view if one is wanted. The end of the old view's pictures may also end the new view before its first
/// picture, so blank views are replaced too, but only a few in a row: the stack may have no pictures to give.
void LocalCameraWatchingManager::onDisposed(const VideoSources& sources) {
  constexpr int kMostBlankViews = 5;
  endedView_ = std::exchange(localCameraView_, nullptr);
  rxLocalCameraView_.on_next(nullptr);
  blankViews_ = endedView_->isFirstFrameReceived() ? 0 : blankViews_ + 1;
  if (decision_ == SelfViewDecision::Show && blankViews_ < kMostBlankViews) update(sources);
}

}  // namespace ovra5::core::conference
