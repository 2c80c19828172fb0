#include "zar/portal/soap.h"

#include "base/xml/xml.h"
#include "zar/portal/log.h"
#include "zar/portal/soap.xsd.h"

namespace {

using enum ZarPortalStatus;

/// By the number of the fault's detail. The first two say little, like those that are missing here.
constexpr std::pair<std::uint32_t, ZarPortalStatus> kKinds[] = {
    {1, GeneralFault},
    {2, InvalidArgument},
    {4, WrongPin},
    {5, ConferenceLocked},
    {7, ResourceNotAvailable},
    {8, AccessRestricted},
    {9, InvalidModeratorPinFormat},
    {10, ControlMeetingFault},
    {11, ScheduledRoomNotCreated},
    {12, EndpointNotBound},
    {13, InPointToPointCall},
    {14, PrefixNotConfiguredException},
    {15, FeatureNotAvailable},
    {16, ReplayNotAvailable},
    {17, PrefixNotConfigured},
};

/// Of the other services' faults, by the name of their element. Those of a guest come as these. A text that is known
/// says more: a disabled room has no element.
constexpr std::pair<std::string_view, ZarPortalStatus> kOtherKinds[] = {
    {"WrongPinFault", WrongPin},
    {"ConferenceLockedFault", ConferenceLocked},
    {"ResourceNotAvailableFault", ResourceNotAvailable},
    {"AccessRestrictedFault", AccessRestricted},
    {"EndpointNotBoundFault", EndpointNotBound},
    {"AllLinesInUseFault", AllLinesInUse},
    {"RoomIsFullFault", RoomFull},
};

/// The first row whose texts both occur in the fault string holds.
constexpr struct {
  ZarPortalStatus status;
  std::string_view text, also{};
} kFaultStrings[] = {
    {WrongPin, "WrongPinFault"},
    {WrongPin, "Wrong PIN"},
    {ConferenceLocked, "Conference is Locked"},
    {GeneralFault, "GeneralFault"},
    {OperationNotFound, "Operation not found"},
    {InvalidArgument, "InvalidArgumentFault"},
    {InvalidExtension, "Extension is invalid"},
    {NotRoomOwner, "You are not an owner of room"},
    {UnexpectedSubelement, "Unexpected subelement"},
    {RoomDisabled, "RoomDisabledFault"},
    {RoomDisabled, "Room is disabled"},
    {RoomDisabled, "Room for the roomKey", "is disabled"},
    {EndpointReferenceNotFound, "The endpoint reference (EPR) for the operation not found"},
    {DirectCallFailed, "Failed to place Direct Call"},
    {UserNotFound, "UserNotFoundFaultException"},
    {UserNotFound, "User not found"},
    {UserNotFound, "Invalid User"},
    {FederationNotAllowed, "Federation not allowed for this tenant"},
    {AllLinesInUse, "All Lines in use"},
    {AllLinesInUse, "All Ports in use, please try later"},
    {EndpointNotBoundToUser, "EndpointNotBoundFault"},
    {EndpointNotBoundToUser, "Endpoint not bound to the user requesting the operation"},
    {RoomFull, "Room is full"},
    {RoomFull, "Room capacity has been reached"},
    {InvalidRoom, "invalid.room"},
    {InvalidRoom, "invalid room"},
    {InvalidRoom, "Invalid room"},
    {InvalidRoom, "Conference ID is invalid"},
    {RoomExists, "Room exist for name = "},
    {RoomExists, "Display name already exists."},
    {RoomKeyNotFound, "Room not found for roomKey = "},
    {RoomLimitReached, "as per the limit"},
    {NotAllowedToCreate, "not allowed to create"},
    {InviteFailed, "Failed to Invite"},
    {InviteeNotOnline, "invited member is not Online"},
    {InviteeNotOnline, "Invalid Member"},
};

ZarPortalStatus refine(ZarPortalStatus status, const std::string& faultString) {
  for (const auto& row : kFaultStrings) {
    if (faultString.find(row.text) != faultString.npos && faultString.find(row.also) != faultString.npos)
      return row.status;
  }
  ZAR_PORTAL_LOG(Warning, "FaultString from portal: '%s' ", faultString.c_str());
  return status;
}

}  // namespace

ZarSecretText ZarPortalSoapWrite(const xml::AnyRecord& message) {
  constexpr std::size_t kRoom = 4096;  // growing would leave copies of a PIN behind
  ZarPortalSoapEnvelopeType envelope;
  static_cast<xml::AnyRecord&>(envelope.Body.message) = message;
  ZarSecretText text;
  text.reserve(kRoom);
  text += R"(<?xml version="1.0" encoding="UTF-8"?>)";
  xml::write(envelope, text);
  return text;
}

xml::AnyRecord ZarPortalSoapRead(std::string_view text) {
  if (text.empty()) {
    ZAR_PORTAL_LOG(Error, "no data to parse!");
    return {};
  }
  const auto envelope = xml::parse<ZarPortalSoapEnvelopeType>(text);
  if (envelope) return envelope->Body.message;
  ZAR_PORTAL_LOG(Error, "ZarPortalSoapEnvelopeConstructFromXml() returned error!");
  return {};
}

ZarPortalStatus ZarPortalSoapReadFault(std::string_view text) {
  const auto message = ZarPortalSoapRead(text);
  const auto* fault = message.get<ZarPortalSoapFaultType>();
  if (!fault) return AnswerNotParsed;
  if (!fault->detail) return refine(AnswerNotParsed, fault->faultstring);
  auto status = UnknownFault;
  for (const auto& [kind, own] : kKinds) {
    if (kind == xml::chosenNumber(*fault->detail)) status = own;
  }
  const bool isVague = status == GeneralFault || status == InvalidArgument || status == UnknownFault;
  if (isVague) status = refine(status, fault->faultstring);
  if (status != UnknownFault) return status;
  for (const std::string_view other : fault->detail->unparsed) {
    for (const auto& [name, own] : kOtherKinds) {
      if (other.substr(0, other.find_first_of(" >")).ends_with(name)) status = own;
    }
  }
  return status;
}
