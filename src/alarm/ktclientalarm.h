// Gathers five conditions in one record and hands it on each time one of them changes.
#pragma once

#include <array>
#include <functional>

#include <boost/enable_shared_from_this.hpp>

#include "base/lifecycle/managerlifecycle.h"
#include "ktlite/quality.h"
#include "src/alarm/iktclientalarmable.h"

namespace ovra5::core::conference::alarm {

class KtClientAlarm final : public IKtClientAlarmable, public boost::enable_shared_from_this<KtClientAlarm> {
 public:
  using Handler = std::function<void(KtAppStreamAlarm_teg)>;

  explicit KtClientAlarm(rxcpp::observe_on_one_worker coordination) : coordination_(std::move(coordination)) {}

  /// The first record follows at once. False without a handler and while running.
  bool start(Handler onAlarm);
  void stop() { lifecycle_.stop(); }

  // What is reported while the alarm is stopped is in the first record of the next start.
  void alarmTxDownsamplingResolutionCpu(bool isAlarmed) override { report(TxResolution, isAlarmed); }
  void alarmTxRecudedFpsCpu(bool isAlarmed) override { report(TxFrameRate, isAlarmed); }
  void alarmRxSourcesReducedCPU(bool isAlarmed) override { report(RxSourcesByCpu, isAlarmed); }
  void alarmRxSourcesReducedBandWidth(bool isAlarmed) override { report(RxSourcesByBandWidth, isAlarmed); }
  void alarmRxResolutionReducedCPU(bool isAlarmed) override { report(RxResolution, isAlarmed); }

 private:
  enum Input { TxResolution, TxFrameRate, RxSourcesByCpu, RxSourcesByBandWidth, RxResolution, InputCount };
  using Flag = rxcpp::subjects::behavior<bool>;

  static KtAppStreamAlarm_teg recordOf(const std::array<bool, InputCount>& flags);
  void report(Input input, bool isAlarmed);

  const rxcpp::observe_on_one_worker coordination_;
  const std::array<Flag, InputCount> flags_{Flag(false), Flag(false), Flag(false), Flag(false), Flag(false)};
  ManagerLifecycle lifecycle_{""};
};

}  // namespace ovra5::core::conference::alarm
