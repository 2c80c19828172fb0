// The numbers by which the signalling tells its callers how something went. Applications rely on them.
#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "ktlite/types.h"

namespace ovra5::signalling {

/// What the operations of a ConferenceClient return.
enum Result : int {
  Done = 0,  ///< or sent
  BadArgument = 1,
  NoConnection = 2,
  WrongStatus = 3,
  SendFailed = 4,
  NotInLobby = 5,
  SessionExists = 6,
  AddressRefused = 8,
  ProxyAddressRefused = 9,
  ProxyLoginRefused = 10,
  CloseDeferred = 12,  ///< until the connection that is being opened is open
  NoDesktopToRequest = 13,
  PointingNotAllowed = 14,
  NoDesktopToPointAt = 15,
  NoDesktopToRelease = 16,
  TargetIsSupervisor = 18,
};

/// The numbers of an error record.
struct Failure {
  std::int32_t category;
  std::int32_t number;

  KtErrorInfo_tag record(std::string additional = {}, std::string description = {}) const {
    constexpr std::int32_t kSignallingLevel = 1;
    return {category, kSignallingLevel, number, std::move(additional), std::move(description)};
  }
};

}  // namespace ovra5::signalling
