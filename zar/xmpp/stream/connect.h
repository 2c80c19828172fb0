// Which server a stream goes to, and as whom.
//
//   auto server = ZarXmppServerParse("xmpp.example");
//   server->tcp = tcp;
//   const std::string resource = ZarXmppResourceConstruct(endpointId);
//   auto stream = ZarXmppClientStreamConstruct(*server, {"ann_tenant@xmpp.example", token, resource});
//   stream->open(listener);
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes/secret.h"
#include "base/http/proxy.h"
#include "base/timer/clock.h"
#include "base/zarnet/transport.h"
#include "zar/conferenceserver/tls/tlssettings.h"
#include "zar/xmpp/stream/stream.h"

enum class ZarXmppScheme {
  Wss,  ///< WebSocket over TLS
  Ws,   ///< WebSocket in the clear. Logins that would show the password aren't made.
  Xmpp  ///< TCP that changes to TLS
};

struct ZarXmppServer {
  ZarXmppScheme scheme = ZarXmppScheme::Wss;
  std::string host{};
  std::uint16_t port = 0;  ///< 0: the scheme's own
  std::shared_ptr<ZarTransport> tcp{};
  /// Gives the web proxy for "https://host[:port]"; it may block. WebSockets call it before each connection, since a
  /// new network may have another proxy. That may be after the stream was dropped, for the connection that closes it.
  /// Without this function, or when it gives no host, they connect directly.
  std::function<ovra5::http::Proxy(const std::string& url)> findWebProxy{};
  ZarCsTlsSettings tls{};
  std::shared_ptr<ovra5::Clock> clock{};  ///< none: the process's
};

/// What an application calls a server: "[scheme://]host[:port]", with "wss" when it names no scheme. Nothing for other
/// schemes.
std::optional<ZarXmppServer> ZarXmppServerParse(std::string_view text);

struct ZarXmppAccount {
  std::string address{};  ///< "name@domain"; "@domain": anybody, where the server lets them in
  ZarSecretText password{};
  std::string resource{};  ///< empty: the server names one
};

/// A resource that this endpoint hasn't had before.
std::string ZarXmppResourceConstruct(const std::string& endpointId);

/// Null when the address has no domain.
std::shared_ptr<ZarXmppStream> ZarXmppClientStreamConstruct(const ZarXmppServer& server, ZarXmppAccount account);

/// A component has a domain of its own, and a secret that it shares with the server. The way to the server is plain
/// TCP, so it belongs into one machine or a closed network; `scheme` and `tls` aren't read. Its stream ends with its
/// connection: the server knows no way to resume it, and refuses what comes for the component until that has opened
/// another one.
std::shared_ptr<ZarXmppStream> ZarXmppComponentStreamConstruct(const ZarXmppServer& server, std::string domain,
                                                               ZarSecretText secret);
