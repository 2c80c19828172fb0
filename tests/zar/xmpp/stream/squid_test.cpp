#include "tests/kit/squid.h"

#include <gmock/gmock.h>

#include "base/tls/trust.h"
#include "base/zarnet/sockets.h"
#include "loopback/xmppserver/xmppserver.h"
#include "tests/zar/xmpp/stream/recorder.h"
#include "zar/conferenceserver/webproxy/webproxytransport.h"
#include "zar/xmpp/stream/connect.h"

namespace test {
namespace {

TEST(XmppPeers, MeetThroughAnotherMakersProxy) {
  loopback::Authority authority;
  ovra5::tls::trustAlso(authority.file());
  const loopback::XmppServer server(authority, {.accounts = {{"ann", "token"}}});
  const Squid squid(Squid::Scheme::Basic);
  const auto tcp = ZarTcpTransportConstruct(ZarSocketEngineConstruct());
  for (const auto& [password, result] :
       {std::pair("wrong", ZarLogInResult::WebProxyAuthRequired), std::pair(Squid::kPassword, ZarLogInResult::Ok)}) {
    const ovra5::http::Proxy proxy{
        .host = "127.0.0.1", .port = squid.port(), .user = Squid::kUser, .password = password};
    const auto find = [proxy](const std::string&) { return proxy; };
    const auto tunnels = ZarCsWebProxyTransportConstruct(tcp, ZarCsProxyServerFrom(proxy));
    const auto& ports = server.ports();
    for (const ZarXmppServer& way :
         {ZarXmppServer{.host = "localhost", .port = ports.wss, .tcp = tcp, .findWebProxy = find},
          {.scheme = ZarXmppScheme::Ws, .host = "localhost", .port = ports.ws, .tcp = tcp, .findWebProxy = find},
          // Plain XMPP connects directly, unless its transport has nothing but tunnels.
          {.scheme = ZarXmppScheme::Xmpp, .host = "localhost", .port = ports.xmpp, .tcp = tunnels}}) {
      const auto stream = ZarXmppClientStreamConstruct(way, {"ann@localhost", "token", "desk"});
      EXPECT_EQ(openStream(stream).second, openedWith(result)) << static_cast<int>(way.scheme) << server.log();
    }
  }
  ovra5::tls::trustAlso("");
}

}  // namespace
}  // namespace test
