#include "src/limitter/limittersetting.h"

#include "src/limitter/settingsfile.h"

using namespace ovra5::core::conference;
using namespace ovra5::core::conference::limitter;

template <>
constexpr auto ovra5::json::rows<LimitterOption> =
    std::tuple(settingRow(&LimitterOption::maxSendBitRateKbps, "maxSendBitRateKbps", withinRange),
               settingRow(&LimitterOption::maxReceiveBitRateKbps, "maxReceiveBitRateKbps", withinRange),
               settingRow(&LimitterOption::maxLocalCameraFrameRate, "maxLocalCameraFrameRate", withinRange));

template <>
constexpr auto ovra5::json::rows<CpuUsageThreshold> =
    std::tuple(settingRow(&CpuUsageThreshold::value, "value"),
               settingRow(&CpuUsageThreshold::trigger, "interval/trigger", withinRange),
               settingRow(&CpuUsageThreshold::update, "interval/update", withinRange));

template <>
constexpr auto ovra5::json::rows<LimitterSetting> =
    std::tuple(settingRow(&LimitterSetting::limitterOptions, "limitterOptions"),
               custom([](LimitterSetting& setting, const value&) {
                 if (setting.limitterOptions.empty()) throw BadSetting("limitterOptions: empty");
               }),
               settingRow(&LimitterSetting::averageWindowSize, "systemCpuUsage/averageWindowSize", atLeastOne),
               settingRow(&LimitterSetting::higherThreshold, "systemCpuUsage/higherThreshold"),
               settingRow(&LimitterSetting::lowerThreshold, "systemCpuUsage/lowerThreshold"));

namespace ovra5::core::conference::limitter {

LimitterSetting readLimitterSetting(const std::filesystem::path& file) {
  return readSettingFile<LimitterSetting>(file, "KtClientLimitterFactory::createDefault()");
}

}  // namespace ovra5::core::conference::limitter
