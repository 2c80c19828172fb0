#include "src/adjust/ktclientadjuster.h"

#include <optional>
#include <utility>

#include "src/adjust/adjusterlog.h"
#include "src/limitter/settingsfile.h"

namespace ovra5::core::conference::adjust {

using limitter::limitedBy::Cpu;
using limitter::limitedBy::ReceiveBitRate;

/// One run: the latest inputs, and what was applied of them. All results are applied by one worker, one after another.
class KtClientAdjuster::Adjustment : public std::enable_shared_from_this<Adjustment> {
 public:
  Adjustment(ManagerLifecycle::Run run, const KtClientAdjuster& owner,
             boost::shared_ptr<IKtClientAdjustable> adjustable, boost::shared_ptr<IKtClientAlarmable> alarmable)
      : run_(std::move(run)),
        worker_(owner.coordination_.create_worker()),
        setting_(owner.setting_),
        information_(owner.information_),
        adjustable_(std::move(adjustable)),
        alarmable_(std::move(alarmable)) {}

  void begin() {
    follow(adjustable_->rxLocalCameraViewCount(), &AdjusterInputs::localCameraViewCount);
    follow(adjustable_->rxRemoteCameraCount(), &AdjusterInputs::remoteCameraCount);
    follow(adjustable_->rxSharingViewCount(), &AdjusterInputs::sharingViewCount);
    schedule();
  }

  void change(const std::function<void(AdjusterInputs&)>& edit) {
    {
      const std::lock_guard held(mutex_);
      edit(inputs_);
      if (std::exchange(isScheduled_, true)) return;
    }
    schedule();
  }

 private:
  /// The alarms compare the allowed views with the number of remote cameras, so a change of that number counts too.
  struct Views {
    MaxViewCounts counts;
    std::uint32_t remoteCameraCount;
    bool operator==(const Views&) const = default;
  };

  void follow(const rxcpp::observable<std::uint32_t>& stream, std::uint32_t AdjusterInputs::*input) {
    stream.subscribe(run_.lifetime, [weak = weak_from_this(), input](std::uint32_t count) {
      if (const auto self = weak.lock()) self->change([&](AdjusterInputs& inputs) { inputs.*input = count; });
    });
  }

  void schedule() {
    worker_.schedule([weak = weak_from_this()] {
      if (const auto self = weak.lock()) self->recompute();
    });
  }

  AdjusterInputs takeInputs() {
    const std::lock_guard held(mutex_);
    isScheduled_ = false;
    return inputs_;
  }

  /// Applies what has changed, each value after its alarm. Camera resolution and both bit rates share one alarm, so the
  /// last of them decides.
  void recompute() {
    if (!run_.lifetime.is_subscribed()) return;
    const AdjusterInputs inputs = takeInputs();
    const Adjusted next = adjustedFor(inputs, setting_);

    if (cameraQuality_ != next.localCameraVideoQuality) {
      logCameraQuality(inputs, next);
      output("rxAdjustedLocalCameraVideoQuality()::subscribe()", cameraQuality_, next.localCameraVideoQuality);
    }
    if (sendBitRate_ != next.maxSendBitRateKbps) {
      logSendBitRate(inputs, next);
      output("rxAdjustedMaxSendBitRateKbps()::subscribe()", sendBitRate_, next.maxSendBitRateKbps);
    }
    if (receiveBitRate_ != next.maxReceiveBitRateKbps) {
      logReceiveBitRate(inputs, next);
      output("rxAdjustedMaxReceiveBitRateKbps()::subscribe()", receiveBitRate_, next.maxReceiveBitRateKbps);
    }
    if (const Views views{next.maxViewCounts, inputs.remoteCameraCount}; views_ != views) {
      logViewCounts(inputs, next);
      output("rxAdjustedMaxCameraViewCount()::subscribe()", views_, views);
    }
    if (const auto information = internalInformation(inputs, next); published_ != information) {
      output("rxInternalInformation()::subscribe()", published_, information);
    }
  }

  /// A value that was refused doesn't count as applied, so the next input applies it again: the conferencing adapter
  /// starts later than the adjuster and may miss the first values.
  template <class Value>
  void output(const char* name, std::optional<Value>& applied, const Value& value) {
    const Trace trace(name);
    const auto pass = run_.gate->enter();
    if (!pass) {
      trace.log(logLevel::Error, "Not running");
      return;
    }
    applied.reset();
    if (apply(value)) applied = value;
  }

  bool apply(const limitter::LimitedVideoQuality& quality) {
    const auto& resolution = quality.resolution.value;
    alarmable_->alarmTxDownsamplingResolutionCpu(quality.resolution.isLimited & Cpu);
    alarmable_->alarmTxRecudedFpsCpu(quality.frameRate.isLimited & Cpu);
    return adjustable_->changeLocalCameraVideoQuality(resolution.getWidth(), resolution.getHeight(),
                                                      quality.frameRate.value);
  }

  bool apply(const limitter::LimitedSendBitRateKbps& rate) {
    alarmable_->alarmTxDownsamplingResolutionCpu(rate.isLimited & Cpu);
    return adjustable_->changeMaxSendBitRateKbps(rate.value);
  }

  bool apply(const limitter::LimitedReceiveBitRateKbps& rate) {
    alarmable_->alarmTxDownsamplingResolutionCpu(rate.isLimited & Cpu);
    return adjustable_->changeMaxReceiveBitRateKbps(rate.value);
  }

  bool apply(const Views& views) {
    const auto& allowed = views.counts.maxRemoteCameraViewCount;
    const bool isReduced = allowed.value < views.remoteCameraCount;
    alarmable_->alarmRxSourcesReducedCPU(isReduced && (allowed.isLimited & Cpu));
    alarmable_->alarmRxSourcesReducedBandWidth(isReduced && (allowed.isLimited & ReceiveBitRate));
    adjustable_->changeMaxRemoteCameraViewCount(allowed.value);
    return true;
  }

  bool apply(const InternalInformation& information) {
    information_.on_next(information);
    return true;
  }

  const ManagerLifecycle::Run run_;
  const rxcpp::schedulers::worker worker_;
  const AdjusterSetting setting_;
  const rxcpp::subjects::behavior<InternalInformation> information_;
  const boost::shared_ptr<IKtClientAdjustable> adjustable_;
  const boost::shared_ptr<IKtClientAlarmable> alarmable_;

  std::mutex mutex_;
  AdjusterInputs inputs_;
  bool isScheduled_ = true;  // nothing is applied before all inputs are there

  // What is in force; only the worker uses these.
  std::optional<limitter::LimitedVideoQuality> cameraQuality_;
  std::optional<limitter::LimitedSendBitRateKbps> sendBitRate_;
  std::optional<limitter::LimitedReceiveBitRateKbps> receiveBitRate_;
  std::optional<Views> views_;
  std::optional<InternalInformation> published_;
};

KtClientAdjuster::KtClientAdjuster(rxcpp::observe_on_one_worker coordination)
    : KtClientAdjuster(std::move(coordination),
                       readAdjusterSetting(besideProgram("libdovan-conference-adjuster.json"))) {}

KtClientAdjuster::KtClientAdjuster(rxcpp::observe_on_one_worker coordination, const AdjusterSetting& setting)
    : coordination_(std::move(coordination)), setting_(setting) {
  KT_LOG(logLevel::Info, "Adjuster Audio Only Band Width : %u", setting_.audioOnlyBandWidth);
  KT_LOG(logLevel::Info, "Adjuster Remote Participant Band Wdith : %u", setting_.remoteParticipantBandWidth);
}

KtClientAdjuster::~KtClientAdjuster() = default;

bool KtClientAdjuster::start(boost::shared_ptr<IKtClientAdjustable> adjustable,
                             boost::shared_ptr<IKtClientAlarmable> alarmable) {
  return lifecycle_.start(adjustable && alarmable, "adjustable and/or alarmable is nullptr", [&](const auto& run) {
    const auto adjustment = std::make_shared<Adjustment>(run, *this, adjustable, alarmable);
    {
      const std::lock_guard held(mutex_);
      adjustment_ = adjustment;
    }
    adjustment->begin();
    return true;
  });
}

void KtClientAdjuster::stop() {
  lifecycle_.stop([&] {
    std::shared_ptr<Adjustment> ended;
    const std::lock_guard held(mutex_);
    ended.swap(adjustment_);
  });
}

void KtClientAdjuster::change(const std::function<void(AdjusterInputs&)>& edit) {
  std::shared_ptr<Adjustment> adjustment;
  {
    const std::lock_guard held(mutex_);
    adjustment = adjustment_;
  }
  if (adjustment) adjustment->change(edit);
}

// ---- what the processor load imposes

void KtClientAdjuster::limitLocalCameraResolution(const limitter::LimitedResolution& limit) {
  KT_LOG(logLevel::Info, "local camera resolution was limited. width = %u, height = %u", limit.value.getWidth(),
         limit.value.getHeight());
  set(&AdjusterInputs::limitedLocalCameraResolution, limit);
}
void KtClientAdjuster::limitLocalCameraFrameRate(const limitter::LimitedFrameRate& limit) {
  KT_LOG(logLevel::Info, "local camera frame rate was limited. fps = %u", limit.value);
  set(&AdjusterInputs::limitedLocalCameraFrameRate, limit);
}
void KtClientAdjuster::limitCameraViewCount(const limitter::LimitedViewCount& limit) {
  KT_LOG(logLevel::Info, "remote camera view count was limited. fps = %u", limit.value);
  set(&AdjusterInputs::limitedCameraViewCount, limit);
}
void KtClientAdjuster::limitSendBitRateKbps(const limitter::LimitedSendBitRateKbps& limit) {
  KT_LOG(logLevel::Info, "send bit rate kbps was limited. bitrate = %u", limit.value);
  set(&AdjusterInputs::limitedSendBitRateKbps, limit);
}
void KtClientAdjuster::limitReceiveBitRateKbps(const limitter::LimitedReceiveBitRateKbps& limit) {
  KT_LOG(logLevel::Info, "receive bit rate kbps was limited. bitrate = %u", limit.value);
  set(&AdjusterInputs::limitedReceiveBitRateKbps, limit);
}

}  // namespace ovra5::core::conference::adjust
