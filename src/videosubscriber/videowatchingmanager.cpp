#include "src/videosubscriber/videowatchingmanager.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include <boost/make_shared.hpp>

#include "base/log/log.h"
#include "ktlite/videosubscriber.h"
#include "src/videosubscriber/applicationcallqueue.h"

namespace ovra5::core::conference {
namespace {

boost::shared_ptr<videoLayout::Layout> defaultLayout() {
  return boost::make_shared<videoLayout::Layout>(IVideoSubscriber::ACTIVE_SPEAKER_LAYOUT_POLICY);
}

/// Beside an occupant no other view has a place.
std::size_t placedRemoteViewCount(OccupantKind occupant, std::size_t viewCount) {
  switch (occupant) {
    case OccupantKind::None:
      return viewCount;
    case OccupantKind::RemoteCamera:
      return std::min<std::size_t>(viewCount, 1);
    default:
      return 0;
  }
}

/// The self view's pictures are shrunk to its rectangle and rounded to whole pixels, which changes their ratio a
/// little. If that moved the rectangle, the two could go on changing each other with every picture.
bool isAnotherShape(const FrameAspectRatio& before, const FrameAspectRatio& now) {
  constexpr double kRoundingAtMost = 0.05;  // one pixel in twenty
  return std::abs(now.value - before.value) > kRoundingAtMost * before.value;
}

}  // namespace

VideoWatchingManager::VideoWatchingManager(const rxcpp::observe_on_one_worker& coordination,
                                           std::shared_ptr<Clock> clock)
    : context_{coordination, std::move(clock)},
      occupant_(boost::make_shared<OccupantWatchingManager>(context_)),
      participantInfo_(boost::make_shared<ParticipantInfoManager>(context_)),
      localCamera_(boost::make_shared<LocalCameraWatchingManager>(occupant_, participantInfo_, context_)),
      remoteCamera_(boost::make_shared<RemoteCameraWatchingManager>(
          occupant_, participantInfo_, defaultLayout()->getPolicy()->isActiveSpeakerMode(), context_)),
      sharing_(boost::make_shared<SharingWatchingManager>(occupant_, participantInfo_, context_)),
      rxLayout_(defaultLayout()) {}

bool VideoWatchingManager::start(const VideoSources& sources) {
  return lifecycle_.start(bool(sources), VideoSources::kMissing, [&](const ManagerLifecycle::Run& run) {
    layOutViews(run);
    limitRemoteCameraViews(run);
    announceViews(run);
    if (occupant_->start() && participantInfo_->start(sources.adapter) && localCamera_->start(sources) &&
        remoteCamera_->start(sources) && sharing_->start(sources)) {
      return true;
    }
    stopWatchers();
    return false;
  });
}

void VideoWatchingManager::unsubscribe() {
  lifecycle_.unsubscribe([this] {
    localCamera_->unsubscribe();
    remoteCamera_->unsubscribe();
    sharing_->unsubscribe();
    occupant_->unsubscribe();
    participantInfo_->unsubscribe();
  });
}

void VideoWatchingManager::stop() {
  lifecycle_.stop([this] {
    stopWatchers();
    hasLayoutArea_ = false;
    context_.isInConference.on_next(false);
    context_.selfDisplayName.on_next({});
    rxMaxRemoteCameraViewCountLimit_.on_next(0);
    rxMaxRemoteCameraViewCount_.on_next(0);
    rxLayout_.on_next(defaultLayout());
    lastLayoutInputs_ = {};
  });
}

void VideoWatchingManager::stopWatchers() {
  localCamera_->stop();
  remoteCamera_->stop();
  sharing_->stop();
  occupant_->stop();
  participantInfo_->stop();
}

// The next three pipelines ask the layout policy, which may be the application's and throw. Then nothing changes.

void VideoWatchingManager::layOutViews(const ManagerLifecycle::Run& run) {
  const auto inputs = context_.isInConference.get_observable().combine_latest(
      context_.coordination, rxLayout_.get_observable(), rxLayoutArea_.get_observable(),
      rxMaxRemoteCameraViewCount_.get_observable().distinct_until_changed(), remoteCamera_->rxRemoteCameraViews(),
      localCamera_->rxLocalCameraView(), occupant_->rxOccupantState(), sharing_->rxSharingView(),
      localCamera_->rxFrameAspectRatio().distinct_until_changed());
  const auto layOut = [](Self& self, bool, const boost::shared_ptr<Layout>& layout, const KtLayoutRect_tag& area,
                         std::uint32_t maxRemoteViewCount, const RemoteCameraWatchingManager::Views& remoteViews,
                         const LocalCameraWatchingManager::View& localView, const OccupantState& occupant,
                         const SharingWatchingManager::View& sharingView, const FrameAspectRatio& selfAspect) {
    const LayoutInputs wanted{
        .layout = layout,
        .remoteViewCount = std::uint32_t(placedRemoteViewCount(occupant.kind, remoteViews.size())),
        .maxViewCount = maxRemoteViewCount + (localView ? 1 : 0),
        .area = area,
        .hasSharingView = sharingView != nullptr,
        .hasLocalCameraView = localView != nullptr,
    };
    ApplicationCallQueue::tryTo([&] {
      self.remakeLayoutIfNeeded(wanted, selfAspect);
      layout->applyTo({remoteViews.begin(), remoteViews.end()}, sharingView, localView);
    });
  };
  pipeline({"rxNeedsRemakingLayout::subscribe() :", run, {Need::Running, Need::InConference}}, inputs, weak_from_this(),
           layOut);
}

void VideoWatchingManager::remakeLayoutIfNeeded(const LayoutInputs& inputs, const FrameAspectRatio& selfAspect) {
  if (inputs == lastLayoutInputs_ && !isAnotherShape(lastSelfAspect_, selfAspect)) return;
  lastLayoutInputs_ = {};  // after a failure the next change tries again
  inputs.layout->setSelfAspectRatio(selfAspect.toRatio());
  inputs.layout->remake(inputs.remoteViewCount, inputs.maxViewCount, inputs.area, inputs.hasSharingView,
                        inputs.hasLocalCameraView);
  lastLayoutInputs_ = inputs;
  lastSelfAspect_ = selfAspect;
}

/// Tells the remote camera watcher how many views have room, and whether the speaker comes first.
void VideoWatchingManager::limitRemoteCameraViews(const ManagerLifecycle::Run& run) {
  const auto& worker = context_.coordination;
  const auto isInConference = context_.isInConference.get_observable();
  const auto layout = rxLayout_.get_observable();
  const auto localView = localCamera_->rxLocalCameraView().distinct_until_changed();
  const auto sharingView = sharing_->rxSharingView().distinct_until_changed();
  const auto limit = rxMaxRemoteCameraViewCountLimit_.get_observable().distinct_until_changed();

  pipeline({"rxNeedsUpdatingMaxRemoteCameraViewCount::subscribe() :", run, {Need::InConference}},
           isInConference.combine_latest(worker, layout, limit, localView, sharingView), weak_from_this(),
           [](Self& self, bool, const boost::shared_ptr<Layout>& layout, std::uint32_t limit,
              const LocalCameraWatchingManager::View& localView, const SharingWatchingManager::View& sharingView) {
             ApplicationCallQueue::tryTo([&] {
               const std::uint32_t room =
                   layout->getPolicy()->maxRemoteCameraViewCount(localView != nullptr, sharingView != nullptr);
               const std::uint32_t count = std::min(limit, room);
               self.rxMaxRemoteCameraViewCount_.on_next(count);
               self.remoteCamera_->setMaxRemoteCameraViewCount(count);
             });
           });
  pipeline(
      {"rxNeedsUpdatingActiveSpeakerMode::subscribe() :", run, {Need::InConference}},
      isInConference.combine_latest(worker, layout, sharingView), weak_from_this(),
      [](Self& self, bool, const boost::shared_ptr<Layout>& layout, const SharingWatchingManager::View& sharingView) {
        ApplicationCallQueue::tryTo([&] {
          self.remoteCamera_->setActiveSpeakerMode(!sharingView && layout->getPolicy()->isActiveSpeakerMode());
        });
      });
}

void VideoWatchingManager::announceViews(const ManagerLifecycle::Run& run) {
  // The watchers publish on the worker already.
  const auto announce = [](Self& self, const View& view) { self.rxViewToRender_.on_next(view); };
  pipeline({nullptr, run}, localCamera_->rxReadyLocalCameraView(), weak_from_this(), announce);
  pipeline({nullptr, run}, remoteCamera_->rxRenderedRemoteCameraView(), weak_from_this(), announce);
  pipeline({nullptr, run}, sharing_->rxReadySharingView(), weak_from_this(), [](Self& self, const View& view) {
    self.rxViewToRender_.on_next(view);
    self.rxSharingViewToRender_.on_next(view);
  });
}

void VideoWatchingManager::changeLayoutArea(const KtLayoutRect_tag& area) {
  hasLayoutArea_ = lifecycle_.isRunning();
  rxLayoutArea_.on_next(area);
}

void VideoWatchingManager::changeLayout(const boost::shared_ptr<Layout>& layout) {
  if (layout) rxLayout_.on_next(layout);
}

void VideoWatchingManager::changeOccupant(const View& view) {
  if (!context_.isInConference.get_value()) return;
  KT_LOG(logLevel::Info, "changeOccupant : %s", view ? "not null" : "null");
  occupant_->changeOccupant(boost::dynamic_pointer_cast<VideoView>(view));
}

void VideoWatchingManager::changeIsInConference(bool isInConference) {
  if (!isInConference) participantInfo_->onConferenceOver();
  if (isInConference && !hasLayoutArea_)
    KT_LOG(logLevel::Warn, "No layout area has been set since the start, so no picture is shown");
  context_.isInConference.on_next(isInConference);
}

}  // namespace ovra5::core::conference
