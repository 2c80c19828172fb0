#pragma once

namespace ovra5::core::conference {

/// Who is told which limits hold down what is sent and received, and when they no longer do.
class IKtClientAlarmable {
 public:
  virtual ~IKtClientAlarmable() = default;
  virtual void alarmTxDownsamplingResolutionCpu(bool isAlarmed) = 0;
  virtual void alarmTxRecudedFpsCpu(bool isAlarmed) = 0;
  virtual void alarmRxSourcesReducedCPU(bool isAlarmed) = 0;
  virtual void alarmRxSourcesReducedBandWidth(bool isAlarmed) = 0;
  virtual void alarmRxResolutionReducedCPU(bool isAlarmed) = 0;
};

}  // namespace ovra5::core::conference
