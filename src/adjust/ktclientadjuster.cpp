#include "src/adjust/ktclientadjuster.h"

#include <optional>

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

  void recompute() {
    const auto pass = run_.gate->enter();
    if (!pass) return;
    const AdjusterInputs inputs = takeInputs();
    const Adjusted next = adjustedFor(inputs, setting_);
    const auto last = std::exchange(applied_, next);
    const auto differs = [&](auto Adjusted::*value) { return !last || !((*last).*value == next.*value); };

    if (differs(&Adjusted::localCameraVideoQuality)) apply(next.localCameraVideoQuality);
    if (differs(&Adjusted::maxSendBitRateKbps)) apply(next.maxSendBitRateKbps);
    if (differs(&Adjusted::maxReceiveBitRateKbps)) apply(next.maxReceiveBitRateKbps);
    // Whether views are missing depends on the cameras there are, so these count too.
    if (std::exchange(remoteCameraCount_, inputs.remoteCameraCount) != inputs.remoteCameraCount ||
        differs(&Adjusted::maxViewCounts)) {
      apply(next.maxViewCounts, inputs.remoteCameraCount);
    }
    const auto information = internalInformation(inputs, next);
    if (std::exchange(published_, information) != information) information_.on_next(information);
  }

  // The reason is told before the value is applied. Three values share the first alarm; the last one wins.

  void apply(const limitter::LimitedVideoQuality& quality) {
    std::uint32_t width = 0, height = 0;
    quality.resolution.value.get(width, height);
    const std::uint32_t frameRate = quality.frameRate.value;
    KT_LOG(logLevel::Info, "local camera video quality adjusted setting : width = %u, height = %u, fps = %u", width,
           height, frameRate);
    alarmable_->alarmTxDownsamplingResolutionCpu(quality.resolution.isLimited & Cpu);
    alarmable_->alarmTxRecudedFpsCpu(quality.frameRate.isLimited & Cpu);
    adjustable_->changeLocalCameraVideoQuality(width, height, frameRate);
  }

  void apply(const limitter::LimitedSendBitRateKbps& rate) {
    KT_LOG(logLevel::Info, "max send bit rate kbps selected setting : kbps = %u", rate.value);
    alarmable_->alarmTxDownsamplingResolutionCpu(rate.isLimited & Cpu);
    adjustable_->changeMaxSendBitRateKbps(rate.value);
  }

  void apply(const limitter::LimitedReceiveBitRateKbps& rate) {
    KT_LOG(logLevel::Info, "max receive bit rate kbps selected setting : kbps = %u", rate.value);
    alarmable_->alarmTxDownsamplingResolutionCpu(rate.isLimited & Cpu);
    adjustable_->changeMaxReceiveBitRateKbps(rate.value);
  }

  void apply(const MaxViewCounts& counts, std::uint32_t remoteCameraCount) {
    const auto& remote = counts.maxRemoteCameraViewCount;
    KT_LOG(logLevel::Info, "max remote view count adjusted setting : count = %u of %u", remote.value,
           remoteCameraCount);
    const bool isReduced = remote.value < remoteCameraCount;
    alarmable_->alarmRxSourcesReducedCPU(isReduced && (remote.isLimited & Cpu));
    alarmable_->alarmRxSourcesReducedBandWidth(isReduced && (remote.isLimited & ReceiveBitRate));
    adjustable_->changeMaxRemoteCameraViewCount(remote.value);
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

  // of the worker
  std::optional<Adjusted> applied_;
  std::uint32_t remoteCameraCount_ = 0;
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

}  // namespace ovra5::core::conference::adjust
