#include "src/videosubscriber/videowatchingmanager.h"

#include <algorithm>
#include <utility>

#include <boost/make_shared.hpp>

#include "base/log/log.h"
#include "ktlite/videosubscriber.h"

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

}  // namespace

VideoWatchingManager::VideoWatchingManager(const rxcpp::observe_on_one_worker& coordination,
                                           std::shared_ptr<Clock> clock)
    : m_context{coordination, std::move(clock)},
      m_occupant(boost::make_shared<OccupantWatchingManager>(m_context)),
      m_participantInfo(boost::make_shared<ParticipantInfoManager>(m_context)),
      m_localCamera(boost::make_shared<LocalCameraWatchingManager>(m_occupant, m_participantInfo, m_context)),
      m_remoteCamera(boost::make_shared<RemoteCameraWatchingManager>(m_occupant, m_participantInfo, true, m_context)),
      m_sharing(boost::make_shared<SharingWatchingManager>(m_occupant, m_participantInfo, m_context)),
      m_rxLayout(defaultLayout()) {}

bool VideoWatchingManager::start(const VideoSources& sources) {
  return m_lifecycle.start(bool(sources), VideoSources::kMissing, [&](const ManagerLifecycle::Run& run) {
    wire(run);
    if (m_occupant->start() && m_participantInfo->start(sources.adapter) && m_localCamera->start(sources) &&
        m_remoteCamera->start(sources) && m_sharing->start(sources)) {
      return true;
    }
    stopWatchers();
    return false;
  });
}

void VideoWatchingManager::unsubscribe() {
  m_lifecycle.unsubscribe([this] {
    m_localCamera->unsubscribe();
    m_remoteCamera->unsubscribe();
    m_sharing->unsubscribe();
    m_occupant->unsubscribe();
    m_participantInfo->unsubscribe();
  });
}

void VideoWatchingManager::stop() {
  m_lifecycle.stop([this] {
    stopWatchers();
    m_context.isInConference.on_next(false);
    m_context.selfDisplayName.on_next({});
    m_rxMaxRemoteCameraViewCountLimit.on_next(0);
    m_rxMaxRemoteCameraViewCount.on_next(0);
    m_rxLayout.on_next(defaultLayout());
    m_lastLayoutInputs = {};
  });
}

void VideoWatchingManager::stopWatchers() {
  m_localCamera->stop();
  m_remoteCamera->stop();
  m_sharing->stop();
  m_occupant->stop();
  m_participantInfo->stop();
}

void VideoWatchingManager::wire(const ManagerLifecycle::Run& run) {
  using Self = VideoWatchingManager;
  const auto& worker = m_context.coordination;
  const auto isInConference = m_context.isInConference.get_observable();
  const auto layout = m_rxLayout.get_observable();
  const auto localCameraView = m_localCamera->rxLocalCameraView();
  const auto sharingView = m_sharing->rxSharingView();

  pipeline(
      {"rxNeedsRemakingLayout::subscribe() :", run, {Need::Running, Need::InConference}},
      isInConference.combine_latest(worker, layout, m_rxLayoutArea.get_observable(),
                                    m_rxMaxRemoteCameraViewCount.get_observable().distinct_until_changed(),
                                    m_remoteCamera->rxRemoteCameraViews(), localCameraView,
                                    m_occupant->rxOccupantState(), sharingView,
                                    m_localCamera->rxFrameAspectRatio().distinct_until_changed()),
      weak_from_this(),
      [](Self& self, bool, const boost::shared_ptr<Layout>& layout, const KtLayoutRect_tag& area,
         std::uint32_t maxCount, const RemoteCameraWatchingManager::Views& remoteViews,
         const LocalCameraWatchingManager::View& localView, const OccupantState& occupant,
         const SharingWatchingManager::View& sharingView, const FrameAspectRatio& selfAspect) {
        const auto remoteCount = std::uint32_t(placedRemoteViewCount(occupant.kind, remoteViews.size()));
        const bool hasSharing = sharingView != nullptr, hasSelf = localView != nullptr;
        self.remakeLayoutIfNeeded({layout, remoteCount, maxCount + hasSelf, area, hasSharing, hasSelf}, selfAspect);
        layout->applyTo({remoteViews.begin(), remoteViews.end()}, sharingView, localView);
      });
  pipeline({"rxNeedsUpdatingMaxRemoteCameraViewCount::subscribe() :", run, {Need::InConference}},
           isInConference.combine_latest(
               worker, layout, m_rxMaxRemoteCameraViewCountLimit.get_observable().distinct_until_changed(),
               localCameraView.distinct_until_changed(), sharingView.distinct_until_changed()),
           weak_from_this(),
           [](Self& self, bool, const boost::shared_ptr<Layout>& layout, std::uint32_t limit,
              const LocalCameraWatchingManager::View& localView, const SharingWatchingManager::View& sharingView) {
             const std::uint32_t room =
                 layout->getPolicy()->maxRemoteCameraViewCount(localView != nullptr, sharingView != nullptr);
             self.m_rxMaxRemoteCameraViewCount.on_next(std::min(limit, room));
             self.m_remoteCamera->setMaxRemoteCameraViewCount(std::min(limit, room));
           });
  pipeline(
      {"rxNeedsUpdatingActiveSpeakerMode::subscribe() :", run, {Need::InConference}},
      isInConference.combine_latest(worker, layout, sharingView.distinct_until_changed()), weak_from_this(),
      [](Self& self, bool, const boost::shared_ptr<Layout>& layout, const SharingWatchingManager::View& sharingView) {
        self.m_remoteCamera->setActiveSpeakerMode(!sharingView && layout->getPolicy()->isActiveSpeakerMode());
      });

  // The watchers publish on the worker already.
  const auto announce = [](Self& self, const View& view) { self.m_rxViewToRender.on_next(view); };
  pipeline({nullptr, run}, m_localCamera->rxReadyLocalCameraView(), weak_from_this(), announce);
  pipeline({nullptr, run}, m_remoteCamera->rxRenderedRemoteCameraView(), weak_from_this(), announce);
  pipeline({nullptr, run}, m_sharing->rxReadySharingView(), weak_from_this(), [](Self& self, const View& view) {
    self.m_rxViewToRender.on_next(view);
    self.m_rxSharingViewToRender.on_next(view);
  });
}

void VideoWatchingManager::remakeLayoutIfNeeded(const LayoutInputs& inputs, const FrameAspectRatio& selfAspect) {
  const bool isReshaped = inputs.layout->setSelfAspectRatio(selfAspect.toRatio());
  if (!isReshaped && inputs == m_lastLayoutInputs) return;
  inputs.layout->remake(inputs.remoteViewCount, inputs.maxViewCount, inputs.area, inputs.hasSharingView,
                        inputs.hasLocalCameraView);
  m_lastLayoutInputs = inputs;
}

void VideoWatchingManager::changeLayout(const boost::shared_ptr<Layout>& layout) {
  if (layout) m_rxLayout.on_next(layout);
}

void VideoWatchingManager::changeOccupant(const View& view) {
  if (!m_context.isInConference.get_value()) return;
  KT_LOG(logLevel::Info, "changeOccupant : %s", view ? "not null" : "null");
  m_occupant->changeOccupant(boost::dynamic_pointer_cast<VideoView>(view));
}

void VideoWatchingManager::changeIsInConference(bool isInConference) {
  if (!isInConference) m_participantInfo->onConferenceOver();
  m_context.isInConference.on_next(isInConference);
}

}  // namespace ovra5::core::conference
