// The HTTP client over real TLS against the loopback service.
#include <gtest/gtest.h>

#include <arpa/inet.h>
#include <curl/curl.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/http/client.h"
#include "base/tls/trust.h"
#include "loopback/service.h"
#include "tests/kit/wait.h"

using namespace ovra5;
using namespace std::chrono_literals;

namespace {

/// A port that takes connections and never says a word.
struct SilentPort {
  SilentPort() {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    if (bind(number, reinterpret_cast<sockaddr*>(&address), size) != 0 || listen(number, 100) != 0) std::abort();
    getsockname(number, reinterpret_cast<sockaddr*>(&address), &size);
    url = "https://127.0.0.1:" + std::to_string(ntohs(address.sin_port));
  }
  ~SilentPort() { close(number); }
  const int number = socket(AF_INET, SOCK_STREAM, 0);
  std::string url;
};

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

}  // namespace

TEST_F(HttpClient, TellsWhyATransferFailed) {
  service.script("action_cut", [](const auto&) { return loopback::Answer{.body = "half of it", .isCutOff = true}; });
  service.script("action_big", [](const auto&) { return loopback::Answer{.body = std::string(200'000, 'x')}; });
  service.script("action_endless",
                 [](const auto&) { return loopback::Answer{.body = std::string(200'000, 'x'), .isChunked = true}; });
  service.script("action_late", [](const auto&) { return loopback::Answer{.delay = 1min}; });
  const SilentPort silent;
  struct Case {
    const char* name;
    http::Request request;
    int result;
  };
  Case cases[] = {
      {"refused", {.url = "https://127.0.0.1:1/"}, CURLE_COULDNT_CONNECT},
      {"unknown host", {.url = "https://nowhere.invalid/"}, CURLE_COULDNT_RESOLVE_HOST},
      {"another scheme", {.url = "file:///etc/passwd"}, CURLE_UNSUPPORTED_PROTOCOL},
      {"no handshake", {.url = silent.url, .limits = {.connect = 300ms}}, CURLE_OPERATION_TIMEDOUT},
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

TEST_F(HttpClient, GoesThroughAProxyThatAsksForCredentials) {
  service.setProxyCredentials("me", "p:w");
  http::Proxy proxy{"127.0.0.1", service.proxyPort(), "me", "p:w"};
  EXPECT_EQ(client.perform(request("action_x", proxy)).status, 200);
  EXPECT_EQ(service.proxiedConnections(), 1);
  proxy.password = "wrong";
  const auto refused = http::Client().perform(request("action_x", proxy));
  EXPECT_NE(refused.result, 0);
  EXPECT_NE(refused.error.find("407"), std::string::npos) << refused.error;

  // Without a proxy the environment has no say.
  setenv("https_proxy", "http://127.0.0.1:1", 1);
  EXPECT_EQ(http::Client().perform(request("action_x")).status, 200);
  unsetenv("https_proxy");
}

TEST_F(HttpClient, KeepsItsConnectionsForLaterRequestsAndClosesThemInTime) {
  client.setIdleTimeout(50ms);
  client.perform(request("action_x"));
  std::this_thread::sleep_until(client.closeExpired().value());
  EXPECT_EQ(client.closeExpired(), std::nullopt);
  client.setIdleTimeout(1min);
  for (int i = 0; i < 50; ++i) EXPECT_EQ(client.perform(request("action_x")).status, 200);
  EXPECT_EQ(service.connections(), 2);

  std::vector<std::thread> burst;
  std::atomic<int> answered = 0;
  for (int i = 0; i < 150; ++i) {
    burst.emplace_back([&] { answered += client.perform(request("action_x")).status == 200; });
  }
  for (auto& thread : burst) thread.join();
  EXPECT_EQ(answered, 150);
  EXPECT_LE(service.connections(), 12);
}

TEST_F(HttpClient, TheEndOfTheProcessWaitsAWhileAndThenAbortsAtOnce) {
  service.script("action_late", [](const auto&) { return loopback::Answer{.delay = 300ms}; });
  std::vector<std::thread> threads;
  std::atomic<int> answered = 0, aborted = 0;
  const auto start = [&](const char* action) {
    threads.emplace_back([&, action] {
      const auto reply = client.perform(request(action));
      (reply ? answered : aborted)++;
    });
  };
  const auto hasArrived = [&](std::size_t count) { return [&, count] { return service.requests().size() == count; }; };
  start("action_late");
  ASSERT_TRUE(test::waitFor(hasArrived(1)));
  http::drain(10s);
  threads.front().join();
  EXPECT_EQ(answered, 1);
  threads.clear();

  service.script("action_late", [](const auto&) { return loopback::Answer{.delay = 1min}; });
  for (int i = 0; i < 50; ++i) start("action_late");
  ASSERT_TRUE(test::waitFor(hasArrived(51)));
  const auto begin = std::chrono::steady_clock::now();
  http::drain(100ms);
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 2s);
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(aborted, 50);
  EXPECT_EQ(client.perform(request("action_x")).status, 200) << "the next run of the engine sends again";
}
