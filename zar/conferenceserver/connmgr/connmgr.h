// Connections to a conference server, over the route that the manager was built with, carrying whole messages; and
// those that servers make to us, while it listens.
//
// No operation here waits, so all may be called under the caller's lock. In return a callback that has begun on another
// thread may still be running when its connection is deleted: callbacks hold weak references.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "zar/conferenceserver/connmgr/proxyinfo.h"
#include "zar/conferenceserver/tls/tlssettings.h"

struct x509_st;
struct ZarCsConnMgr;
struct ZarCsConnMgrConn;

/// They come one at a time, never within an operation, and without a lock.
struct ZarCsConnMgrConnCallbacks {
  using Connection = const std::shared_ptr<ZarCsConnMgrConn>&;

  std::function<void(Connection)> established{};
  /// Once, also for a connection that never came about; not after it was deleted.
  std::function<void(Connection, int reason)> closed{};
  std::function<void(Connection, std::string_view message)> msgReceived{};
};

struct ZarCsConnMgrDestination {
  std::string address{};                     ///< "host:port"
  std::optional<ZarCsTlsSettings> tls{};     ///< nothing: a plain connection
  std::chrono::nanoseconds connAbortTime{};  ///< for connecting; 0 leaves the limit to the transports
  std::chrono::nanoseconds autoCloseTime{};  ///< after which it closes, busy or not; 0 for never
};

/// Without `useFramer` bytes pass as they come. `accepted` is for connections that come in. Null when the clock or the
/// transport is missing or the route is refused. Dropping the last reference stops it.
std::shared_ptr<ZarCsConnMgr> ZarCsConnMgrConstruct(const ZarCsNetwork& network, bool useFramer = true,
                                                    ZarCsConnMgrConnCallbacks accepted = {});

/// Also begins to listen, if the network says where.
void ZarCsConnMgrStart(ZarCsConnMgr& manager);
/// Ends the listening and deletes every connection.
void ZarCsConnMgrStop(ZarCsConnMgr& manager);

/// A new connection, under way. The manager keeps it until it is deleted. Null when the manager isn't started, the
/// address can't be read, or TLS is asked for but not enabled.
std::shared_ptr<ZarCsConnMgrConn> ZarCsConnMgrEstablishConn(ZarCsConnMgr& manager,
                                                            const ZarCsConnMgrDestination& destination,
                                                            ZarCsConnMgrConnCallbacks callbacks);

/// Takes over an open connection that has come in, with callbacks in place of those for all such. Until then it is a
/// stranger's: it lasts 20 s at most, less when many come, and is deleted when it closes. False when it has closed.
bool ZarCsConnMgrTakeConn(ZarCsConnMgr& manager, const std::shared_ptr<ZarCsConnMgrConn>& connection,
                          ZarCsConnMgrConnCallbacks callbacks);

/// Closes it without a callback. False when it was deleted before.
bool ZarCsConnMgrDeleteConn(ZarCsConnMgr& manager, const std::shared_ptr<ZarCsConnMgrConn>& connection);

/// Also while it is still connecting. False once it is closed.
bool ZarCsConnMgrConnSendMsg(ZarCsConnMgrConn& connection, std::string_view message);

/// "host:port"; nothing unless the connection is open.
std::optional<std::string> ZarCsConnMgrConnGetLocalAddressStr(const ZarCsConnMgrConn& connection);
std::optional<std::string> ZarCsConnMgrConnGetRemoteAddressStr(const ZarCsConnMgrConn& connection);

/// See ZarCsTlsTransportConnectionGetPeerCertificate. Null unless the connection is open.
std::shared_ptr<const x509_st> ZarCsConnMgrConnGetPeerCertificate(const ZarCsConnMgrConn& connection);
/// Once it is closed: see ZarCsTlsTransportConnectionGetVerifyResult.
long ZarCsConnMgrConnGetVerifyResult(const ZarCsConnMgrConn& connection);
