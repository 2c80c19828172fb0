// The video of a meeting as the application holds it, and the hooks through which the client keeps it up to date.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include <boost/enable_shared_from_this.hpp>
#include <boost/shared_ptr.hpp>
#include <boost/weak_ptr.hpp>

#include "base/rxcpp/rx.hpp"
#include "base/timer/timerservice.h"
#include "ktlite/eventsinks.h"
#include "ktlite/videosubscriber.h"

struct RemoteDesktopInfo;

namespace ovra5 {

class ISharingRequests;

namespace core::conference {
class IRxDeridUzuviz;
namespace videoSubscriber::imageProcessing {
class IImageProcessingManager;
}
}  // namespace core::conference

/// Serves one meeting after another, also between `stop` and the next `start`, when it only keeps what it is told.
/// Callable from any thread; the application is never called under a lock.
class VideoSubscriber final : public IVideoSubscriber, public boost::enable_shared_from_this<VideoSubscriber> {
 public:
  using Adapter = core::conference::IRxDeridUzuviz;
  using ImageProcessingManager = core::conference::videoSubscriber::imageProcessing::IImageProcessingManager;

  explicit VideoSubscriber(const rxcpp::observe_on_one_worker& coordination = rxcpp::observe_on_event_loop(),
                           std::shared_ptr<Clock> clock = TimerService::instance());
  ~VideoSubscriber() override;

  // ---- life: unsubscribe before stop
  /// False while it runs, or without one of the two.
  bool start(boost::shared_ptr<Adapter> adapter, boost::shared_ptr<ImageProcessingManager> imageProcessingManager);
  void unsubscribe();
  /// Ends all views and tells their renderers so. A handler that the application holds up is waited for at most two
  /// seconds; neither renderers nor the event sink are called afterwards.
  void stop();

  // ---- what the client reports
  void setEventSink(const boost::weak_ptr<IClientEventSink>& sink);
  void onJoinedConference(const boost::shared_ptr<ISharingRequests>& requests, const KtJoinedConferenceInfo_tag& info);
  void onLeftConference();
  void resetRemoteDesktopInfos();  ///< after `onLeftConference`
  void addParticipant(const KtParticipantInfo_tag& participant);
  void removeParticipant(const KtParticipantInfo_tag& participant);  ///< also hides their overlay cursor
  void repeatOverlayCursor();                                        ///< for somebody who may not know of it
  void onRemoteDesktopSharingStarted(const boost::shared_ptr<const RemoteDesktopInfo>& desktop);
  void onRemoteDesktopSharingStopped(const std::string& sharingURI);
  void onSharingStarted(const DovanPublishSharingState_tag& share);
  void onSharingStopped(const DovanPublishSharingState_tag& share);
  void onCurrentPublishList(const std::vector<DovanPublishSharingState_tag>& shares);
  void onShowOverlayCursor(const DovanRcvOverlayCursor_tag& cursor);
  void onMoveOverlayCursor(const DovanRcvOverlayCursor_tag& cursor);
  void onHideOverlayCursor(const std::string& participantId);

  // ---- what the client chooses
  /// True while the meeting is joined in the way (extension 2) in which local monitors are shown here as well.
  void setJoinConferenceExtention(bool isExtended);
  void changeMaxRemoteCameraViewInputFrameResolution(std::uint32_t width, std::uint32_t height);
  void enableLocalCameraRendering();
  void disableLocalCameraRendering();

  // ---- what the quality control follows; each begins with the present number
  rxcpp::observable<std::uint32_t> getLocalCameraWatchObservable() const;   ///< 1 while the self view is shown
  rxcpp::observable<std::uint32_t> getRemoteCameraWatchObservable() const;  ///< participants with a camera
  rxcpp::observable<std::uint32_t> getSharingWatchObservable() const;       ///< 1 while a share is shown

  // ---- IVideoSubscriber
  void reserved(std::uint32_t) override {}
  void setSelfDisplayName(const char* name) override;
  void setLayoutArea(const KtLayoutRect_tag& area) override;
  void setMaxRemoteCameraViewCount(std::uint32_t count) override;
  std::uint32_t getMaxRemoteCameraViewCount() const override;
  void setVideoFrameRateSettings(const std::array<VideoFrameRateSettings, 16>& settings) override;
  void setSharingViewSize(std::uint32_t width, std::uint32_t height, std::uint32_t, std::uint32_t) override;
  void setLayoutPolicy(const boost::shared_ptr<videoLayout::LayoutPolicy>& policy) override;
  void setOccupant(const boost::shared_ptr<IVideoRenderer>& renderer) override;
  void setLocalSharePointable(bool isPointable) override;
  bool isLocalSharePointable() const override;
  void setShareStateCheckDisabled(bool isDisabled) override;

  void requestRemotePointing(const boost::shared_ptr<IAsyncRequest>& request) override;
  void releaseRemotePointing(const boost::shared_ptr<IAsyncRequest>& request) override;
  void remotePointing(const boost::shared_ptr<IAsyncRequest>& request, const KtRemotePointing_tag& position) override;
  void remotePointing(const KtRemotePointing_tag& position) override;
  int showOverlayCursor(const boost::shared_ptr<IAsyncRequest>& request, const KtCursorPosition_tag& position) override;
  void moveOverlayCursor(const boost::shared_ptr<IAsyncRequest>& request,
                         const KtCursorPosition_tag& position) override;
  void hideOverlayCursorRequest(const boost::shared_ptr<IAsyncRequest>& request) override;

  signals::Connection connectRendererAddedSignal(
      const std::function<void(const boost::shared_ptr<IVideoRenderer>&)>& handler) override;
  signals::Connection connectStringSignal(const std::function<void(const std::string&)>& handler) override;
  signals::Connection connectVoidSignal(const std::function<void()>& handler) override;
  signals::Connection connectPointableShareSignal(
      const std::function<void(const std::string&, const KtSize_tag&)>& handler) override;
  signals::Connection connectNonPointableShareSignal(const std::function<void(const std::string&)>& handler) override;
  signals::Connection connectShowOverlayCursorSignal(
      const std::function<void(const DovanRcvOverlayCursor_tag&)>& handler) override;
  signals::Connection connectMoveOverlayCursorSignal(
      const std::function<void(const DovanRcvOverlayCursor_tag&)>& handler) override;
  signals::Connection connectHideOverlayCursorSignal(const std::function<void(const std::string&)>& handler) override;

  boost::shared_ptr<IVideoSubscriber> getSharedSelf() override { return shared_from_this(); }
  boost::shared_ptr<const IVideoSubscriber> getSharedSelf() const override { return shared_from_this(); }

 private:
  struct Members;
  const std::unique_ptr<Members> m;
};

}  // namespace ovra5
