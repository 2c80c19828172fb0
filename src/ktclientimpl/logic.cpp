#include "src/ktclientimpl/logic.h"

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

using core::conference::IKtClientLimitable;
using core::conference::KtClientAdjustable;
using core::conference::RxDeridUzuviz;
using core::conference::StatisticsInfoMonitor;
namespace adjust = core::conference::adjust;
namespace limitter = core::conference::limitter;
namespace imageProcessing = core::conference::videoSubscriber::imageProcessing;

namespace {

constexpr unsigned kRemoteParticipants = 16;

/// Hands what the processor load imposes to the adjuster.
class Limits final : public IKtClientLimitable {
 public:
  explicit Limits(boost::shared_ptr<adjust::KtClientAdjuster> adjuster) : adjuster_(std::move(adjuster)) {}

  void limitLocalCameraResolution(const limitter::LimitedResolution& limit) override {
    KT_LOG(logLevel::Info, "local camera resolution was limited. width = %u, height = %u", limit.value.getWidth(),
           limit.value.getHeight());
    adjuster_->limitLocalCameraResolution(limit);
  }
  void limitLocalCameraFrameRate(const limitter::LimitedFrameRate& limit) override {
    KT_LOG(logLevel::Info, "local camera frame rate was limited. fps = %u", limit.value);
    adjuster_->limitLocalCameraFrameRate(limit);
  }
  void limitCameraViewCount(const limitter::LimitedViewCount& limit) override {
    KT_LOG(logLevel::Info, "camera view count was limited. count = %u", limit.value);
    adjuster_->limitCameraViewCount(limit);
  }
  void limitSendBitRateKbps(const limitter::LimitedSendBitRateKbps& limit) override {
    KT_LOG(logLevel::Info, "send bit rate kbps was limited. bitrate = %u", limit.value);
    adjuster_->limitSendBitRateKbps(limit);
  }
  void limitReceiveBitRateKbps(const limitter::LimitedReceiveBitRateKbps& limit) override {
    KT_LOG(logLevel::Info, "receive bit rate kbps was limited. bitrate = %u", limit.value);
    adjuster_->limitReceiveBitRateKbps(limit);
  }

 private:
  const boost::shared_ptr<adjust::KtClientAdjuster> adjuster_;
};

}  // namespace

bool Logic::start() {
  return lifecycle_.start([this](const ManagerLifecycle::Run& run) {
    Undo undo;
    const auto isStarted = [&](const char* name, bool isDone, std::function<void()> stop) {
      KT_LOG(isDone ? logLevel::Debug : logLevel::Error, "KtClientImpl::startLogic() : %s%s", name,
             isDone ? "" : " failed to start");
      if (isDone) undo.add(std::move(stop));
      return isDone;
    };
    const auto starts = [&](const char* name, const auto& part, auto&&... handles) {
      return isStarted(name, part->start(std::forward<decltype(handles)>(handles)...), [part] {
        if constexpr (requires { part->unsubscribe(); }) part->unsubscribe();
        part->stop();
      });
    };

    const auto& core = core_;
    const auto onAlarm = [to = core.sinks](KtAppStreamAlarm_teg alarm) {
      to->client.notify(&IClientEventSink::onAppStreamAlarm, alarm);
    };
    boost::shared_ptr<imageProcessing::IImageProcessingManager> images;
    const auto createImages = [&] {
      images = imageProcessing::createImageProcessingManager();
      return isStarted("image processing", images != nullptr, [images] {
        images->unsubscribe();
        images->stop();
      });
    };
    const auto adapter = boost::make_shared<RxDeridUzuviz>(core.coordination);
    const auto monitor = boost::make_shared<limitter::KtClientMonitor>();
    const auto limits = boost::make_shared<Limits>(core.adjuster);
    const auto limitter = limitter::KtClientLimitterFactory::createDefault();
    const auto statistics = boost::make_shared<StatisticsInfoMonitor>(adapter, core.adjuster, core.sinks->client.get(),
                                                                      core.coordination, core.clock);

    core_.sharing.follow(run, *adapter);  // before it starts, so that nothing is missed
    followAdapter(core_, run, *adapter);
    const bool isRunning =
        starts("alarm", core.alarm, onAlarm) && createImages() &&  //
        starts("video subscriber", core.views, adapter, images) &&
        starts("adjuster", core.adjuster, boost::make_shared<KtClientAdjustable<VideoSubscriber>>(adapter, core.views),
               core.alarm) &&
        starts("device configuration", core.devices, adapter) &&
        starts("local sharing selector", core.shares, adapter) &&
        starts("conferencing adapter", adapter, kRemoteParticipants) &&  //
        starts("monitor", monitor) &&                                    //
        starts("limitter", limitter, limits, monitor) &&
        isStarted("whiteboard for legacy devices", core.shares->createVirtualWindowShare(kLegacyWhiteboard, ""),
                  [shares = core.shares] { shares->destroyVirtualWindowShare(kLegacyWhiteboard); }) &&
        isStarted("statistics", statistics->startSubscription(), [statistics] {
          statistics->stopStatisticsInfo();
          statistics->stopSubscription();
        });
    if (!isRunning) return false;

    undo.add([limits] {});  // the limitter refers to it weakly
    {
      const std::lock_guard lock(mutex_);
      running_ = {adapter, statistics, limitter};
      std::swap(undo_, undo);
    }
    // What was chosen before there was anybody to tell.
    core_.media.updateVoiceProcessing();
    core_.quality.onLogicStarted();
    return true;
  });
}

void Logic::stop() {
  lifecycle_.stop([this] {
    Running gone;
    Undo undo;
    const std::lock_guard lock(mutex_);
    std::swap(running_, gone);
    std::swap(undo_, undo);
  });
}

}  // namespace ovra5
