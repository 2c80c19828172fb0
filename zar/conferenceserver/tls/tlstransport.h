// TLS over any stream transport, as client and as server.
//
//   const auto tls = ZarCsTlsTransportConstruct(tcp);
//   const auto socket = tls->createSocket({tls, "", 0, ZarCsTlsSettingsShare({.authorityFile = path})});
//   const auto connection = socket->connect({tls, "portal.example", 443, nullptr});
//
// Settings that don't load show as the status of every connect, and as `listen` returning false. A peer that comes in
// is handed on after its handshake. Receivers get at most 2,048 bytes at once. No close notice is sent.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "base/timer/clock.h"
#include "base/zarnet/transport.h"
#include "zar/conferenceserver/tls/tlssettings.h"

struct x509_st;

/// Besides these, the statuses of the transport below come through, and ETIMEDOUT for a handshake that takes too long.
enum ZarCsTlsStatus : int {
  kZarCsTlsWriteFailed = 0x4000005,  ///< also ends a client that tries to renegotiate
  kZarCsTlsClosedByPeer = 0x4000006,
  kZarCsTlsHandshakeFailed = 0x4000007,
  kZarCsTlsReadFailed = 0x4000008,
  kZarCsTlsHostNameMismatch = 0x4000009,
  kZarCsTlsNoContext = 0x400000a,
  kZarCsTlsNoSession = 0x400000b,
  kZarCsTlsNoCipher = 0x400000f,
  kZarCsTlsBadPreSharedKey = 0x4000010,  ///< the key is no Base64, or its hint is too long
  kZarCsTlsBadAuthorities = 0x4000011,
  kZarCsTlsBadCertificate = 0x4000013,
  kZarCsTlsBadPrivateKey = 0x4000014,
};

/// `addressType` is the transport's name, "TLS" when empty. Without a clock it takes the process's.
std::shared_ptr<ZarTransport> ZarCsTlsTransportConstruct(std::shared_ptr<ZarTransport> lower,
                                                         const std::string& addressType = {},
                                                         std::shared_ptr<ovra5::Clock> clock = nullptr);

/// For `ZarTransportAddress::settings`.
std::shared_ptr<const ZarTransportSettings> ZarCsTlsSettingsShare(ZarCsTlsSettings settings);
/// Null when the address has none.
const ZarCsTlsSettings* ZarCsTlsTransportAddressGetSettings(const ZarTransportAddress& address);

/// What OpenSSL has found wrong with the peer's certificate, also after the connect has failed. 0 when nothing, or when
/// there is no TLS in this connection. Of several layers the topmost that found something counts.
long ZarCsTlsTransportConnectionGetVerifyResult(const ZarConnection& connection);
/// What the peer has shown and we have verified. Null while it is opening, when the peer has shown none, and when this
/// is no TLS connection, whatever it stands on.
std::shared_ptr<const x509_st> ZarCsTlsTransportConnectionGetPeerCertificate(const ZarConnection& connection);
const char* ZarCsTlsGetVerifyErrorString(long verifyResult);

const char* ZarCsTlsGetLibraryVersion();
