// How the commands and the dialogs of conference control end.
#pragma once

#include <cstdint>

/// The result of a reply. A server's listeners answer with these.
enum class ZarCmcpResult : std::uint32_t {
  Ok = 200,
  MiscClientError = 400,
  VersionNotSupported = 401,
  ProtocolViolation = 402,
  PermissionDenied = 403,
  UnknownDialog = 404,
  DialogTerminating = 405,
  InvalidState = 407,
  IntervalTooBrief = 408,
  NoSession = 458,
  UnknownSession = 459,
  UnknownConference = 460,
  AlreadyInConference = 461,
  UnknownParticipant = 462,
  UnknownSource = 463,
  WrongSourceType = 464,
  UnknownPackage = 470,
  PackageSyntaxError = 471,
  UnknownResource = 472,
  MiscServerError = 500,
  NotImplemented = 501,
  ShuttingDown = 502,
  OutOfResources = 503,
  NoCryptographicSupport = 504,
  ConferenceFull = 560,
  ConferenceLocked = 561
};

const char* ZarCmcpResultGetName(std::uint32_t result);

enum class ZarCmcpDialogEndReason {
  ConnectionFailure,
  NoResponse,
  ProtocolViolation,
  Left,
  Expired,
  SessionTerminated,
  MiscLocalError,
  MiscRemoteError,
  Other
};

const char* ZarCmcpDialogEndReasonGetName(ZarCmcpDialogEndReason reason);

/// Why a server takes a member out of its conference: the reason of its conferenceLeave.
enum class ZarCmcpLeaveReason : std::uint32_t {
  Unspecified = 900,
  ShuttingDown = 901,
  ConferenceDestroyed = 902,
  Booted = 903,
  SessionTerminated = 904,
  Other = 905
};
