#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include <boost/enable_shared_from_this.hpp>
#include <boost/shared_ptr.hpp>

#include "base/lifecycle/managerlifecycle.h"
#include "ktlite/videosubscriber.h"
#include "src/videosubscriber/videoviews/viewkinds.h"
#include "src/videosubscriber/watching/occupantwatchingmanager.h"
#include "src/videosubscriber/watching/participantinfomanager.h"
#include "src/videosubscriber/watching/participantorder.h"
#include "src/videosubscriber/watching/remoteviewplan.h"
#include "src/videosubscriber/watching/watchingcontext.h"

namespace ovra5::core::conference {

/// Decides whose cameras are shown, and in which order.
class RemoteCameraWatchingManager : public boost::enable_shared_from_this<RemoteCameraWatchingManager> {
 public:
  using View = boost::shared_ptr<RemoteCameraView>;
  using Views = std::vector<View>;
  /// One entry for each number of views shown; the last one also for more.
  using FrameRates = std::array<VideoFrameRateSettings, 16>;

  RemoteCameraWatchingManager(boost::shared_ptr<OccupantWatchingManager> occupantWatchingManager,
                              boost::shared_ptr<ParticipantInfoManager> participantInfoManager,
                              bool isActiveSpeakerMode, const WatchingContext& context);

  bool start(const VideoSources& sources);
  void unsubscribe() { lifecycle_.unsubscribe(); }
  void stop();

  void setMaxRemoteCameraViewCount(std::uint32_t count) { rxMaxRemoteCameraViewCount_.on_next(count); }
  void setActiveSpeakerMode(bool isActiveSpeakerMode) { rxIsActiveSpeakerMode_.on_next(isActiveSpeakerMode); }
  void setVideoFrameRateSettings(const FrameRates& settings) { rxVideoFrameRateSettings_.on_next(settings); }
  void changeMaxRemoteCameraViewInputFrameResolution(std::uint32_t width, std::uint32_t height) {
    sharedSetting_->setSize(width, height);
  }

  /// The views to lay out, in their order.
  rxcpp::observable<Views> rxRemoteCameraViews() const { return rxRemoteCameraViews_.get_observable(); }
  /// Each new view once, when it can be shown.
  rxcpp::observable<View> rxRenderedRemoteCameraView() const { return rxRenderedRemoteCameraView_.get_observable(); }
  /// How many participants have a camera, shown or not.
  rxcpp::observable<std::uint32_t> rxRemoteCameraParticipantCount() const {
    return rxRemoteCameraParticipantKeys_.get_observable().map(
        [](const Keys& keys) { return std::uint32_t(keys.size()); });
  }

 private:
  using Self = RemoteCameraWatchingManager;
  using Keys = std::set<std::string>;  // of participants

  struct OrderedParticipantsInfo {
    ParticipantOrder participants;
    std::uint32_t maxViewCount = 0;
  };
  struct Watched {
    View view;
    rxcpp::composite_subscription lifetime;  // of what follows the view
  };
  using WatchedViews = std::map<std::string, Watched>;  // by participant

  void followParticipants(const ManagerLifecycle::Run& run, IRxDeridUzuviz& adapter);
  void maintainViews(const ManagerLifecycle::Run& run, const VideoSources& sources);

  void onRemoteCameraAdded(const std::string& participantKey);
  void onRemoteCameraRemoved(const std::string& participantKey);
  void onSelectionRequested(const View& view, bool isSelected);

  void updateRemoteCameraViews(const VideoSources& sources, const OrderedParticipantsInfo& ordered,
                               const Keys& withCamera, const std::optional<std::string>& selectedKey,
                               const OccupantState& occupant);
  void dropAllViews();
  void publishAndEnd(const WatchedViews& dropped);
  Watched createRemoteCameraView(const VideoSources& sources, const boost::shared_ptr<Participant>& participant,
                                 bool isMarked);
  void publishRemoteCameraViews();
  View findView(const std::string& participantKey) const;

  const boost::shared_ptr<OccupantWatchingManager> occupantWatchingManager_;
  const boost::shared_ptr<ParticipantInfoManager> participantInfoManager_;
  const WatchingContext context_;
  const boost::shared_ptr<VideoView::SharedSetting> sharedSetting_;

  const rxcpp::subjects::behavior<std::uint32_t> rxMaxRemoteCameraViewCount_{0};
  const rxcpp::subjects::behavior<bool> rxIsActiveSpeakerMode_;
  const rxcpp::subjects::behavior<FrameRates> rxVideoFrameRateSettings_;
  const rxcpp::subjects::behavior<std::optional<std::string>> rxSelectedParticipantKey_{std::nullopt};
  const rxcpp::subjects::behavior<Keys> rxRemoteCameraParticipantKeys_{Keys()};
  const rxcpp::subjects::behavior<OrderedParticipantsInfo> rxOrderedParticipantsInfo_{OrderedParticipantsInfo()};
  const rxcpp::subjects::behavior<bool> rxViewEnded_{true};  // asks for an update, whatever its value
  const rxcpp::subjects::behavior<Views> rxRemoteCameraViews_{Views()};
  const rxcpp::subjects::subject<View> rxRenderedRemoteCameraView_;

  ManagerLifecycle lifecycle_{"RemoteCameraWatchingManager"};

  // Only used on the worker.
  ParticipantOrder orderedParticipants_, shownParticipants_;
  WatchedViews remoteCameraViews_;
};

}  // namespace ovra5::core::conference
