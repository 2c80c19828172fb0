#include "src/videosubscriber/watching/occupantwatchingmanager.h"

#include "base/log/log.h"
#include "src/videosubscriber/watching/viewfollower.h"

namespace ovra5::core::conference {
namespace {

OccupantKind kindOf(const VideoView& view) {
  switch (view.getCategory()) {
    case IVideoView::Category::LocalCamera:
      return OccupantKind::LocalCamera;
    case IVideoView::Category::RemoteCamera:
      return OccupantKind::RemoteCamera;
    default:
      return OccupantKind::Sharing;
  }
}

}  // namespace

bool OccupantWatchingManager::start() {
  return lifecycle_.start([&](const ManagerLifecycle::Run& run) {
    const auto requests =
        context_.isInConference.get_observable().combine_latest(context_.coordination, rxRequest_.get_observable());
    pipeline({nullptr, run, {Need::Running, Need::InConference}}, requests, weak_from_this(),
             [](OccupantWatchingManager& self, bool, const View& view) { self.updateOccupant(view); });
    return true;
  });
}

void OccupantWatchingManager::stop() {
  lifecycle_.stop([this] { rxOccupantState_.on_next({}); });
}

void OccupantWatchingManager::changeOccupant(const View& view) {
  const Trace trace("OccupantWatchingManager::changeOccupant() :");
  if (view) {
    KT_LOG(logLevel::Info, "Occupant is %d, %d, \"%s\"", view->isRemote(), int(view->getType()),
           view->getDisplayName().c_str());
  } else {
    KT_LOG(logLevel::Info, "Occupant is null");
  }
  rxRequest_.on_next(view);
}

void OccupantWatchingManager::updateOccupant(const View& view) {
  const auto previous = rxOccupantState_.get_value().view;
  // A request is repeated when a meeting begins; its view may have ended with the last one.
  if (view == previous || (view && view->isDisposed())) return;

  occupantLifetime_.unsubscribe();
  if (previous) previous->setOccupant(false);
  if (!view) {
    rxOccupantState_.on_next({});
    return;
  }
  view->setOccupant(true);
  const ViewFollower follower(weak_from_this(), view, lifecycle_.run(), context_.coordination);
  occupantLifetime_ = follower.lifetime();
  follower.onceSet(view->observeDisposed(),
                   [](OccupantWatchingManager& self, const View&) { self.updateOccupant(nullptr); });
  rxOccupantState_.on_next({kindOf(*view), view});
}

}  // namespace ovra5::core::conference
