#include "zar/scip/scipresult.h"

#include <utility>

const char* ZarScipResultGetName(std::uint32_t result) {
  using enum ZarScipResultCode;
  static constexpr std::pair<ZarScipResultCode, const char*> kNames[] = {
      {Ok, "OK"},
      {MiscClientError, "Misc. Client Error"},
      {VersionNotSupported, "Version not supported"},
      {ProtocolViolation, "Protocol violation"},
      {PermissionDenied, "Permission denied"},
      {UnknownDialog, "Unknown dialog"},
      {DialogTerminating, "Dialog terminating"},
      {InvalidState, "Invalid state"},
      {IntervalTooBrief, "Interval too brief"},
      {CapabilitiesNotSupported, "Capabilities not supported"},
      {UpdateInProgress, "Update already in progress"},
      {UnknownPackage, "Unknown package"},
      {PackageSyntaxError, "Package syntax error"},
      {UnknownResource, "Unknown resource"},
      {MiscServerError, "Misc. server error"},
      {NotImplemented, "Not implemented"},
      {ShuttingDown, "Shutting down"},
      {OutOfResources, "Out of resources"},
      {NoCryptographicSupport, "No cryptographic support"},
      {Busy, "Busy"},
      {Glare, "Glare"},
  };
  for (const auto& [code, name] : kNames)
    if (code == static_cast<ZarScipResultCode>(result)) return name;
  return "Unknown error";
}
