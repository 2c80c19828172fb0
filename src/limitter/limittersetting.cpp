#include "src/limitter/limittersetting.h"

#include "src/limitter/settingsfile.h"

using namespace ovra5::core::conference;
using namespace ovra5::core::conference::limitter;
using ovra5::json::row;

template <>
constexpr auto ovra5::json::rows<LimitterOption> =
    std::tuple(row(&LimitterOption::maxSendBitRateKbps, "maxSendBitRateKbps", withinRange),
               row(&LimitterOption::maxReceiveBitRateKbps, "maxReceiveBitRateKbps", withinRange),
               row(&LimitterOption::maxLocalCameraFrameRate, "maxLocalCameraFrameRate", withinRange));

template <>
constexpr auto ovra5::json::rows<CpuUsageThreshold> = std::tuple(
    row(&CpuUsageThreshold::value, "value"), row(&CpuUsageThreshold::trigger, "interval/trigger", withinRange),
    row(&CpuUsageThreshold::update, "interval/update", withinRange));

template <>
constexpr auto ovra5::json::rows<LimitterSetting> = std::tuple(
    row(&LimitterSetting::limitterOptions, "limitterOptions"), custom([](LimitterSetting& setting, const value&) {
      if (setting.limitterOptions.empty()) throw std::out_of_range("limitterOptions is empty");
    }),
    row(&LimitterSetting::averageWindowSize, "systemCpuUsage/averageWindowSize", atLeastOne),
    row(&LimitterSetting::higherThreshold, "systemCpuUsage/higherThreshold"),
    row(&LimitterSetting::lowerThreshold, "systemCpuUsage/lowerThreshold"));

namespace ovra5::core::conference::limitter {

LimitterSetting readLimitterSetting(const std::filesystem::path& file) {
  return readSettingFile<LimitterSetting>(file, "KtClientLimitterFactory::createDefault()");
}

}  // namespace ovra5::core::conference::limitter
