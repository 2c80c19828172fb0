#include "src/network/websocket.h"

#include <netinet/tcp.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <future>
#include <list>

#include <gtest/gtest.h>

#include "base/tls/trust.h"
#include "loopback/listener.h"
#include "loopback/service.h"
#include "loopback/signalling/signalling.h"
#include "platform/websocket/websocket.h"
#include "src/network/websocketpp/core.h"
#include "src/network/winhttp/core.h"
#include "tests/kit/blackhole.h"
#include "tests/kit/commalocale.h"
#include "tests/kit/sockets.h"
#include "tests/kit/wait.h"
#include "tests/src/network/recordedconnection.h"
#include "tests/src/network/scriptedserver.h"

using namespace ovra5::core::network::utilities;
using test::errorOf, test::RecordedConnection, test::send;

static std::atomic<bool> isNameServerBack = false;

/// Replaces the C library's in the whole program. Looking up "lost.test" blocks until `isNameServerBack`.
extern "C" [[gnu::visibility("default")]] int getaddrinfo(const char* host, const char* service, const addrinfo* hints,
                                                          addrinfo** found) {
  if (host && std::string_view(host) == "two.test") return test::findSilentHost(service, hints, found);
  if (host && std::string_view(host) == "lost.test") {
    test::waitFor([] { return isNameServerBack.load(); }, std::chrono::minutes(1));
    return EAI_AGAIN;
  }
  return test::systemGetaddrinfo(host, service, hints, found);
}

namespace {

// This program runs once with each back end.
const bool isSystems = ovra5::platform::websocket::isWanted();

const std::string notOpen = isSystems ? "Transport endpoint is not connected" : "invalid state";
/// How a connection ends whose request was sent, or refused by the proxy.
const std::string refusedEnd = isSystems ? "close end" : "fail end";

struct WebSocket : testing::Test {
  loopback::Service service;
  loopback::Signalling signalling{service.meetings(), service.tls()};
  const std::string path = "m/?pid=p&token=t";
  const std::string otherPath = "m/?pid=q&token=t";  // the service keeps one connection for each participant

  WebSocket() {
    ovra5::tls::trustAlso(service.authorityFile());
    service.meetings().with([](loopback::State& state) { state.visitors.emplace_back().token = "t"; });
  }
  ~WebSocket() override { ovra5::tls::trustAlso(""); }
};

TEST_F(WebSocket, OpensTalksAndCloses) {
  WebsocketClient client;
  for (const auto& address : {signalling.address(), signalling.secureAddress()}) {
    RecordedConnection recorded(client, address + path);
    ASSERT_TRUE(recorded.has("open ")) << recorded.events();
    EXPECT_EQ(recorded.connection->isSecure(), address.starts_with("wss"));
    send(*recorded.connection, R"({"event": "JoinConference", "data": {"participantStatus": {}}})");
    send(*recorded.connection, R"({"event": "SendMessage", "data": ")" + std::string(100'000, 'x') + "\"}");
    EXPECT_TRUE(test::waitFor([&] { return recorded.messages().size() == 3; })) << "a handler's exception ends nothing";
    for (const auto& [opcode, payload] : recorded.messages()) EXPECT_EQ(opcode, 1);
    if (!isSystems) {
      EXPECT_EQ(errorOf([&] { recorded.connection->close(1006, ""); }), "Invalid close code used");
    }
    recorded.connection->close(1000, "bye");
    ASSERT_TRUE(recorded.has("open close end")) << recorded.events();
    EXPECT_EQ(recorded.connection->getCloseCode(), 1000);
    EXPECT_EQ(errorOf([&] { send(*recorded.connection, "late"); }), notOpen);
  }
}

// Others would go on with the older news, such as a mute that was taken back at once.
TEST_F(WebSocket, SendsInTheOrderOfTheCallsAlsoFromAHandler) {
  WebsocketClient client;
  const RecordedConnection recorded(client, signalling.address() + path, [](IWebsocketConnection& connection) {
    connection.setOpenHandler([](const auto& opened) {
      send(*opened, "1");
      std::async(std::launch::async, [&] { send(*opened, "2"); }).get();
    });
  });
  ASSERT_TRUE(test::waitFor([&] { return signalling.received().size() == 2; }));
  EXPECT_EQ(signalling.received().front(), "1");
}

TEST_F(WebSocket, RefusesWhatItCannotDo) {
  WebsocketClient client;
  const auto connection = client.createConnection(signalling.address() + path);
  if (!isSystems) {  // the other's addresses and opcodes are in winhttp_test.cpp
    for (const char* uri :
         {"", "ws", "ws:", "ws://", "host", "http://host", "https://host/", "WS://host", "ws://host:99999", "ws://["}) {
      EXPECT_EQ(errorOf([&] { client.createConnection(uri); }), "invalid uri") << uri;
    }
    EXPECT_EQ(errorOf([&] { send(*connection, "", 16); }), "invalid opcode");
    EXPECT_EQ(errorOf([&] { connection->setProxyBasicAuth("u", "p"); }), "invalid state");
  }
  EXPECT_EQ(errorOf([&] { send(*connection, "\xff"); }), "Invalid or incomplete multibyte or wide character");
  EXPECT_EQ(errorOf([&] { send(*connection, "early"); }), notOpen);
  EXPECT_NE(errorOf([&] { connection->setProxy("proxy"); }), "none");
  connection->appendHeader("X-Test", "1");
  client.connect(connection);
  const std::string tooLate = isSystems ? "Operation already in progress" : "invalid state";
  EXPECT_EQ(errorOf([&] { connection->appendHeader("X-Test", "2"); }),
            isSystems ? tooLate : "Call to append_header from invalid state");
  EXPECT_EQ(errorOf([&] { connection->setProxy("http://127.0.0.1:1"); }), tooLate);
  EXPECT_EQ(errorOf([&] { client.connect(connection); }), tooLate);

  auto passing = std::make_unique<WebsocketClient>();
  RecordedConnection orphan(*passing, signalling.address() + otherPath);
  ASSERT_TRUE(orphan.has("open ")) << orphan.events();
  passing.reset();
  EXPECT_EQ(errorOf([&] { send(*orphan.connection, "nobody would send this"); }), notOpen);
}

TEST_F(WebSocket, TrustsOnlyTheHostItAskedFor) {
  WebsocketClient client;
  loopback::Service other({"another.host"});
  loopback::Signalling otherSignalling(service.meetings(), other.tls());
  ovra5::tls::trustAlso(other.authorityFile());
  RecordedConnection wrongHost(client, otherSignalling.secureAddress() + path);
  RecordedConnection unknownAuthority(client, signalling.secureAddress() + path);
  EXPECT_TRUE(wrongHost.has("fail end")) << wrongHost.events();
  EXPECT_TRUE(unknownAuthority.has("fail end")) << unknownAuthority.events();
  EXPECT_TRUE(unknownAuthority.connection->getErrorCode());
  EXPECT_EQ(signalling.connections() + otherSignalling.connections(), 0);
}

TEST_F(WebSocket, GoesThroughAProxy) {
  WebsocketClient client;
  service.setProxyCredentials("user", "secret");
  const auto through = [&](const std::string& password) {
    return [this, password](IWebsocketConnection& connection) {
      connection.setProxy("http://127.0.0.1:" + std::to_string(service.proxyPort()));
      connection.setProxyBasicAuth("user", password);
    };
  };
  RecordedConnection refused(client, signalling.secureAddress() + path, through("wrong"));
  EXPECT_TRUE(refused.has(refusedEnd)) << refused.events();
  RecordedConnection secure(client, signalling.secureAddress() + path, through("secret"));
  EXPECT_TRUE(secure.has("open ")) << secure.events();
  EXPECT_EQ(service.proxiedConnections(), 1);
}

TEST_F(WebSocket, GivesUpOnPeersThatAreSilentOrTalkNonsense) {
  const auto saying = [](loopback::Listener& self, std::string text) {
    return [&self, text](int socket) {
      EXPECT_EQ(write(socket, text.data(), text.size()), std::ssize(text));
      self.sleep(std::chrono::minutes(1));
      close(socket);
    };
  };
  loopback::Listener silent(saying(silent, ""));
  loopback::Listener confused(saying(confused, "nonsense\r\n\r\n"));

  WebsocketClient client;
  std::list<RecordedConnection> attempts;
  for (const auto port : {silent.port(), confused.port()}) {
    const auto peer = "://127.0.0.1:" + std::to_string(port);
    const auto asProxy = [&](IWebsocketConnection& connection) { connection.setProxy("http" + peer); };
    attempts.emplace_back(client, "ws" + peer);
    attempts.emplace_back(client, "wss" + peer);
    attempts.emplace_back(client, signalling.address() + path, asProxy);
    attempts.emplace_back(client, signalling.secureAddress() + path, asProxy);
  }
  auto lostClient = std::make_unique<WebsocketClient>();
  auto lost = std::make_unique<RecordedConnection>(*lostClient, "ws://lost.test");
  // The time-outs of the opening don't apply to an open connection.
  RecordedConnection healthy(client, signalling.secureAddress() + path);
  int number = 0;
  for (auto& attempt : attempts) {
    const bool hasSentItsRequest = number % 4 == 0;
    EXPECT_TRUE(attempt.has(hasSentItsRequest ? refusedEnd : "fail end"))
        << "attempt " << number << ": " << attempt.events();
    EXPECT_TRUE(attempt.connection->getErrorCode()) << "attempt " << number;
    ++number;
  }
  EXPECT_TRUE(healthy.has("open ")) << healthy.events();

  EXPECT_TRUE(lost->has("fail end")) << lost->events();
  auto next = std::make_unique<RecordedConnection>(
      *lostClient, "ws://localhost:" + std::to_string(test::portOf(signalling.address())) + "/" + otherPath);
  EXPECT_TRUE(next->has("open ")) << "it waits for the look-up before it: " << next->events();
  next.reset();
  const auto before = std::chrono::steady_clock::now();
  lostClient.reset();
  lost.reset();
  EXPECT_LT(std::chrono::steady_clock::now() - before, std::chrono::milliseconds(1500))
      << "it waits for the name server";
  isNameServerBack = true;
}

TEST_F(WebSocket, GoesOnToTheNextAddressOfAHostWhenOneIsSilent) {
  const auto port = test::portOf(signalling.address());
  const test::BlackHole silent(port);
  WebsocketClient client;
  const auto begin = std::chrono::steady_clock::now();
  RecordedConnection recorded(client, "ws://two.test:" + std::to_string(port) + "/" + path);
  EXPECT_TRUE(recorded.has("open ")) << recorded.events();
  // libcurl is as quick only when the addresses are of two families.
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(isSystems ? 4500 : 2500));
}

TEST_F(WebSocket, NoticesANetworkThatHasGoneSilent) {
  WebsocketClient client;
  RecordedConnection recorded(client, signalling.address() + path);
  ASSERT_TRUE(recorded.has("open ")) << recorded.events();
  const auto sockets = test::socketsAt(test::End::Client, test::portOf(signalling.address()));
  ASSERT_EQ(sockets.size(), 1u);
  EXPECT_LE(test::longestSegment(sockets[0]), 1220) << "some tunnels drop them, too";
  if (!test::dropAllPackets(sockets[0])) GTEST_SKIP() << test::kOnlyRootDropsPackets;

  // The system's clock can't be stepped, but each of its waits for this socket can be cut to a twentieth.
  const auto begin = std::chrono::steady_clock::now();
  for (const int option : {TCP_USER_TIMEOUT, TCP_KEEPINTVL, TCP_KEEPIDLE}) {
    int wait = 0;
    socklen_t size = sizeof wait;
    ASSERT_EQ(getsockopt(sockets[0], IPPROTO_TCP, option, &wait, &size), 0);
    wait = std::max(wait / 20, 1);
    ASSERT_EQ(setsockopt(sockets[0], IPPROTO_TCP, option, &wait, size), 0);
  }
  EXPECT_TRUE(recorded.has("open close end")) << recorded.events();
  EXPECT_LT(20 * (std::chrono::steady_clock::now() - begin), std::chrono::seconds(50));
}

TEST_F(WebSocket, PingsWhileNobodySpeaks) {
  const std::chrono::milliseconds interval(20);
  const test::ScriptedServer server({test::ScriptedServer::kUpgrade});  // never answers a ping
  WebsocketClient client(isSystems ? winHTTP::makeCore(interval) : websocketpp::makeCore(interval));
  const RecordedConnection recorded(client, server.address());
  EXPECT_TRUE(test::waitFor([&] { return server.received().size() >= 5; }, std::chrono::seconds(10)));
  for (const auto& frame : server.received()) EXPECT_EQ(frame, std::pair(9, std::string()));
  EXPECT_EQ(recorded.events(), "open ");
}

TEST_F(WebSocket, AnswersPingsButNoFlood) {
  if (isSystems) GTEST_SKIP() << "it reads no further before its answer is sent";
  std::string pings;
  for (int i = 0; i < 1000; ++i) pings += test::frame(0x89, "ping");
  const test::ScriptedServer server({test::ScriptedServer::kUpgrade}, pings + test::frame(0x81, "end"));
  WebsocketClient client;
  const RecordedConnection recorded(client, server.address());
  ASSERT_TRUE(test::waitFor([&] { return !recorded.messages().empty(); }));
  send(*recorded.connection, "end");
  ASSERT_TRUE(test::waitFor([&] { return std::ranges::count(server.received(), std::pair(1, std::string("end"))); }));
  const auto answers = std::ranges::count(server.received(), std::pair(10, std::string("ping")));
  EXPECT_GE(answers, 10);
  EXPECT_LE(answers, 100);
}

TEST_F(WebSocket, GivesUpAPeerThatReadsNothing) {
  for (const std::string scheme : {"ws", "wss"}) {
    WebsocketClient client;
    RecordedConnection recorded(client, (scheme == "ws" ? signalling.address() : signalling.secureAddress()) + path);
    ASSERT_TRUE(recorded.has("open ")) << recorded.events();
    signalling.stall(true);
    const std::string message(1 << 20, 'x');
    for (int i = 0; i < 100; ++i) {
      errorOf([&] { send(*recorded.connection, message); });  // refused in the end
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    // Without a bound the system would end it too, but after 25 seconds.
    EXPECT_TRUE(test::waitFor([&] { return recorded.events() == "open close end"; }, std::chrono::seconds(20)));
    signalling.stall(false);
  }
}

TEST_F(WebSocket, NamesAnIpv6AddressInBracketsAndThePortAlikeInEveryLocale) {
  const test::CommaLocale locale;
  for (const bool isProxy : {false, true}) {
    std::promise<std::string> request;
    loopback::Listener peer([&request](int socket) {
      std::string text;
      for (char byte = 0; !text.ends_with("\r\n\r\n") && read(socket, &byte, 1) == 1;) text += byte;
      close(socket);
      request.set_value(text);
    });
    const auto port = std::to_string(peer.port()), authority = "[::ffff:127.0.0.1]:" + port;
    WebsocketClient client;
    RecordedConnection recorded(client, "ws://" + authority + "/m?a=1", [&](IWebsocketConnection& connection) {
      if (isProxy) connection.setProxy("http://127.0.0.1:" + port);
    });
    ASSERT_TRUE(recorded.has(isProxy ? "fail end" : refusedEnd)) << recorded.events();
    ASSERT_EQ(peer.accepted(), 1);
    const auto text = request.get_future().get();
    EXPECT_TRUE(text.starts_with(isProxy ? "CONNECT " + authority + " " : "GET /m?a=1 ")) << text;
    EXPECT_NE(text.find("Host: " + authority + "\r\n"), text.npos) << text;
  }
}

TEST_F(WebSocket, MayBeReleasedByItsOwnHandler) {
  auto client = std::make_unique<WebsocketClient>();
  std::atomic<bool> isReleased = false;
  const auto connection = client->createConnection(signalling.address() + path);
  std::promise<void> connected;
  connection->setOpenHandler([&, hasReturned = connected.get_future().share()](const auto&) {
    hasReturned.wait();
    client.reset();
    isReleased = true;
  });
  client->connect(connection);
  connected.set_value();
  EXPECT_TRUE(test::waitFor([&] { return isReleased.load(); }));

  WebsocketClient next;  // has a thread of its own
  RecordedConnection recorded(next, signalling.address() + otherPath);
  EXPECT_TRUE(recorded.has("open "));
}

}  // namespace
