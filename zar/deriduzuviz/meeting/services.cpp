// What a sign-in talks to, by the scheme of its server.
#include "zar/deriduzuviz/meeting/tokens.h"
#include "zar/deriduzuviz/meeting/user.h"
#include "zar/portal/plugin/service.h"
#include "zar/xmpp/plugin/xmppservice.h"
#include "zar/xmpp/stream/connect.h"

namespace {

/// The account's address: named along with a password (a tenant's token counts as one), or read from an access token.
std::optional<std::string> accountOf(const ZarPortalLogInCredentials& credentials, const std::string& host) {
  switch (credentials.kind) {
    case ZarPortalLogInKind::Guest:
      return '@' + host;
    case ZarPortalLogInKind::RefreshToken:
    case ZarPortalLogInKind::AccessToken:
      return VorizUzavDecodeTenantToken(credentials.secret);
    default:
      return credentials.name;
  }
}

std::shared_ptr<ZarSignalingService> createXmppService(const ZarPortalSettings& settings, const VorizUzavLogin& login) {
  auto server = ZarXmppServerParse(settings.portal);
  const auto account = server ? accountOf(login.credentials, server->host) : std::nullopt;
  if (!account) return nullptr;
  server->tcp = settings.system.tcp;
  server->clock = settings.system.clock;
  server->findWebProxy = [options = login.transport](const std::string& url) {
    return DarodTransportGetWebProxy(options, url);
  };
  const bool isGuest = login.credentials.kind == ZarPortalLogInKind::Guest;
  const auto stream =
      ZarXmppClientStreamConstruct(*server, {.address = *account,
                                             .password = isGuest ? ZarSecretText() : login.credentials.secret,
                                             .resource = ZarXmppResourceConstruct(settings.endpoint)});
  if (!stream) return nullptr;
  return VorizUzavXmppServiceCreate({.stream = stream,
                                     .clock = settings.system.clock,
                                     .displayName = login.displayName,
                                     .isSecure = server->scheme != ZarXmppScheme::Ws});
}

}  // namespace

VorizUzavServices VorizUzavDefaultServices() {
  return {.byScheme = {{kVorizUzavPortalScheme,
                        [](ZarPortalSettings settings, const VorizUzavLogin& login) {
                          return ZarPortalServiceCreate(std::move(settings), login.credentials);
                        }},
                       {kVorizUzavXmppScheme, createXmppService}}};
}
