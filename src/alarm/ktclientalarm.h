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
  void alarmTxDownsamplingResolutionCpu(bool isAlarmed) override { report(0, isAlarmed); }
  void alarmTxRecudedFpsCpu(bool isAlarmed) override { report(1, isAlarmed); }
  void alarmRxSourcesReducedCPU(bool isAlarmed) override { report(2, isAlarmed); }
  void alarmRxSourcesReducedBandWidth(bool isAlarmed) override { report(3, isAlarmed); }
  void alarmRxResolutionReducedCPU(bool isAlarmed) override { report(4, isAlarmed); }

 private:
  using Flag = rxcpp::subjects::behavior<bool>;

  void report(std::size_t input, bool isAlarmed);

  const rxcpp::observe_on_one_worker coordination_;
  const std::array<Flag, 5> flags_{Flag(false), Flag(false), Flag(false), Flag(false), Flag(false)};
  ManagerLifecycle lifecycle_{"KtClientAlarm"};
};

}  // namespace ovra5::core::conference::alarm
