#include "src/alarm/ktclientalarm.h"

namespace ovra5::core::conference::alarm {

namespace {

constexpr struct {
  const char* report;
  const char* flag;
  std::uint8_t KtAppStreamAlarm_teg::*member;
} kInputs[] = {
    {"alarmTxDownsamplingResolutionCpu", "TxDownSamplingResolutionCPU",
     &KtAppStreamAlarm_teg::TxDownSamplingResolutionCPU},
    {"alarmTxRecudedFpsCpu", "TxReducedFPSCPU", &KtAppStreamAlarm_teg::TxReducedFPSCPU},
    {"alarmRxSourcesReducedCPU", "RxSourcesReducedCPU", &KtAppStreamAlarm_teg::RxSourcesReducedCPU},
    {"alarmRxSourcesReducedBandWidth", "RxSourcesReducedBandWidth", &KtAppStreamAlarm_teg::RxSourcesReducedBandWidth},
    {"alarmRxResolutionReducedCPU", "RxResolutionReducedCPU", &KtAppStreamAlarm_teg::RxResolutionReducedCPU},
};

const char* text(bool flag) { return flag ? "true" : "false"; }

}  // namespace

void KtClientAlarm::report(std::size_t input, bool isAlarmed) {
  KT_LOG(logLevel::Debug, "KtClientAlarm::%s : isAlarmed = %s", kInputs[input].report, text(isAlarmed));
  flags_[input].on_next(isAlarmed);
}

bool KtClientAlarm::start(Handler onAlarm) {
  return lifecycle_.start(onAlarm != nullptr, "onAlarm is empty", [&](const auto& run) {
    const auto changes = [this](std::size_t input) { return flags_[input].get_observable().distinct_until_changed(); };
    const auto together = [](auto... flags) { return std::array{flags...}; };
    pipeline({nullptr, run},
             changes(0).combine_latest(coordination_, together, changes(1), changes(2), changes(3), changes(4)),
             weak_from_this(), [onAlarm = std::move(onAlarm)](KtClientAlarm&, const std::array<bool, 5>& flags) {
               KtAppStreamAlarm_teg record;
               for (std::size_t i = 0; i < flags.size(); ++i) {
                 KT_LOG(logLevel::Info, "KtClientAlarmInfo.KtClientAlarmInfo.%s : %s", kInputs[i].flag, text(flags[i]));
                 record.*kInputs[i].member = flags[i];
               }
               onAlarm(record);
             });
    return true;
  });
}

}  // namespace ovra5::core::conference::alarm
