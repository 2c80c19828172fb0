/*
 * Maps connection statuses, stream errors and login failures to a pair: the result for a stream
 * that was still being opened, and the reason for one that was open. Errors and failures go
 * through the same table of conditions and differ only in what they fall back on.
 */
#include "zar/xmpp/stream/ending.h"

#include <cerrno>

#include "zar/conferenceserver/tls/tlstransport.h"
#include "zar/conferenceserver/webproxy/webproxytransport.h"
#include "zar/xmpp/stream/starttlstransport.h"

using In = ZarLogInResult;
using Out = ZarLogOutReason;
using Error = ZarXmppStreamError;

namespace {

ZarXmppEnding endingOf(const Error& error, ZarXmppEnding other) {
  switch (error.condition.index()) {
    case Error::kAccountDisabled:
      return {In::InvalidUser, Out::InvalidAuthentication};
    case Error::kConflict:
      return {In::MiscError, Out::LoggedInElsewhere};
    case Error::kHostUnknown:
      return {In::ServiceUnavailable, Out::Terminated};
    case Error::kNotAuthorized:
      return {In::InvalidPassword, Out::InvalidAuthentication};
    case Error::kSystemShutdown:
      return {In::Terminated, Out::Terminated};
    case Error::kTemporaryAuthFailure:
      return {In::ServiceUnavailable, Out::InvalidAuthentication};
    default:
      return other;
  }
}

}  // namespace

ZarXmppEnding ZarXmppEndingOfConnection(int status, long verifyResult) {
  constexpr int kLayer = 0x7000000;  // each has statuses of its own
  // The certificate goes before the status: with a nonzero `verifyResult`, even ETIMEDOUT gives
  // CertificateVerificationFailed.
  if (verifyResult != 0 || status == kZarCsTlsHostNameMismatch)
    return {In::CertificateVerificationFailed, Out::ConnectionLost};
  switch (status) {
    case ETIMEDOUT:
      return {In::ConnectionTimeout, Out::ConnectionTimeout};
    case kZarCsWebProxyAuthInfoRequired:
    case kZarCsWebProxyAuthRefused:
    case kZarCsWebProxyNoScheme:
    case kZarCsWebProxyNtlmFailed:
    case kZarCsWebProxyNegotiateFailed:
      return {In::WebProxyAuthRequired, Out::ConnectionLost};
    case kZarXmppStartTlsRefused:
      return {In::TlsFailed, Out::ConnectionLost};
    default:
      // Compares only bits 24 to 26. A status that has them in common with
      // kZarCsTlsHandshakeFailed is a TLS failure, whatever its lower bits say.
      return {(status & kLayer) == (kZarCsTlsHandshakeFailed & kLayer) ? In::TlsFailed : In::ConnectionFailed,
              Out::ConnectionLost};
  }
}

ZarXmppEnding ZarXmppEndingOfError(const Error& error) { return endingOf(error, {In::MiscError, Out::MiscError}); }

// Conditions without a case of their own still count as a failed authentication here, not as a
// general error.
ZarXmppEnding ZarXmppEndingOfLogin(const Error& failure) {
  return endingOf(failure, {In::MiscAuthError, Out::InvalidAuthentication});
}
