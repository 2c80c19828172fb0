#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include <boost/enable_shared_from_this.hpp>
#include <boost/shared_ptr.hpp>

#include "base/lifecycle/managerlifecycle.h"
#include "base/timer/timer2.h"
#include "src/videosubscriber/videoviews/videoview.h"
#include "src/videosubscriber/watching/occupantwatchingmanager.h"
#include "src/videosubscriber/watching/participantinfomanager.h"
#include "src/videosubscriber/watching/publishlistrequests.h"
#include "src/videosubscriber/watching/sharingdecision.h"
#include "src/videosubscriber/watching/sharingregistry.h"
#include "src/videosubscriber/watching/watchingcontext.h"

namespace ovra5::core::conference {

/// Shows the newest share and tells who shares.
class SharingWatchingManager : public boost::enable_shared_from_this<SharingWatchingManager> {
 public:
  using View = boost::shared_ptr<VideoView>;
  using Share = SharingRegistry::Share;

  SharingWatchingManager(boost::shared_ptr<OccupantWatchingManager> occupantWatchingManager,
                         boost::shared_ptr<ParticipantInfoManager> participantInfoManager,
                         const WatchingContext& context);

  bool start(const VideoSources& sources);
  void unsubscribe() { lifecycle_.unsubscribe(); }
  void stop();

  // ---- settings
  void changeIsLocalMonitorViewEnabled(bool isEnabled) { rxIsLocalMonitorViewEnabled_.on_next(isEnabled); }
  /// Whether a share is shown only once the signalling has announced it. The two are then also kept in agreement.
  void changeIsPublishListCheckEnabled(bool isEnabled) { isPublishListCheckEnabled_ = isEnabled; }
  void changeSharingViewSize(std::uint32_t width, std::uint32_t height) { rxSharingViewSize_.on_next({width, height}); }

  // ---- what the signalling tells; nothing outside a meeting
  void onSharingStarted(const Share& share);
  void onSharingStopped(const std::string& participantId);
  void onSharerLeft(const std::string& participantId);
  void onCurrentPublishList(const std::vector<Share>& shares);

  // ---- the view
  rxcpp::observable<View> rxSharingView() const { return rxSharingView_.get_observable(); }  ///< while drawn
  /// A new view when it can be shown; before that, and when there is none any more, a null one.
  rxcpp::observable<View> rxReadySharingView() const { return rxReadySharingView_.get_observable(); }
  rxcpp::observable<std::uint32_t> rxSharingViewCount() const { return rxSharingViewCount_.get_observable(); }

  // ---- the announcements
  rxcpp::observable<bool> rxIsSelfSharing() const { return rxIsSelfSharing_.get_observable(); }
  rxcpp::observable<Share> rxSharingStarted() const { return rxSharingStarted_.get_observable(); }
  rxcpp::observable<Share> rxSharingStopped() const { return rxSharingStopped_.get_observable(); }
  rxcpp::observable<std::vector<Share>> rxPublishList() const { return rxPublishList_.get_observable(); }  ///< to send

  /// Whose share is due to be shown: the conferencing stack's full identifier.
  std::optional<std::string> getFrontSharingVideoMediaParticipantId() const { return rxFrontSharer_.get_value(); }

 private:
  /// In which shares are asked for until the application chooses another.
  static constexpr IVideoView::Size kDefaultViewSize{1920, 1200};

  using Self = SharingWatchingManager;
  using Task = std::function<void(Self&)>;

  void followSharingVideos(const ManagerLifecycle::Run& run, IRxDeridUzuviz& adapter);
  void followNames(const ManagerLifecycle::Run& run);
  void maintainView(const ManagerLifecycle::Run& run);
  void onWorker(Task task);
  boost::shared_ptr<Timer2> createTimer(std::chrono::milliseconds interval, bool repeat, Task onExpiry);

  void onLocalShareSelected(SharingVideo::Kind kind);
  void onLocalShareUnselected();
  void onLocalShareEnded(SharingVideo::Kind kind);
  void onRemoteShareAdded(const Participant& sharer);
  void onRemoteShareRemoved(const Participant& sharer);
  void publish(const SharingRegistry::Events& events);
  void onConferenceOver();

  void updateSharingViewIfNeeds(OccupantKind occupant, bool isLocalMonitorViewEnabled);
  View makeView(const SharingVideo& share) const;
  void showView(const View& view, const SharingVideo& share);
  void dropView();
  bool showsRemoteShareOf(const std::string& participantId) const;

  bool checkShareStateConsistency() const;
  void recheckShareStateConsistency();
  void checkPublishListLater();
  void requestPublishList();
  void onPublishListUpdateDelayTimer();

  const boost::shared_ptr<OccupantWatchingManager> occupantWatchingManager_;
  const boost::shared_ptr<ParticipantInfoManager> participantInfoManager_;
  const WatchingContext context_;

  std::atomic<bool> isPublishListCheckEnabled_{false};
  const rxcpp::subjects::behavior<bool> rxIsLocalMonitorViewEnabled_{false};
  const rxcpp::subjects::behavior<IVideoView::Size> rxSharingViewSize_{kDefaultViewSize};
  const rxcpp::subjects::behavior<View> rxSharingView_{nullptr};
  const rxcpp::subjects::subject<View> rxReadySharingView_;
  const rxcpp::subjects::behavior<std::uint32_t> rxSharingViewCount_{0};
  const rxcpp::subjects::subject<bool> rxIsSelfSharing_, rxSharingVideosChanged_;
  const rxcpp::subjects::subject<Share> rxSharingStarted_, rxSharingStopped_;
  const rxcpp::subjects::subject<std::vector<Share>> rxPublishList_;
  const rxcpp::subjects::behavior<std::optional<std::string>> rxFrontSharer_{std::nullopt};

  ManagerLifecycle lifecycle_{"SharingWatchingManager"};

  // Only used on the worker.
  VideoSources sources_;
  bool isInConference_ = false;  // as last reported on the worker
  SharingRegistry registry_;
  std::optional<SharingVideo::Kind> ownDevice_;  // the own monitor or window that is selected
  /// A window was shared before this participant had an id in the meeting, and is added when the meeting has begun. A
  /// desktop isn't: it usually has no view, but would take the place of another's share.
  bool isOwnWindowEarly_ = false;
  View sharingView_;
  SharingVideo shownShare_;  // what `sharingView_` shows
  rxcpp::composite_subscription sharingViewLifetime_;
  PublishListRequests requests_;
  boost::shared_ptr<Timer2> requestTimer_, firstCheckTimer_;
};

}  // namespace ovra5::core::conference
