/*
 * Turns samples of the processor load into limits for the media. Each sample goes through `step`,
 * where the judge decides whether to move along the table of rows. The row reached, or row 0 while
 * limiting is off, goes to a Receiver, which passes on just the values that changed. The level and
 * the judge are shared between `start` and the sample handler, so both are touched only under the
 * mutex.
 */
#include "src/limitter/ktclientlimitter.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace ovra5::core::conference::limitter {

namespace {

/// Tells the limits of a row, each only when it differs from what was told last.
class Receiver {
 public:
  explicit Receiver(boost::shared_ptr<IKtClientLimitable> limitable) : limitable_(std::move(limitable)) {}

  void tell(const LimitterOption& row, std::uint32_t isLimited) {
    // The frame rate first: applied alone after the bit rates, it would clear the alarm that they have raised.
    if (changes(frameRate_, isLimited, row.maxLocalCameraFrameRate)) limitable_->limitLocalCameraFrameRate(*frameRate_);
    if (changes(send_, isLimited, row.maxSendBitRateKbps)) limitable_->limitSendBitRateKbps(*send_);
    if (changes(receive_, isLimited, row.maxReceiveBitRateKbps)) limitable_->limitReceiveBitRateKbps(*receive_);
  }

 private:
  // Stores the new limit and compares it with the previous one. `told` is empty at first, which
  // differs from any limit, so the first sample tells everything. Going from the built-in row 1
  // (4250, 4250, 20) to row 2 (4000, 4000, 20) tells both bit rates but not the frame rate.
  template <class Limit>
  static bool changes(std::optional<Limit>& told, std::uint32_t isLimited, std::uint32_t value) {
    const Limit limit(isLimited, value);
    return std::exchange(told, limit) != limit;
  }

  const boost::shared_ptr<IKtClientLimitable> limitable_;
  std::optional<LimitedSendBitRateKbps> send_;
  std::optional<LimitedReceiveBitRateKbps> receive_;
  std::optional<LimitedFrameRate> frameRate_;
};

}  // namespace

KtClientLimitter2Jx::KtClientLimitter2Jx(const LimitterSetting& setting, rxcpp::observe_on_one_worker coordination)
    : rows_(setting.limitterOptions), coordination_(std::move(coordination)), judge_(setting) {}

bool KtClientLimitter2Jx::start(boost::shared_ptr<IKtClientLimitable> limitable,
                                boost::shared_ptr<IKtClientMonitor> monitor) {
  return lifecycle_.start(limitable && monitor, "limitable and/or monitor is nullptr", [&](const auto& run) {
    // Comes before the subscription, so that a restart begins at row 0 and not where the last run
    // ended.
    reset();
    const auto switches = isEnabled_.get_observable().distinct_until_changed();
    // Nothing is told before the first sample. After that a change of the switch also runs the
    // handler, with the latest sample, so it takes effect without waiting for the next one. The
    // weak pointer keeps the subscription from owning the limiter, and the new Receiver makes each
    // run tell all limits afresh.
    pipeline({nullptr, run}, switches.combine_latest(coordination_, monitor->rxMeasuredValues()), weak_from_this(),
             [receiver = std::make_shared<Receiver>(limitable)](KtClientLimitter2Jx& self, bool isEnabled,
                                                                const IKtClientMonitor::MeasuredValues& sample) {
               // Runs even while limiting is off, so switching it on applies the row that the load
               // has led to by then.
               const int level = self.step(sample);
               if (isEnabled && level > 0) {
                 receiver->tell(self.rows_[static_cast<std::size_t>(level)], limitedBy::Cpu);
               } else {
                 receiver->tell(self.rows_.front(), 0);
               }
             });
    return true;
  });
}

void KtClientLimitter2Jx::reset() {
  const std::lock_guard held(mutex_);
  level_ = 0;
  judge_.reset();
}

int KtClientLimitter2Jx::step(const IKtClientMonitor::MeasuredValues& sample) {
  const std::lock_guard held(mutex_);
  const int last = static_cast<int>(rows_.size()) - 1;
  // Needs at least one row, since std::clamp is undefined when `last` is -1. With the 18 built-in
  // rows `last` is 17: a step up from 17 stays at 17, and a step down from 0 stays at 0.
  const int next = std::clamp(level_ + judge_.judge(sample.time, sample.systemCpuUsage), 0, last);
  if (next != level_) KT_LOG(logLevel::Info, "The processor load moves the limits from row %d to row %d", level_, next);
  level_ = next;
  return next;
}

}  // namespace ovra5::core::conference::limitter
