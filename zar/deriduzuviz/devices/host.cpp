#include "zar/deriduzuviz/devices/host.h"

#include <iterator>

#include "base/tables/lookup.h"
#include "zar/deriduzuviz/log.h"

ZarDeviceManagers DarodSystemDeviceManagers() {
  if (const auto setting = ZarSyntheticDevicesSetting()) {
    ZAR_LOG(DeridUzuvizLog, Warning, "KTLITE_SYNTHETIC_DEVICES is \"%s\": camera, microphone and speaker are synthetic",
            setting->c_str());
  }
  return ZarSystemDeviceManagers();
}

const char* DarodDeviceStateToString(DarodDeviceState state) {
  static constexpr const char* kNames[] = {"DAROD_DEVICESTATE_Added",
                                           "DAROD_DEVICESTATE_Removed",
                                           "DAROD_DEVICESTATE_Started",
                                           "DAROD_DEVICESTATE_Stopped",
                                           "DAROD_DEVICESTATE_Suspended",
                                           "DAROD_DEVICESTATE_Unsuspended",
                                           "DAROD_DEVICESTATE_InUse",
                                           "DAROD_DEVICESTATE_Available",
                                           "DAROD_DEVICESTATE_Paused",
                                           "DAROD_DEVICESTATE_Resumed",
                                           "DAROD_DEVICESTATE_ControlledByRemoteEntity",
                                           "DAROD_DEVICESTATE_NotControlledByRemoteEntity",
                                           "DAROD_DEVICESTATE_Controllable",
                                           "DAROD_DEVICESTATE_NotControllable",
                                           "DAROD_DEVICESTATE_DefaultChanged",
                                           "DAROD_DEVICESTATE_ConfigureSuccess",
                                           "DAROD_DEVICESTATE_ConfigureError",
                                           "DAROD_DEVICESTATE_ConfigurationChanged",
                                           "DAROD_DEVICESTATE_Error",
                                           "DAROD_DEVICESTATE_UnableGetDeviceData",
                                           "DAROD_DEVICESTATE_UnexpectedEvent"};
  static_assert(std::size(kNames) == static_cast<std::size_t>(DarodDeviceState::UnexpectedEvent) + 1);
  return ZarNameAt(kNames, state, "Unknown");
}
