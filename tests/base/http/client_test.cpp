// The HTTP client over real TLS against the loopback service.
#include <gtest/gtest.h>

#include <curl/curl.h>
#include <unistd.h>

#include <future>

#include "base/http/client.h"
#include "base/tls/trust.h"
#include "loopback/forwardproxy.h"
#include "loopback/listener.h"
#include "loopback/service.h"
#include "tests/kit/files.h"
#include "tests/kit/journal.h"
#include "tests/kit/sockets.h"
#include "tests/kit/wait.h"

using namespace ovra5;
using namespace std::chrono_literals;

namespace {

class HttpClient : public testing::Test {
 protected:
  HttpClient() { tls::trustAlso(service.authorityFile()); }
  ~HttpClient() override { tls::trustAlso({}); }

  http::Request request(const std::string& action, http::Proxy proxy = {}) const {
    return {.url = service.meetingUrl(), .body = action, .proxy = std::move(proxy)};
  }

  loopback::Service service;
  http::Client client;
};

/// A file of Kerberos tickets with one for proxies on this machine. Only a real proxy could tell that it is made up.
std::string makeTickets() {
  using namespace std::string_literals;
  const auto text = [](const std::string& content) { return "\0\0\0"s + char(content.size()) + content; };
  const auto der = [](int tag, const std::string& content) {
    return std::string{char(tag), char(content.size())} + content;
  };
  const auto service = der(0x30, der(0x1B, "HTTP") + der(0x1B, "127.0.0.1"));
  const auto sealed = der(0x30, der(0xA0, "\2\1\x12") + der(0xA2, der(4, "sealed")));
  const auto ticket =
      der(0x61, der(0x30, der(0xA0, "\2\1\5") + der(0xA1, der(0x1B, "REALM")) +
                              der(0xA2, der(0x30, der(0xA0, "\2\1\3") + der(0xA1, service))) + der(0xA3, sealed)));
  const auto user = "\0\0\0\1\0\0\0\1"s + text("REALM") + text("me");
  const auto proxy = "\0\0\0\3\0\0\0\2"s + text("REALM") + text("HTTP") + text("127.0.0.1");
  const auto key = "\0\x12"s + text(std::string(32, 'k'));
  const auto lifetime = std::string(8, '\0') + std::string(4, '\xF0') + std::string(4, '\0');
  const std::string noFlags(13, '\0');
  return "\5\4\0\0"s + user + user + proxy + key + lifetime + noFlags + text(ticket) + text("");
}

}  // namespace

TEST_F(HttpClient, TellsWhyATransferFailed) {
  service.script("action_cut", [](const auto&) { return loopback::Answer{.body = "half of it", .isCutOff = true}; });
  service.script("action_big", [](const auto&) { return loopback::Answer{.body = std::string(200'000, 'x')}; });
  service.script("action_endless",
                 [](const auto&) { return loopback::Answer{.body = std::string(200'000, 'x'), .isChunked = true}; });
  service.script("action_late", [](const auto&) { return loopback::Answer{.delay = 1min}; });
  loopback::Listener silent([&silent](int socket) {
    silent.sleep(1min);
    close(socket);
  });
  const auto silentUrl = "https://127.0.0.1:" + std::to_string(silent.port());
  struct Case {
    const char* name;
    http::Request request;
    int result;
  };
  Case cases[] = {
      {"refused", {.url = "https://127.0.0.1:1/"}, CURLE_COULDNT_CONNECT},
      {"refused, by a name with an umlaut", {.url = "https://b\u00fccher.localhost:1/"}, CURLE_COULDNT_CONNECT},
      {"another scheme", {.url = "file:///etc/passwd"}, CURLE_UNSUPPORTED_PROTOCOL},
      {"no handshake", {.url = silentUrl, .limits = {.connect = 300ms}}, CURLE_OPERATION_TIMEDOUT},
      {"a silent proxy",
       {.url = service.meetingUrl(), .proxy = {"127.0.0.1", silent.port()}, .limits = {.connect = 300ms}},
       CURLE_OPERATION_TIMEDOUT},
      {"no end",
       {.url = service.meetingUrl(), .body = "action_late", .limits = {.total = 500ms}},
       CURLE_OPERATION_TIMEDOUT},
      {"silence",
       {.url = service.meetingUrl(), .body = "action_late", .limits = {.silence = 1s}},
       CURLE_OPERATION_TIMEDOUT},
      {"cut off", request("action_cut"), CURLE_PARTIAL_FILE},
      {"too large",
       {.url = service.meetingUrl(), .body = "action_big", .limits = {.replySize = 100'000}},
       CURLE_FILESIZE_EXCEEDED},
      {"too large without a warning",
       {.url = service.meetingUrl(), .body = "action_endless", .limits = {.replySize = 100'000}},
       CURLE_FILESIZE_EXCEEDED},
      {"missing file",
       {.url = service.portalUrl(), .body = http::Multipart{{}, {{"log", "/no/such/file"}}}},
       CURLE_READ_ERROR},
      {"a folder in place of a file",
       {.url = service.portalUrl(), .body = http::Multipart{{}, {{"log", "/"}}}},
       CURLE_READ_ERROR},
      {"proxy refuses the connection", request("", {.host = "127.0.0.1", .port = 1}), CURLE_COULDNT_CONNECT},
  };
  for (const auto& [name, request, result] : cases) {
    const auto reply = client.perform(request);
    EXPECT_EQ(reply.result, result) << name << ": " << reply.error;
    EXPECT_FALSE(reply.error.empty()) << name;
    EXPECT_TRUE(reply.body.empty()) << name;
  }

  const loopback::Service elsewhere({"elsewhere.invalid"});
  tls::trustAlso(elsewhere.authorityFile());
  EXPECT_EQ(client.perform({.url = elsewhere.meetingUrl()}).result, CURLE_PEER_FAILED_VERIFICATION) << "another host";
  EXPECT_EQ(http::Client().perform(request("")).result, CURLE_PEER_FAILED_VERIFICATION) << "an unknown authority";
}

TEST_F(HttpClient, TakesAnAddressWithoutASchemeForATlsOne) {
  auto bare = request("action_any");
  ASSERT_TRUE(bare.url.starts_with("https://"));
  bare.url.erase(0, 8);
  const auto reply = client.perform(bare);
  EXPECT_EQ(reply.result, CURLE_OK) << reply.error;
}

TEST_F(HttpClient, GoesThroughAProxyThatAsksForCredentials) {
  service.setProxyCredentials("me", "p:w");
  http::Proxy proxy{"127.0.0.1", service.proxyPort(), "me", "p:w"};
  EXPECT_EQ(client.perform(request("action_x", proxy)).status, 200);
  EXPECT_EQ(service.proxiedConnections(), 1);
  proxy.password = "wrong";
  const auto refused = http::Client().perform(request("action_x", proxy));
  EXPECT_NE(refused.result, 0);
  EXPECT_NE(refused.error.find("407"), std::string::npos) << refused.error;

  // The client ignores the environment's proxy variables.
  setenv("no_proxy", "*", 1);
  EXPECT_NE(http::Client().perform(request("action_x", proxy)).result, 0);
  unsetenv("no_proxy");
  setenv("https_proxy", "http://127.0.0.1:1", 1);
  EXPECT_EQ(http::Client().perform(request("action_x")).status, 200);
  unsetenv("https_proxy");
}

TEST_F(HttpClient, AsksForTheAddressAsItIsWritten) {
  test::Journal asked;
  loopback::Listener server([&asked](int socket) {
    char head[1000];
    const std::string_view text(head, std::max<ssize_t>(recv(socket, head, sizeof head, 0), 0));
    asked.note(std::string(text.substr(0, text.find(" HTTP"))));
    constexpr std::string_view kAnswer = "HTTP/1.1 204 No Content\r\nConnection: close\r\n\r\n";
    send(socket, kAnswer.data(), kAnswer.size(), 0);
    close(socket);
  });
  const auto own = "http://127.0.0.1:" + std::to_string(server.port());
  const http::Proxy proxy{"127.0.0.1", server.port()};
  const struct {
    std::string url;
    http::Proxy proxy;
    const char* asked;
  } cases[] = {
      {own + "/a/?", {}, "GET /a/?"},
      {own + "?", {}, "GET /?"},
      {own + "/a?b", {}, "GET /a?b"},
      {"http://one.test:81/a/?", proxy, "GET http://one.test:81/a/?"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(client.perform({.url = c.url, .proxy = c.proxy}).status, 204) << c.url;
    EXPECT_EQ(asked.take(), test::Lines{c.asked});
  }
}

TEST_F(HttpClient, ShowsATicketToAProxyThatTakesNoPassword) {
  const test::ScratchFolder folder;
  test::writeFile(folder / "krb5.conf", "[libdefaults]\ndns_canonicalize_hostname = false\n");
  test::writeFile(folder / "tickets", makeTickets());
  setenv("KRB5_CONFIG", (folder / "krb5.conf").c_str(), 1);
  setenv("KRB5CCNAME", (folder / "tickets").c_str(), 1);
  loopback::ForwardProxy proxy;
  proxy.setCredentials("me", "secret", loopback::ForwardProxy::Scheme::Negotiate);
  for (const char* user : {"", "me"}) {
    const auto reply = http::Client().perform(request("action_x", {"127.0.0.1", proxy.port(), user, "secret"}));
    EXPECT_EQ(reply.status, 200) << user << ": " << reply.error;
  }
}

TEST_F(HttpClient, KeepsItsConnectionsForLaterRequestsAndClosesThemInTime) {
  http::Client patient({.fewConnections = 6, .patience = 1min});
  patient.setIdleTimeout(50ms);
  patient.perform(request("action_x"));
  EXPECT_TRUE(test::waitFor([&] { return service.openConnections() == 0; })) << "closed without a new request";
  patient.setIdleTimeout(std::chrono::milliseconds::max());
  for (int i = 0; i < 50; ++i) EXPECT_EQ(patient.perform(request("action_x")).status, 200);
  EXPECT_EQ(service.connections(), 2);

  std::atomic<int> answered = 0;
  std::vector<std::jthread> burst;
  for (int i = 0; i < 200; ++i) {
    burst.emplace_back([&] { answered += patient.perform(request("action_x")).status == 200; });
  }
  burst.clear();
  EXPECT_EQ(answered, 200);
  EXPECT_LE(service.connections(), 1 + 6);
}

TEST_F(HttpClient, ExchangesPacketsThatEveryTunnelTakes) {
  ASSERT_EQ(client.perform(request("action_x")).status, 200);
  const auto accepted = test::socketsAt(test::End::Server, test::portOf(service.meetingUrl()));
  ASSERT_FALSE(accepted.empty());
  EXPECT_LE(test::longestSegment(accepted.front()), 1220);
}

TEST_F(HttpClient, GivesUpAKeptConnectionThatHasDied) {
  ASSERT_EQ(client.perform(request("action_x")).status, 200);
  const auto kept = test::socketsAt(test::End::Server, test::portOf(service.meetingUrl()));
  ASSERT_FALSE(kept.empty());
  for (const int socket : kept)
    if (!test::dropAllPackets(socket)) GTEST_SKIP() << test::kOnlyRootDropsPackets;

  auto next = request("action_x");
  next.limits.total = 30s;
  const auto reply = client.perform(next);
  EXPECT_EQ(reply.status, 200) << reply.error;
  EXPECT_EQ(service.connections(), 2);
}

TEST_F(HttpClient, IgnoresTheFarewellOfAKeptConnection) {
  std::promise<void> idle, gone;
  loopback::Listener server([&](int socket) {
    const auto answer = [&](const char* status) {
      const auto text = "HTTP/1.1 " + std::string(status) + "\r\nContent-Length: 0\r\n\r\n";
      send(socket, text.data(), text.size(), MSG_NOSIGNAL);
    };
    char request[1000];
    recv(socket, request, sizeof request, 0);
    answer("200 OK");
    if (server.accepted() == 1) {
      idle.get_future().wait();
      answer("408 Request Timeout");
      gone.set_value();
    }
    close(socket);
  });
  const http::Request request{.url = "http://127.0.0.1:" + std::to_string(server.port()), .body = "a"};
  EXPECT_EQ(client.perform(request).status, 200);
  idle.set_value();
  gone.get_future().wait();
  EXPECT_EQ(client.perform(request).status, 200);
}

TEST_F(HttpClient, RequestsThatHangLetOthersPassButNotAllAtOnce) {
  constexpr auto kPatience = 100ms;
  service.script("action_late", [](const auto&) { return loopback::Answer{.delay = 1min}; });
  http::Client narrow({.fewConnections = 2, .patience = kPatience});
  const auto begin = std::chrono::steady_clock::now();
  std::vector<std::jthread> hanging;
  for (int i = 0; i < 16; ++i) hanging.emplace_back([&] { narrow.perform(request("action_late")); });
  EXPECT_TRUE(test::waitFor([&] { return service.requests().size() == 16; }));
  EXPECT_GE(std::chrono::steady_clock::now() - begin, 3 * kPatience) << "the limit grows in three steps";
  EXPECT_EQ(narrow.perform(request("action_x")).status, 200);
  http::drain(0ms);
}

TEST_F(HttpClient, TheEndOfTheProcessWaitsAWhileAndThenAbortsAtOnce) {
  const auto start = [&](http::Client& sender, const char* action) {
    return std::async(std::launch::async, [&, action] { return sender.perform(request(action)).result; });
  };
  const auto haveArrived = [&](std::size_t count) {
    return test::waitFor([&] { return service.requests().size() == count; });
  };
  service.script("action_late", [](const auto&) { return loopback::Answer{.delay = 300ms}; });
  auto late = start(client, "action_late");
  ASSERT_TRUE(haveArrived(1));
  http::drain(1min);
  EXPECT_EQ(late.get(), CURLE_OK);
  EXPECT_TRUE(test::waitFor([&] { return service.openConnections() == 0; }));

  std::promise<void> drained;
  service.script("action_own", [isDrained = drained.get_future().share()](const auto&) {
    isDrained.wait();
    return loopback::Answer{};
  });
  service.script("action_late", [](const auto&) { return loopback::Answer{.delay = 1min}; });
  http::Client wide({.fewConnections = 50}), ofTheApplication({.isDrained = false});
  auto own = start(ofTheApplication, "action_own");
  std::vector<std::future<int>> results;
  for (int i = 0; i < 50; ++i) results.push_back(start(wide, "action_late"));
  EXPECT_TRUE(haveArrived(52));
  http::drain(100ms);
  drained.set_value();
  for (auto& result : results) EXPECT_EQ(result.get(), CURLE_ABORTED_BY_CALLBACK);
  EXPECT_EQ(own.get(), CURLE_OK);
  EXPECT_EQ(wide.perform(request("action_x")).status, 200) << "`drain` must not stop later requests";
}
