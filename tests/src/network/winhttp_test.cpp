// What only the system's back end does. What both do is in websocket_test.cpp.
#include <atomic>
#include <future>
#include <latch>
#include <list>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "loopback/forwardproxy.h"
#include "src/network/backend.h"
#include "src/network/winhttp/core.h"
#include "src/network/winhttp/opening.h"
#include "tests/src/network/recordedconnection.h"
#include "tests/src/network/scriptedserver.h"

using namespace ovra5::core::network::utilities;
using namespace std::chrono_literals;
using test::closePayload, test::frame, test::headerOf, test::RecordedConnection, test::ScriptedServer, test::send,
    test::waitFor;
using Frames = ScriptedServer::Frames;

namespace {

const std::string kUpgrade = ScriptedServer::kUpgrade, kTunnel = ScriptedServer::kTunnel;

// Before any thread runs.
const int systemWebSocketIsChosen = setenv("KTLITE_SYSTEM_WEBSOCKET", "1", true);
const int nobodyHasATicket = setenv("KRB5CCNAME", "FILE:/nowhere", true);

// The environment's proxy variables are misleading, and must be ignored in all these tests.
const int environmentMisleads =
    setenv("http_proxy", "http://127.0.0.1:1", true) + setenv("no_proxy", "plain.test", true);

template <class Call>
int numberOf(Call call) {
  try {
    call();
  } catch (const boost::system::system_error& e) {
    EXPECT_EQ(e.code().category(), boost::system::system_category());
    return e.code().value();
  }
  return 0;
}

void expectInvalidStatus(const RecordedConnection& recorded) {
  EXPECT_TRUE(recorded.has("close end")) << recorded.events();
  const auto error = recorded.connection->getErrorCode();
  EXPECT_EQ(error.value(), 2);
  EXPECT_STREQ(error.category().name(), "ovra5.core.network.winHTTP");
  EXPECT_EQ(error.message(), "Invalid HTTP status.");
  EXPECT_EQ(recorded.connection->getCloseCode(), 1006);
}

TEST(SystemWebSocket, ReadsAddresses) {
  using Parts = std::tuple<bool, std::string, int, std::string>;
  const std::pair<const char*, Parts> good[] = {
      {"wss://host/path?x=1", {true, "host", 0, "/path?x=1"}},
      {"ws://host:8080", {false, "host", 8080, "/"}},
      {"HTTPS://[::1]:9?x", {true, "::1", 9, "/?x"}},
      {"http://host/%41 é\r\nX: 1", {false, "host", 0, "/%41%20%C3%A9%0D%0AX:%201"}}};
  for (const auto& [uri, parts] : good) {
    const auto request = winHTTP::Opening(uri).request();
    EXPECT_EQ(Parts(request.isSecure, request.host, request.port, request.resource), parts) << uri;
  }
  WebsocketClient client;
  for (const char* uri : {"ftp://host", "WS://host", "wsx://host"})
    EXPECT_EQ(numberOf([&] { client.createConnection(uri); }), int(0xC00D36C3)) << uri;
  for (const char* uri : {"", "ws:", "ws://", "host", "ws://host:99999", "ws://[", "ws://a\r\nb/"})
    EXPECT_EQ(numberOf([&] { client.createConnection(uri); }), EINVAL) << uri;
}

TEST(SystemWebSocket, SendsItsRequest) {
  const ScriptedServer server({kUpgrade, kUpgrade});
  const auto core = winHTTP::makeCore();
  WebsocketClient client(core);
  const RecordedConnection first(client, server.address() + "/m?a=1", [](auto& connection) {
    connection.appendHeader("X-One", "1");
    EXPECT_EQ(numberOf([&] { connection.setProxy("socks5://127.0.0.1:1"); }), int(0xC00D36C3));
    EXPECT_EQ(numberOf([&] { connection.appendHeader("X-Two", "2\r\nX-Three: 3"); }), 87);
    EXPECT_EQ(numberOf([&] { connection.appendHeader("X: Y", "2"); }), 87);
  });
  ASSERT_TRUE(first.has("open ")) << first.events();
  EXPECT_EQ(numberOf([&] { send(*first.connection, "", 9); }), 87);
  core->setUserAgent("Other/2");
  const RecordedConnection second(client, server.address());
  ASSERT_TRUE(second.has("open ")) << second.events();

  const auto requests = server.requests();
  EXPECT_THAT(requests[0], testing::StartsWith("GET /m?a=1 HTTP/1.1\r\n"));
  EXPECT_EQ(headerOf(requests[0], "X-One"), "1");
  EXPECT_EQ(headerOf(requests[0], "User-Agent"), "OVRA5-WSClient/1.1 (WinHttp)");
  EXPECT_EQ(headerOf(requests[1], "User-Agent"), "Other/2");
}

TEST(SystemWebSocket, AsksForTheUsualPortAndNamesTheHostToTls) {
  WebsocketClient client;
  const ScriptedServer proxy({"403 No", "403 No"});
  for (const char* uri : {"ws://plain.test", "wss://secure.test"})
    expectInvalidStatus(
        RecordedConnection(client, uri, [&](auto& connection) { connection.setProxy(proxy.address("http")); }));
  EXPECT_THAT(proxy.requests(), testing::ElementsAre(testing::StartsWith("CONNECT plain.test:80 "),
                                                     testing::StartsWith("CONNECT secure.test:443 ")));

  std::atomic<bool> isNamed = false;
  loopback::Listener server([&](int socket) {
    std::string hello;
    for (char byte; !isNamed && read(socket, &byte, 1) == 1;) isNamed = (hello += byte).ends_with("localhost");
    close(socket);
  });
  EXPECT_TRUE(RecordedConnection(client, "wss://localhost:" + std::to_string(server.port())).has("fail end"));
  EXPECT_TRUE(isNamed);
}

TEST(SystemWebSocket, AnswersEachDemandForCredentialsOnce) {
  const auto server401 = [](const std::string& offer) { return "401 No\r\nWWW-Authenticate: " + offer; };
  const auto proxy407 = [](std::initializer_list<std::string> offers) {
    std::string answer = "407 No";
    for (const auto& offer : offers) answer += "\r\nProxy-Authenticate: " + offer;
    return answer;
  };
  const std::string basic = "Basic realm=\"r\"", digest = "Digest realm=\"r\", nonce=\"n\"";
  const std::string empty = "GET Basic Og==", bare = "CONNECT ", login = "CONNECT Basic dXNlcjpzZWNyZXQ=";
  const struct {
    const char* name;
    bool hasProxy;
    std::vector<std::string> answers;
    std::vector<std::string> requests;  // the method, and how its credentials begin
    bool opens;
  } cases[] = {
      {"401, 101", false, {server401(digest + ", " + basic), kUpgrade}, {"GET ", empty}, true},
      {"401 twice", false, {server401(basic), server401(basic)}, {"GET ", empty}, false},
      {"401 without a scheme of ours", false, {server401("Bearer realm=\"a\\\", Basic b\"")}, {"GET "}, false},
      {"200", false, {"200 OK"}, {"GET "}, false},
      {"503 with an offer", false, {"503 No\r\nWWW-Authenticate: Basic"}, {"GET "}, false},
      {"407, tunnel", true, {proxy407({basic}), kTunnel, kUpgrade}, {bare, login, "GET "}, true},
      {"407 twice", true, {proxy407({basic}), proxy407({basic})}, {bare, login}, false},
      {"407 and 401",
       true,
       {proxy407({basic}), kTunnel, server401(basic), kTunnel, kUpgrade},
       {bare, login, "GET ", login, empty},
       true},
      {"Digest before Basic",
       true,
       {proxy407({basic, "Negotiate", digest}), proxy407({digest}), kTunnel, kUpgrade},
       {bare, bare, "CONNECT Digest username=\"user\"", "GET "},
       true},
      {"NTLM before Digest", true, {proxy407({digest, "NTLM"}), "403 No"}, {bare, "CONNECT NTLM "}, false},
      {"nothing but Negotiate", true, {proxy407({"Negotiate"}), "403 No"}, {bare, bare}, false},
      {"407 of the server", true, {kTunnel, proxy407({basic}) + "\r\nWWW-Authenticate: Basic"}, {bare, "GET "}, false},
      {"401 of the proxy", true, {server401(basic) + "\r\nProxy-Authenticate: Basic"}, {bare}, false},
  };
  WebsocketClient client;
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    const ScriptedServer server(row.answers);
    const RecordedConnection recorded(client, server.address(), [&](auto& connection) {
      if (row.hasProxy) connection.setProxy(server.address("http"));
      connection.setProxyBasicAuth("user", "secret");
    });
    if (row.opens) {
      EXPECT_TRUE(recorded.has("open ")) << recorded.events() << recorded.connection->getErrorCode().message();
    } else {
      expectInvalidStatus(recorded);
    }
    const auto requests = server.requests();
    ASSERT_EQ(requests.size(), row.requests.size());
    for (std::size_t i = 0; i < requests.size(); ++i) {
      const auto method = requests[i].substr(0, requests[i].find(' ') + 1);
      const auto shown = method + headerOf(requests[i], "Authorization") + headerOf(requests[i], "Proxy-Authorization");
      EXPECT_EQ(shown.substr(0, row.requests[i] == method ? shown.npos : row.requests[i].size()), row.requests[i]);
    }
    recorded.connection->close(1000, "");
    EXPECT_EQ(recorded.events(), row.opens ? "open close end" : "close end");
  }
}

TEST(SystemWebSocket, ShowsAProxyATicketWhenThereIsNoPasswordForIt) {
  using ovra5::platform::websocket::Scheme;
  const struct {
    const char* user;
    std::set<Scheme> offered;
    Scheme taken;
  } cases[] = {{"", {Scheme::Negotiate, Scheme::Ntlm}, Scheme::Negotiate},
               {"user", {Scheme::Negotiate, Scheme::Ntlm}, Scheme::Ntlm},
               {"user", {Scheme::Negotiate}, Scheme::Negotiate}};
  for (const auto& [user, offered, taken] : cases) {
    winHTTP::Opening opening("ws://host");
    opening.setProxyLogin(user, "");
    ASSERT_TRUE(opening.prepareRetry({.status = 407, .isFromProxy = true, .schemes = offered}));
    EXPECT_EQ(opening.request().proxyLogin->scheme, taken);
  }
}

TEST(SystemWebSocket, AProxyIsForOneConnection) {
  loopback::ForwardProxy proxy;
  proxy.setCredentials("user", "secret");
  const ScriptedServer server({kUpgrade, kUpgrade});
  WebsocketClient client;
  const auto with = [&](const char* password) {
    return [&proxy, password](auto& connection) {
      connection.setProxy("http://127.0.0.1:" + std::to_string(proxy.port()));
      connection.setProxyBasicAuth("user", password);
    };
  };
  expectInvalidStatus(RecordedConnection(client, server.address(), with("wrong")));
  EXPECT_TRUE(RecordedConnection(client, server.address(), with("secret")).has("open "));
  EXPECT_TRUE(RecordedConnection(client, server.address()).has("open "));
  EXPECT_EQ(proxy.forwarded(), 1);
}

TEST(SystemWebSocket, JoinsPiecesUntilThePeerEnds) {
  std::string large;
  while (large.size() < 300'000) large += std::to_string(large.size() + 1'000'000'000);
  const std::string talk =
      frame(0x81, large) + frame(0x02, "a") + frame(0x89, "ping") + frame(0x80, "\xff") + frame(0x81, "");
  const std::string half(kLongestMessage / 2, 'x');
  const struct {
    std::string last;
    int code;
    std::string reason, error;
  } endings[] = {{frame(0x88, closePayload(4001, "done")), 4001, "done", "Success"},
                 {frame(0x88, ""), 1005, "", "Success"},
                 {frame(0x83, ""), 1006, "", "The WebSocket frame contained an illegal opcode"},
                 {frame(0x02, half) + frame(0x80, half + "x"), 1006, "", "Message too long"}};
  WebsocketClient client;
  for (const auto& ending : endings) {
    SCOPED_TRACE(ending.error);
    const ScriptedServer server({kUpgrade}, talk + ending.last);
    const RecordedConnection recorded(client, server.address());
    ASSERT_TRUE(recorded.has("open close end")) << recorded.events();
    EXPECT_TRUE(recorded.messages() == (RecordedConnection::Messages{{1, large}, {2, "a\xff"}, {1, ""}}));
    recorded.connection->close(1000, "late");
    EXPECT_EQ(recorded.events(), "open close end");
    EXPECT_EQ(recorded.connection->getCloseCode(), ending.code);
    EXPECT_EQ(recorded.connection->getCloseReason(), ending.reason);
    EXPECT_EQ(recorded.connection->getErrorCode().message(), ending.error);
    EXPECT_TRUE(waitFor([&] { return server.isLeft(); }));
  }
}

TEST(SystemWebSocket, HasEndedWhenCloseReturnsAndStillSendsWhatWasQueued) {
  const ScriptedServer server({kUpgrade});
  const std::string large(2'000'000, 'x');  // is still being written when the rest follows
  {
    WebsocketClient client;
    const RecordedConnection recorded(client, server.address());
    ASSERT_TRUE(recorded.has("open "));
    send(*recorded.connection, large, 2);
    send(*recorded.connection, "last");
    recorded.connection->close(4000, "bye");
    EXPECT_EQ(recorded.events(), "open close end");
    EXPECT_EQ(recorded.connection->getCloseCode(), 1000);
    EXPECT_EQ(recorded.connection->getCloseReason(), "bye");
    EXPECT_FALSE(recorded.connection->getErrorCode());
  }
  EXPECT_TRUE(waitFor([&] { return server.isLeft(); }, 30s)) << "also when the close frame gets no answer";
  EXPECT_TRUE(server.received() == (Frames{{2, large}, {1, "last"}, {8, closePayload(4000, "bye")}}));
}

TEST(SystemWebSocket, WhatGoesWrongInAnOperationIsTheConnectionsFailure) {
  WebsocketClient client;
  const ScriptedServer server(std::vector(3, kUpgrade), frame(0x81, "hello"));
  for (const auto& [code, reason] : {std::pair(1006, std::string()), {1000, std::string(124, 'x')}}) {
    const RecordedConnection recorded(client, server.address());
    ASSERT_TRUE(recorded.has("open "));
    recorded.connection->close(code, reason);
    EXPECT_EQ(recorded.events(), "open close end");
    EXPECT_EQ(recorded.connection->getCloseCode(), 1006);
    EXPECT_EQ(recorded.connection->getErrorCode().value(), 87);
  }

  const RecordedConnection careless(client, server.address(), [](auto& connection) {
    connection.setMessageHandler([](const auto& self, const auto&) { send(*self, "", 9); });
  });
  EXPECT_TRUE(careless.has("open close end")) << careless.events();
  EXPECT_EQ(careless.connection->getErrorCode().value(), 87);

  loopback::Listener silent([](int socket) {
    for (char byte; read(socket, &byte, 1) == 1;) continue;
    close(socket);
  });
  const RecordedConnection early(client, server.address(), [&](auto& connection) {
    connection.setProxy("http://127.0.0.1:" + std::to_string(silent.port()));
  });
  ASSERT_TRUE(waitFor([&] { return silent.accepted() == 1; }));
  early.connection->close(1000, "");
  EXPECT_EQ(early.events(), "fail end");
  EXPECT_TRUE(waitFor([&] { return silent.open() == 0; }, 8s)) << "it doesn't sit out the ten seconds";
}

TEST(SystemWebSocket, TheEndComesAfterAMessageThatIsBeingHandled) {
  const ScriptedServer server({kUpgrade}, frame(0x81, "one") + frame(0x81, "two"));
  std::atomic<int> entered = 0, left = 0;
  WebsocketClient client;
  const RecordedConnection recorded(client, server.address(), [&](auto& connection) {
    connection.setMessageHandler([&](const auto& self, const auto&) {
      ++entered;
      waitFor([&] { return self->getCloseCode() == 1000; });
      std::this_thread::sleep_for(20ms);
      ++left;
    });
    connection.setCloseHandler([&](const auto&) { EXPECT_EQ(left, 1); });
  });
  ASSERT_TRUE(waitFor([&] { return entered == 1; }));
  recorded.connection->close(1000, "");
  EXPECT_EQ(recorded.events(), "open end");
  ASSERT_TRUE(waitFor([&] { return server.received().size() == 1; }));
  EXPECT_EQ(entered, 1);
}

TEST(SystemWebSocket, EndsOnceWhateverRaces) {
  constexpr int kRounds = 150;
  std::string talk;
  for (int i = 0; i < 20; ++i) talk += frame(0x81, "word");
  const ScriptedServer server(std::vector(kRounds, kUpgrade), talk + frame(0x88, closePayload(4001, "")));
  std::list<std::pair<RecordedConnection, std::string>> ended;
  for (int round = 0; round < kRounds; ++round) {
    const bool dropsClient = round % 2;
    auto client = std::make_unique<WebsocketClient>();
    std::latch opened(1);
    auto& [recorded, events] = ended.emplace_back(
        RecordedConnection(*client, server.address(),
                           [&](auto& connection) {
                             connection.setOpenHandler([&](const auto&) { opened.count_down(); });
                             connection.setMessageHandler([](const auto&, const auto&) { std::this_thread::yield(); });
                           }),
        "");
    {
      const auto race = [&](auto act) {
        return std::jthread([&opened, act] {
          opened.wait();
          act();
        });
      };
      auto& connection = *recorded.connection;
      const std::jthread racers[] = {race([&] { connection.close(1000, "one"); }),
                                     race([&] { connection.close(1001, "two"); }),
                                     race([&] { numberOf([&] { send(connection, "word"); }); }), race([&] {
                                       if (dropsClient) client.reset();
                                     })};
    }
    if (dropsClient) {
      EXPECT_THAT(recorded.events(), testing::AnyOf("", "close ", "close end"));
    } else {
      EXPECT_TRUE(recorded.has("close end")) << recorded.events();
      EXPECT_THAT(recorded.connection->getCloseCode(), testing::AnyOf(1000, 4001));
    }
    client.reset();
    events = recorded.events();
  }
  EXPECT_TRUE(waitFor([&] { return server.isLeft(); }, 30s));
  for (const auto& [recorded, events] : ended)
    EXPECT_EQ(recorded.events(), events) << "nothing follows the client's end";
}

}  // namespace
