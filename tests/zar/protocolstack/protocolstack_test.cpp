#include "zar/protocolstack/protocolstack.h"

#include "base/zarlog/log.h"
#include "base/zarnet/layer.h"
#include "tests/kit/faketransport.h"
#include "tests/kit/manualclock.h"
#include "zar/protocolstack/log.h"
#include "zar/protocolstack/xmlprotocol.h"
#include "zar/scip/scip.xsd.h"

using namespace std::chrono_literals;

namespace {

using Protocol = DorUdavoZedirezu<ZarScipPacket>;

const std::string kPeer = "scip:router:5060;transport=TCP", kOwn = "scip:me:5070;transport=TCP";

std::string packet(const std::string& items, const std::string& source = kPeer, const std::string& destination = kOwn) {
  const auto cover = Protocol().makeEnvelope(source, destination);
  return cover.header + items + cover.trailer;
}
std::string request(int number) {
  return "<request transactionId=\"" + std::to_string(number) +
         "\"><commands version=\"1\"><from/></commands></request>";
}
std::string response(int number) {
  return "<response transactionId=\"" + std::to_string(number) +
         "\"><replies version=\"1\"><from/></replies></response>";
}

/// The first frame of a packet that goes on in another one.
std::string firstFrame(const std::string& text) {
  auto header = ZarFrameHeader(static_cast<std::uint32_t>(text.size()));
  header[3] = 1;
  return std::string(header.begin(), header.end()) + text;
}

// "q1 r5": the numbers of the requests and responses in a packet.
std::string items(const std::string& text) {
  const auto packet = xml::parse<ZarScipPacket>(text);
  if (!packet) return "unreadable";
  std::string list;
  for (const auto& item : packet->items) {
    if (const auto* request = std::get_if<ZarScipPacket::kRequest>(&item))
      list += " q" + std::to_string(request->transactionId);
    if (const auto* response = std::get_if<ZarScipPacket::kResponse>(&item))
      list += " r" + std::to_string(response->transactionId);
  }
  return list.empty() ? list : list.substr(1);
}

class ProtocolStack : public testing::Test {
 protected:
  ProtocolStack() {
    ZarProtocolStackAddListener(*stack, kOwn, address("local"), {});
    ZarProtocolStackRegisterTunnel(*stack, kOwn, {});
    EXPECT_TRUE(ZarProtocolStackStart(*stack));
  }

  ZarTransportAddress address(const std::string& host) { return {transport, host, 5060, nullptr}; }
  test::FakeSocket& socket() { return *transport->sockets.at(0); }
  std::shared_ptr<ZarRemoteEntity> peer(const std::string& uri = kPeer, const std::string& host = "10.0.0.1") {
    return ZarProtocolStackGetRemote(*stack, uri, address(host));
  }

  /// Sends a request and notes its end: "1+" when it was answered, "1-" when not, "x" when it failed at once.
  void send(const std::shared_ptr<ZarRemoteEntity>& remote) {
    ZarScipRequest record;
    ZarXmlMessage<ZarScipRequest> message(record, "request");
    const auto sent = ZarRemoteEntitySendRequest(*remote, message, [this](const auto& transaction, ZarMessage* answer) {
      ends += ' ' + std::to_string(ZarTransactionGetId(*transaction)) + (answer ? '+' : '-');
    });
    if (!sent) ends += " x";
  }

  static void answer(const std::shared_ptr<ZarRemoteEntity>& remote,
                     const std::shared_ptr<ZarTransaction>& transaction) {
    ZarScipResponse record;
    ZarXmlMessage<ZarScipResponse> message(record, "response");
    ZarRemoteEntitySendResponse(*remote, transaction, &message);
  }

  int logged(const std::string& text) const {
    return static_cast<int>(
        std::count_if(log.begin(), log.end(), [&](const std::string& line) { return line.find(text) != line.npos; }));
  }

  std::vector<std::string> log;
  std::shared_ptr<ZarLogConsumer> consumer =
      ZarLogConsumerConstruct("warning", [this](const ZarLogRecord& record) { log.push_back(record.message); });
  std::string ends;
  ZarRequestHandler handler = [](const auto& remote, const auto& transaction, ZarMessage&) {
    answer(remote, transaction);
  };
  const std::shared_ptr<test::FakeTransport> transport = std::make_shared<test::FakeTransport>();
  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  std::shared_ptr<ZarProtocolStack> stack = ZarProtocolStackConstruct(
      std::make_shared<Protocol>(), clock, [this](const auto& remote, const auto& transaction, ZarMessage& message) {
        handler(remote, transaction, message);
      });
};

}  // namespace

TEST_F(ProtocolStack, RequestsWaitForTheConnectionAndShareAPacket) {
  const auto remote = peer();
  for (int i = 0; i < 3; ++i) send(remote);
  ASSERT_EQ(socket().made.size(), 1u);
  auto& connection = *socket().made[0];
  EXPECT_TRUE(connection.packets.empty());
  ZarRemoteEntityUpdateSourceUri(*remote, "scip:renamed");  // holds for packets that wait, too
  connection.succeed();
  ASSERT_EQ(connection.packets.size(), 1u);
  EXPECT_EQ(items(connection.packets[0]), "q1 q2 q3");
  EXPECT_EQ(xml::parse<ZarScipPacket>(connection.packets[0])->srcUri, "scip:renamed");

  connection.packet(packet(response(3) + response(1)));
  EXPECT_EQ(ends, " 3+ 1+");
  clock->advance(30s);
  EXPECT_EQ(ends, " 3+ 1+ 2-");
  connection.packet(packet(response(2)));
  EXPECT_EQ(logged("Received response to unknown request #2"), 1);
  EXPECT_EQ(ends, " 3+ 1+ 2-");
}

TEST_F(ProtocolStack, DataGoesWithoutATransactionAndADroppedConnectionIsMadeAnew) {
  const auto remote = peer();
  EXPECT_TRUE(ZarRemoteEntitySendData(*remote, response(7)));
  send(remote);
  const auto first = socket().made.at(0);
  ZarRemoteEntityDropOutboundConnection(*remote);
  ASSERT_FALSE(first->closed) << "it is still being opened";
  first->succeed();
  ASSERT_EQ(first->packets.size(), 1u);
  EXPECT_EQ(items(first->packets[0]), "r7 q1");
  ZarRemoteEntityDropOutboundConnection(*remote);
  EXPECT_TRUE(first->closed);
  EXPECT_TRUE(ZarRemoteEntitySendData(*remote, response(8)));
  const auto second = socket().made.at(1);
  second->succeed();
  EXPECT_EQ(items(second->packets.at(0)), "r8");
  second->broken = true;
  EXPECT_FALSE(ZarRemoteEntitySendData(*remote, response(9)));
}

// Three requests, one of them the peer's, on a connection that breaks after each step in turn.
TEST_F(ProtocolStack, EveryRequestEndsOnceWhereverTheConnectionIsCut) {
  for (const bool peerComesBack : {false, true}) {
    for (int cut = 1; cut <= 7; ++cut) {
      const std::string uri = kPeer + std::to_string(cut) + (peerComesBack ? "back" : "");
      SCOPED_TRACE(uri);
      ends.clear();
      std::shared_ptr<ZarTransaction> open;
      handler = [&](const auto&, const auto& transaction, ZarMessage&) { open = transaction; };
      const auto remote = peer(uri);
      send(remote);
      const auto connection = socket().made.back();
      const std::function<void()> steps[] = {
          [&] { connection->succeed(); },
          [&] { send(remote); },
          [&] { connection->packet(packet(request(1), uri)); },
          [&] { connection->packet(packet(response(1), uri)); },
          [&] { answer(remote, std::exchange(open, nullptr)); },
          [&] { connection->packet(packet(response(2), uri)); },
      };
      for (int step = 1; step < cut; ++step) steps[step - 1]();
      if (cut == 1) {
        connection->refuse();
      } else {
        connection->breakOff();
      }
      if (open) answer(remote, open);  // the peer won't get it
      clock->advance(29s);
      if (peerComesBack) socket().comeIn("10.0.0.1")->packet(packet(response(1) + response(2), uri));
      clock->advance(1s);
      EXPECT_EQ(ends.size(), cut > 2 ? 6u : 3u) << ends;  // " 1+ 2-"
      EXPECT_NE(ends.find(" 1"), ends.npos) << ends;
      EXPECT_EQ(ends.find(" 2") != ends.npos, cut > 2) << ends;

      // The peer can be reached again.
      ends.clear();
      send(remote);
      if (!peerComesBack) socket().made.back()->succeed();
      clock->advance(29s);
      EXPECT_EQ(ends, "");
      clock->advance(1s);
      EXPECT_EQ(ends.size(), 3u) << ends;
    }
  }
}

TEST_F(ProtocolStack, AResponseGoesOutBeforeWhatWaitedForItsHandler) {
  const auto remote = peer();
  send(remote);
  auto& connection = *socket().made[0];
  connection.succeed();
  connection.packets.clear();
  handler = [&](const auto& from, const auto& transaction, ZarMessage&) {
    EXPECT_EQ(from, remote);
    send(remote);
    send(remote);
    EXPECT_TRUE(connection.packets.empty());
    answer(from, transaction);
  };
  connection.packet(packet(request(5)));
  std::string all;
  for (const auto& packet : connection.packets) all += items(packet) + ';';
  EXPECT_EQ(all, "r5;q2 q3;");

  // The handler doesn't answer: what it has sent goes out when it returns, and the request times out.
  connection.packets.clear();
  std::shared_ptr<ZarTransaction> open;
  handler = [&](const auto&, const auto& transaction, ZarMessage&) { open = transaction, send(remote); };
  connection.packet(packet(request(6)));
  ASSERT_EQ(connection.packets.size(), 1u);
  EXPECT_EQ(items(connection.packets[0]), "q4");
  connection.packet(packet(request(6)));
  EXPECT_EQ(logged("Unexpected state ResponseWaitingForApp"), 1) << "a repeated request is dropped";
  clock->advance(29s);
  EXPECT_EQ(logged("Application did not respond to request #6"), 1);

  // Nor does anything overtake the answer when the connection has to be made anew.
  handler = [&](const auto& from, const auto& transaction, ZarMessage&) {
    connection.breakOff();
    send(remote);
    answer(from, transaction);
  };
  connection.packet(packet(request(7)));
  send(remote);
  ASSERT_EQ(socket().made.size(), 2u);
  socket().made[1]->succeed();
  ASSERT_EQ(socket().made[1]->packets.size(), 1u);
  EXPECT_EQ(items(socket().made[1]->packets[0]), "r7 q5 q6");
}

TEST_F(ProtocolStack, APeerIsReachedByWhicheverConnectionStands) {
  ZarProtocolStackStop(*stack);
  ZarProtocolStackAddListener(*stack, "scip:second", address("::"), {});
  ZarProtocolStackStart(*stack);
  auto remote = peer(kPeer, "router");
  EXPECT_EQ(peer(kPeer, "elsewhere"), remote);
  send(remote);
  ASSERT_EQ(socket().made.size(), 1u) << "from the first listener that reaches it";
  const auto first = socket().made[0];
  EXPECT_EQ(first->remote.host, "router") << "the first address holds";
  first->remote.host = "10.0.0.1";  // what the name stands for
  first->succeed();

  // Our own connection is preferred to the peer's.
  const auto inbound = socket().comeIn("10.0.0.1");
  inbound->packet(packet(request(1)));
  EXPECT_FALSE(inbound->closed);
  EXPECT_EQ(items(first->packets.back()), "r1");
  EXPECT_EQ(ZarRemoteEntityCountClosed(*remote), 0u);

  // With both connections gone a new one is made. What waits for it goes out as soon as the peer connects.
  inbound->breakOff();
  first->breakOff();
  send(remote);
  ASSERT_EQ(socket().made.size(), 2u);
  const auto back = socket().comeIn("10.0.0.1");
  back->packet(packet(response(1)));
  ASSERT_EQ(back->packets.size(), 1u);
  EXPECT_EQ(items(back->packets[0]), "q2");
  EXPECT_EQ(ZarRemoteEntityCountClosed(*remote), 2u);

  // An open request keeps the peer, and nothing else does.
  socket().made[1]->succeed();
  back->breakOff();
  remote.reset();
  EXPECT_FALSE(socket().made[1]->closed);
  socket().made[1]->packet(packet(response(2)));
  EXPECT_EQ(ends, " 1+ 2+");
  EXPECT_TRUE(socket().made[1]->closed);
}

TEST_F(ProtocolStack, AHandlerThatThrowsEndsItsRequestOnly) {
  const auto answering = std::exchange(handler, [](auto&&...) { throw std::runtime_error("cannot"); });
  const auto connection = socket().comeIn("10.0.0.1");
  connection->packet(packet(request(1)));
  handler = answering;
  connection->packet(packet(request(1)));
  ASSERT_EQ(connection->packets.size(), 1u);
  EXPECT_EQ(items(connection->packets[0]), "r1");
}

TEST_F(ProtocolStack, PacketsAreLoggedWithoutTheirSecrets) {
  ZarLogConsumerSetFilter(*consumer, "received@ZarSignaling");
  handler = [](const auto& remote, const auto& transaction, ZarMessage&) {
    ZarScipResponse record;
    record.replies.content = std::vector{ZarScipReply{}};
    std::get<ZarScipReplies::kReply>(record.replies.content)[0].authinfo.emplace().value = "secret";
    ZarXmlMessage<ZarScipResponse> message(record, "response");
    ZarRemoteEntitySendResponse(*remote, transaction, &message);
  };
  const auto connection = socket().comeIn("10.0.0.1");
  connection->packet(packet("<request><commands><command><auth>secret</auth></command></commands></request>"));
  EXPECT_THAT(connection->raw, testing::HasSubstr("secret"));
  EXPECT_EQ(logged(">***</auth>"), 2);
  EXPECT_EQ(logged("secret"), 0);
}

TEST_F(ProtocolStack, StatisticsTellWhatBecameOfTheRequests) {
  const auto remote = peer("scip:r");
  send(remote);
  send(remote);
  const auto connection = socket().made[0];
  connection->succeed();
  clock->advance(6s);
  connection->packet(packet(response(1) + request(1), "scip:r"));
  EXPECT_EQ(logged("scip:r: Request 1: Response took 6 s. Requests sent/ok/failed = 2/1/0."), 1);
  clock->advance(24s);

  log.clear();
  ZarLogConsumerSetFilter(*consumer, "info@ZarProtocolStackStats");
  ZarProtocolStackLogStatistics(*stack);
  EXPECT_THAT(
      log, testing::ElementsAre("scip:r: Connections/Failures                       1          0",
                                "scip:r: Requests Sent/Failed                       2          0",
                                "scip:r:     Got Response/Timed Out                 1          1",
                                "scip:r:     Response Time Avg/Dev/Min/Max        6 s        3 s        6 s        6 s",
                                "scip:r: Requests Received                          1",
                                "scip:r:     Ignored/No App Response                0          0",
                                "scip:r:     App Response Avg/Dev/Min/Max        0 ns       0 ns       0 ns       0 ns",
                                "scip:r:     Responses Sent/Failed                  1          0"));
}

TEST_F(ProtocolStack, BadInputHarmsOnlyItsOwnConnection) {
  int handled = 0;
  handler = [&](const auto& remote, const auto& transaction, ZarMessage&) { ++handled, answer(remote, transaction); };
  const auto good = socket().comeIn("10.0.0.2"), bad = socket().comeIn("10.0.0.3");
  good->packet(packet(request(1), "scip:good"));
  bad->packet(packet(request(1), "scip:bad"));
  EXPECT_EQ(handled, 2);

  bad->packet("<packet><request");
  bad->packet("<!DOCTYPE packet []>" + packet(request(2), "scip:bad"));
  EXPECT_EQ(logged("Could not parse received message."), 2);
  bad->packet(packet(request(3), "scip:bad"));
  EXPECT_EQ(handled, 3) << "later packets of the connection are read as usual";
  std::string old = packet(request(4), "scip:bad");
  old.replace(old.find("version=\"2\""), 11, "version=\"3\"");
  bad->packet(old);
  EXPECT_EQ(logged("Received packet with incompatible version 3 from scip:bad. Version 2 required."), 1);

  bad->bytes("GET / HTTP/1.1\r\n\r\n");
  bad->packet(packet(request(5), "scip:bad"));
  EXPECT_EQ(logged("Framing error. Protocol stream is hosed"), 1);
  EXPECT_EQ(handled, 3);
  good->packet(packet(request(2), "scip:good"));
  EXPECT_EQ(handled, 4);
  EXPECT_EQ(items(good->packets.back()), "r2");
}

TEST_F(ProtocolStack, NobodyElseTakesOverAPeer) {
  const auto remote = peer();
  send(remote);
  const auto connection = socket().made[0];
  connection->succeed();
  const auto stranger = socket().comeIn("10.6.6.6");
  stranger->packet(packet(response(1)));
  EXPECT_TRUE(stranger->closed);
  EXPECT_EQ(ends, "");
  EXPECT_EQ(logged("claims to be " + kPeer), 1);

  // The peer itself may come by another connection; the newest one holds.
  const auto first = socket().comeIn("10.0.0.1"), second = socket().comeIn("10.0.0.1");
  first->packet(packet(request(1)));
  second->packet(packet(request(2)));
  EXPECT_TRUE(first->closed);
  EXPECT_FALSE(second->closed);
  connection->breakOff();
  send(remote);
  EXPECT_EQ(items(second->packets.back()), "q2");

  // Nor can an impostor take a peer's URI by connecting first.
  const auto early = socket().comeIn("10.6.6.6");
  early->packet(packet(request(1), "scip:later"));
  const auto later = peer("scip:later", "10.0.0.9");
  EXPECT_TRUE(early->closed);
  const auto again = socket().comeIn("10.6.6.6");
  again->packet(packet(request(1), "scip:later"));
  EXPECT_TRUE(again->closed);
  send(later);
  EXPECT_EQ(socket().made.back()->remote.host, "10.0.0.9");
}

TEST_F(ProtocolStack, AServerWithoutStrangersFollowsItsPeers) {
  const auto open = std::make_shared<test::FakeTransport>();
  ZarProtocolStackStop(*stack);
  ZarProtocolStackAddListener(*stack, "scip:server", {open, "local", 5061, nullptr}, {}, ZarStackAccess::FollowsPeers);
  ZarProtocolStackStart(*stack);
  const auto home = open->sockets.at(0)->comeIn("10.0.0.1");
  home->packet(packet(request(1)));
  const auto remote = ZarProtocolStackFindRemote(*stack, kPeer);
  const auto away = open->sockets.at(0)->comeIn("10.6.6.6");
  away->packet(packet(request(2)));
  EXPECT_TRUE(home->closed);
  send(remote);
  EXPECT_EQ(items(away->packets.back()), "q1");
}

TEST_F(ProtocolStack, WhoeverCameFirstInAPeersNameDoesNotChooseTheWayToIt) {
  const auto secure = std::make_shared<test::FakeTransport>();
  ZarProtocolStackStop(*stack);
  ZarProtocolStackAddListener(*stack, "scip:secure", {secure, "local", 5061, nullptr}, {});
  ZarProtocolStackStart(*stack);
  const auto stranger = socket().comeIn("10.6.6.6");
  stranger->packet(packet(request(1), kPeer, "scip:forged"));

  send(ZarProtocolStackGetRemote(*stack, kPeer, {secure, "10.0.0.1", 5061, nullptr}));
  EXPECT_TRUE(socket().made.empty());
  ASSERT_EQ(secure->made().size(), 1u);
  secure->made()[0]->succeed();
  EXPECT_EQ(xml::parse<ZarScipPacket>(secure->made()[0]->packets.at(0))->srcUri, "scip:secure");
}

TEST_F(ProtocolStack, AnOverlongUriIsNotRepeatedInEveryResponse) {
  const std::string overlong(2049, 'u');
  const auto connection = socket().comeIn("10.0.0.1");
  connection->packet(packet(request(1), overlong));
  EXPECT_TRUE(connection->packets.empty());
  connection->packet(packet(request(2), kPeer, overlong));
  ASSERT_EQ(connection->packets.size(), 1u);
  EXPECT_EQ(xml::parse<ZarScipPacket>(connection->packets[0])->srcUri, kOwn);
  EXPECT_EQ(logged("URI of 2049 bytes"), 2);
}

TEST_F(ProtocolStack, ASilentConnectionIsClosedWhenALaterOneComes) {
  const auto silent = socket().comeIn("10.0.0.1"), speaking = socket().comeIn("10.0.0.2");
  speaking->packet(packet(request(1)));
  clock->advance(10s);
  socket().comeIn("10.0.0.3");
  EXPECT_FALSE(silent->closed);
  clock->advance(1s);
  const auto late = peer("scip:late");
  const auto speaksAtLast =
      ZarLogConsumerConstruct("warning", [&](const auto&) { silent->packet(packet(request(1), "scip:late")); });
  socket().comeIn("10.0.0.4");
  EXPECT_TRUE(silent->closed);
  EXPECT_FALSE(speaking->closed);
  EXPECT_EQ(logged("No data received on connection from 10.0.0.1:40000. Closing."), 1);
  send(late);
  EXPECT_EQ(socket().made.size(), 1u) << "the closed connection doesn't count as a way to its peer";
}

TEST_F(ProtocolStack, StrangersDontKeepTheOthersOut) {
  const auto openOf = [](const auto& connections) {
    return std::ranges::count(connections, false, &test::FakeConnection::closed);
  };
  const auto speak = [&](const std::string& host, const std::string& uri) {
    const auto connection = socket().comeIn(host);
    connection->packet(packet(request(1), uri));
    return connection;
  };
  const auto oneOfMany = [](int number) { return "2001:db8:6:6::" + std::to_string(number); };  // of one computer
  std::vector<std::shared_ptr<test::FakeConnection>> office, silent, speaking;
  const auto waiting = socket().comeIn("10.0.0.1");
  for (int i = 0; i < 300; ++i) office.push_back(speak("10.0.0.2", "scip:office" + std::to_string(i)));
  for (int i = 0; i < 1000; ++i) silent.push_back(socket().comeIn(oneOfMany(i)));
  EXPECT_EQ(openOf(silent), 99);
  for (int i = 0; i < 1000; ++i) speaking.push_back(speak(oneOfMany(i), "scip:stranger" + std::to_string(i)));
  EXPECT_EQ(openOf(speaking), 200);
  EXPECT_EQ(openOf(office), 300) << "although they share an address";
  EXPECT_FALSE(waiting->closed);
  waiting->packet(packet(request(1), "scip:proper"));
  EXPECT_EQ(waiting->packets.size(), 1u);
  EXPECT_EQ(openOf(speaking), 199);
  EXPECT_EQ(speak("10.0.0.2", "scip:office0")->packets.size(), 1u) << "who comes back needs no more room";
  EXPECT_EQ(openOf(office), 299);
}

TEST_F(ProtocolStack, UnfinishedPacketsAreKeptForSoLongAndNotForever) {
  const auto slow = socket().comeIn("10.0.0.1"), busy = socket().comeIn("10.0.0.2");
  busy->packet(packet(request(1), "scip:busy"));
  for (auto* each : {slow.get(), busy.get()}) each->bytes(firstFrame("<packet>"));
  clock->advance(20s);
  busy->bytes(std::string("\x4C\x4D\0\0\0\0\0\11</packet>", 17) + firstFrame("<packet>"));
  clock->advance(9s);
  EXPECT_FALSE(slow->closed);
  clock->advance(1s);
  EXPECT_TRUE(slow->closed);
  EXPECT_FALSE(busy->closed) << "its second packet has begun later";
  clock->advance(20s);
  EXPECT_TRUE(busy->closed);

  // Each takes more than half of the memory that all unfinished packets may use together.
  const auto client = socket().comeIn("10.0.0.1");
  client->bytes(firstFrame("<packet>"));
  std::vector<std::shared_ptr<test::FakeConnection>> greedy;
  for (int i = 0; i < 10; ++i) {
    greedy.push_back(socket().comeIn("10.6.6.6"));
    greedy.back()->bytes(firstFrame(std::string(600 << 10, ' ')));
  }
  EXPECT_EQ(std::ranges::count(greedy, false, &test::FakeConnection::closed), 1);
  EXPECT_FALSE(client->closed);
}

TEST_F(ProtocolStack, AKnownPeersLargePacketArrivesAmongManySmallOnesOfAStranger) {
  std::vector<std::shared_ptr<test::FakeConnection>> greedy;
  for (int i = 0; i < 95; ++i) {
    greedy.push_back(socket().comeIn("10.6.6.6"));
    greedy.back()->bytes(firstFrame(std::string(11'000, ' ')));
  }
  const auto client = socket().comeIn("10.0.0.1"), colleague = socket().comeIn("10.0.0.1");
  client->packet(packet(request(1), "scip:client"));
  colleague->packet(packet(request(1), "scip:colleague"));
  const std::string large = packet(std::string(8 << 20, ' ') + request(2), "scip:client");
  const auto header = ZarFrameHeader(static_cast<std::uint32_t>(large.size()));
  client->bytes({header.data(), header.size()});
  for (std::size_t at = 0; at < large.size(); at += 64 << 10)
    client->bytes(std::string_view(large).substr(at, 64 << 10));
  ASSERT_EQ(client->packets.size(), 2u);
  EXPECT_EQ(items(client->packets[1]), "r2");
  EXPECT_GT(std::ranges::count(greedy, false, &test::FakeConnection::closed), 70) << "closed to make room";

  for (const auto& each : {client, colleague}) each->bytes(firstFrame(std::string(2 << 20, ' ')));
  EXPECT_FALSE(client->closed);
  EXPECT_TRUE(colleague->closed) << "one large packet for each host";
}

TEST_F(ProtocolStack, TellsWhetherThePeerIsReachedSecurely) {
  const auto below = std::make_shared<test::FakeTransport>();
  const auto secure = ZarLayerTransportConstruct({.name = "TLS",
                                                  .plugIn = "Test",
                                                  .log = ZarSignalingLog,
                                                  .title = "Test",
                                                  .plan = [](auto&) { return ZarLayerSocketPlan{}; },
                                                  .isSecure = true},
                                                 below, clock);
  ZarProtocolStackStop(*stack);
  ZarProtocolStackAddListener(*stack, "scip:secure", {secure, "local", 5061, nullptr}, {});
  ZarProtocolStackStart(*stack);
  below->sockets.at(0)->comeIn("10.0.0.2")->packet(packet(request(1), "scip:secret"));
  socket().comeIn("10.0.0.2")->packet(packet(request(1), "scip:open"));
  EXPECT_TRUE(ZarRemoteEntityQueryConnection(*ZarProtocolStackFindRemote(*stack, "scip:secret")));
  EXPECT_FALSE(ZarRemoteEntityQueryConnection(*ZarProtocolStackFindRemote(*stack, "scip:open")));
  EXPECT_FALSE(ZarRemoteEntityQueryConnection(*peer("scip:nobody")));
}

TEST_F(ProtocolStack, StoppingEndsEverythingAndPeersMayOutliveTheStack) {
  auto remote = peer();
  send(remote);
  const auto connection = socket().made[0];
  connection->succeed();
  send(remote);
  const auto accepted = socket().comeIn("10.0.0.2");
  accepted->packet(packet(request(1), "scip:other"));
  const auto silent = socket().comeIn("10.0.0.3");
  ZarProtocolStackStop(*stack);
  EXPECT_EQ(ends, " 1- 2-");
  EXPECT_TRUE(connection->closed && accepted->closed && silent->closed);
  EXPECT_EQ(peer(), nullptr);

  EXPECT_TRUE(ZarProtocolStackStart(*stack));
  const auto anew = peer();
  EXPECT_NE(anew, remote);
  send(anew);
  EXPECT_EQ(socket().made.size(), 2u);
  stack.reset();
  EXPECT_EQ(ends, " 1- 2- 1-");
  EXPECT_EQ(logged("Remotes not deleted: 2"), 1);
  send(remote);
  EXPECT_EQ(ends, " 1- 2- 1- x");
}

TEST_F(ProtocolStack, StartsWithWhateverListenersItGets) {
  ZarProtocolStackStop(*stack);
  EXPECT_NE(ZarProtocolStackAddListener(*stack, "scip:second", address("::"), {}), nullptr);
  socket().canListen = false;
  EXPECT_TRUE(ZarProtocolStackStart(*stack));
  EXPECT_FALSE(ZarProtocolStackStart(*stack)) << "runs already";
  EXPECT_EQ(ZarProtocolStackAddListener(*stack, "scip:late", address("::"), {}), nullptr);
  EXPECT_EQ(logged("Could not listen for " + kOwn), 1);
  ZarProtocolStackStop(*stack);
  transport->sockets[1]->canListen = false;
  EXPECT_FALSE(ZarProtocolStackStart(*stack));

  EXPECT_EQ(peer(kPeer, "unreachable"), nullptr);
  EXPECT_EQ(logged("Could not initiate connection."), 1);
}

TEST_F(ProtocolStack, PacketsTravelThroughTheTunnelOfTheirPeerOnly) {
  struct Tunnel : ZarTunnel {
    bool send(std::string packet, std::function<void(bool)> done) override {
      packets.push_back(std::move(packet));
      sent = std::move(done);
      return accepts;
    }
    std::vector<std::string> packets;
    std::function<void(bool)> sent;
    bool accepts = true;
  };
  const auto tunnel = std::make_shared<Tunnel>(), other = std::make_shared<Tunnel>();
  const auto remote = ZarProtocolStackGetRemoteByTunnel(*stack, "scip:inner", tunnel);
  send(remote);
  ASSERT_EQ(tunnel->packets.size(), 1u);
  EXPECT_EQ(items(tunnel->packets[0]), "q1");
  ZarProtocolStackProcessPacketFromTunnel(*stack, packet(response(1), "scip:inner"), other);
  EXPECT_EQ(ends, "");
  ZarProtocolStackProcessPacketFromTunnel(*stack, packet(response(1) + request(7), "scip:inner"), tunnel);
  EXPECT_EQ(ends, " 1+");
  EXPECT_EQ(items(tunnel->packets.back()), "r7");

  send(remote);
  std::exchange(tunnel->sent, nullptr)(false);  // the carrying message got no answer
  tunnel->accepts = false;
  send(remote);
  tunnel->sent = nullptr;
  EXPECT_EQ(ends, " 1+ 2- x");
  ZarProtocolStackProcessPacketFromTunnel(*stack, "no packet", tunnel);
  EXPECT_EQ(logged("Could not parse received message."), 1);

  ends.clear();
  tunnel->accepts = true;
  send(remote);
  tunnel->sent = nullptr;
  ZarProtocolStackCloseTunnel(*stack, *other);
  EXPECT_EQ(ends, "");
  ZarProtocolStackCloseTunnel(*stack, *tunnel);
  send(remote);
  EXPECT_EQ(ends, " 4- x");
  EXPECT_TRUE(ZarProtocolStackGetRemoteByTunnel(*stack, "scip:inner", other)) << "its URI is free again";
}
