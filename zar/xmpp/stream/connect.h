// Which server a stream goes to, and as whom.
//
//   auto stream = ZarXmppClientStreamConstruct({.scheme = ZarXmppScheme::Wss, .host = "xmpp.example", .tcp = tcp},
//                                              {"ann_tenant@xmpp.example", token, "resource"});
//   stream->open(listener);
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "base/bytes/secret.h"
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
  std::uint16_t port = 0;               ///< 0: the scheme's own
  std::shared_ptr<ZarTransport> tcp{};  ///< or the tunnels of a web proxy
  ZarCsTlsSettings tls{};
  std::shared_ptr<ovra5::Clock> clock{};  ///< none: the process's
};

struct ZarXmppAccount {
  std::string address{};  ///< "name@domain"
  ZarSecretText password{};
  std::string resource{};  ///< empty: the server names one
};

std::shared_ptr<ZarXmppStream> ZarXmppClientStreamConstruct(const ZarXmppServer& server, ZarXmppAccount account);

/// A component has a domain of its own, and a secret that it shares with the server. The way to the server is plain
/// TCP, so it belongs into one machine or a closed network; `scheme` and `tls` aren't read.
std::shared_ptr<ZarXmppStream> ZarXmppComponentStreamConstruct(const ZarXmppServer& server, std::string domain,
                                                               ZarSecretText secret);
