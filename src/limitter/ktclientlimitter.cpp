#include "src/limitter/ktclientlimitter.h"

#include <algorithm>
#include <optional>

#include <boost/weak_ptr.hpp>

#include "src/limitter/loadjudge.h"

namespace ovra5::core::conference::limitter {

namespace {

/// The position in the table, and what the receiver knows of it. Lives from one start to the stop.
class Steps {
 public:
  explicit Steps(const LimitterSetting& setting) : rows_(setting.limitterOptions), judge_(setting) {}

  void take(const IKtClientMonitor::MeasuredValues& sample, bool isEnabled, IKtClientLimitable& to) {
    const int last = static_cast<int>(rows_.size()) - 1;
    const int before =
        std::exchange(level_, std::clamp(level_ + judge_.judge(sample.time, sample.systemCpuUsage), 0, last));
    if (before != level_) {
      KT_LOG(logLevel::Info, "The processor load moves the limits from row %d to row %d", before, level_);
    }
    const auto& row = rows_[static_cast<std::size_t>(isEnabled ? level_ : 0)];
    const std::uint32_t limit = isEnabled && level_ > 0 ? limitedBy::Cpu : 0;
    tell(send_, {limit, row.maxSendBitRateKbps}, to, &IKtClientLimitable::limitSendBitRateKbps);
    tell(receive_, {limit, row.maxReceiveBitRateKbps}, to, &IKtClientLimitable::limitReceiveBitRateKbps);
    tell(frameRate_, {limit, row.maxLocalCameraFrameRate}, to, &IKtClientLimitable::limitLocalCameraFrameRate);
  }

 private:
  template <class Value>
  static void tell(std::optional<Value>& told, std::type_identity_t<Value> value, IKtClientLimitable& to,
                   void (IKtClientLimitable::*limit)(const Value&)) {
    if (told == value) return;
    told = value;
    (to.*limit)(value);
  }

  const std::vector<LimitterOption> rows_;
  LoadJudge judge_;
  int level_ = 0;
  std::optional<LimitedSendBitRateKbps> send_;
  std::optional<LimitedReceiveBitRateKbps> receive_;
  std::optional<LimitedFrameRate> frameRate_;
};

}  // namespace

KtClientLimitter::KtClientLimitter(LimitterSetting setting, rxcpp::observe_on_one_worker coordination)
    : setting_(std::move(setting)), coordination_(std::move(coordination)) {}

bool KtClientLimitter::start(boost::shared_ptr<IKtClientLimitable> limitable,
                             boost::shared_ptr<IKtClientMonitor> monitor) {
  return lifecycle_.start(limitable && monitor, "limitable and/or monitor is nullptr", [&](const auto& run) {
    // Whoever is limited owns this limiter.
    pipeline(
        {nullptr, run},
        isEnabled_.get_observable().distinct_until_changed().combine_latest(coordination_, monitor->rxMeasuredValues()),
        weak_from_this(),
        [steps = std::make_shared<Steps>(setting_), weak = boost::weak_ptr<IKtClientLimitable>(limitable)](
            KtClientLimitter&, bool isEnabled, const IKtClientMonitor::MeasuredValues& sample) {
          if (const auto to = weak.lock()) steps->take(sample, isEnabled, *to);
        });
    return true;
  });
}

}  // namespace ovra5::core::conference::limitter
