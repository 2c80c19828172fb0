#pragma once

#include <cstdint>

#include <boost/enable_shared_from_this.hpp>
#include <boost/shared_ptr.hpp>

#include "base/lifecycle/managerlifecycle.h"
#include "src/videosubscriber/videoviews/viewkinds.h"
#include "src/videosubscriber/watching/occupantwatchingmanager.h"
#include "src/videosubscriber/watching/participantinfomanager.h"
#include "src/videosubscriber/watching/selfview.h"
#include "src/videosubscriber/watching/watchingcontext.h"

namespace ovra5::core::conference {

/// Creates the self view and ends it.
class LocalCameraWatchingManager : public boost::enable_shared_from_this<LocalCameraWatchingManager> {
 public:
  using View = boost::shared_ptr<LocalCameraView>;

  LocalCameraWatchingManager(boost::shared_ptr<OccupantWatchingManager> occupantWatchingManager,
                             boost::shared_ptr<ParticipantInfoManager> participantInfoManager,
                             const WatchingContext& context);

  bool start(const VideoSources& sources);
  void unsubscribe() { lifecycle_.unsubscribe(); }
  void stop();

  /// Whether the client wants a self view at all.
  void changeIsRendered(bool isRendered) { rxIsRendered_.on_next(isRendered); }

  /// The self view while the application draws it, else null.
  rxcpp::observable<View> rxLocalCameraView() const { return rxLocalCameraView_.get_observable(); }
  /// Each new view once, when it can be shown.
  rxcpp::observable<View> rxReadyLocalCameraView() const { return rxReadyLocalCameraView_.get_observable(); }
  rxcpp::observable<std::uint32_t> rxLocalCameraViewCount() const {
    return rxLocalCameraView().map([](const View& view) { return std::uint32_t(view ? 1 : 0); });
  }
  /// For every picture, on the thread that brings it.
  rxcpp::observable<FrameAspectRatio> rxFrameAspectRatio() const { return rxFrameAspectRatio_.get_observable(); }

 private:
  void update(const VideoSources& sources);
  void stopViews();
  void follow(const VideoSources& sources, const View& view);
  void onDisposed(const VideoSources& sources);

  const boost::shared_ptr<OccupantWatchingManager> occupantWatchingManager_;
  const boost::shared_ptr<ParticipantInfoManager> participantInfoManager_;
  const WatchingContext context_;

  const rxcpp::subjects::behavior<bool> rxIsRendered_{false};
  const rxcpp::subjects::behavior<View> rxLocalCameraView_{nullptr};
  const rxcpp::subjects::subject<View> rxReadyLocalCameraView_;
  const rxcpp::subjects::behavior<FrameAspectRatio> rxFrameAspectRatio_{FrameAspectRatio()};

  ManagerLifecycle lifecycle_{"LocalCameraWatchingManager"};
  // Only used on the worker.
  View localCameraView_;  // until its pictures have ended
  View endedView_;        // whose pictures ended by themselves: the camera is still watched
  SelfViewDecision decision_ = SelfViewDecision::Stop;  // by the latest inputs
  int blankViews_ = 0;  // in a row, that have ended without a picture since the inputs last changed
};

}  // namespace ovra5::core::conference
