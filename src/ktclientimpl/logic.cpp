#include "src/ktclientimpl/logic.h"

#include <functional>
#include <span>
#include <utility>

#include <boost/make_shared.hpp>

#include "src/adjust/ktclientadjustable.h"
#include "src/adjust/ktclientadjuster.h"
#include "src/alarm/ktclientalarm.h"
#include "src/darod/rxderiduzuviz.h"
#include "src/deviceconfigurationimpl/deviceconfigurationimpl.h"
#include "src/ktclientimpl/adapterevents.h"
#include "src/ktclientimpl/clientcore.h"
#include "src/limitter/ktclientlimitterfactory.h"
#include "src/localsharingselector/localsharingselector.h"
#include "src/statistics/statisticsinfomonitor.h"
#include "src/videosubscriber/imageprocessing/iimageprocessingmanager.h"
#include "src/videosubscriber/videosubscriber.h"

namespace ovra5 {

using core::conference::KtClientAdjustable;
using core::conference::RxDeridUzuviz;
using core::conference::StatisticsInfoMonitor;
using core::conference::limitter::IKtClientLimitter;
using core::conference::limitter::KtClientMonitor;
namespace limitter = core::conference::limitter;
namespace imageProcessing = core::conference::videoSubscriber::imageProcessing;

namespace {

constexpr unsigned kRemoteParticipants = 16;

struct StartStep {
  const char* announcement = nullptr;  ///< for the log
  std::function<bool()> start;
  const char* failure = nullptr;  ///< for the log
  std::function<void()> undo{};
};

bool tryToStart(const StartStep& step) try {
  if (step.announcement) KT_LOG(logLevel::Debug, "%s", step.announcement);
  return step.start();
} catch (const std::exception& error) {
  KT_LOG(logLevel::Error, "%s", error.what());
  return false;
}

/// When a step fails, those before it are undone backwards.
bool startInOrder(std::span<const StartStep> steps) {
  for (auto step = steps.begin(); step != steps.end(); ++step) {
    if (tryToStart(*step)) continue;
    if (step->failure) KT_LOG(logLevel::Error, "%s", step->failure);
    while (step != steps.begin()) {
      --step;
      if (step->undo) step->undo();
    }
    return false;
  }
  return true;
}

template <class Component>
void unsubscribeAndStop(Component& component) {
  component.unsubscribe();
  component.stop();
}

}  // namespace

struct Logic::Components {
  boost::shared_ptr<imageProcessing::IImageProcessingManager> images;
  boost::shared_ptr<RxDeridUzuviz> adapter;
  boost::shared_ptr<KtClientMonitor> monitor;
  boost::shared_ptr<IKtClientLimitter> limitter;
  boost::shared_ptr<StatisticsInfoMonitor> statistics;
};

bool Logic::start() {
  KT_LOG(logLevel::Info, "KtClientImpl::startLogic().\n");
  bool wasStopped = false;
  const bool isStarted = lifecycle_.start([&](const ManagerLifecycle::Run& run) {
    wasStopped = true;
    // The first events reach the application before the start is done. A stop that they cause waits for this pass.
    const auto pass = run.gate->enter();
    const auto made = std::make_shared<Components>();
    if (!pass) return false;
    {
      const std::lock_guard lock(mutex_);
      starting_ = made;
    }
    if (!startComponents(run, *made)) return false;
    if (!publish(made)) {
      stopComponents(*made);
      return false;
    }
    // Apply what was chosen before the components existed.
    core_.media.onLogicStarted();
    core_.quality.onLogicStarted();
    return true;
  });
  if (!wasStopped) KT_LOG(logLevel::Error, "Already locic started");
  if (isStarted) KT_LOG(logLevel::Info, "KtClientImpl::startLogic() succeeded");
  return isStarted;
}

bool Logic::startComponents(const ManagerLifecycle::Run& run, Components& made) {
  auto& core = core_;
  made.adapter = boost::make_shared<RxDeridUzuviz>(core.coordination);
  made.monitor = boost::make_shared<KtClientMonitor>();
  made.limitter = limitter::KtClientLimitterFactory::createDefault();
  made.statistics = boost::make_shared<StatisticsInfoMonitor>(made.adapter, core.adjuster, core.sinks->callTracker,
                                                              core.sinks->client.get(), core.coordination, core.clock);
  const auto adjustable = boost::make_shared<KtClientAdjustable<VideoSubscriber>>(made.adapter, core.views);
  const auto onAlarm = [sinks = core.sinks](KtAppStreamAlarm_teg alarm) {
    sinks->client.notify(&IClientEventSink::onAppStreamAlarm, alarm);
  };

  // clang-format off
  const StartStep steps[] = {
      {.announcement = "KtClientImpl::startLogic() ktClientAlarm->start",
       .start = [&] { return core.alarm->start(onAlarm); },
       .failure = "Failed to start alarm",
       .undo = [&] { core.alarm->stop(); }},
      {.start = [&] {
         made.images = imageProcessing::createImageProcessingManager();
         return made.images != nullptr;
       },
       .failure = "Failed to start image processing management",
       .undo = [&] { unsubscribeAndStop(*made.images); }},
      {.announcement = "KtClientImpl::startLogic() videoSubscriber->start()",
       .start = [&] { return core.views->start(made.adapter, made.images); },
       .failure = "Failed to start video subscirber.",
       .undo = [&] {
         KT_LOG(logLevel::Error, "KtClientImpl::startLogic() failed");
         unsubscribeAndStop(*core.views);
       }},
      {.announcement = "KtClientImpl::startLogic() createa a adjuster",
       .start = [&] { return core.adjuster->start(adjustable, core.alarm); },
       .failure = "Failed to start adjuster.",
       .undo = [&] { core.adjuster->stop(); }},
      {.announcement = "KtClientImpl::startLogic() devConf->start()",
       .start = [&] { return core.devices->start(made.adapter); },
       .failure = "Failed to start device configulation",
       .undo = [&] { unsubscribeAndStop(*core.devices); }},
      {.announcement = "KtClientImpl::startLogic() localSharingSelector->start()",
       .start = [&] { return core.sharingSelector->start(made.adapter); },
       .failure = "Failed to start local sharing selector.",
       .undo = [&] { unsubscribeAndStop(*core.sharingSelector); }},

      // Before the adapter starts, so that nothing is missed. The subscriptions end with the run. Those to the media
      // connection are made by each join for itself.
      {.announcement = "KtClientImpl::startLogic() setupDarodSharingCallback",
       .start = [&] {
         core.sharing.follow(run, *made.adapter);
         return true;
       }},
      {.announcement = "KtClientImpl::startLogic() setupAsyncErrorCallback",
       .start = [&] {
         followAdapter(core, run, *made.adapter);
         made.adapter->rxPlaybackDevice().subscribe(
             run.lifetime, [speaker = core.speaker](const auto& device) { speaker.on_next(device); });
         return true;
       }},

      {.announcement = "KtClientImpl::startLogic() rxDeridUzuvizPtr->start",
       .start = [&] { return made.adapter->start(kRemoteParticipants); },
       .failure = "Failed to start rx darod client.",
       .undo = [&] { made.adapter->stop(); }},
      {.announcement = "KtClientImpl::startLogic() ktClientMonitor->start",
       .start = [&] { return made.monitor->start(); },
       .failure = "Failed to start monitor.",
       .undo = [&] { made.monitor->stop(); }},
      {.announcement = "KtClientImpl::startLogic() ktClientLimitter->start",
       .start = [&] { return made.limitter->start(core.adjuster, made.monitor); },
       .failure = "Failed to start limitter.",
       .undo = [&] { made.limitter->stop(); }},
      {.announcement = "KtClientImpl::startLogic() localSharingSelector->createVirtualWindowShare",
       .start = [&] { return core.sharingSelector->createVirtualWindowShare(kLegacyWhiteboard, ""); },
       .failure = "Failed to create virtual window share of whiteboard for legacy device.",
       .undo = [&] { core.sharingSelector->destroyVirtualWindowShare(kLegacyWhiteboard); }},
      {.announcement = "KtClientImpl::startLogic() statInfoMonitor->startSubscription()",
       .start = [&] { return made.statistics->startSubscription(); },
       .failure = "Failed to start statistics informaiton"},
  };
  // clang-format on
  return startInOrder(steps);
}

bool Logic::publish(const std::shared_ptr<const Components>& made) {
  const std::lock_guard lock(mutex_);
  if (starting_.lock() != made) return false;
  running_ = made;
  return true;
}

void Logic::stop() {
  lifecycle_.stop([this] {
    std::unique_lock lock(mutex_);
    starting_.reset();
    const auto made = std::exchange(running_, nullptr);
    lock.unlock();
    if (made) stopComponents(*made);
    core_.sharing.onLogicStopped();  // in here, so that a second stop waits for what the application is told
  });
  if (!core_.sinks->callTracker->isInside()) lifecycle_.awaitStop();
}

/// Not the reverse of the start: components that command the adapter end first, then those that listen to it, so that
/// the application isn't told of the removal of every device.
void Logic::stopComponents(const Components& made) {
  made.statistics->stopStatisticsInfo();
  made.statistics->stopSubscription();

  KT_LOG(logLevel::Debug, "KtClientImpl::stopLogic() : stopping darod client Enter");
  core_.adjuster->stop();
  core_.sharingSelector->destroyVirtualWindowShare(kLegacyWhiteboard);
  made.monitor->stop();
  made.limitter->stop();

  core_.views->unsubscribe();
  core_.devices->unsubscribe();
  core_.sharingSelector->unsubscribe();
  made.images->unsubscribe();

  made.adapter->stop();
  core_.views->stop();
  core_.devices->stop();
  core_.sharingSelector->stop();
  made.images->stop();
  core_.alarm->stop();
  KT_LOG(logLevel::Debug, "KtClientImpl::stopLogic() : stopping darod client Exit");
}

boost::shared_ptr<RxDeridUzuviz> Logic::adapter() const {
  const std::lock_guard lock(mutex_);
  return running_ ? running_->adapter : nullptr;
}

boost::shared_ptr<StatisticsInfoMonitor> Logic::statistics() const {
  const std::lock_guard lock(mutex_);
  return running_ ? running_->statistics : nullptr;
}

boost::shared_ptr<IKtClientLimitter> Logic::limitter() const {
  const std::lock_guard lock(mutex_);
  return running_ ? running_->limitter : nullptr;
}

}  // namespace ovra5
