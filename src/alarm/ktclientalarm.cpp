#include "src/alarm/ktclientalarm.h"

namespace ovra5::core::conference::alarm {

namespace {

/// In the order of KtClientAlarm::Input.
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

void KtClientAlarm::report(Input input, bool isAlarmed) {
  KT_LOG(logLevel::Debug, "KtClientAlarm::%s : isAlarmed = %s", kInputs[input].report, text(isAlarmed));
  flags_[input].on_next(isAlarmed);
}

KtAppStreamAlarm_teg KtClientAlarm::recordOf(const std::array<bool, InputCount>& flags) {
  KtAppStreamAlarm_teg record;
  for (std::size_t input = 0; input < flags.size(); ++input) {
    KT_LOG(logLevel::Info, "KtClientAlarmInfo.KtClientAlarmInfo.%s : %s", kInputs[input].flag, text(flags[input]));
    record.*kInputs[input].member = flags[input];
  }
  return record;
}

bool KtClientAlarm::start(Handler onAlarm) {
  return lifecycle_.start(onAlarm != nullptr, "onAlarm is empty", [&](const auto& run) {
    const auto changes = [this](Input input) { return flags_[input].get_observable().distinct_until_changed(); };
    const auto together = [](auto... flags) { return recordOf({flags...}); };
    const auto records = changes(TxResolution)
                             .combine_latest(coordination_, together, changes(TxFrameRate), changes(RxSourcesByCpu),
                                             changes(RxSourcesByBandWidth), changes(RxResolution));
    pipeline({nullptr, run}, records, weak_from_this(),
             [onAlarm = std::move(onAlarm)](KtClientAlarm&, const KtAppStreamAlarm_teg& record) { onAlarm(record); });
    return true;
  });
}

}  // namespace ovra5::core::conference::alarm
