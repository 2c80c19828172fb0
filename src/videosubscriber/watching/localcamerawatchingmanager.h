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

/// Makes the self view and lets it go.
class LocalCameraWatchingManager : public boost::enable_shared_from_this<LocalCameraWatchingManager> {
 public:
  using View = boost::shared_ptr<LocalCameraView>;

  LocalCameraWatchingManager(boost::shared_ptr<OccupantWatchingManager> occupantWatchingManager,
                             boost::shared_ptr<ParticipantInfoManager> participantInfoManager,
                             const WatchingContext& context);

  bool start(const VideoSources& sources);
  void unsubscribe() { m_lifecycle.unsubscribe(); }
  void stop();

  /// Whether the client wants a self view at all.
  void changeIsRendered(bool isRendered) { m_rxIsRendered.on_next(isRendered); }

  /// The self view while the application draws it, else null.
  rxcpp::observable<View> rxLocalCameraView() const { return m_rxLocalCameraView.get_observable(); }
  /// Each new view once, when it can be shown.
  rxcpp::observable<View> rxReadyLocalCameraView() const { return m_rxReadyLocalCameraView.get_observable(); }
  rxcpp::observable<std::uint32_t> rxLocalCameraViewCount() const {
    return rxLocalCameraView().map([](const View& view) { return std::uint32_t(view ? 1 : 0); });
  }
  /// For every picture, on the thread that brings it.
  rxcpp::observable<FrameAspectRatio> rxFrameAspectRatio() const { return m_rxFrameAspectRatio.get_observable(); }

 private:
  void update(const VideoSources& sources);
  void stopViews();
  void follow(const VideoSources& sources, const View& view);
  void onDisposed(const VideoSources& sources);

  const boost::shared_ptr<OccupantWatchingManager> m_occupantWatchingManager;
  const boost::shared_ptr<ParticipantInfoManager> m_participantInfoManager;
  const WatchingContext m_context;

  const rxcpp::subjects::behavior<bool> m_rxIsRendered{false};
  const rxcpp::subjects::behavior<View> m_rxLocalCameraView{nullptr};
  const rxcpp::subjects::subject<View> m_rxReadyLocalCameraView;
  const rxcpp::subjects::behavior<FrameAspectRatio> m_rxFrameAspectRatio{FrameAspectRatio()};

  ManagerLifecycle m_lifecycle{"LocalCameraWatchingManager"};
  // Only used on the worker.
  View m_localCameraView;  // until its pictures have ended
  View m_endedView;        // whose pictures ended by themselves: the camera is still watched
  SelfViewDecision m_decision = SelfViewDecision::Stop;  // by the latest inputs
  int m_blankViews = 0;  // in a row, that have ended without a picture since the inputs last changed
};

}  // namespace ovra5::core::conference
