#include "src/videosubscriber/videoviews/viewkinds.h"

#include <memory>
#include <utility>

#include "src/darod/participant.h"
#include "src/videosubscriber/videoviews/viewdevice.h"

namespace ovra5::core::conference {

struct LocalViewKind {
  VideoViewKind view;
  AdapterOperations<TemporaryLocalVideoFrame> device;
};
struct RemoteViewKind {
  VideoViewKind view;
  AdapterOperations<TemporaryRemoteVideoFrame, std::string> device;
};

using Adapter = IRxDeridUzuviz;
using Type = IVideoView::Type;
using Source = IVideoView::SourceType;
using Category = IVideoView::Category;

const LocalViewKind localCameraKind{
    {"LocalCameraView", false, Type::Camera, Source::Camera, Category::LocalCamera},
    {&Adapter::rxLocalCameraFrame, &Adapter::watchLocalCamera, &Adapter::unwatchLocalCamera,
     &Adapter::changeLocalCameraFrameRate, &Adapter::changeLocalCameraFrameResolution}};
const LocalViewKind localMonitorKind{
    {"LocalMonitorView", false, Type::Share, Source::LocalMonitor, Category::Share},
    {&Adapter::rxLocalMonitorFrame, &Adapter::watchLocalMonitor, &Adapter::unwatchLocalMonitor,
     &Adapter::changeLocalMonitorFrameRate, &Adapter::changeLocalMonitorFrameResolution}};
const LocalViewKind localWindowShareKind{
    {"LocalWindowShareView", false, Type::Share, Source::LocalWindow, Category::Share},
    {&Adapter::rxLocalWindowShareFrame, &Adapter::watchLocalWindowShare, &Adapter::unwatchLocalWindowShare,
     &Adapter::changeLocalWindowShareFrameRate, &Adapter::changeLocalWindowShareFrameResolution}};

namespace {

const RemoteViewKind remoteCamera{
    {"RemoteCameraView", true, Type::Camera, Source::Camera, Category::RemoteCamera},
    {&Adapter::rxRemoteCameraFrame, &Adapter::watchRemoteCamera, &Adapter::unwatchRemoteCamera,
     &Adapter::changeRemoteCameraFrameRate, &Adapter::changeRemoteCameraFrameResolution}};
const RemoteViewKind remoteWindowShare{
    {"RemoteWindowShareView", true, Type::Share, Source::RemoteShare, Category::Share},
    {&Adapter::rxRemoteWindowShareFrame, &Adapter::watchRemoteWindowShare, &Adapter::unwatchRemoteWindowShare,
     &Adapter::changeRemoteWindowShareFrameRate, &Adapter::changeRemoteWindowShareFrameResolution}};

template <class Frame, class... Key>
std::unique_ptr<IViewDevice> deviceOf(boost::shared_ptr<IRxDeridUzuviz> adapter,
                                      const AdapterOperations<Frame, Key...>& operations, const Key&... key) {
  return std::make_unique<AdapterDevice<Frame, Key...>>(std::move(adapter), operations, key...);
}

}  // namespace

LocalVideoView::LocalVideoView(const LocalViewKind& kind, boost::shared_ptr<IRxDeridUzuviz> adapter,
                               boost::shared_ptr<ImageProcessingManager> imageProcessingManager,
                               const std::string& participantId, const std::string& participantFullId,
                               const std::string& displayName, const rxcpp::observe_on_one_worker& coordination)
    : VideoView(kind.view, deviceOf(std::move(adapter), kind.device), std::move(imageProcessingManager), participantId,
                participantFullId, displayName, coordination) {}

RemoteVideoView::RemoteVideoView(const RemoteViewKind& kind, boost::shared_ptr<SharedSetting> sharedSetting,
                                 boost::shared_ptr<IRxDeridUzuviz> adapter,
                                 boost::shared_ptr<ImageProcessingManager> imageProcessingManager,
                                 const std::string& displayName, boost::shared_ptr<Participant> participant,
                                 const rxcpp::observe_on_one_worker& coordination)
    : VideoView(kind.view, deviceOf(std::move(adapter), kind.device, participant->key),
                std::move(imageProcessingManager), participant->key, participant->id, displayName, coordination,
                std::move(sharedSetting)),
      participant_(std::move(participant)) {}

RemoteCameraView::RemoteCameraView(boost::shared_ptr<SharedSetting> sharedSetting,
                                   boost::shared_ptr<IRxDeridUzuviz> adapter,
                                   boost::shared_ptr<ImageProcessingManager> imageProcessingManager,
                                   const std::string& displayName, boost::shared_ptr<Participant> participant,
                                   bool isMarked, const rxcpp::observe_on_one_worker& coordination)
    : RemoteVideoView(remoteCamera, std::move(sharedSetting), std::move(adapter), std::move(imageProcessingManager),
                      displayName, std::move(participant), coordination) {
  setMarked(isMarked);
}

bool RemoteCameraView::postRequest(bool isSelected) {
  rxRequest_.on_next(isSelected);
  return true;
}

RemoteWindowShareView::RemoteWindowShareView(boost::shared_ptr<IRxDeridUzuviz> adapter,
                                             boost::shared_ptr<ImageProcessingManager> imageProcessingManager,
                                             const std::string& displayName, boost::shared_ptr<Participant> participant,
                                             const rxcpp::observe_on_one_worker& coordination)
    : RemoteVideoView(remoteWindowShare, nullptr, std::move(adapter), std::move(imageProcessingManager), displayName,
                      std::move(participant), coordination) {}

}  // namespace ovra5::core::conference
