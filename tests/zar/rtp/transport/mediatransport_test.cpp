#include <arpa/inet.h>
#include <poll.h>
#include <unistd.h>

#include <atomic>
#include <random>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/zarlog/log.h"
#include "loopback/relay/relay.h"
#include "tests/kit/manualclock.h"
#include "tests/zar/rtp/transport/mediaend.h"
#include "zar/conferenceserver/reravedaza/udptransport.h"
#include "zar/ice/stun.h"
#include "zar/ice/turn.h"

using namespace std::chrono_literals;
using test::MediaEnd;
using testing::ElementsAre;
using Result = ZarMediaTransport::Result;
using Events = MediaEnd::Events;
using Type = ZarCandidate::Type;

namespace {

/// Somebody else on the network.
class Outsider {
 public:
  explicit Outsider(std::uint32_t host = INADDR_LOOPBACK) {
    sockaddr_in address = at(0, host);
    socklen_t size = sizeof address;
    EXPECT_EQ(bind(socket_, reinterpret_cast<sockaddr*>(&address), size), 0);
    getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &size);
    port = ntohs(address.sin_port);
  }
  ~Outsider() { close(socket_); }

  void send(std::uint16_t to, ZarByteView bytes) {
    const sockaddr_in address = at(to, INADDR_LOOPBACK);
    sendto(socket_, bytes.data(), bytes.size(), 0, reinterpret_cast<const sockaddr*>(&address), sizeof address);
  }

  /// Empty when nothing comes.
  ZarBytes receive(std::chrono::milliseconds limit = 10s) {
    pollfd readable{socket_, POLLIN, 0};
    ZarBytes bytes(2000);
    sockaddr_in from{};
    socklen_t size = sizeof from;
    const bool came = poll(&readable, 1, static_cast<int>(limit.count())) == 1;
    bytes.resize(came ? recvfrom(socket_, bytes.data(), bytes.size(), 0, reinterpret_cast<sockaddr*>(&from), &size)
                      : 0);
    lastSender = ntohs(from.sin_port);
    return bytes;
  }

  ZarCandidate candidate() const { return {.host = "127.0.0.1", .port = port}; }

  std::uint16_t port = 0, lastSender = 0;

 private:
  static sockaddr_in at(std::uint16_t port, std::uint32_t host) { return {AF_INET, htons(port), {htonl(host)}, {}}; }

  const int socket_ = socket(AF_INET, SOCK_DGRAM, 0);
};

std::uint16_t portOf(const MediaEnd& end) { return end.transport->local().rtp.at(0).port; }

TEST(MediaTransport, ConnectsAndCarriesBothKindsAndLogsNoSecret) {
  std::mutex lock;
  std::string log;
  const auto consumer = ZarLogConsumerConstruct("leave", [&](const ZarLogRecord& record) {
    const std::lock_guard guard(lock);
    log += record.message;
  });
  for (const auto& [multiplexes, conflict] : {std::pair(true, false), {true, true}, {false, false}}) {
    MediaEnd client({.rtcpMux = multiplexes}), router({.rtcpMux = multiplexes});
    ASSERT_TRUE(client.gather({{{client.tcp, "127.0.0.1", 0, nullptr}}, {client.direct().address}}));
    ASSERT_TRUE(router.gather({router.direct()}));
    const ZarMediaEnd offer = client.transport->local();
    ASSERT_EQ(offer.rtp.size(), 1u);
    EXPECT_EQ(offer.rtcp.empty(), multiplexes);
    EXPECT_GE(offer.rtp[0].port, 50000);
    EXPECT_FALSE(client.transport->sendRtp(client.nextRtp()) || client.transport->path(0));

    ASSERT_TRUE(connect(client, router, conflict));
    client.transport->setDscp(46);
    client.transport->ensureBuffers(1 << 24, 0);
    for (int i = 0; i < 4; ++i) ASSERT_TRUE(client.reaches(router) && router.reaches(client));
    const ZarMediaPath path = client.transport->path(0).value();
    EXPECT_EQ(std::tuple(path.local.port, path.remote.port, path.transport),
              std::tuple(portOf(client), portOf(router), "UDP"));
    EXPECT_EQ(client.transport->path(1)->remote == path.remote, multiplexes);

    const std::lock_guard guard(lock);
    EXPECT_THAT(log, testing::ContainsRegex("RTP receive buffer: was [0-9]+ bytes, increasing to 16777216"));
    for (const std::string_view secret : {std::string_view(offer.password), ZarAsText(offer.key->key)})
      EXPECT_EQ(log.find(secret), std::string::npos);
  }
}

TEST(MediaTransport, RefusesEndsThatDisagreeOnProtection) {
  for (const bool ourKey : {true, false}) {
    MediaEnd client, router;
    EXPECT_EQ(client.transport->connect({}, true), Result::Refused);
    ASSERT_TRUE(client.gather({client.direct()}, ourKey ? std::optional(ZarSrtpKeyGenerate()) : std::nullopt));
    ASSERT_TRUE(router.gather({router.direct()}, std::nullopt));
    ZarMediaEnd answer = router.transport->local();
    for (const auto& key :
         {std::optional<ZarSrtpKey>(), {ZarSrtpKeyGenerate({256, 64})}, {ZarSrtpKeyGenerate({128, 32})}}) {
      answer.key = key;
      const bool fits = ourKey ? key && key->suite.tagBits == 32 : !key;
      EXPECT_EQ(client.transport->connect(answer, true), fits ? Result::Pending : Result::Refused);
    }
  }
}

TEST(MediaTransport, TakesUpTheAddressesThatAreNamedLater) {
  MediaEnd client, router;
  const Outsider nobody;
  ASSERT_TRUE(client.gather({client.direct()}) && router.gather({router.direct()}));
  ZarMediaEnd answer = router.transport->local();
  const auto real = std::exchange(answer.rtp, {nobody.candidate()});
  EXPECT_EQ(client.transport->connect(answer, true), Result::Pending);
  answer.rtp.insert(answer.rtp.end(), real.begin(), real.end());
  EXPECT_EQ(client.transport->connect(answer, true), Result::Pending);
  ASSERT_TRUE(client.await(&Events::connected));
  EXPECT_THAT(client.events().connected, ElementsAre(true));
  EXPECT_EQ(client.transport->path(0)->remote.port, portOf(router));
}

TEST(MediaTransport, SendsRtcpToThePortThatTheFarEndHasForIt) {
  MediaEnd client, router;
  Outsider control;
  ASSERT_TRUE(client.gather({client.direct()}, std::nullopt) && router.gather({router.direct()}, std::nullopt));
  ZarMediaEnd answer = router.transport->local();
  answer.rtcp = {control.candidate()};
  answer.rtcpMux = false;
  ASSERT_EQ(router.transport->connect(client.transport->local(), false), Result::Pending);
  ASSERT_EQ(client.transport->connect(answer, true), Result::Pending);
  ASSERT_TRUE(client.await(&Events::connected));
  const ZarBytes report{0x80, 201, 0, 1, 0, 0, 0, 1};
  ASSERT_TRUE(client.transport->sendRtcp(report));
  EXPECT_EQ(control.receive(), report);
  control.send(portOf(client), report);
  EXPECT_TRUE(client.await(&Events::rtcp));
}

TEST(MediaTransport, SendsOnlyChecksToAPathThatHasNotAnsweredAndGivesUpOnce) {
  const auto clock = std::make_shared<test::ManualClock>();
  MediaEnd client({.clock = clock});
  Outsider victim;
  ASSERT_TRUE(client.gather({client.direct()}, std::nullopt));
  const ZarMediaEnd answer{.rtp = {victim.candidate()}, .ufrag = "them", .password = "their password"};
  for (int i = 0; i < 2; ++i) EXPECT_EQ(client.transport->connect(answer, true), Result::Pending);
  EXPECT_FALSE(client.transport->sendRtp(client.nextRtp()));
  EXPECT_TRUE(ZarStunRead(victim.receive()));
  victim.send(portOf(client), client.nextRtp());
  clock->advance(20s);
  ASSERT_TRUE(client.await(&Events::connected));
  for (ZarBytes more; !(more = victim.receive(100ms)).empty();) EXPECT_TRUE(ZarStunRead(more));
  EXPECT_THAT(client.events().connected, ElementsAre(false));
  EXPECT_TRUE(client.events().rtp.empty());
  EXPECT_EQ(client.transport->connect(answer, true), Result::Pending) << "it may try again";
}

TEST(MediaTransport, WithoutIceItTakesTheDefaultCandidate) {
  MediaEnd client({.ice = false});
  const Outsider first, second;
  ASSERT_TRUE(client.gather({client.direct()}, std::nullopt));
  ZarMediaEnd answer{.rtp = {first.candidate(), second.candidate()}};
  answer.rtp[1].isDefault = true;
  ASSERT_EQ(client.transport->connect(answer, true), Result::Done);
  EXPECT_EQ(client.transport->path(0)->remote.port, second.port);
}

TEST(MediaTransport, WithoutIceItTakesTheFirstCandidateAndTheSameAnswerKeepsOutReplays) {
  MediaEnd client({.ice = false});
  Outsider far, farsOtherPort, otherHost(INADDR_LOOPBACK + 1);
  ASSERT_TRUE(client.gather({client.direct()}));
  const ZarMediaEnd answer{.rtp = {far.candidate(), farsOtherPort.candidate()}, .key = ZarSrtpKeyGenerate()};
  ASSERT_EQ(client.transport->connect(answer, true), Result::Done);
  const ZarBytes clear = client.nextRtp();
  ASSERT_TRUE(client.transport->sendRtp(clear));
  ZarBytes sealed = far.receive();
  EXPECT_TRUE(ZarSrtpUnprotect(*ZarSrtpConstruct(*client.transport->local().key, ZarSrtpDirection::Receive),
                               ZarSrtpPacketKind::Rtp, sealed));
  EXPECT_EQ(sealed, clear);

  const auto sending = ZarSrtpConstruct(*answer.key, ZarSrtpDirection::Send);
  const auto seal = [&](ZarBytes packet) {
    ZarSrtpProtect(*sending, ZarSrtpPacketKind::Rtp, packet);
    return packet;
  };
  const ZarBytes first = client.nextRtp(), second = client.nextRtp();
  farsOtherPort.send(portOf(client), seal(first));
  ASSERT_TRUE(client.await(&Events::rtp));
  ASSERT_EQ(client.transport->connect(answer, true), Result::Done);
  ZarBytes forged = seal(second), cut = forged;
  forged[20] ^= 1;
  cut.pop_back();
  otherHost.send(portOf(client), seal(client.nextRtp()));
  for (const ZarBytes& packet : {seal(first), forged, cut, second, ZarBytes{0x80}, seal(second)})
    far.send(portOf(client), packet);
  ASSERT_TRUE(client.await(&Events::rtp, 2));
  EXPECT_THAT(client.events().rtp, ElementsAre(first, second));
}

TEST(MediaTransport, RestartsWithoutABreak) {
  MediaEnd client, router;
  ASSERT_TRUE(client.gather({client.direct()}) && router.gather({router.direct()}) && connect(client, router));
  const ZarMediaEnd before = client.transport->local();
  EXPECT_EQ(router.transport->connect(before, false), Result::Done);

  for (const char* host : {"127.0.0.1", "127.0.0.2"}) {
    ASSERT_TRUE(client.gather({{{client.udp, host, 0, nullptr}, 0}}));
    EXPECT_NE(client.transport->local().password, before.password);
    EXPECT_TRUE(client.reaches(router) && router.reaches(client));
    ASSERT_TRUE(connect(client, router));
    EXPECT_EQ(router.transport->path(0)->remote, (ZarHostAndPort{host, portOf(client)}));
    EXPECT_TRUE(client.reaches(router) && router.reaches(client));
  }
  EXPECT_EQ(router.events().connected.size(), 3u);
}

TEST(MediaTransport, GathersWhatItCanWithinFiveSeconds) {
  const auto clock = std::make_shared<test::ManualClock>();
  Outsider stun, silent;
  EXPECT_FALSE(ZarMediaTransportConstruct({.clock = clock, .stunServer = "[::1"}, {}));
  MediaEnd client({.clock = clock, .stunServer = "127.0.0.1:" + std::to_string(stun.port)});
  const ZarLocalAddress taken = client.direct(silent.port, silent.port);
  const ZarLocalAddress turn{
      {ZarTurnTransportConstruct({{client.udp, "127.0.0.1", silent.port, nullptr}}, clock), "", 0, nullptr}};
  EXPECT_EQ(client.transport->start({taken}, {}), Result::Refused);

  ASSERT_EQ(client.transport->start({taken, turn, client.direct()}, {}), Result::Pending);
  ZarStunMessage answer{.kind = ZarStunClass::Success, .id = ZarStunRead(stun.receive()).value().id};
  stun.send(stun.lastSender, ZarStunWrite(answer.addAddress(ZarStunAttribute::XorMappedAddress, {"127.0.0.9", 9})));
  ASSERT_TRUE(test::waitFor([&] { return client.udp->traffic().received > 0; }));
  std::atomic<bool> handled = false;
  client.udp->createSocket(client.direct().address)->connect({})->post([&] { handled = true; });
  ASSERT_TRUE(test::waitFor([&] { return handled.load(); }));
  clock->advance(4999ms);
  EXPECT_TRUE(client.events().gathered.empty());
  clock->advance(1ms);
  ASSERT_TRUE(client.await(&Events::gathered));
  const auto candidates = client.transport->local().rtp;
  ASSERT_EQ(candidates.size(), 2u);
  EXPECT_TRUE(candidates[0].isDefault && candidates[0].type == Type::Host);
  EXPECT_EQ(std::tuple(candidates[1].host, candidates[1].type, candidates[1].related.value().port),
            std::tuple("127.0.0.9", Type::ServerReflexive, stun.lastSender));

  ASSERT_EQ(client.transport->start({turn}, {}), Result::Pending);
  clock->advance(5s);
  ASSERT_TRUE(client.await(&Events::gathered, 2));
  EXPECT_THAT(client.events().gathered, ElementsAre(true, false));
}

TEST(MediaTransport, GoesThroughOurRelay) {
  loopback::Relay relay;
  MediaEnd client, router;
  const auto relayed = ZarCsReravEdazaUdpTransportConstruct(client.tcp, {"127.0.0.1", relay.port()});
  ASSERT_TRUE(client.gather({{{relayed, "", 0, nullptr}}}) && router.gather({router.direct()}));
  ASSERT_TRUE(connect(client, router));
  EXPECT_TRUE(client.reaches(router) && router.reaches(client));
  EXPECT_EQ(client.transport->path(0)->localType, Type::Relayed);
  EXPECT_EQ(router.transport->path(0)->remoteType, Type::Relayed);

  relay.refuse(true);
  relay.cut();
  ASSERT_TRUE(client.await(&Events::failed));
  EXPECT_FALSE(client.transport->sendRtp(client.nextRtp()) || client.transport->path(0));
}

// The socket serves a thousand remote addresses at most, so the far end would be shut out if strangers' were all kept.
TEST(MediaTransport, ForgetsEverNewAddresses) {
  MediaEnd client, router;
  ASSERT_TRUE(client.gather({client.direct()}) && router.gather({router.direct()}));
  const ZarBytes junk = client.nextRtp();
  for (std::uint32_t i = 1; i <= 1200; ++i) {
    Outsider(INADDR_LOOPBACK + i).send(portOf(router), junk);
    if (i % 40 == 0) {
      ASSERT_TRUE(test::waitFor([&] { return router.udp->traffic().received >= i * junk.size(); }));
    }
  }
  ZarMediaEnd hidden = client.transport->local();
  hidden.rtp.clear();
  router.transport->connect(hidden, false);
  client.transport->connect(router.transport->local(), true);
  ASSERT_TRUE(client.await(&Events::connected) && router.await(&Events::connected));
  EXPECT_TRUE(client.reaches(router));
  EXPECT_EQ(router.events().rtp.size(), 1u);
}

TEST(MediaTransport, StopsFromAnEventAndFromOutsideWhileOthersSend) {
  std::mt19937 random(3);
  for (int round = 0; round < 20; ++round) {
    std::atomic<int> events = 0;
    const int stopAt = round % 2 ? 1 + round : -1;
    std::optional<MediaEnd> client;
    client.emplace(ZarMediaTransportOptions{}, [&] {
      if (++events == stopAt) client->transport->stop();
    });
    MediaEnd router;
    ASSERT_TRUE(client->gather({client->direct()}) && router.gather({router.direct()}));
    router.transport->connect(client->transport->local(), false);
    client->transport->connect(router.transport->local(), true);
    const auto sendOn = [](std::stop_token stop, ZarMediaTransport* transport, std::uint32_t ssrc) {
      for (std::uint16_t i = 0; !stop.stop_requested(); std::this_thread::sleep_for(200us)) {
        transport->setDscp(i % 2 * 8);
        transport->sendRtp(ZarRtpPacketWrite({{false, 96, ++i, 0, ssrc}}));
      }
    };
    const std::jthread senders[] = {std::jthread(sendOn, client->transport.get(), 1),
                                    std::jthread(sendOn, client->transport.get(), 2),
                                    std::jthread(sendOn, router.transport.get(), 3)};
    if (stopAt > 0) {
      ASSERT_TRUE(test::waitFor([&] { return events >= stopAt; }));
    } else {
      std::this_thread::sleep_for(std::chrono::microseconds(random() % 5000));
      client->transport->stop();
    }
    const int atStop = events;
    std::this_thread::sleep_for(10ms);
    EXPECT_EQ(events, atStop);
    client->transport->stop();
    EXPECT_FALSE(client->transport->sendRtp(client->nextRtp()) || client->transport->local().key);
  }
}

}  // namespace
