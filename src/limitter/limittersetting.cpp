/*
 * Describes how the limiter's settings map to JSON and reads them from a file. Each type has a
 * table that ties members to keys and checks. The tables of the nested types come first, since a
 * specialization must be declared before it is used, and readLimitterSetting stands last for the
 * same reason.
 */
#include "src/limitter/limittersetting.h"

#include "src/limitter/settingsfile.h"

using namespace ovra5::core::conference;
using namespace ovra5::core::conference::limitter;

// A limit added to the struct needs a row here as well; without one it would stay at its initial 0
// in every row read from a file.
template <>
constexpr auto ovra5::json::rows<LimitterOption> =
    std::tuple(settingRow(&LimitterOption::maxSendBitRateKbps, "maxSendBitRateKbps", atLeastOne),
               settingRow(&LimitterOption::maxReceiveBitRateKbps, "maxReceiveBitRateKbps", atLeastOne),
               settingRow(&LimitterOption::maxLocalCameraFrameRate, "maxLocalCameraFrameRate", atLeastOne));

// Only the intervals have a range check. The value has none here, because a percentage beyond the
// scale is a valid way to switch a threshold off.
template <>
constexpr auto ovra5::json::rows<CpuUsageThreshold> =
    std::tuple(settingRow(&CpuUsageThreshold::value, "value"),
               settingRow(&CpuUsageThreshold::trigger, "interval/trigger", withinRange),
               settingRow(&CpuUsageThreshold::update, "interval/update", withinRange));

template <>
constexpr auto ovra5::json::rows<LimitterSetting> =
    std::tuple(settingRow(&LimitterSetting::limitterOptions, "limitterOptions"),
               custom([](LimitterSetting& setting, const value&) {
                 // The limiter reads row 0 without checking, so a list given as empty must be
                 // refused. It stands after the row that fills the list, to see the file's rows.
                 if (setting.limitterOptions.empty()) throw BadSetting("limitterOptions: empty");
               }),
               settingRow(&LimitterSetting::averageWindowSize, "systemCpuUsage/averageWindowSize", withinRange),
               settingRow(&LimitterSetting::higherThreshold, "systemCpuUsage/higherThreshold"),
               settingRow(&LimitterSetting::lowerThreshold, "systemCpuUsage/lowerThreshold"),
               // A threshold that no load reaches means "never"; but one that every load reaches is a mistake.
               custom([](LimitterSetting& setting, const value&) {
                 // Refuses 0 and -5, for example, but accepts 0.5 and also 250, which is simply
                 // never reached.
                 if (setting.higherThreshold.value <= 0)
                   throw BadSetting("systemCpuUsage/higherThreshold: not above 0");
               }));

namespace ovra5::core::conference::limitter {

LimitterSetting readLimitterSetting(const std::filesystem::path& file) {
  return readSettingFile<LimitterSetting>(file, "KtClientLimitterFactory::createDefault()");
}

}  // namespace ovra5::core::conference::limitter
