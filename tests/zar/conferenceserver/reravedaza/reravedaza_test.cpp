#include "tests/kit/faketransport.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/recordingreceiver.h"
#include "zar/conferenceserver/reravedaza/ping.h"
#include "zar/conferenceserver/reravedaza/tcptransport.h"
#include "zar/conferenceserver/reravedaza/udptransport.h"

using namespace std::chrono_literals;
using namespace std::string_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Written here by hand, so that a mistake of the builders shows.
std::string command(std::uint32_t code, const std::string& payload = {}, std::uint32_t argument = 0) {
  std::string text;
  for (const std::uint32_t number : {code, argument, 0u, 0u})
    for (int shift = 24; shift >= 0; shift -= 8) text += static_cast<char>(number >> shift);
  return text + payload;
}

std::string datagram(const std::string& address, const std::string& data) {
  return command(2007, address + data, static_cast<std::uint32_t>(address.size()));
}

struct Relayed : testing::Test {
  test::FakeConnection& leg(std::size_t number) { return *below->made().at(number); }
  std::vector<std::string> sent(std::size_t number) { return std::exchange(leg(number).packets, {}); }

  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  const std::shared_ptr<test::FakeTransport> below = std::make_shared<test::FakeTransport>();
  const ZarCsProxyServer server{.host = "relay.example", .port = 443};
  const std::shared_ptr<ZarTransport> tcp = ZarCsReravEdazaTcpTransportConstruct(below, server, {}, clock);
  const std::shared_ptr<ZarTransport> udp = ZarCsReravEdazaUdpTransportConstruct(below, server, {}, clock);
};

// A socket that the relay has made, with a connection to 10.0.0.2:5.
struct RelayedSocket : Relayed {
  RelayedSocket() {
    leg(0).succeed();
    leg(0).packet(command(20040, "[2001:db8::9]:40000"));
    leg(0).packet(command(20050));
    EXPECT_THAT(sent(0), ElementsAre(command(2004, "5004"), command(2005)));
  }

  /// Begins at the moment of a ping, and ends at that of the next.
  void answerPing(std::size_t number, std::chrono::milliseconds after) {
    const auto ping = sent(number).back();
    ASSERT_EQ(ping.substr(0, 4), command(20091).substr(0, 4));
    clock->advance(after);
    leg(number).packet(command(20092).substr(0, 4) + ping.substr(4));
    clock->advance(1s - after);
  }

  std::shared_ptr<ZarSocket> socket = udp->createSocket({udp, "", 5004, nullptr});
  test::Caller caller{*socket, {udp, "10.0.0.2", 5, nullptr}};
};

}  // namespace

TEST_F(Relayed, AStreamTravelsInCommands) {
  const test::Caller caller(tcp, "router.example", 5061);
  caller.connection->send("one");
  caller.connection->send("two");
  leg(0).succeed();
  EXPECT_EQ(ZarTransportAddressFormat(leg(0).remote), "relay.example:443");
  EXPECT_EQ(leg(0).raw, "\x4C\x4D\0\0\0\0\0\x23\0\0\x07\xD1"s + std::string(12, '\0') + "router.example:5061");
  sent(0);
  leg(0).packet(command(20010));
  leg(0).packet(command(20020, "back"));
  EXPECT_THAT(sent(0), ElementsAre(command(2002, "one"), command(2002, "two")));
  EXPECT_EQ(caller.heard->record().text, "back");
}

TEST_F(Relayed, AStreamEndsOnceAndSaysWhy) {
  struct Case {
    std::vector<std::string> said;
    std::vector<int> connected, closed;
    std::string raw{};
  };
  const Case cases[] = {
      {{command(20011), command(20010)}, {kZarCsReravEdazaTcpRefused}, {}},
      {{command(20020, "early")}, {kZarCsReravEdazaTcpBadCommand}, {}},
      {{command(20010).substr(0, 15)}, {kZarCsReravEdazaTcpBadCommand}, {}},
      {{command(20010), command(20032), command(20020, "late")}, {0}, {kZarCsReravEdazaTcpClosed}},
      {{command(20010), command(20020)}, {0}, {kZarCsReravEdazaTcpBadCommand}},
      {{command(20010), command(20010)}, {0}, {kZarCsReravEdazaTcpBadCommand}},
      {{command(20010)}, {0}, {kZarCsReravEdazaTcpBadCommand}, "no frame at all"},
      {{command(20010)}, {0}, {kZarCsReravEdazaTcpBadCommand}, "\x4C\x4D\0\0\x7F\0\0\0"s + std::string(17 << 20, 'x')},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(&c - cases);
    const test::Caller caller(tcp, "router.example", 5061);
    const auto connection = below->made().back();
    connection->succeed();
    for (const auto& packet : c.said) connection->packet(packet);
    connection->bytes(c.raw);
    const auto record = caller.heard->record();
    EXPECT_EQ(record.connected, c.connected);
    EXPECT_EQ(record.closed, c.closed);
    EXPECT_EQ(record.text, "");
    EXPECT_TRUE(connection->closed);
  }
}

TEST_F(Relayed, ASocketThatCannotBeHadSaysWhy) {
  using Leg = test::FakeConnection;
  const std::pair<std::function<void(Leg&)>, int> cases[] = {
      {[](Leg& leg) { leg.packet(command(20041)); }, kZarCsReravEdazaUdpRefused},
      {[](Leg& leg) { leg.packet(command(20050)); }, kZarCsReravEdazaUdpBadCommand},
      {[](Leg& leg) { leg.packet(command(20040)); }, kZarCsReravEdazaUdpBadCommand},
      {[this](Leg& leg) { leg.hangUp(), below->made().back()->hangUp(); }, ECONNRESET},
      {[this](Leg&) { clock->advance(15s); }, kZarCsReravEdazaUdpTimedOut},
  };
  for (const auto& [act, status] : cases) {
    std::vector<int> told;
    const auto socket = udp->createSocket({udp, "", 0, nullptr});
    socket->open([&](int result) { told.push_back(result); });
    const test::Caller caller(*socket, {udp, "10.0.0.2", 5, nullptr});
    const auto connection = below->made().back();
    connection->succeed();
    EXPECT_FALSE(caller.connection->send("too early"));
    act(*connection);
    EXPECT_THAT(told, ElementsAre(status));
    EXPECT_THAT(caller.heard->record().connected, ElementsAre(status));
    EXPECT_THAT(connection->packets, ElementsAre(command(2004, "0")));
    EXPECT_FALSE(socket->listen([](auto) {}));
  }
}

TEST_F(Relayed, ASocketSurvivesOneRefusalOfItsStream) {
  std::vector<int> told;
  const auto open = [&] {
    auto socket = udp->createSocket({udp, "", 0, nullptr});
    socket->open([&](int result) { told.push_back(result); });
    return socket;
  };
  const auto lucky = open();
  leg(0).refuse();
  leg(1).succeed();
  leg(1).packet(command(20040, "10.0.0.9:40000"));
  const auto unlucky = open();
  leg(2).refuse();
  leg(3).refuse();
  EXPECT_THAT(told, ElementsAre(0, 1));
  EXPECT_TRUE(leg(0).closed && leg(2).closed);
  const auto without = open();
  leg(4).receiver.lock()->connected(ECONNREFUSED);  // nothing listens there
  EXPECT_THAT(told, ElementsAre(0, 1, ECONNREFUSED));
  const auto late = open();
  leg(5).succeed();
  leg(5).hangUp();
  leg(6).succeed();
  leg(6).packet(command(20040, "10.0.0.9:40001"));
  EXPECT_THAT(told, ElementsAre(0, 1, ECONNREFUSED, 0));
}

TEST_F(Relayed, APairHasNeighbouringPorts) {
  std::vector<std::string> told;
  const auto note = [&](int status, auto first, auto second) {
    told.push_back(status ? std::to_string(status)
                          : ZarTransportAddressFormat(first->localAddress()) + ' ' +
                                ZarTransportAddressFormat(second->localAddress()));
  };
  const auto grant = [&](std::size_t number, const std::string& address) {
    leg(number).succeed();
    leg(number).packet(command(20040, address));
  };
  ZarCsReravEdazaUdpTransportCreateSocketPair({udp, "", 0, nullptr}, std::nullopt, note);
  grant(0, "10.0.0.9:40000");
  grant(1, "10.0.0.9:40001");
  EXPECT_THAT(sent(1), ElementsAre(command(2004, "40001")));
  ZarCsReravEdazaUdpTransportCreateSocketPair({udp, "", 0, nullptr}, std::nullopt, note);
  grant(2, "10.0.0.9:65535");
  EXPECT_THAT(told, ElementsAre("10.0.0.9:40000 10.0.0.9:40001", std::to_string(kZarCsReravEdazaUdpNoNextPort)));
  EXPECT_TRUE(leg(0).closed && leg(1).closed && leg(2).closed) << "nobody has kept them";
}

TEST_F(Relayed, AStartThatWasLostWithItsStreamIsRepeated) {
  const test::Caller caller(udp, "10.0.0.2", 5);
  leg(0).succeed();
  leg(0).packet(command(20040, "10.0.0.9:40000"));
  leg(0).hangUp();
  clock->advance(1s);
  leg(1).succeed();
  EXPECT_THAT(sent(1), ElementsAre(command(20042, "", 40000), command(2005)));
}

TEST_F(RelayedSocket, SortsDatagramsByTheirSource) {
  EXPECT_EQ(ZarTransportAddressFormat(socket->localAddress()), "[2001:db8::9]:40000");
  const std::string_view parts[] = {"he", "", "llo"};
  EXPECT_TRUE(caller.connection->send(parts));
  EXPECT_FALSE(caller.connection->send(""));
  leg(0).waiting = 1 << 20;
  EXPECT_FALSE(caller.connection->send("late"));
  EXPECT_THAT(sent(0), ElementsAre(datagram("10.0.0.2:5", "hello")));

  leg(0).packet(datagram("10.0.0.3:6", "nobody listens"));
  const auto strangers = std::make_shared<test::RecordingReceiver>();
  std::vector<std::shared_ptr<ZarConnection>> accepted;
  socket->listen([&](auto connection) { accepted.emplace_back(connection)->start(strangers); });
  for (const auto& packet :
       {datagram("10.0.0.2:5", "a"), datagram("10.0.0.2:5 and more", "b"), datagram("[::ffff:10.0.0.2]:5", "c"),
        datagram("10.0.0.3:6", "d"), datagram("10.0.0.3:6", "e"), datagram("10.0.0.2:5", ""),
        datagram("no:address", "f"), command(2007, "10.0.0.2:5g", 0xFFFFFFF8), command(20100)})
    leg(0).packet(packet);
  socket->stopListening();
  leg(0).packet(datagram("10.0.0.4:7", "nobody listens any more"));
  EXPECT_EQ(caller.heard->record().text, "abc");
  EXPECT_EQ(strangers->record().text, "de");
  ASSERT_EQ(accepted.size(), 1u);
  EXPECT_EQ(ZarTransportAddressFormat(accepted[0]->remoteAddress()), "10.0.0.3:6");

  socket = nullptr;
  accepted.clear();
  EXPECT_FALSE(leg(0).closed) << "its connections live on";
  caller.connection = nullptr;
  EXPECT_TRUE(leg(0).closed);
}

TEST_F(RelayedSocket, MovesToANewStreamWhenPingsSlowDown) {
  clock->advance(1s);
  for (const auto time : {499ms, 50ms, 149ms, 50ms}) answerPing(0, time);
  EXPECT_EQ(below->made().size(), 1u);
  answerPing(0, 150ms);
  EXPECT_TRUE(caller.connection->send("still on the old one"));
  leg(1).succeed();
  EXPECT_TRUE(caller.connection->send("new"));
  EXPECT_THAT(sent(1), ElementsAre(command(20042, "", 40000), datagram("10.0.0.2:5", "new")));
  EXPECT_FALSE(leg(0).closed);
  leg(0).packet(datagram("10.0.0.2:5", "late, "));
  leg(0).packet(command(20044));  // other commands on the old stream are ignored
  leg(1).packet(command(20043));
  EXPECT_TRUE(leg(0).aborted) << "what it still holds would only take up the line";
  leg(1).packet(datagram("10.0.0.2:5", "back"));
  EXPECT_EQ(caller.heard->record().text, "late, back");

  clock->advance(1s);
  answerPing(1, 400ms);  // a new stream is not measured against the old
  EXPECT_EQ(below->made().size(), 2u);
  leg(1).packet(command(20092, "", 1));  // long overdue, and no answer to the last one
  clock->advance(1s);
  EXPECT_EQ(below->made().size(), 3u);
  leg(1).breakOff();  // perhaps with its network, on which the next one may have been begun
  clock->advance(1s);
  EXPECT_EQ(below->made().size(), 4u);

  clock->advance(600ms);
  leg(3).succeed();
  clock->advance(400ms);
  answerPing(3, 700ms);  // a stream that was slow to open may stay slow
  EXPECT_EQ(below->made().size(), 4u);
  EXPECT_THAT(caller.heard->record().closed, IsEmpty());
}

TEST(RelayPing, MayTakeLongerWhereStreamsAreSlowToOpen) {
  struct Case {
    std::vector<std::chrono::milliseconds> openings, answers;  // only the last answer is too slow
    std::chrono::milliseconds period;
    std::chrono::seconds patience;
  };
  const Case cases[] = {
      {{100ms}, {499ms, 50ms, 149ms, 240ms, 330ms, 420ms, 500ms}, 1000ms, 5s},
      {{100ms}, {50ms, 150ms}, 1000ms, 5s},
      {{1200ms}, {900ms, 600ms, 800ms, 1030ms, 1200ms}, 1200ms, 12s},
      {{1200ms}, {50ms, 150ms}, 1000ms, 5s},  // a packet was lost while it opened
      {{100ms, 1200ms}, {1000ms}, 1000ms, 10s},
      {{100ms, 1200ms, 1200ms}, {1999ms, 2000ms}, 2000ms, 15s},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(&c - cases);
    ZarCsReravEdazaPing ping;
    for (const auto opening : c.openings) ping.refresh(opening);
    for (const auto& time : c.answers) {
      const auto number = ping.tick({});
      ASSERT_TRUE(number);
      EXPECT_EQ(ping.answered(*number, ovra5::Clock::Time(time))->isTimely, &time != &c.answers.back()) << time / 1ms;
    }
    EXPECT_EQ(ping.tick({}), std::nullopt);
    EXPECT_EQ(ping.period(), c.period);
    EXPECT_EQ(ping.patience(), c.patience);
  }
}

TEST_F(RelayedSocket, AfterAMoveOnlySoManyDatagramsWaitForAReceiverThatIsHeldUp) {
  leg(0).hangUp();
  clock->advance(1s);
  leg(1).succeed();
  leg(1).packet(command(20043));
  auto& waiting = leg(0).heldTasks.emplace();
  for (int count = 0; count < 2000; ++count) leg(1).packet(datagram("10.0.0.2:5", "x"));
  for (const auto& task : std::exchange(waiting, {})) task();
  leg(0).heldTasks.reset();
  leg(1).packet(datagram("10.0.0.2:5", "later"));
  EXPECT_EQ(caller.heard->record().text, std::string(1024, 'x') + "later");
}

TEST_F(RelayedSocket, KeepsTryingUntilTheRelayGivesItUp) {
  leg(0).bytes("no frame at all");
  EXPECT_TRUE(leg(0).closed);
  EXPECT_FALSE(caller.connection->send("lost"));
  clock->advance(1s);
  leg(1).refuse();
  clock->advance(5s);
  EXPECT_FALSE(leg(2).closed);
  clock->advance(1s);
  EXPECT_TRUE(leg(2).closed);
  leg(3).succeed();
  leg(3).packet(command(20044));
  EXPECT_THAT(caller.heard->record().closed, ElementsAre(kZarCsReravEdazaUdpSocketFailed));
  clock->advance(60s);
  EXPECT_EQ(below->made().size(), 4u);
}
