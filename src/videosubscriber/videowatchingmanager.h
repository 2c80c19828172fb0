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
  void changeMaxRemoteCameraViewCountLimit(std::uint32_t count) { rxMaxRemoteCameraViewCountLimit_.on_next(count); }
  std::uint32_t getMaxRemoteCameraViewCount() const { return rxMaxRemoteCameraViewCount_.get_value(); }
  void changeSelfDisplayName(const std::string& name) { context_.selfDisplayName.on_next(name); }
  void changeOccupant(const View& view);  ///< null for none; only in a meeting
  void changeIsLocalCameraRendered(bool isRendered) { localCamera_->changeIsRendered(isRendered); }
  void changeSharingViewSize(std::uint32_t width, std::uint32_t height) {
    sharing_->changeSharingViewSize(width, height);
  }
  void changeIsLocalMonitorViewEnabled(bool isEnabled) { sharing_->changeIsLocalMonitorViewEnabled(isEnabled); }
  void changeIsPublishListCheckEnabled(bool isEnabled) { sharing_->changeIsPublishListCheckEnabled(isEnabled); }
  void changeRemoteCameraFrameRateSettings(const RemoteCameraWatchingManager::FrameRates& settings) {
    remoteCamera_->setVideoFrameRateSettings(settings);
  }
  void changeMaxRemoteCameraViewInputFrameResolution(std::uint32_t width, std::uint32_t height) {
    remoteCamera_->changeMaxRemoteCameraViewInputFrameResolution(width, height);
  }

  // ---- the meeting
  void changeIsInConference(bool isInConference);
  void changeSelfParticipantId(const std::string& id) { participantInfo_->changeSelfParticipantId(id); }
  void updateParticipantInfo(const KtParticipantInfo_tag& info) { participantInfo_->updateParticipantInfo(info); }
  void removeParticipantInfo(const KtParticipantInfo_tag& info) {
    participantInfo_->removeParticipantInfo(info);
    sharing_->onSharerLeft(info.participantId);
  }
  void onSharingStarted(const Share& share) { sharing_->onSharingStarted(share); }
  void onSharingStopped(const std::string& participantId) { sharing_->onSharingStopped(participantId); }
  void onCurrentPublishList(const std::vector<Share>& shares) { sharing_->onCurrentPublishList(shares); }

  // ---- results. Everything is published on the worker.
  /// Each new view once, when it can be shown; null where `rxSharingViewToRender` has null.
  rxcpp::observable<View> rxViewToRender() const { return rxViewToRender_.get_observable(); }
  /// Null when the shown share goes or is replaced; then the next one, after `rxViewToRender` has had it.
  rxcpp::observable<View> rxSharingViewToRender() const { return rxSharingViewToRender_.get_observable(); }
  rxcpp::observable<bool> rxIsSelfSharing() const { return sharing_->rxIsSelfSharing(); }
  rxcpp::observable<Share> rxSharingStarted() const { return sharing_->rxSharingStarted(); }
  rxcpp::observable<Share> rxSharingStopped() const { return sharing_->rxSharingStopped(); }
  rxcpp::observable<std::vector<Share>> rxPublishList() const { return sharing_->rxPublishList(); }
  std::optional<std::string> getFrontSharingVideoMediaParticipantId() const {
    return sharing_->getFrontSharingVideoMediaParticipantId();
  }
  rxcpp::observable<std::uint32_t> rxLocalCameraViewCount() const { return localCamera_->rxLocalCameraViewCount(); }
  /// In spite of its name: how many participants have a camera, shown or not.
  rxcpp::observable<std::uint32_t> rxRemoteCameraViewCount() const {
    return remoteCamera_->rxRemoteCameraParticipantCount();
  }
  rxcpp::observable<std::uint32_t> rxSharingViewCount() const { return sharing_->rxSharingViewCount(); }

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

  const WatchingContext context_;
  const boost::shared_ptr<OccupantWatchingManager> occupant_;
  const boost::shared_ptr<ParticipantInfoManager> participantInfo_;
  const boost::shared_ptr<LocalCameraWatchingManager> localCamera_;
  const boost::shared_ptr<RemoteCameraWatchingManager> remoteCamera_;
  const boost::shared_ptr<SharingWatchingManager> sharing_;

  const rxcpp::subjects::behavior<boost::shared_ptr<Layout>> rxLayout_;
  const rxcpp::subjects::subject<KtLayoutRect_tag> rxLayoutArea_;
  const rxcpp::subjects::behavior<std::uint32_t> rxMaxRemoteCameraViewCountLimit_{0}, rxMaxRemoteCameraViewCount_{0};
  const rxcpp::subjects::subject<View> rxViewToRender_, rxSharingViewToRender_;

  ManagerLifecycle lifecycle_{"VideoWatchingManager"};
  std::atomic<bool> hasLayoutArea_{false};  // of the run

  // What the rectangles were last made for. Only used on the worker.
  LayoutInputs lastLayoutInputs_;
  FrameAspectRatio lastSelfAspect_;
};

}  // namespace ovra5::core::conference
