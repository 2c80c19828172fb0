#include "zar/portal/plugin/results.h"

#include "base/tables/lookup.h"

using Status = ZarPortalStatus;

ZarLogInResult ZarPortalLogInResultOf(Status status, bool hasValidInterfaces) {
  using enum ZarLogInResult;
  const auto unreached = hasValidInterfaces ? ConnectionFailed : NoValidNetworkInterface;
  return ZarLookUp(status, MiscError,
                   {{Status::Ok, Ok},
                    {Status::ConnectionFailed, unreached},
                    {Status::EndpointClientFailed, unreached},
                    {Status::NoResponse, NoResponse},
                    {Status::InvalidAuthentication, InvalidPassword},
                    {Status::RoomDisabled, RoomDisabled},
                    {Status::UserNotFound, InvalidUser},
                    {Status::RoomFull, RoomFull},
                    {Status::WebProxyAuthenticationFailed, WebProxyAuthRequired},
                    {Status::ServiceUnavailable, ServiceUnavailable},
                    {Status::TlsFailed, TlsFailed},
                    {Status::CertificateRefused, CertificateVerificationFailed},
                    {Status::VersionNotSupported, UnsupportedTenantVersion}});
}

ZarAuthTypesResult ZarPortalAuthTypesResultOf(Status status, bool hasValidInterfaces) {
  using enum ZarAuthTypesResult;
  const auto unreached = hasValidInterfaces ? ConnectionFailed : NoValidNetworkInterface;
  return ZarLookUp(status, MiscRemoteError,
                   {{Status::Ok, Ok},
                    {Status::ConnectionFailed, unreached},
                    {Status::EndpointClientFailed, unreached},
                    {Status::NoResponse, NoResponse},
                    {Status::WebProxyAuthenticationFailed, WebProxyAuthFailed},
                    {Status::ServiceUnavailable, ServiceUnavailable},
                    {Status::TlsFailed, TlsFailed},
                    {Status::VersionNotSupported, UnsupportedTenantVersion}});
}

ZarLogOutReason ZarPortalLogOutReasonOf(ZarPortalLostReason reason) {
  using enum ZarLogOutReason;
  using Lost = ZarPortalLostReason;
  return ZarLookUp(reason, MiscError,
                   {{Lost::Unbound, LoggedInElsewhere},
                    {Lost::ManagerUnreachable, NetworkInterfaceChanged},
                    {Lost::BadConnect, EpClientBadConnect},
                    {Lost::BadVersion, EpClientBadVersion},
                    {Lost::BadSessionId, EpClientBadSessionId},
                    {Lost::BadComms, EpClientBadComms},
                    {Lost::RebootRequested, EpClientRebootRequested},
                    {Lost::ShutdownRequested, EpClientShutdownRequested},
                    {Lost::RestartRequested, EpClientRestartRequested},
                    {Lost::InternalError, EpClientInternalError},
                    {Lost::NotBound, EndpointNotBound},
                    {Lost::InvalidAuthentication, InvalidAuthentication}});
}

ZarRecordingProfilesResult ZarPortalRecordingProfilesResultOf(Status status) {
  using enum ZarRecordingProfilesResult;
  return ZarLookUp(status, GeneralFailure,
                   {{Status::Ok, Ok},
                    {Status::InvalidArgument, InvalidArgument},
                    {Status::ResourceNotAvailable, ResourceNotAvailable},
                    {Status::ControlMeetingFault, ControlMeetingFailure}});
}

ZarSearchStatus ZarPortalSearchStatusOf(Status status) {
  using enum ZarSearchStatus;
  return ZarLookUp(status, MiscRemoteError,
                   {{Status::Ok, Ok},
                    {Status::RoomKeyNotFound, NoRecords},
                    {Status::EndpointChangeFailed, MiscLocalError},
                    {Status::NoResponse, NoResponse}});
}
