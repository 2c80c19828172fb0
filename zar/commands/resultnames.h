// What a log line calls the result of a reply.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <utility>

/// Of a result that all protocols of commands have, or else of one of the protocol's `own`.
template <class Result>
const char* ZarCommandResultGetName(std::uint32_t result, std::initializer_list<std::pair<Result, const char*>> own) {
  const std::initializer_list<std::pair<Result, const char*>> common = {
      {Result::Ok, "OK"},
      {Result::MiscClientError, "Misc. Client Error"},
      {Result::VersionNotSupported, "Version not supported"},
      {Result::ProtocolViolation, "Protocol violation"},
      {Result::PermissionDenied, "Permission denied"},
      {Result::UnknownDialog, "Unknown dialog"},
      {Result::DialogTerminating, "Dialog terminating"},
      {Result::InvalidState, "Invalid state"},
      {Result::IntervalTooBrief, "Interval too brief"},
      {Result::UnknownPackage, "Unknown package"},
      {Result::PackageSyntaxError, "Package syntax error"},
      {Result::UnknownResource, "Unknown resource"},
      {Result::MiscServerError, "Misc. server error"},
      {Result::NotImplemented, "Not implemented"},
      {Result::ShuttingDown, "Shutting down"},
      {Result::OutOfResources, "Out of resources"},
      {Result::NoCryptographicSupport, "No cryptographic support"}};
  for (const auto& names : {common, own})
    for (const auto& [code, name] : names)
      if (code == static_cast<Result>(result)) return name;
  return "Unknown error";
}
