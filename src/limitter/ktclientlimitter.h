// Steps through a table of limits while the processor load is too high, and back when it has gone down.
#pragma once

#include <boost/enable_shared_from_this.hpp>
#include <boost/shared_ptr.hpp>

#include "base/lifecycle/managerlifecycle.h"
#include "src/limitter/iktclientlimitable.h"
#include "src/limitter/ktclientmonitor.h"
#include "src/limitter/limittersetting.h"

namespace ovra5::core::conference::limitter {

class IKtClientLimitter {
 public:
  virtual ~IKtClientLimitter() = default;
  /// False when a pointer is empty or the limiter runs already. With the first sample all limits are told.
  virtual bool start(boost::shared_ptr<IKtClientLimitable> limitable, boost::shared_ptr<IKtClientMonitor> monitor) = 0;
  virtual void stop() = 0;
  /// While it is off the unlimited row holds; the load is judged all the same. On at first.
  virtual void setLimitEnabled(bool isEnabled) = 0;
};

class KtClientLimitter final : public IKtClientLimitter, public boost::enable_shared_from_this<KtClientLimitter> {
 public:
  KtClientLimitter(LimitterSetting setting, rxcpp::observe_on_one_worker coordination);

  bool start(boost::shared_ptr<IKtClientLimitable> limitable, boost::shared_ptr<IKtClientMonitor> monitor) override;
  void stop() override { lifecycle_.stop(); }
  void setLimitEnabled(bool isEnabled) override { isEnabled_.on_next(isEnabled); }

 private:
  const LimitterSetting setting_;
  const rxcpp::observe_on_one_worker coordination_;
  const rxcpp::subjects::behavior<bool> isEnabled_{true};
  ManagerLifecycle lifecycle_{"KtClientLimitter"};
};

}  // namespace ovra5::core::conference::limitter
