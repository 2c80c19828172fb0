/*
 * Turns a server's address and an account into a stream that is yet to be opened. The constructors
 * for clients and components choose an identity, a usual port and a way to make transports, and
 * `construct` joins these into the function that the stream calls for each connection. A client's
 * transports are stacked anew each time, from TCP or a proxy's tunnel upwards: wss adds TLS and
 * then WebSocket, ws only WebSocket. For xmpp, StartTLS goes on TCP, and TLS on that.
 */
#include "zar/xmpp/stream/connect.h"

#include <utility>

#include "base/bytes/random.h"
#include "base/timer/timerservice.h"
#include "platform/network/url.h"
#include "zar/conferenceserver/tls/tlstransport.h"
#include "zar/conferenceserver/webproxy/webproxytransport.h"
#include "zar/xmpp/stream/connection.h"
#include "zar/xmpp/stream/starttlstransport.h"
#include "zar/xmpp/stream/websockettransport.h"

namespace {

struct Scheme {
  ZarXmppScheme scheme;
  const char* name;
  std::uint16_t port;
};
// The rows keep the order of ZarXmppScheme, because its value is the index when a client's usual
// port is looked up: Xmpp is 2 and finds 5222.
constexpr Scheme kSchemes[] = {
    {ZarXmppScheme::Wss, "wss", 443}, {ZarXmppScheme::Ws, "ws", 5280}, {ZarXmppScheme::Xmpp, "xmpp", 5222}};
constexpr std::uint16_t kComponentPort = 5347;

/// TCP, or the tunnels of a web proxy. Null when the proxy's settings are refused.
std::shared_ptr<ZarTransport> transportBelowWebSocket(const ZarXmppServer& server) {
  const std::string url = ZarUrlFormat({.scheme = "https", .host = server.host, .port = server.port});
  const auto proxy = server.findWebProxy ? server.findWebProxy(url) : ovra5::http::Proxy();
  if (proxy.host.empty()) return server.tcp;
  return ZarCsWebProxyTransportConstruct(server.tcp, ZarCsProxyServerFrom(proxy), {}, server.clock);
}

std::shared_ptr<ZarTransport> transportTo(const ZarXmppServer& server, const std::string& domain) {
  const bool isWebSocket = server.scheme != ZarXmppScheme::Xmpp, isSecure = server.scheme != ZarXmppScheme::Ws;
  // StartTLS gets the domain of the account rather than `server.host`, since the two may differ.
  auto transport = isWebSocket ? transportBelowWebSocket(server)
                               : ZarXmppStartTlsTransportConstruct(server.tcp, domain, server.clock);
  if (isSecure) transport = ZarCsTlsTransportConstruct(std::move(transport), {}, server.clock);
  if (!isWebSocket) return transport;
  return ZarXmppWebSocketTransportConstruct(std::move(transport), {isSecure, "/ws-xmpp", "xmpp"}, server.clock);
}

std::shared_ptr<ZarXmppStream> construct(const ZarXmppServer& server, std::uint16_t usualPort, ZarXmppIdentity identity,
                                         std::function<std::shared_ptr<ZarTransport>()> makeTransport) {
  // Holds copies, because the stream calls this when `server` may be long gone. The TLS settings
  // are shared once, for all connections, while the transport is made for each. A port of 0
  // becomes the usual one here.
  const auto connect = [makeTransport = std::move(makeTransport), host = server.host,
                        port = server.port ? server.port : usualPort,
                        tls = ZarCsTlsSettingsShare(server.tls)]() -> std::shared_ptr<ZarConnection> {
    const auto transport = makeTransport();
    if (!transport) return nullptr;
    return transport->createSocket({transport, "", 0, tls})->connect({transport, host, port, nullptr});
  };
  // Must be read before `identity` is moved below. `isClient` counts too: a component's `scheme`
  // may still be the default Wss, though its connection is plain TCP.
  const bool keepsMessages = identity.isClient && server.scheme != ZarXmppScheme::Xmpp;
  return ZarXmppStreamConstruct({.identity = std::move(identity),
                                 .connect = connect,
                                 .keepsMessages = keepsMessages,
                                 .clock = server.clock ? server.clock : ovra5::TimerService::instance()});
}

}  // namespace

std::optional<ZarXmppServer> ZarXmppServerParse(std::string_view text) {
  const auto url = ZarUrlParse(text);
  if (!url || url->host.empty()) return std::nullopt;
  for (const auto& [scheme, name, port] : kSchemes)
    if (url->scheme == name || (url->scheme.empty() && scheme == ZarXmppScheme::Wss))
      return ZarXmppServer{.scheme = scheme, .host = url->host, .port = url->port};
  return std::nullopt;
}

std::string ZarXmppResourceConstruct(const std::string& endpointId) {
  std::string resource = endpointId + '_';
  // Eight bytes become 16 digits, the upper half of each byte first: 0xA7 adds "A7".
  for (const auto byte : ZarRandomBytes(8))
    for (const int digit : {byte >> 4, byte & 15}) resource += "0123456789ABCDEF"[digit];
  return resource;
}

std::shared_ptr<ZarXmppStream> ZarXmppClientStreamConstruct(const ZarXmppServer& server, ZarXmppAccount account) {
  // The last "@" divides the address: "a@b@c" is the user "a@b" at "c", and "@c" leaves the user
  // empty.
  const auto at = account.address.rfind('@');
  if (at == std::string::npos) return nullptr;
  const std::string domain = account.address.substr(at + 1);
  return construct(server, kSchemes[static_cast<std::size_t>(server.scheme)].port,
                   {.domain = domain,
                    .user = account.address.substr(0, at),
                    .secret = std::move(account.password),
                    .resource = std::move(account.resource),
                    .isSecure = server.scheme != ZarXmppScheme::Ws},
                   [server, domain] { return transportTo(server, domain); });
}

std::shared_ptr<ZarXmppStream> ZarXmppComponentStreamConstruct(const ZarXmppServer& server, std::string domain,
                                                               ZarSecretText secret) {
  return construct(server, kComponentPort,
                   {.isClient = false, .domain = std::move(domain), .secret = std::move(secret)},
                   [tcp = server.tcp] { return tcp; });
}
