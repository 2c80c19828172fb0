#include "src/videosubscriber/videowatchingmanager.h"

#include <algorithm>
#include <cmath>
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

/// The self view's pictures are shrunk to its rectangle and rounded to whole pixels, which changes their ratio a
/// little. If that moved the rectangle, the two could go on changing each other with every picture.
bool isAnotherShape(const FrameAspectRatio& before, const FrameAspectRatio& now) {
  constexpr double kRoundingAtMost = 0.05;  // one pixel in twenty
  return std::abs(now.value - before.value) > kRoundingAtMost * before.value;
}

}  // namespace

VideoWatchingManager::VideoWatchingManager(const rxcpp::observe_on_one_worker& coordination,
                                           std::shared_ptr<Clock> clock)
    : m_context{coordination, std::move(clock)},
      m_occupant(boost::make_shared<OccupantWatchingManager>(m_context)),
      m_participantInfo(boost::make_shared<ParticipantInfoManager>(m_context)),
      m_localCamera(boost::make_shared<LocalCameraWatchingManager>(m_occupant, m_participantInfo, m_context)),
      m_remoteCamera(boost::make_shared<RemoteCameraWatchingManager>(
          m_occupant, m_participantInfo, defaultLayout()->getPolicy()->isActiveSpeakerMode(), m_context)),
      m_sharing(boost::make_shared<SharingWatchingManager>(m_occupant, m_participantInfo, m_context)),
      m_rxLayout(defaultLayout()) {}

bool VideoWatchingManager::start(const VideoSources& sources) {
  return m_lifecycle.start(bool(sources), VideoSources::kMissing, [&](const ManagerLifecycle::Run& run) {
    layOutViews(run);
    limitRemoteCameraViews(run);
    announceViews(run);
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
    m_hasLayoutArea = false;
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

void VideoWatchingManager::layOutViews(const ManagerLifecycle::Run& run) {
  const auto inputs = m_context.isInConference.get_observable().combine_latest(
      m_context.coordination, m_rxLayout.get_observable(), m_rxLayoutArea.get_observable(),
      m_rxMaxRemoteCameraViewCount.get_observable().distinct_until_changed(), m_remoteCamera->rxRemoteCameraViews(),
      m_localCamera->rxLocalCameraView(), m_occupant->rxOccupantState(), m_sharing->rxSharingView(),
      m_localCamera->rxFrameAspectRatio().distinct_until_changed());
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
    self.remakeLayoutIfNeeded(wanted, selfAspect);
    layout->applyTo({remoteViews.begin(), remoteViews.end()}, sharingView, localView);
  };
  pipeline({"rxNeedsRemakingLayout::subscribe() :", run, {Need::Running, Need::InConference}}, inputs, weak_from_this(),
           layOut);
}

void VideoWatchingManager::remakeLayoutIfNeeded(const LayoutInputs& inputs, const FrameAspectRatio& selfAspect) {
  if (inputs == m_lastLayoutInputs && !isAnotherShape(m_lastSelfAspect, selfAspect)) return;
  inputs.layout->setSelfAspectRatio(selfAspect.toRatio());
  inputs.layout->remake(inputs.remoteViewCount, inputs.maxViewCount, inputs.area, inputs.hasSharingView,
                        inputs.hasLocalCameraView);
  m_lastLayoutInputs = inputs;
  m_lastSelfAspect = selfAspect;
}

/// Tells the remote camera watcher how many views have room, and whether the speaker comes first.
void VideoWatchingManager::limitRemoteCameraViews(const ManagerLifecycle::Run& run) {
  const auto& worker = m_context.coordination;
  const auto isInConference = m_context.isInConference.get_observable();
  const auto layout = m_rxLayout.get_observable();
  const auto localView = m_localCamera->rxLocalCameraView().distinct_until_changed();
  const auto sharingView = m_sharing->rxSharingView().distinct_until_changed();
  const auto limit = m_rxMaxRemoteCameraViewCountLimit.get_observable().distinct_until_changed();

  pipeline({"rxNeedsUpdatingMaxRemoteCameraViewCount::subscribe() :", run, {Need::InConference}},
           isInConference.combine_latest(worker, layout, limit, localView, sharingView), weak_from_this(),
           [](Self& self, bool, const boost::shared_ptr<Layout>& layout, std::uint32_t limit,
              const LocalCameraWatchingManager::View& localView, const SharingWatchingManager::View& sharingView) {
             const std::uint32_t room =
                 layout->getPolicy()->maxRemoteCameraViewCount(localView != nullptr, sharingView != nullptr);
             const std::uint32_t count = std::min(limit, room);
             self.m_rxMaxRemoteCameraViewCount.on_next(count);
             self.m_remoteCamera->setMaxRemoteCameraViewCount(count);
           });
  pipeline(
      {"rxNeedsUpdatingActiveSpeakerMode::subscribe() :", run, {Need::InConference}},
      isInConference.combine_latest(worker, layout, sharingView), weak_from_this(),
      [](Self& self, bool, const boost::shared_ptr<Layout>& layout, const SharingWatchingManager::View& sharingView) {
        self.m_remoteCamera->setActiveSpeakerMode(!sharingView && layout->getPolicy()->isActiveSpeakerMode());
      });
}

void VideoWatchingManager::announceViews(const ManagerLifecycle::Run& run) {
  // The watchers publish on the worker already.
  const auto announce = [](Self& self, const View& view) { self.m_rxViewToRender.on_next(view); };
  pipeline({nullptr, run}, m_localCamera->rxReadyLocalCameraView(), weak_from_this(), announce);
  pipeline({nullptr, run}, m_remoteCamera->rxRenderedRemoteCameraView(), weak_from_this(), announce);
  pipeline({nullptr, run}, m_sharing->rxReadySharingView(), weak_from_this(), [](Self& self, const View& view) {
    self.m_rxViewToRender.on_next(view);
    self.m_rxSharingViewToRender.on_next(view);
  });
}

void VideoWatchingManager::changeLayoutArea(const KtLayoutRect_tag& area) {
  m_hasLayoutArea = m_lifecycle.isRunning();
  m_rxLayoutArea.on_next(area);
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
  if (isInConference && !m_hasLayoutArea)
    KT_LOG(logLevel::Warn, "No layout area has been set since the start, so no picture is shown");
  m_context.isInConference.on_next(isInConference);
}

}  // namespace ovra5::core::conference
