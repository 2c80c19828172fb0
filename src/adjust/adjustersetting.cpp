#include "src/adjust/adjusterrules.h"
#include "src/limitter/settingsfile.h"

using namespace ovra5::core::conference;
using ovra5::core::conference::adjust::AdjusterSetting;
using ovra5::json::row;

template <>
constexpr auto ovra5::json::rows<AdjusterSetting> =
    std::tuple(row(&AdjusterSetting::audioOnlyBandWidth, "audioOnlyBandWidth", withinRange),
               row(&AdjusterSetting::remoteParticipantBandWidth, "remoteParticipantBandWidth", atLeastOne),
               row(&AdjusterSetting::sharingBandWidth, "sharingBandWidth", withinRange));

namespace ovra5::core::conference::adjust {

AdjusterSetting readAdjusterSetting(const std::filesystem::path& file) {
  return readSettingFile<AdjusterSetting>(file, "KtClientAdjuster::readSetting()");
}

}  // namespace ovra5::core::conference::adjust
