// What the commands of the session signalling are answered.
#pragma once

#include <cstdint>

enum class ZarScipResultCode : std::uint32_t {
  Ok = 200,
  MiscClientError = 400,
  VersionNotSupported = 401,
  ProtocolViolation = 402,
  PermissionDenied = 403,
  UnknownDialog = 404,
  DialogTerminating = 405,
  InvalidState = 407,
  IntervalTooBrief = 408,
  CapabilitiesNotSupported = 420,
  UpdateInProgress = 421,
  UnknownPackage = 470,
  PackageSyntaxError = 471,
  UnknownResource = 472,
  MiscServerError = 500,
  NotImplemented = 501,
  ShuttingDown = 502,
  OutOfResources = 503,
  NoCryptographicSupport = 504,
  Busy = 520,
  Glare = 521
};

/// What a log line calls the result of a reply.
const char* ZarScipResultGetName(std::uint32_t result);
