#include "base/zarnet/sockets.h"
#include "tests/kit/recordingreceiver.h"
#include "tests/kit/squid.h"
#include "zar/conferenceserver/webproxy/webproxytransport.h"

using test::Squid;

TEST(WebProxyPeers, SquidOpensTheTunnelForTheRightLogin) {
  struct Case {
    Squid::Scheme scheme;
    std::string password;
    int status;
  };
  const auto tcp = ZarTcpTransportConstruct(ZarSocketEngineConstruct(2));
  const test::EchoServer server(tcp);
  for (const Case& c : {Case{Squid::Scheme::Basic, Squid::kPassword, 0}, Case{Squid::Scheme::Ntlm, Squid::kPassword, 0},
                        Case{Squid::Scheme::Basic, "wrong", kZarCsWebProxyAuthRefused},
                        Case{Squid::Scheme::Digest, Squid::kPassword, kZarCsWebProxyNoScheme}}) {
    const Squid squid(c.scheme);
    const auto proxy = ZarCsWebProxyTransportConstruct(
        tcp, {.host = "127.0.0.1", .port = squid.port(), .authInfo = Squid::kUser + (':' + c.password)});
    const test::Caller caller(proxy, "127.0.0.1", server.port());
    caller.connection->send("through");
    EXPECT_EQ(caller.heard->awaitConnected(), c.status);
    EXPECT_TRUE(c.status != 0 || caller.heard->hears("through"));
  }
}
