// Steps through a table of limits while the processor load is too high, and back when it has gone down.
#pragma once

#include <mutex>
#include <vector>

#include <boost/enable_shared_from_this.hpp>
#include <boost/shared_ptr.hpp>

#include "base/lifecycle/managerlifecycle.h"
#include "src/limitter/iktclientlimitable.h"
#include "src/limitter/ktclientmonitor.h"
#include "src/limitter/limittersetting.h"
#include "src/limitter/loadjudge.h"

namespace ovra5::core::conference::limitter {

class IKtClientLimitter {
 public:
  virtual ~IKtClientLimitter() = default;
  /// Begins at the unlimited row; with the first sample all limits are told. `limitable` is held until the stop. False
  /// when a pointer is empty or the limiter runs already.
  virtual bool start(boost::shared_ptr<IKtClientLimitable> limitable, boost::shared_ptr<IKtClientMonitor> monitor) = 0;
  virtual void stop() = 0;
  /// While it is off the unlimited row holds; the load is judged all the same. On at first.
  virtual void setLimitEnabled(bool isEnabled) = 0;
};

class KtClientLimitter2Jx final : public IKtClientLimitter, public boost::enable_shared_from_this<KtClientLimitter2Jx> {
 public:
  KtClientLimitter2Jx(const LimitterSetting& setting, rxcpp::observe_on_one_worker coordination);

  bool start(boost::shared_ptr<IKtClientLimitable> limitable, boost::shared_ptr<IKtClientMonitor> monitor) override;
  void stop() override { lifecycle_.stop(); }
  void setLimitEnabled(bool isEnabled) override { isEnabled_.on_next(isEnabled); }

 private:
  void reset();
  /// Moves through the table as the sample demands; the result is the row that the load now calls for.
  int step(const IKtClientMonitor::MeasuredValues& sample);

  const std::vector<LimitterOption> rows_;
  const rxcpp::observe_on_one_worker coordination_;
  const rxcpp::subjects::behavior<bool> isEnabled_{true};
  std::mutex mutex_;  // guards the next two
  LoadJudge judge_;
  int level_ = 0;
  ManagerLifecycle lifecycle_{""};
};

}  // namespace ovra5::core::conference::limitter
