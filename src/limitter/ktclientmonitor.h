// The load of the whole machine, once a second.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "base/lifecycle/managerlifecycle.h"
#include "base/rxcpp/rx.hpp"
#include "base/timer/timerservice.h"

namespace ovra5::core::conference::limitter {

class IKtClientMonitor {
 public:
  struct MeasuredValues {
    Clock::Time time;
    double systemCpuUsage = 0;  // percent, all processors together
  };

  virtual ~IKtClientMonitor() = default;
  /// False when it runs already. Where the load cannot be measured it runs without giving samples.
  virtual bool start() = 0;
  virtual void stop() = 0;
  /// Every sample taken from now on, on the clock's thread.
  virtual rxcpp::observable<MeasuredValues> rxMeasuredValues() = 0;
};

class KtClientMonitor final : public IKtClientMonitor {
 public:
  /// The load since the last call, in percent; nothing when it isn't known.
  using Source = std::function<std::optional<double>()>;

  /// Without a source it measures this machine.
  explicit KtClientMonitor(Source source = nullptr, std::shared_ptr<Clock> clock = TimerService::instance());

  bool start() override;
  void stop() override { lifecycle_.stop(); }
  rxcpp::observable<MeasuredValues> rxMeasuredValues() override { return samples_.get_observable(); }

 private:
  const Source source_;
  const std::shared_ptr<Clock> clock_;
  const rxcpp::subjects::subject<MeasuredValues> samples_;
  ManagerLifecycle lifecycle_{""};
};

}  // namespace ovra5::core::conference::limitter
