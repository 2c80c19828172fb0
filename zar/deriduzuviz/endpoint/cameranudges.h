// How long the motors of a camera run for one nudge: 100 ms, unless a list has it otherwise.
#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "platform/system/system.h"

struct DarodCameraNudges {
  std::chrono::milliseconds pan{100}, tilt{100}, zoom{100};
  bool operator==(const DarodCameraNudges&) const = default;
};

/// The first entry for this camera and system. The list is a JSON array; "Major Version" and "Minor Version" may be
/// absent, and so may the times, which are 0 then:
///
///   [{"OS": "Debian", "Major Version": 6, "Minor Version": 1, "Camera Name": "C1", "Pan": 50, "Tilt": 50, "Zoom": 80}]
std::optional<DarodCameraNudges> DarodCameraNudgesFind(const std::string& list, const std::string& camera,
                                                       const std::optional<ovra5::platform::OsVersion>& system);
