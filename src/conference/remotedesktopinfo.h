#pragma once

#include <cstdint>
#include <string>

/// One desktop share announced by another participant. Never changed once filled.
struct RemoteDesktopInfo {
  std::string sharingParticipantID;
  std::string sharingURI;
  bool pointingFlg = false;
  std::int32_t width = 0;
  std::int32_t height = 0;
};
