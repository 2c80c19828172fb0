#include "zar/xmpp/stream/connect.h"

#include <utility>

#include "base/timer/timerservice.h"
#include "zar/conferenceserver/tls/tlstransport.h"
#include "zar/xmpp/stream/connection.h"
#include "zar/xmpp/stream/starttlstransport.h"
#include "zar/xmpp/stream/websockettransport.h"

namespace {

constexpr std::uint16_t kPorts[] = {443, 5280, 5222};  // of the schemes
constexpr std::uint16_t kComponentPort = 5347;

std::shared_ptr<ZarTransport> transportTo(const ZarXmppServer& server, const std::string& domain) {
  const bool isWebSocket = server.scheme != ZarXmppScheme::Xmpp, isSecure = server.scheme != ZarXmppScheme::Ws;
  auto transport = server.tcp;
  if (!isWebSocket) transport = ZarXmppStartTlsTransportConstruct(std::move(transport), domain, server.clock);
  if (isSecure) transport = ZarCsTlsTransportConstruct(std::move(transport), {}, server.clock);
  if (!isWebSocket) return transport;
  return ZarXmppWebSocketTransportConstruct(std::move(transport), {isSecure, "/ws-xmpp", "xmpp"}, server.clock);
}

std::shared_ptr<ZarXmppStream> construct(const ZarXmppServer& server, std::shared_ptr<ZarTransport> transport,
                                         std::uint16_t usualPort, ZarXmppStreamPlan plan) {
  if (!transport) return nullptr;
  plan.socket = transport->createSocket({transport, "", 0, ZarCsTlsSettingsShare(server.tls)});
  plan.server = {transport, server.host, server.port ? server.port : usualPort, nullptr};
  plan.clock = server.clock ? server.clock : ovra5::TimerService::instance();
  return ZarXmppStreamConstruct(std::move(plan));
}

}  // namespace

std::shared_ptr<ZarXmppStream> ZarXmppClientStreamConstruct(const ZarXmppServer& server, ZarXmppAccount account) {
  const auto at = account.address.rfind('@');
  if (at == std::string::npos) return nullptr;
  const std::string domain = account.address.substr(at + 1);
  return construct(server, transportTo(server, domain), kPorts[static_cast<std::size_t>(server.scheme)],
                   {.domain = domain,
                    .user = account.address.substr(0, at),
                    .secret = std::move(account.password),
                    .resource = std::move(account.resource),
                    .isSecure = server.scheme != ZarXmppScheme::Ws});
}

std::shared_ptr<ZarXmppStream> ZarXmppComponentStreamConstruct(const ZarXmppServer& server, std::string domain,
                                                               ZarSecretText secret) {
  return construct(server, server.tcp, kComponentPort,
                   {.isClient = false, .domain = std::move(domain), .secret = std::move(secret)});
}
