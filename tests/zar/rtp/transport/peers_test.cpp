// Against other makers' programs: aioice, coturn and squid.

#include <sstream>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "loopback/authority/authority.h"
#include "loopback/relay/relay.h"
#include "tests/kit/networknamespace.h"
#include "tests/kit/squid.h"
#include "tests/zar/rtp/transport/mediaend.h"
#include "zar/conferenceserver/reravedaza/udptransport.h"
#include "zar/conferenceserver/tls/tlstransport.h"
#include "zar/conferenceserver/webproxy/webproxytransport.h"
#include "zar/ice/binding.h"
#include "zar/ice/turn.h"

using test::MediaEnd;
using Events = MediaEnd::Events;
using Type = ZarCandidate::Type;

namespace {

TEST(Aioice, ConnectsInEitherRoleAndInAConflict) {
  for (const int components : {1, 2}) {
    for (const auto& [weControl, itControls] : {std::pair(true, false), {false, true}, {true, true}, {false, false}}) {
      SCOPED_TRACE(testing::Message() << components << " components, " << weControl << itControls);
      test::Process peer(
          {"/usr/bin/python3", ICE_PEER, itControls ? "controlling" : "controlled", std::to_string(components)});
      ZarMediaEnd theirs{.rtcpMux = components == 1};
      std::istringstream(peer.readLine().value()) >> theirs.ufrag >> theirs.password;
      for (std::string line; !(line = peer.readLine().value()).empty();) {
        ZarCandidate candidate{.transport = "udp"};
        int component = 0;
        std::istringstream(line) >> component >> candidate.foundation >> candidate.priority >> candidate.host >>
            candidate.port;
        (component == 1 ? theirs.rtp : theirs.rtcp).push_back(candidate);
      }

      MediaEnd end({.rtcpMux = components == 1});
      ASSERT_TRUE(end.gather({end.direct()}, std::nullopt));
      const ZarMediaEnd ours = end.transport->local();
      std::ostringstream offer;
      offer << ours.ufrag << ' ' << ours.password << '\n';
      for (const auto& [component, list] : {std::pair(1, ours.rtp), {2, ours.rtcp}})
        for (const auto& c : list)
          offer << component << ' ' << c.foundation << ' ' << c.priority << ' ' << c.host << ' ' << c.port << '\n';
      // In this order. A check that came before we have a role would succeed without settling the conflict, and aioice
      // doesn't nominate a pair that succeeded before it took control.
      ASSERT_EQ(end.transport->connect(theirs, weControl), MediaEnd::Result::Pending);
      peer.write(offer.str() + '\n');

      ASSERT_EQ(peer.readLine(), "connected") << peer.errors();
      ASSERT_TRUE(end.await(&Events::connected));
      EXPECT_TRUE(end.reaches(end));
      EXPECT_EQ(end.transport->path(1).value().remote.port, (components == 1 ? theirs.rtp : theirs.rtcp)[0].port);
    }
  }
}

class Relays : public testing::Test {
 protected:
  static constexpr std::uint16_t kPlain = 3478, kSecure = 5349, kFirstDirect = 6000, kLastDirect = 6099;

  /// `only` switches a transport off, so that a client can't get through over the wrong one.
  void startCoturn(const char* only, std::uint16_t awaited) {
    const auto host = authority.issue();
    coturn.emplace(std::vector<std::string>{"turnserver",
                                            "-n",
                                            "-L",
                                            "127.0.0.1",
                                            "-E",
                                            "127.0.0.1",
                                            "-p",
                                            std::to_string(kPlain),
                                            "--tls-listening-port",
                                            std::to_string(kSecure),
                                            "--cert",
                                            host.certificateFile,
                                            "--pkey",
                                            host.keyFile,
                                            "--no-dtls",
                                            "--no-cli",
                                            "-a",
                                            "-u",
                                            "user:secret",
                                            "-r",
                                            "test",
                                            "--allow-loopback-peers",
                                            "-m",
                                            "1",
                                            "-b",
                                            folder / "turn.db",
                                            "--pidfile",
                                            folder / "turn.pid",
                                            "-l",
                                            "stdout",
                                            only});
    ASSERT_TRUE(test::waitFor([&] { return test::isListening(awaited); })) << coturn->output();
  }

  ZarLocalAddress turnOver(std::shared_ptr<ZarTransport> way, std::uint16_t port, const char* password = "secret") {
    const auto turn = ZarTurnTransportConstruct({{way, "127.0.0.1", port, nullptr}, "user", password},
                                                ovra5::TimerService::instance());
    return {{turn, "", 0, ZarCsTlsSettingsShare({.authorityFile = authority.file()})}};
  }

  void expectMediaThrough(const ZarLocalAddress& relay) {
    ASSERT_TRUE(client.gather({client.direct(kFirstDirect, kLastDirect), relay}));
    ASSERT_TRUE(router.gather({router.direct(kFirstDirect, kLastDirect)}));
    const ZarCandidate relayed = client.transport->local().rtp.back();
    ASSERT_EQ(relayed.type, Type::Relayed);
    ASSERT_TRUE(connect(client, router));
    for (int i = 0; i < 20; ++i) ASSERT_TRUE(client.reaches(router) && router.reaches(client));
    const ZarMediaPath path = client.transport->path(0).value();
    EXPECT_EQ(std::tuple(path.localType, path.transport), std::tuple(Type::Relayed, relay.address.transport->name()));
    EXPECT_EQ(router.transport->path(0)->remote, (ZarHostAndPort{relayed.host, relayed.port}));
  }

  const test::PacketLoss direct{"udp sport 6000-6099 udp dport 6000-6099"};
  loopback::Authority authority;
  test::ScratchFolder folder;
  std::optional<test::Process> coturn;
  MediaEnd client, router;
};

TEST_F(Relays, CoturnOverUdp) {
  startCoturn("--no-tcp", kSecure);
  expectMediaThrough(turnOver(client.udp, kPlain));
}

TEST_F(Relays, CoturnOverTcpUntilItGoes) {
  startCoturn("--no-udp", kPlain);
  expectMediaThrough(turnOver(client.tcp, kPlain));
  coturn.reset();
  ASSERT_TRUE(client.await(&Events::failed));
  EXPECT_FALSE(client.transport->path(0) || client.transport->sendRtp(client.nextRtp()));
}

TEST_F(Relays, CoturnOverTls) {
  startCoturn("--no-tcp", kSecure);
  expectMediaThrough(turnOver(ZarCsTlsTransportConstruct(client.tcp), kSecure));
}

TEST_F(Relays, CoturnOverTlsBehindAWebProxy) {
  startCoturn("--no-tcp", kSecure);
  const test::Squid squid(test::Squid::Scheme::Basic);
  const ZarCsProxyServer proxy{
      .host = "127.0.0.1", .port = squid.port(), .authInfo = std::string(squid.kUser) + ":" + squid.kPassword};
  expectMediaThrough(turnOver(ZarCsTlsTransportConstruct(ZarCsWebProxyTransportConstruct(client.tcp, proxy)), kSecure));
}

TEST_F(Relays, OurOwn) {
  const loopback::Relay relay;
  expectMediaThrough({{ZarCsReravEdazaUdpTransportConstruct(client.tcp, {"127.0.0.1", relay.port()}), "", 0, nullptr}});
}

TEST_F(Relays, CoturnRefusesAWrongPasswordAndAnswersABinding) {
  startCoturn("--no-tcp", kSecure);
  EXPECT_FALSE(client.gather({turnOver(client.udp, kPlain, "wrong")}));

  const auto socket = client.udp->createSocket(client.direct().address);
  std::atomic<int> mappedPort = 0;
  const auto binding =
      ZarStunBindingStart(socket->connect({client.udp, "127.0.0.1", kPlain, nullptr}), ovra5::TimerService::instance(),
                          [&](auto answer) { mappedPort = answer.value().mapped.value().port; });
  EXPECT_TRUE(test::waitFor([&] { return mappedPort == socket->localAddress().port; }));
}

}  // namespace
