// Contacts, and the connections under them.
#include "zar/conferenceserver/contactmgr/contactmgr.h"

#include "tests/kit/faketransport.h"
#include "tests/kit/manualclock.h"

using namespace std::chrono_literals;
using namespace std::string_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct Connections : testing::Test {
  test::FakeConnection& stream(std::size_t number) { return *tcp->made().at(number); }

  std::vector<std::string> told;
  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  const std::shared_ptr<test::FakeTransport> tcp = std::make_shared<test::FakeTransport>();
  const ZarCsConnMgrConnCallbacks callbacks{
      [this](auto&) { told.push_back("established"); },
      [this](auto&, int reason) { told.push_back("closed " + std::to_string(reason)); },
      [this](auto&, std::string_view message) { told.emplace_back(message); }};
};

struct Contacts : Connections {
  Contacts() { ZarCsContactMgrStart(*manager); }
  bool connect(std::optional<unsigned> maxAttempts) {
    return ZarCsContactMgrConnectToContact(*contact, "manager.example:17992", std::nullopt, {5s, maxAttempts});
  }
  bool send(std::uint32_t number, const std::string& text) {
    return ZarCsContactMgrContactSendRequest(*contact, number, text, 8s, text);
  }

  const std::shared_ptr<ZarCsContactMgr> manager = ZarCsContactMgrConstruct(
      {.clock = clock, .tcp = tcp}, {[this](auto&, auto&, std::string_view message) { told.emplace_back(message); },
                                     [this](auto&, std::uint32_t, const std::any& data) {
                                       told.push_back("timed out: " + std::any_cast<std::string>(data));
                                     }});
  const std::shared_ptr<ZarCsContactMgrContact> contact = ZarCsContactMgrNewContact(*manager, "manager");
};

}  // namespace

TEST_F(Connections, CloseByThemselvesForAReason) {
  const auto manager = ZarCsConnMgrConstruct({.clock = clock, .tcp = tcp, .precedence = 26});
  ZarCsConnMgrStart(*manager);
  for (int i = 0; i < 4; ++i)
    ZarCsConnMgrEstablishConn(*manager, {"host:1", std::nullopt, 8s, i == 1 ? 10s : 0s}, callbacks);
  EXPECT_EQ(tcp->sockets[0]->dscp, 26);
  for (int i = 1; i < 4; ++i) stream(i).succeed();
  stream(2).bytes("\x4C\x4D\0\1\0\0\0\2wh\x4C\x4D\0\0\0\0\0\3ole and no frame"s);
  clock->advance(9s);
  EXPECT_TRUE(stream(0).closed && !stream(1).closed && stream(2).closed);
  clock->advance(1h);
  const auto timedOut = "closed " + std::to_string(ETIMEDOUT);
  EXPECT_THAT(told, ElementsAre("established", "established", "established", "whole",
                                "closed " + std::to_string(EPROTO), timedOut, timedOut));
  EXPECT_FALSE(stream(3).closed);
  ZarCsConnMgrStop(*manager);
  EXPECT_TRUE(stream(3).closed);
  EXPECT_EQ(told.size(), 7u);
}

TEST_F(Connections, AreRefusedOrDeletedWithoutACallback) {
  const auto manager = ZarCsConnMgrConstruct({.clock = clock, .tcp = tcp, .enableTls = false}, false);
  EXPECT_FALSE(ZarCsConnMgrEstablishConn(*manager, {"host:1"}, callbacks)) << "not started";
  ZarCsConnMgrStart(*manager);
  EXPECT_FALSE(ZarCsConnMgrEstablishConn(*manager, {"host:1", ZarCsTlsSettings{}}, callbacks));
  EXPECT_FALSE(ZarCsConnMgrEstablishConn(*manager, {"host:port"}, callbacks));
  const auto connection = ZarCsConnMgrEstablishConn(*manager, {"[::1]:2"}, callbacks);
  const auto below = tcp->made().back();
  EXPECT_EQ(ZarCsConnMgrConnGetRemoteAddressStr(*connection), std::nullopt);
  below->succeed();
  EXPECT_EQ(ZarCsConnMgrConnGetRemoteAddressStr(*connection), "[::1]:2");
  below->bytes("unframed");
  EXPECT_TRUE(ZarCsConnMgrConnSendMsg(*connection, "bare"));
  EXPECT_EQ(below->raw, "bare");
  EXPECT_TRUE(ZarCsConnMgrDeleteConn(*manager, connection));
  EXPECT_FALSE(ZarCsConnMgrDeleteConn(*manager, connection));
  EXPECT_FALSE(ZarCsConnMgrConnSendMsg(*connection, "late"));
  below->breakOff();
  EXPECT_THAT(told, ElementsAre("established", "unframed"));
}

TEST_F(Connections, DeliverNothingBehindTheMessageThatDeletesThem) {
  const auto manager = ZarCsConnMgrConstruct({clock, tcp});
  ZarCsConnMgrStart(*manager);
  ZarCsConnMgrEstablishConn(*manager, {"host:1"}, {.msgReceived = [&](auto& connection, std::string_view message) {
    told.emplace_back(message);
    ZarCsConnMgrDeleteConn(*manager, connection);
  }});
  stream(0).succeed();
  stream(0).bytes("\x4C\x4D\0\0\0\0\0\3one\x4C\x4D\0\0\0\0\0\3two"s);
  EXPECT_THAT(told, ElementsAre("one"));
}

TEST_F(Connections, OfStrangersAreFewShortAndSmall) {
  const auto manager = ZarCsConnMgrConstruct(
      {.clock = clock, .tcp = tcp, .precedence = 26, .listen = ZarCsListenAddress{"127.0.0.1:17992"}}, true, callbacks);
  EXPECT_TRUE(tcp->sockets.empty()) << "not started";
  ZarCsConnMgrStart(*manager);
  auto& door = *tcp->sockets.at(0);
  EXPECT_EQ(door.dscp, 26);

  const auto server = door.comeIn("10.0.0.1");
  std::vector<std::shared_ptr<test::FakeConnection>> flood;
  for (int i = 0; i < 1000; ++i) flood.push_back(door.comeIn("10.6.6.6"));
  EXPECT_EQ(std::ranges::count(flood, false, &test::FakeConnection::closed), 19);
  flood[999]->bytes("\x4C\x4D\0\0\0\0\0\5unfi"s);
  flood[998]->bytes("\x4C\x4D\0\0\xFF\0\0\0"s + std::string((1 << 20) + 1, 'x'));
  EXPECT_TRUE(flood[998]->closed);
  server->packet("hello");
  clock->advance(19s);
  EXPECT_FALSE(server->closed || flood[999]->closed);
  clock->advance(1s);
  EXPECT_TRUE(server->closed && flood[999]->closed);
  EXPECT_EQ(told.size(), 21u);
  EXPECT_THAT(told, testing::IsSupersetOf(
                        {"closed " + std::to_string(EPROTO), "hello"s, "closed " + std::to_string(ETIMEDOUT)}));

  const auto last = door.comeIn("10.0.0.1");
  ZarCsConnMgrStop(*manager);
  EXPECT_TRUE(last->closed && !door.accepted);
  door.canListen = false;
  ZarCsConnMgrStart(*manager);
  EXPECT_EQ(tcp->sockets.size(), 2u) << "it listens anew";
}

TEST_F(Connections, TakeTheRouteThatTheyAreGiven) {
  const ZarCsProxyServer relay{.host = "relay", .port = 1}, web{.host = "web", .port = 2},
      reverse{.host = "reverse", .port = 3};
  struct Case {
    ZarCsProxyInfo route;
    const char *first, *asksFor;
  };
  for (const Case& c :
       {Case{{{}, web, reverse}, "web", "CONNECT reverse:3"}, Case{{relay, web, reverse}, "web", "CONNECT relay:1"},
        Case{{{}, {}, reverse}, "reverse", "CONNECT host:4"}, Case{{relay, {}, reverse}, "relay", "LM"}}) {
    const auto manager = ZarCsConnMgrConstruct({clock, tcp, c.route});
    ZarCsConnMgrStart(*manager);
    ZarCsConnMgrEstablishConn(*manager, {"host:4"}, callbacks);
    const auto below = tcp->made().back();
    below->succeed();
    EXPECT_EQ(below->remote.host, c.first);
    EXPECT_THAT(below->raw, testing::StartsWith(c.asksFor));
  }
  EXPECT_FALSE(ZarCsConnMgrConstruct({clock, tcp, {relay, ZarCsProxyServer{.host = "web", .authInfo = "no colon"}}}));
}

TEST_F(Contacts, ReconnectAfterACutAndSendWhatWaited) {
  ASSERT_TRUE(connect(2));
  EXPECT_FALSE(connect(2));
  stream(0).succeed();
  clock->advance(2s);
  stream(0).breakOff();
  EXPECT_TRUE(send(1, "first") && send(2, "second"));
  clock->advance(2999ms);
  EXPECT_EQ(tcp->made().size(), 1u);
  clock->advance(1ms);
  EXPECT_TRUE(send(3, "third"));
  EXPECT_THAT(stream(1).packets, ElementsAre("first", "second", "third"));

  stream(1).succeed();
  clock->advance(6s);
  stream(1).breakOff();
  EXPECT_EQ(tcp->made().size(), 3u) << "at once, since the last attempt is long ago";
  stream(2).succeed();
  stream(2).breakOff();
  clock->advance(1h);
  EXPECT_EQ(tcp->made().size(), 3u) << "successes don't give new attempts";
  EXPECT_TRUE(send(4, "afresh"));
  EXPECT_THAT(stream(3).packets, ElementsAre("afresh"));
  clock->advance(1h);
  EXPECT_TRUE(stream(3).closed);
  EXPECT_EQ(tcp->made().size(), 4u) << "a connection that never opened isn't retried";

  EXPECT_TRUE(send(5, "afresh"));
  stream(4).succeed();
  stream(4).breakOff();
  EXPECT_TRUE(send(6, "only this has waited"));
  EXPECT_EQ(tcp->made().size(), 5u) << "a delayed attempt, from a new count";
  clock->advance(5s);
  EXPECT_THAT(stream(5).packets, ElementsAre("only this has waited"));
}

TEST_F(Contacts, WithoutALimitTryForEver) {
  ASSERT_TRUE(connect(std::nullopt));
  clock->advance(1000s);
  EXPECT_EQ(tcp->made().size(), 51u);  // one for every 20 s
}

TEST_F(Contacts, EndEveryRequestOnce) {
  EXPECT_FALSE(ZarCsContactMgrNewContact(*manager, "manager"));
  EXPECT_FALSE(send(1, "nowhere to go"));
  ASSERT_TRUE(connect(10));
  stream(0).succeed();
  EXPECT_TRUE(send(1, "answered") && send(2, "forgotten"));
  EXPECT_FALSE(send(2, "same number"));
  clock->advance(7s);
  EXPECT_EQ(std::any_cast<std::string>(*ZarCsContactMgrContactRequestComplete(*contact, 1)), "answered");
  EXPECT_FALSE(ZarCsContactMgrContactRequestComplete(*contact, 1));
  EXPECT_TRUE(send(1, "dropped"));
  EXPECT_THAT(told, IsEmpty());
  clock->advance(1s);
  EXPECT_FALSE(ZarCsContactMgrContactRequestComplete(*contact, 2));
  stream(0).broken = true;
  EXPECT_FALSE(send(3, "not sent"));

  EXPECT_TRUE(ZarCsContactMgrDeleteContact(*manager, contact));
  EXPECT_FALSE(ZarCsContactMgrDeleteContact(*manager, contact));
  EXPECT_FALSE(send(4, "deleted"));
  clock->advance(1h);
  EXPECT_THAT(told, ElementsAre("timed out: forgotten", "timed out: dropped"));
  EXPECT_TRUE(stream(0).closed);
}

TEST_F(Connections, OfCallersBelongToTheContactThatTakesThem) {
  std::shared_ptr<ZarCsConnMgrConn> latest;
  const auto manager =
      ZarCsContactMgrConstruct({.clock = clock, .tcp = tcp, .listen = ZarCsListenAddress{"127.0.0.1:17992"}},
                               {[&](const auto& contact, const auto& connection, std::string_view message) {
                                  latest = connection;
                                  told.push_back((contact ? ZarCsContactMgrContactGetId(*contact) : "nobody") +
                                                 " hears " + std::string(message));
                                },
                                [this](auto&, std::uint32_t, const std::any&) { told.push_back("timed out"); }});
  ZarCsContactMgrStart(*manager);
  auto& door = *tcp->sockets.at(0);
  const auto contact = ZarCsContactMgrNewContact(*manager, "manager");
  EXPECT_EQ(ZarCsContactMgrGetContactById(*manager, "manager"), contact);
  const auto call = [&](const std::string& host) {
    const auto stream = door.comeIn(host);
    stream->packet("hello");
    return std::pair(stream, ZarCsContactMgrContactUseConn(*contact, latest));
  };
  const auto send = [&] { return ZarCsContactMgrContactSendRequest(*contact, 1, 0, 8s, "question"); };

  EXPECT_FALSE(send()) << "the server hasn't connected yet";
  const auto [first, isFirstTaken] = call("10.0.0.1");
  EXPECT_TRUE(isFirstTaken);
  clock->advance(1min);
  EXPECT_FALSE(first->closed) << "an accepted connection outlasts the time limit for strangers";
  EXPECT_FALSE(call("10.6.6.6").second) << "another host";
  EXPECT_TRUE(send());
  EXPECT_THAT(first->packets, ElementsAre("question"));
  const auto [second, isSecondTaken] = call("10.0.0.1");
  EXPECT_TRUE(isSecondTaken && first->closed);
  second->packet("answer");
  second->breakOff();
  clock->advance(1min);
  EXPECT_FALSE(send());
  EXPECT_TRUE(tcp->made().empty()) << "the server connects, not this side";
  EXPECT_THAT(told, ElementsAre("nobody hears hello", "nobody hears hello", "nobody hears hello",
                                "manager hears answer", "timed out"));
  EXPECT_FALSE(ZarCsContactMgrContactUseConn(*contact, latest)) << "that connection has closed";

  const auto other = ZarCsContactMgrNewContact(*manager, "other");
  ASSERT_TRUE(ZarCsContactMgrConnectToContact(*other, "other.example:1", std::nullopt, {5s, 10}));
  door.comeIn("10.0.0.1")->packet("hello");
  EXPECT_FALSE(ZarCsContactMgrContactUseConn(*other, latest)) << "this contact makes its own connections";
}
