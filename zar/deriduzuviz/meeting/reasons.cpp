/*
 * Translates the result codes of signing in, finding, creating and entering a room, its media,
 * leaving and signing out into one common form. Each overload is chosen by the type of its code
 * and looks it up in a constant table, with a fallback for a code that has no row. The answer
 * carries a name for the log, a coarser reason for the application and, for sign-in and media, a
 * usage event and whether to try again. Two further functions turn the application's reasons into
 * text by position. Nothing here keeps state, so the order of calls doesn't matter.
 */
#include "zar/deriduzuviz/meeting/reasons.h"

#include <utility>

#include "base/tables/lookup.h"

namespace {

using Fail = VirezIzidiziraFailReason;
using End = VirezIzidiziraDisconnectReason;
using Usage = ZarAnalyticsEventAction;

// Names the last positional value of a row. A row that omits it is not transient, and since it
// follows the usage event, a transient row must give that event too.
constexpr bool kTransient = true;

}  // namespace

// Several sign-in results share one reason, so the application learns less than the log and the
// usage events do. The `using enum` stays inside the function because the code enumerations share
// names such as `NoResponse`; the targets are written with `Fail::` or `End::` for the same
// reason.
DarodFailure DarodReasonOf(ZarLogInResult code) {
  using enum ZarLogInResult;
  // A wrong user or password reaches the application as `ConnectionFailed`, just as a failed
  // connection does. Only the name and the usage event, `LoginFailedAuthentication`, show the
  // difference. The names are separate texts and can differ from the enumerators, as with
  // `RoomFull` and "RoomIsFull", so don't derive one from the other.
  static constexpr std::pair<ZarLogInResult, DarodFailure> kRows[] = {
      {Ok, {"DAROD_USERLOGINRESULT_OK", Fail::MiscError, Usage::LoginSuccess}},
      {ConnectionFailed, {"DAROD_USERLOGINRESULT_ConnectionFailed", Fail::ConnectionFailed, Usage::LoginFailedConnect}},
      {ConnectionLost, {"DAROD_USERLOGINRESULT_ConnectionLost", Fail::ConnectionLost, Usage::LoginFailedConnect}},
      {ConnectionTimeout,
       {"DAROD_USERLOGINREASON_ConnectionTimeout", Fail::ConnectionTimeout, Usage::LoginFailedConnect}},
      {NoResponse, {"DAROD_USERLOGINRESULT_NoResponse", Fail::NoResponse, Usage::LoginFailedResponseTimeout}},
      {Terminated, {"DAROD_USERLOGINRESULT_Terminated", Fail::Terminated, Usage::LoginFailedMiscError}},
      {InvalidUser, {"DAROD_USERLOGINRESULT_InvalidUser", Fail::ConnectionFailed, Usage::LoginFailedAuthentication}},
      {InvalidPassword,
       {"DAROD_USERLOGINRESULT_InavlidPassword", Fail::ConnectionFailed, Usage::LoginFailedAuthentication}},
      {MiscAuthError, {"DAROD_USERLOGINRESULT_MiscAuthError", Fail::ConnectionFailed, Usage::LoginFailedMiscError}},
      {Cancelled, {"DAROD_USERLOGINRESULT_Cancelled", Fail::MiscError, Usage::LoginFailedMiscError}},
      {MiscError, {"DAROD_USERLOGINRESULT_MiscError", Fail::MiscError, Usage::LoginFailedMiscError}},
      {WebProxyAuthRequired,
       {"DAROD_USERLOGINRESULT_WebProxyAuthenticationRequired", Fail::MiscError,
        Usage::LoginFailedWebProxyAuthRequired}},
      {ServiceUnavailable, {"DAROD_USERLOGINRESULT_ServiceUnavailable", Fail::MiscError, Usage::LoginFailedConnect}},
      {RoomFull, {"DAROD_USERLOGINRESULT_RoomIsFull", Fail::ResourceFull, Usage::LoginFailedConnect}},
      {RoomDisabled, {"DAROD_USERLOGINRESULT_RoomIsDisabled", Fail::MiscError, Usage::LoginFailedConnect}},
      {TlsFailed, {"DAROD_USERLOGINRESULT_TlsFailed", Fail::MiscError, Usage::LoginFailedConnect}},
      {CertificateVerificationFailed,
       {"DAROD_USERLOGINRESULT_CertificateVerificationFailed", Fail::MiscError, Usage::LoginFailedConnect}},
      {UnsupportedTenantVersion,
       {"DAROD_USERLOGINRESULT_UnsupportedTenantVersion", Fail::MiscError, Usage::LoginFailedUnsupportedTenantVersion}},
      {NoValidNetworkInterface,
       {"DAROD_USERLOGINRESULT_NoValidNetworkInterface", Fail::MiscError, Usage::LoginFailedConnect}},
  };
  // A code without a row is logged as "DEFAULT" but otherwise counts like `MiscError`.
  return ZarLookUp(code, {"DEFAULT", Fail::MiscError, Usage::LoginFailedMiscError}, kRows);
}

// Covers the search for a room. Its names have the same prefix as those of room creation, so a
// name such as "DAROD_USERROOMCREATERESULT_NoResponse" alone doesn't tell which of the two steps
// failed.
DarodFailure DarodReasonOf(ZarSearchStatus code) {
  using enum ZarSearchStatus;
  // No usage event is given in these rows, so that field holds the zero value of its enumeration
  // and must not be reported. Silence here is `NoResponseFromResource`, whereas silence at sign-in
  // is `NoResponse`.
  static constexpr std::pair<ZarSearchStatus, DarodFailure> kRows[] = {
      {Ok, {"DAROD_USERROOMCREATERESULT_OK", Fail::MiscError}},
      {NoRecords, {"DAROD_USERROOMCREATERESULT_NotFound", Fail::MiscError}},
      {MiscRemoteError, {"DAROD_USERROOMCREATERESULT_MiscRemoteError", Fail::MiscRemoteError}},
      {NoResponse, {"DAROD_USERROOMCREATERESULT_NoResponse", Fail::NoResponseFromResource}},
  };
  // Whatever has no row counts as a local error, with a name that says so.
  return ZarLookUp(code, {"DAROD_USERROOMCREATERESULT_MiscLocalError", Fail::MiscLocalError}, kRows);
}

DarodFailure DarodReasonOf(ZarRoomCreateResult code) {
  using enum ZarRoomCreateResult;
  // `Unauthorized` becomes `InvalidResourceId`, so the application can't tell a forbidden creation
  // from a bad room. `DuplicateName` and `LimitReached` are both `MiscError` and differ only in
  // the name.
  static constexpr std::pair<ZarRoomCreateResult, DarodFailure> kRows[] = {
      {Ok, {"DAROD_USERROOMCREATERESULT_OK", Fail::MiscError}},
      {NoResponse, {"DAROD_USERROOMCREATERESULT_NoResponse", Fail::NoResponseFromResource}},
      {Unauthorized, {"DAROD_USERROOMCREATERESULT_Unauthorized", Fail::InvalidResourceId}},
      {MiscRemoteError, {"DAROD_USERROOMCREATERESULT_MiscRemoteError", Fail::MiscRemoteError}},
      {DuplicateName, {"DAROD_USERROOMCREATERESULT_DuplicateName", Fail::MiscError}},
      {LimitReached, {"DAROD_USERROOMCREATERESULT_LimitReached", Fail::MiscError}},
  };
  // The same fallback as for the search, so an unlisted code looks alike from either step.
  return ZarLookUp(code, {"DAROD_USERROOMCREATERESULT_MiscLocalError", Fail::MiscLocalError}, kRows);
}

// Covers entering the room, before any question of its media, which has an overload of its own
// below.
DarodFailure DarodReasonOf(ZarRoomEnterFailure code) {
  using enum ZarRoomEnterFailure;
  // A wrong password and an unknown room both become `InvalidResourceId`. The media table differs:
  // there a wrong password is `InvalidToken`.
  static constexpr std::pair<ZarRoomEnterFailure, DarodFailure> kRows[] = {
      {NoResponse, {"DAROD_ROOMENTERRESULT_NoResponse", Fail::NoResponseFromResource}},
      {InvalidPassword, {"DAROD_ROOMENTERRESULT_InvalidPassword", Fail::InvalidResourceId}},
      {UnknownRoom, {"DAROD_ROOMENTERRESULT_UnknownRoom", Fail::InvalidResourceId}},
      {RoomFull, {"DAROD_ROOMENTERRESULT_RoomFull", Fail::ResourceFull}},
      {NotMember, {"DAROD_ROOMENTERRESULT_NotMember", Fail::NotMember}},
      {Banned, {"DAROD_ROOMENTERRESULT_Banned", Fail::Banned}},
      {MiscLocalError, {"DAROD_ROOMENTERRESULT_MiscLocalEroor", Fail::MiscLocalError}},
      {MiscRemoteError, {"DAROD_ROOMENTERRESULT_MiscRemoteError", Fail::MiscRemoteError}},
  };
  // Cancelling has no row of its own, so an unlisted code and a cancelled entry carry the same
  // name.
  return ZarLookUp(code, {"DAROD_ROOMENTERRESULT_Cancelled", Fail::MiscError}, kRows);
}

// The one failure table that marks rows as transient. The mark is independent of the reason:
// `InvalidRoom` and `NoConference` both give `InvalidResourceId`, but only `NoConference` is worth
// another try.
DarodFailure DarodReasonOf(ZarRoomMediaFailReason code) {
  using enum ZarRoomMediaFailReason;
  // Rows that depend on the room or on what the user entered, such as a wrong password, a full
  // room or a locked conference, are not transient. Lost connections, missing answers and
  // unspecific errors are. A new row without the last value is treated as final.
  static constexpr std::pair<ZarRoomMediaFailReason, DarodFailure> kRows[] = {
      {Cancelled,
       {"DAROD_ROOMMEDIAFAILREASON_Cancelled", Fail::MediaFailed, Usage::JoinConferenceFailedConnectionError}},
      {InvalidPassword,
       {"DAROD_ROOMMEDIAFAILREASON_InvalidPassword", Fail::InvalidToken, Usage::JoinConferenceFailedWrongPin}},
      {RoomFull, {"DAROD_ROOMMEDIAFAILREASON_RoomIsFull", Fail::ResourceFull, Usage::JoinConferenceFailedRoomFull}},
      {InvalidRoomKey,
       {"DAROD_ROOMMEDIAFAILREASON_InvalidRoomKey", Fail::InvalidResourceId,
        Usage::JoinConferenceFailedConnectionError}},
      {RoomDisabled,
       {"DAROD_ROOMMEDIAFAILREASON_RoomDisabled", Fail::RoomDisabled, Usage::JoinConferenceFailedRoomDisabled}},
      {AllLinesInUse,
       {"DAROD_ROOMMEDIAFAILREASON_AllLinesInUse", Fail::AllLinesInUse, Usage::JoinConferenceFailedConnectionError}},
      {ConnectionError,
       {"DAROD_ROOMMEDIAFAILREASON_ConnectionError", Fail::ConnectionFailed, Usage::JoinConferenceFailedConnectionError,
        kTransient}},
      {InvalidRoom,
       {"DAROD_ROOMMEDIAFAILREASON_InvalidRoom", Fail::InvalidResourceId, Usage::JoinConferenceFailedConnectionError}},
      {ConferenceLocked,
       {"DAROD_ROOMMEDIAFAILREASON_ConferenceLocked", Fail::RoomLocked, Usage::JoinConferenceFailedConferenceLocked}},
      {UnknownError,
       {"DAROD_ROOMMEDIAFAILREASON_UnknownError", Fail::MiscError, Usage::JoinConferenceFailedUnknownError,
        kTransient}},
      {NoConference,
       {"DAROD_ROOMMEDIAFAILREASON_NoConference", Fail::InvalidResourceId, Usage::JoinConferenceFailedConnectionError,
        kTransient}},
      {SignalingConnectionLost,
       {"DAROD_ROOMMEDIAFAILREASON_SignalingConnectionLost", Fail::ConnectionLost,
        Usage::JoinConferenceFailedConnectionError, kTransient}},
      {MediaConnectionLost,
       {"DAROD_ROOMMEDIAFAILREASON_MediaConnectionLost", Fail::ConnectionLost,
        Usage::JoinConferenceFailedConnectionError, kTransient}},
      {NoResponse,
       {"DAROD_ROOMMEDIAFAILREASON_NoResponse", Fail::NoResponseFromResource,
        Usage::JoinConferenceFailedConnectionError, kTransient}},
      {Rejected,
       {"DAROD_ROOMMEDIAFAILREASON_Rejected", Fail::Rejected, Usage::JoinConferenceFailedConnectionError, kTransient}},
      {MiscLocalError,
       {"DAROD_ROOMMEDIAFAILREASON_MiscLocalError", Fail::MiscLocalError, Usage::JoinConferenceFailedConnectionError,
        kTransient}},
      {MiscRemoteError,
       {"DAROD_ROOMMEDIAFAILREASON_MiscRemoteError", Fail::MiscRemoteError, Usage::JoinConferenceFailedConnectionError,
        kTransient}},
  };
  // Shares its name with the row for `MiscRemoteError` but not its meaning: the reason is
  // `MiscError` and it is not transient. The log name alone can't tell these two apart.
  return ZarLookUp(
      code, {"DAROD_ROOMMEDIAFAILREASON_MiscRemoteError", Fail::MiscError, Usage::JoinConferenceFailedConnectionError},
      kRows);
}

// Tells why media that was working ended, so it gives a disconnect reason and not a failure.
DarodEnding DarodReasonOf(ZarRoomMediaDisableReason code) {
  using enum ZarRoomMediaDisableReason;
  // Use `isTransient`, not the reason, to decide on another try: `SessionTerminated` and
  // `MediaConnectionLost` both end as `ConnectionLost`, yet only the second is transient.
  static constexpr std::pair<ZarRoomMediaDisableReason, DarodEnding> kRows[] = {
      {Disabled, {"DAROD_ROOMMEDIADISABLEREASON_Disabled", End::Disconnected, Usage::ConferenceEndLeft}},
      {SignalingConnectionLost,
       {"DAROD_ROOMMEDIADISABLEREASON_SignalingConnectionLost", End::ConnectionLost,
        Usage::ConferenceEndSignalingConnectionLost, kTransient}},
      {MediaConnectionLost,
       {"DAROD_ROOMMEDIADISABLEREASON_MediaConnectionLost", End::ConnectionLost,
        Usage::ConferenceEndMediaConnectionLost, kTransient}},
      {Booted, {"DAROD_ROOMMEDIADISABLEREASON_Booted", End::Terminated, Usage::ConferenceEndBooted}},
      {SessionTerminated,
       {"DAROD_ROOMMEDIADISABLEREASON_SessionTerminated", End::ConnectionLost, Usage::ConferenceEndUnknownError}},
      {ServerShuttingDown,
       {"DAROD_ROOMMEDIADISABLEREASON_ServerShuttingDown", End::Terminated, Usage::ConferenceEndUnknownError}},
      {ConferenceDestroyed,
       {"DAROD_ROOMMEDIADISABLEREASON_ConferenceDestroyed", End::Terminated, Usage::ConferenceEndUnknownError}},
      {MiscLocalError,
       {"DAROD_ROOMMEDIADISABLEREASON_MiscLocalError", End::MiscLocalError, Usage::ConferenceEndUnknownError,
        kTransient}},
  };
  // Unlike the fallback for media that failed to start, this one is transient, so an unlisted code
  // leads to another try wherever the caller follows the flag.
  return ZarLookUp(code,
                   {"DAROD_ROOMMEDIADISABLEREASON_MiscRemoteError", End::MiscRemoteError,
                    Usage::ConferenceEndUnknownError, kTransient},
                   kRows);
}

DarodEnding DarodReasonOf(ZarRoomExitReason code) {
  using enum ZarRoomExitReason;
  // Being removed and a room that shuts down both end as `Terminated`; the name keeps them apart.
  // These rows set neither a usage event nor the transient mark.
  static constexpr std::pair<ZarRoomExitReason, DarodEnding> kRows[] = {
      {Left, {"DAROD_ROOMEXITREASON_Left", End::Disconnected}},
      {NoResponse, {"DAROD_ROOMEXITREASON_NoResponse", End::NoResponse}},
      {Booted, {"DAROD_ROOMEXITREASON_Booted", End::Terminated}},
      {ShuttingDown, {"DAROD_ROOMEXITREASON_ShuttingDown", End::Terminated}},
      {MiscLocalError, {"DAROD_ROOMEXITREASON_MiscLocalError", End::MiscLocalError}},
      {MiscRemoteError, {"DAROD_ROOMEXITREASON_MiscRemoteError", End::MiscRemoteError}},
  };
  // An unlisted code is named as a protocol violation and gives the general `MiscError`.
  return ZarLookUp(code, {"DAROD_ROOMEXITREASON_ProtocolViolation", End::MiscError}, kRows);
}

DarodEnding DarodReasonOf(ZarLogOutReason code) {
  using enum ZarLogOutReason;
  // The first six rows each have a reason of their own. From `LoggedInElsewhere` on, each gives
  // `MiscError`, the same as the fallback, so those rows serve only to put a precise name in the
  // log. Removing one would change the log but not what the application sees.
  static constexpr std::pair<ZarLogOutReason, DarodEnding> kRows[] = {
      {LoggedOut, {"DAROD_USERLOGOUTREASON_LoggedOut", End::Disconnected}},
      {ConnectionLost, {"DAROD_USERLOGOUTREASON_ConnectionLost", End::ConnectionLost}},
      {ConnectionTimeout, {"DAROD_USERLOGOUTREASON_ConnectionTimeout", End::ConnectionTimeout}},
      {NoResponse, {"DAROD_USERLOGOUTREASON_NoResponse", End::NoResponse}},
      {Terminated, {"DAROD_USERLOGOUTREASON_Terminated", End::Terminated}},
      {MiscError, {"DAROD_USERLOGOUTREASON_MiscError", End::MiscError}},
      {LoggedInElsewhere, {"DAROD_USERLOGOUTREASON_LoggedInElsewhere", End::MiscError}},
      {NetworkInterfaceChanged, {"DAROD_USERLOGOUTREASON_NetworkInterfaceChanged", End::MiscError}},
      {EpClientBadConnect, {"DAROD_USERLOGOUTREASON_EpClientBadConnection", End::MiscError}},
      {EpClientBadVersion, {"DAROD_USERLOGOUTREASON_EpClientBadVersion", End::MiscError}},
      {EpClientBadSessionId, {"DAROD_USERLOGOUTREASON_EpClientBadSessionId", End::MiscError}},
      {EpClientBadComms, {"DAROD_USERLOGOUTREASON_EpClientBadComms", End::MiscError}},
      {EpClientRebootRequested, {"DAROD_USERLOGOUTREASON_EpClientRebootRequested", End::MiscError}},
      {EpClientShutdownRequested, {"DAROD_USERLOGOUTREASON_EpClientShutdownRequested", End::MiscError}},
      {EpClientRestartRequested, {"DAROD_USERLOGOUTREASON_EpClientRestartRequested", End::MiscError}},
      {EpClientInternalError, {"DAROD_USERLOGOUTREASON_EpClientInternalError", End::MiscError}},
      {EndpointNotBound, {"DAROD_USERLOGOUTREASON_EndpointNotBound", End::MiscError}},
      {InvalidAuthentication, {"DAROD_USERLOGOUTREASON_InvalidAuth", End::MiscError}},
      {EpClientStartFailure, {"DAROD_USERLOGOUTREASON_EpClientStartFailure", End::MiscError}},
  };
  return ZarLookUp(code, {"DEFAULT", End::MiscError}, kRows);
}

// Here the application has an enumeration of its own with nearly the same values, so the rows lose
// no detail, unlike those for sign-in.
DarodReason<DarodUserGetAuthTypesResult> DarodReasonOf(ZarAuthTypesResult code) {
  using enum ZarAuthTypesResult;
  using Result = DarodUserGetAuthTypesResult;
  static constexpr std::pair<ZarAuthTypesResult, DarodReason<Result>> kRows[] = {
      {Ok, {"DAROD_USERGETAUTHTYPESRESULT_OK", Result::OK}},
      {ConnectionFailed, {"DAROD_USERGETAUTHTYPESRESULT_ConnectionFailed", Result::ConnectionFailed}},
      {ConnectionLost, {"DAROD_USERGETAUTHTYPESRESULT_ConnectionLost", Result::ConnectionLost}},
      {ConnectionTimeout, {"DAROD_USERGETAUTHTYPESRESULT_ConnectionTimeout", Result::ConnectionTimeout}},
      {NoResponse, {"DAROD_USERGETAUTHTYPESRESULT_NoResponse", Result::NoResponse}},
      {MiscRemoteError, {"DAROD_USERGETAUTHTYPESRESULT_MiscRemoteError", Result::MiscRemoteError}},
      {WebProxyAuthFailed,
       {"DAROD_USERGETAUTHTYPESRESULT_WebProxyAuthenticationFailed", Result::WebProxyAuthenticationFailed}},
      {ServiceUnavailable, {"DAROD_USERGETAUTHTYPESRESULT_ServiceUnavailable", Result::ServiceUnavailable}},
      {TlsFailed, {"DAROD_USERGETAUTHTYPESRESULT_TlsFailed", Result::TlsFailed}},
      {UnsupportedTenantVersion,
       {"DAROD_USERGETAUTHTYPESRESULT_UnSupportedTenantVersion", Result::UnSupportedTenantVersion}},
      {NoValidNetworkInterface,
       {"DAROD_USERGETAUTHTYPESRESULT_NoValidNetworkInterface", Result::NoValidNetworkInterface}},
  };
  // The only way to `MiscLocalError`, as no row gives it. The log then shows "DEFAULT" and not a
  // name with that reason.
  return ZarLookUp(code, {"DEFAULT", Result::MiscLocalError}, kRows);
}

// Returns the bare type without a name or usage event, so the table holds plain pairs of
// enumerators.
DarodUserAuthType DarodUserAuthTypeOf(ZarPortalLogInKind kind) {
  using Kind = ZarPortalLogInKind;
  using Type = DarodUserAuthType;
  // `Guest` doesn't map to its namesake: `Kind::None` gives `Type::Guest`, while `Kind::Guest`
  // gives `Type{6}`. The values written as numbers don't follow a reordering of their enumeration,
  // so check them by hand when either one changes.
  static constexpr std::pair<Kind, Type> kRows[] = {{Kind::None, Type::Guest},
                                                    {Kind::RefreshToken, Type::RefreshToken},
                                                    {Kind::AccessToken, Type::AccessToken},
                                                    {Kind{4}, Type::ProvisionToken},
                                                    {Kind{5}, Type::Facebook},
                                                    {Kind::Guest, Type{6}},
                                                    {Kind::Saml, Type::Saml},
                                                    {Kind::AccessCard, Type::Cac}};
  // No row gives `Password`; it is the answer for each kind not listed.
  return ZarLookUp(kind, Type::Password, kRows);
}

// Uses the reason as an index, so it must be from 0 to 23. A reason added to the enumeration needs
// its text here at the same position.
const char* VirezIzidiziraFailReasonToString(VirezIzidiziraFailReason reason) {
  // The two "Unknown" entries fill positions 21 and 22 and so keep `Rejected` at 23; dropping them
  // would shift it.
  constexpr const char* kNames[] = {
      "DAROD_CONNECTORFAILREASON_ConnectionFailed",
      "DAROD_CONNECTORFAILREASON_ConnectionLost",
      "DAROD_CONNECTORFAILREASON_ConnectionTimeout",
      "DAROD_CONNECTORFAILREASON_NoResponse",
      "DAROD_CONNECTORFAILREASON_Terminated",
      "DAROD_CONNECTORFAILREASON_InvalidToken",
      "DAROD_CONNECTORFAILREASON_UnableToCreateResource",
      "DAROD_CONNECTORFAILREASON_NoResponseFromResource",
      "DAROD_CONNECTORFAILREASON_InvalidResourceId",
      "DAROD_CONNECTORFAILREASON_ResourceFull",
      "DAROD_CONNECTORFAILREASON_NotMember",
      "DAROD_CONNECTORFAILREASON_Banned",
      "DAROD_CONNECTORFAILREASON_MediaNotEnabled",
      "DAROD_CONNECTORFAILREASON_MediaFailed",
      "DAROD_CONNECTORFAILREASON_MiscLocalError",
      "DAROD_CONNECTORFAILREASON_MiscRemoteError",
      "DAROD_CONNECTORFAILREASON_MiscError",
      "DAROD_CONNECTORFAILREASON_InvalidDisplayNameLength",
      "DAROD_CONNECTORFAILREASON_RoomLocked",
      "DAROD_CONNECTORFAILREASON_RoomDisabled",
      "DAROD_CONNECTORFAILREASON_AllLinesInUse",
      "Unknown",
      "Unknown",
      "DAROD_CONNECTORFAILREASON_Rejected",
  };
  // The array is local, but its entries point to string literals, which last as long as the
  // program, so the caller may keep the pointer and must not free it.
  return kNames[static_cast<int>(reason)];
}

// Works by position like the function above, here for values from 0 to 7.
const char* VirezIzidiziraDisconnectReasonToString(VirezIzidiziraDisconnectReason reason) {
  // Read across, two to a line: 0 is Disconnected, 1 is ConnectionLost, 2 is ConnectionTimeout and
  // 3 is NoResponse.
  constexpr const char* kNames[] = {
      "DAROD_CONNECTORDISCONNECTREASON_Disconnected",      "DAROD_CONNECTORDISCONNECTREASON_ConnectionLost",
      "DAROD_CONNECTORDISCONNECTREASON_ConnectionTimeout", "DAROD_CONNECTORDISCONNECTREASON_NoResponse",
      "DAROD_CONNECTORDISCONNECTREASON_Terminated",        "DAROD_CONNECTORDISCONNECTREASON_MiscLocalError",
      "DAROD_CONNECTORDISCONNECTREASON_MiscRemoteError",   "DAROD_CONNECTORDISCONNECTREASON_MiscError",
  };
  return kNames[static_cast<int>(reason)];
}
