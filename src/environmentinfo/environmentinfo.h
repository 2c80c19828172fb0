// The report on the machine with which every log file begins.
#pragma once

#include "platform/settings/settingsstore.h"

namespace ovra5::core::conference {

class EnvironmentInfo {
 public:
  /// What can't be found out is reported as "unknown".
  static void log(const platform::SettingsStore& settings = platform::SettingsStore::ofUser());
};

}  // namespace ovra5::core::conference
