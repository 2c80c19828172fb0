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

  /// The views to lay out, in their order.
  rxcpp::observable<Views> rxRemoteCameraViews() const { return m_rxRemoteCameraViews.get_observable(); }
  /// Each new view once, when it can be shown.
  rxcpp::observable<View> rxRenderedRemoteCameraView() const { return m_rxRenderedRemoteCameraView.get_observable(); }
  /// How many participants have a camera, shown or not.
  rxcpp::observable<std::uint32_t> rxRemoteCameraParticipantCount() const {
    return m_rxRemoteCameraParticipantKeys.get_observable().map(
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

  const boost::shared_ptr<OccupantWatchingManager> m_occupantWatchingManager;
  const boost::shared_ptr<ParticipantInfoManager> m_participantInfoManager;
  const WatchingContext m_context;
  const boost::shared_ptr<VideoView::SharedSetting> m_sharedSetting;

  const rxcpp::subjects::behavior<std::uint32_t> m_rxMaxRemoteCameraViewCount{0};
  const rxcpp::subjects::behavior<bool> m_rxIsActiveSpeakerMode;
  const rxcpp::subjects::behavior<FrameRates> m_rxVideoFrameRateSettings;
  const rxcpp::subjects::behavior<std::optional<std::string>> m_rxSelectedParticipantKey{std::nullopt};
  const rxcpp::subjects::behavior<Keys> m_rxRemoteCameraParticipantKeys{Keys()};
  const rxcpp::subjects::behavior<OrderedParticipantsInfo> m_rxOrderedParticipantsInfo{OrderedParticipantsInfo()};
  const rxcpp::subjects::behavior<bool> m_rxViewEnded{true};  // asks for an update, whatever its value
  const rxcpp::subjects::behavior<Views> m_rxRemoteCameraViews{Views()};
  const rxcpp::subjects::subject<View> m_rxRenderedRemoteCameraView;

  ManagerLifecycle m_lifecycle{"RemoteCameraWatchingManager"};

  // Only used on the worker.
  ParticipantOrder m_orderedParticipants, m_shownParticipants;
  WatchedViews m_remoteCameraViews;
};

}  // namespace ovra5::core::conference
