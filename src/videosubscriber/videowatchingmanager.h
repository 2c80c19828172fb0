#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include <boost/enable_shared_from_this.hpp>
#include <boost/shared_ptr.hpp>

#include "base/lifecycle/managerlifecycle.h"
#include "src/videosubscriber/layout/layout.h"
#include "src/videosubscriber/watching/localcamerawatchingmanager.h"
#include "src/videosubscriber/watching/occupantwatchingmanager.h"
#include "src/videosubscriber/watching/participantinfomanager.h"
#include "src/videosubscriber/watching/remotecamerawatchingmanager.h"
#include "src/videosubscriber/watching/sharingwatchingmanager.h"
#include "src/videosubscriber/watching/watchingcontext.h"

namespace ovra5::core::conference {

/// Runs the watchers as one, lays out the views that they make and tells them how many the layout has room for.
class VideoWatchingManager : public boost::enable_shared_from_this<VideoWatchingManager> {
 public:
  using View = boost::shared_ptr<IVideoView>;
  using Layout = videoLayout::Layout;
  using Share = DovanPublishSharingState_tag;

  /// `coordination` always gives the same worker.
  VideoWatchingManager(const rxcpp::observe_on_one_worker& coordination, std::shared_ptr<Clock> clock);

  bool start(const VideoSources& sources);
  void unsubscribe();
  void stop();

  // ---- the application's settings; `stop` forgets all but the input resolution
  void changeLayoutArea(const KtLayoutRect_tag& area);
  void changeLayout(const boost::shared_ptr<Layout>& layout);
  void changeMaxRemoteCameraViewCountLimit(std::uint32_t count) { m_rxMaxRemoteCameraViewCountLimit.on_next(count); }
  std::uint32_t getMaxRemoteCameraViewCount() const { return m_rxMaxRemoteCameraViewCount.get_value(); }
  void changeSelfDisplayName(const std::string& name) { m_context.selfDisplayName.on_next(name); }
  void changeOccupant(const View& view);  ///< null for none; only in a meeting
  void changeIsLocalCameraRendered(bool isRendered) { m_localCamera->changeIsRendered(isRendered); }
  void changeSharingViewSize(std::uint32_t width, std::uint32_t height) {
    m_sharing->changeSharingViewSize(width, height);
  }
  void changeIsLocalMonitorViewEnabled(bool isEnabled) { m_sharing->changeIsLocalMonitorViewEnabled(isEnabled); }
  void changeIsPublishListCheckEnabled(bool isEnabled) { m_sharing->changeIsPublishListCheckEnabled(isEnabled); }
  void changeRemoteCameraFrameRateSettings(const RemoteCameraWatchingManager::FrameRates& settings) {
    m_remoteCamera->setVideoFrameRateSettings(settings);
  }
  void changeMaxRemoteCameraViewInputFrameResolution(std::uint32_t width, std::uint32_t height) {
    m_remoteCamera->changeMaxRemoteCameraViewInputFrameResolution(width, height);
  }

  // ---- the meeting
  void changeIsInConference(bool isInConference);
  void changeSelfParticipantId(const std::string& id) { m_participantInfo->changeSelfParticipantId(id); }
  void updateParticipantInfo(const KtParticipantInfo_tag& info) { m_participantInfo->updateParticipantInfo(info); }
  void removeParticipantInfo(const KtParticipantInfo_tag& info) { m_participantInfo->removeParticipantInfo(info); }
  void onSharingStarted(const Share& share) { m_sharing->onSharingStarted(share); }
  void onSharingStopped(const std::string& participantId) { m_sharing->onSharingStopped(participantId); }
  void onCurrentPublishList(const std::vector<Share>& shares) { m_sharing->onCurrentPublishList(shares); }

  // ---- results. Everything is published on the worker.
  /// Each new view once, when it can be shown; null where `rxSharingViewToRender` has null.
  rxcpp::observable<View> rxViewToRender() const { return m_rxViewToRender.get_observable(); }
  /// Null when the shown share goes or is replaced; then the next one, after `rxViewToRender` has had it.
  rxcpp::observable<View> rxSharingViewToRender() const { return m_rxSharingViewToRender.get_observable(); }
  rxcpp::observable<bool> rxIsSelfSharing() const { return m_sharing->rxIsSelfSharing(); }
  rxcpp::observable<Share> rxSharingStarted() const { return m_sharing->rxSharingStarted(); }
  rxcpp::observable<Share> rxSharingStopped() const { return m_sharing->rxSharingStopped(); }
  rxcpp::observable<std::vector<Share>> rxPublishList() const { return m_sharing->rxPublishList(); }
  std::optional<std::string> getFrontSharingVideoMediaParticipantId() const {
    return m_sharing->getFrontSharingVideoMediaParticipantId();
  }
  rxcpp::observable<std::uint32_t> rxLocalCameraViewCount() const { return m_localCamera->rxLocalCameraViewCount(); }
  rxcpp::observable<std::uint32_t> rxRemoteCameraViewCount() const {
    return m_remoteCamera->rxRemoteCameraParticipantCount();
  }
  rxcpp::observable<std::uint32_t> rxSharingViewCount() const { return m_sharing->rxSharingViewCount(); }

 private:
  using Self = VideoWatchingManager;

  /// Everything that the rectangles depend on, except the shape of the self view.
  struct LayoutInputs {
    boost::shared_ptr<Layout> layout;
    std::uint32_t remoteViewCount = 0, maxViewCount = 0;
    KtLayoutRect_tag area;
    bool hasSharingView = false, hasLocalCameraView = false;
    bool operator==(const LayoutInputs&) const = default;
  };

  void layOutViews(const ManagerLifecycle::Run& run);
  void limitRemoteCameraViews(const ManagerLifecycle::Run& run);
  void announceViews(const ManagerLifecycle::Run& run);
  void stopWatchers();
  void remakeLayoutIfNeeded(const LayoutInputs& inputs, const FrameAspectRatio& selfAspect);

  const WatchingContext m_context;
  const boost::shared_ptr<OccupantWatchingManager> m_occupant;
  const boost::shared_ptr<ParticipantInfoManager> m_participantInfo;
  const boost::shared_ptr<LocalCameraWatchingManager> m_localCamera;
  const boost::shared_ptr<RemoteCameraWatchingManager> m_remoteCamera;
  const boost::shared_ptr<SharingWatchingManager> m_sharing;

  const rxcpp::subjects::behavior<boost::shared_ptr<Layout>> m_rxLayout;
  const rxcpp::subjects::subject<KtLayoutRect_tag> m_rxLayoutArea;
  const rxcpp::subjects::behavior<std::uint32_t> m_rxMaxRemoteCameraViewCountLimit{0}, m_rxMaxRemoteCameraViewCount{0};
  const rxcpp::subjects::subject<View> m_rxViewToRender, m_rxSharingViewToRender;

  ManagerLifecycle m_lifecycle{"VideoWatchingManager"};
  std::atomic<bool> m_hasLayoutArea{false};  // of the run

  // What the rectangles were last made for. Only used on the worker.
  LayoutInputs m_lastLayoutInputs;
  FrameAspectRatio m_lastSelfAspect;
};

}  // namespace ovra5::core::conference
