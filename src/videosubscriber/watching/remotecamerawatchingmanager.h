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
  void unsubscribe() { m_lifecycle.unsubscribe(); }
  void stop();

  void setMaxRemoteCameraViewCount(std::uint32_t count) { m_rxMaxRemoteCameraViewCount.on_next(count); }
  void setActiveSpeakerMode(bool isActiveSpeakerMode) { m_rxIsActiveSpeakerMode.on_next(isActiveSpeakerMode); }
  void setVideoFrameRateSettings(const FrameRates& settings) { m_rxVideoFrameRateSettings.on_next(settings); }
  void changeMaxRemoteCameraViewInputFrameResolution(std::uint32_t width, std::uint32_t height) {
    m_sharedSetting->setSize(width, height);
  }

  rxcpp::observable<Views> rxRemoteCameraViews() const {
    return m_rxRemoteCameraViews.get_observable();
  }  ///< to lay out
  rxcpp::observable<View> rxRenderedRemoteCameraView() const { return m_rxRenderedRemoteCameraView.get_observable(); }
  rxcpp::observable<std::uint32_t> rxRemoteCameraParticipantCount() const {
    return m_rxRemoteCameraParticipantKeys.get_observable().map(
        [](const std::set<std::string>& keys) { return std::uint32_t(keys.size()); });
  }

 private:
  struct OrderedParticipantsInfo {
    ParticipantOrder participants;
    std::uint32_t maxViewCount = 0;
  };
  struct Watched {
    View view;
    rxcpp::composite_subscription lifetime;  // of what follows the view
  };

  void changeKeys(const std::string& participantKey, bool hasCamera);
  void updateRemoteCameraViews(const VideoSources& sources, const OrderedParticipantsInfo& ordered,
                               const std::set<std::string>& withCamera, const std::optional<std::string>& selectedKey,
                               const OccupantState& occupant);
  void dropAllViews();
  Watched createRemoteCameraView(const VideoSources& sources, const boost::shared_ptr<Participant>& participant,
                                 bool isMarked);
  void publishRemoteCameraViews();
  void onSelectionRequested(const RemoteCameraView& view, bool isSelected);

  const boost::shared_ptr<OccupantWatchingManager> m_occupantWatchingManager;
  const boost::shared_ptr<ParticipantInfoManager> m_participantInfoManager;
  const WatchingContext m_context;
  const boost::shared_ptr<VideoView::SharedSetting> m_sharedSetting;

  const rxcpp::subjects::behavior<std::uint32_t> m_rxMaxRemoteCameraViewCount{0};
  const rxcpp::subjects::behavior<bool> m_rxIsActiveSpeakerMode;
  const rxcpp::subjects::behavior<FrameRates> m_rxVideoFrameRateSettings;
  const rxcpp::subjects::behavior<std::optional<std::string>> m_rxSelectedParticipantKey{std::nullopt};
  const rxcpp::subjects::behavior<std::set<std::string>> m_rxRemoteCameraParticipantKeys{std::set<std::string>()};
  const rxcpp::subjects::behavior<OrderedParticipantsInfo> m_rxOrderedParticipantsInfo{OrderedParticipantsInfo()};
  const rxcpp::subjects::behavior<bool> m_rxViewEnded{true};  ///< its value means nothing
  const rxcpp::subjects::behavior<Views> m_rxRemoteCameraViews{Views()};
  const rxcpp::subjects::subject<View> m_rxRenderedRemoteCameraView;

  ManagerLifecycle m_lifecycle{"RemoteCameraWatchingManager"};

  // Only used on the worker.
  ParticipantOrder m_orderedParticipants, m_shownParticipants;
  std::map<std::string, Watched> m_remoteCameraViews;  // by participant
};

}  // namespace ovra5::core::conference
