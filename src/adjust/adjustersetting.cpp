#include "src/adjust/adjusterrules.h"
#include "src/limitter/settingsfile.h"

using namespace ovra5::core::conference;
using ovra5::core::conference::adjust::AdjusterSetting;

template <>
constexpr auto ovra5::json::rows<AdjusterSetting> =
    std::tuple(settingRow(&AdjusterSetting::audioOnlyBandWidth, "audioOnlyBandWidth", withinRange),
               settingRow(&AdjusterSetting::remoteParticipantBandWidth, "remoteParticipantBandWidth", atLeastOne),
               settingRow(&AdjusterSetting::sharingBandWidth, "sharingBandWidth", withinRange));

namespace ovra5::core::conference::adjust {

AdjusterSetting readAdjusterSetting(const std::filesystem::path& file) {
  return readSettingFile<AdjusterSetting>(file, "KtClientAdjuster::readSetting()");
}

}  // namespace ovra5::core::conference::adjust
