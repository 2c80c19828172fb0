// Decides which camera quality, bit rates and number of views the engine applies.
#pragma once

#include <functional>
#include <memory>
#include <mutex>

#include <boost/shared_ptr.hpp>

#include "base/lifecycle/managerlifecycle.h"
#include "src/adjust/adjusterrules.h"
#include "src/adjust/iktclientadjustable.h"
#include "src/alarm/iktclientalarmable.h"
#include "src/limitter/iktclientlimitable.h"

namespace ovra5::core::conference::adjust {

/// Callable from any thread; the results are applied later, on a worker. The wishes and limits that it is told while it
/// is stopped are lost.
class IKtClientAdjuster : public IKtClientLimitable {
 public:
  using InternalInformation = KtInternalInformation_tag;

  /// Begins with the built-in values, whatever was set before. False when a pointer is empty or the adjuster runs.
  virtual bool start(boost::shared_ptr<IKtClientAdjustable> adjustable,
                     boost::shared_ptr<IKtClientAlarmable> alarmable) = 0;
  /// Nothing is applied once it has returned.
  virtual void stop() = 0;

  // ---- the application's wishes
  virtual void changeMaxLocalCameraResolution(std::uint32_t width, std::uint32_t height) = 0;
  virtual void changeMaxLocalCameraFrameRate(std::uint32_t frameRate) = 0;
  virtual void changeManualLocalCameraVideoQuality(const types::VideoQuality& quality) = 0;
  virtual void changeMaxCameraViewCount(std::uint32_t count) = 0;
  virtual void changeSendMaxBitRateKbps(std::uint32_t kbps) = 0;
  virtual void changeReceiveMaxBitRateKbps(std::uint32_t kbps) = 0;

  /// Begins with the present record, which outlives a stop.
  virtual rxcpp::observable<InternalInformation> rxInternalInformation() = 0;
};

class KtClientAdjuster final : public IKtClientAdjuster {
 public:
  /// With the settings file beside the host program, if there is one.
  explicit KtClientAdjuster(rxcpp::observe_on_one_worker coordination);
  KtClientAdjuster(rxcpp::observe_on_one_worker coordination, const AdjusterSetting& setting);
  ~KtClientAdjuster() override;

  bool start(boost::shared_ptr<IKtClientAdjustable> adjustable,
             boost::shared_ptr<IKtClientAlarmable> alarmable) override;
  void stop() override;

  void changeMaxLocalCameraResolution(std::uint32_t width, std::uint32_t height) override {
    set(&AdjusterInputs::manualMaxLocalCameraResolution, types::VideoResolution(width, height));
  }
  void changeMaxLocalCameraFrameRate(std::uint32_t frameRate) override {
    set(&AdjusterInputs::manualMaxLocalCameraFrameRate, frameRate);
  }
  void changeManualLocalCameraVideoQuality(const types::VideoQuality& quality) override {
    set(&AdjusterInputs::manualLocalCameraVideoQuality, quality);
  }
  void changeMaxCameraViewCount(std::uint32_t count) override { set(&AdjusterInputs::manualMaxCameraViewCount, count); }
  void changeSendMaxBitRateKbps(std::uint32_t kbps) override { set(&AdjusterInputs::manualMaxSendBitRateKbps, kbps); }
  void changeReceiveMaxBitRateKbps(std::uint32_t kbps) override {
    set(&AdjusterInputs::manualMaxReceiveBitRateKbps, kbps);
  }
  void limitLocalCameraResolution(const limitter::LimitedResolution& limit) override;
  void limitLocalCameraFrameRate(const limitter::LimitedFrameRate& limit) override;
  void limitCameraViewCount(const limitter::LimitedViewCount& limit) override;
  void limitSendBitRateKbps(const limitter::LimitedSendBitRateKbps& limit) override;
  void limitReceiveBitRateKbps(const limitter::LimitedReceiveBitRateKbps& limit) override;

  rxcpp::observable<InternalInformation> rxInternalInformation() override { return information_.get_observable(); }

 private:
  class Adjustment;

  template <class Value>
  void set(Value AdjusterInputs::*input, const Value& value) {
    change([&](AdjusterInputs& inputs) { inputs.*input = value; });
  }
  void change(const std::function<void(AdjusterInputs&)>& edit);

  const rxcpp::observe_on_one_worker coordination_;
  const AdjusterSetting setting_;
  const rxcpp::subjects::behavior<InternalInformation> information_{InternalInformation()};
  std::mutex mutex_;
  std::shared_ptr<Adjustment> adjustment_;  // while running
  ManagerLifecycle lifecycle_{""};
};

}  // namespace ovra5::core::conference::adjust
