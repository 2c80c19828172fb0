#include "zar/cmcp/cmcpresult.h"

#include <iterator>
#include <utility>

const char* ZarCmcpResultGetName(std::uint32_t result) {
  using enum ZarCmcpResult;
  static constexpr std::pair<ZarCmcpResult, const char*> kNames[] = {
      {Ok, "OK"},
      {MiscClientError, "Misc. Client Error"},
      {VersionNotSupported, "Version not supported"},
      {ProtocolViolation, "Protocol violation"},
      {PermissionDenied, "Permission denied"},
      {UnknownDialog, "Unknown dialog"},
      {DialogTerminating, "Dialog terminating"},
      {InvalidState, "Invalid state"},
      {IntervalTooBrief, "Interval too brief"},
      {NoSession, "No session"},
      {UnknownSession, "Unknown session"},
      {UnknownConference, "Unknown conference"},
      {AlreadyInConference, "Already in conference"},
      {UnknownParticipant, "Unknown participant"},
      {UnknownSource, "Unknown source"},
      {WrongSourceType, "Wrong source type"},
      {UnknownPackage, "Unknown package"},
      {PackageSyntaxError, "Package syntax error"},
      {UnknownResource, "Unknown resource"},
      {MiscServerError, "Misc. server error"},
      {NotImplemented, "Not implemented"},
      {ShuttingDown, "Shutting down"},
      {OutOfResources, "Out of resources"},
      {NoCryptographicSupport, "No cryptographic support"},
      {ConferenceFull, "Conference full"},
      {ConferenceLocked, "Conference locked"},
  };
  for (const auto& [code, name] : kNames)
    if (code == static_cast<ZarCmcpResult>(result)) return name;
  return "Unknown error";
}

const char* ZarCmcpDialogEndReasonGetName(ZarCmcpDialogEndReason reason) {
  static constexpr const char* kNames[] = {"Connection failure",
                                           "No response",
                                           "Protocol violation",
                                           "Left",
                                           "Expired",
                                           "Session terminated",
                                           "Miscellaneous local error",
                                           "Miscellaneous remote error",
                                           "Other"};
  const auto index = static_cast<std::size_t>(reason);
  return index < std::size(kNames) ? kNames[index] : "?";
}
