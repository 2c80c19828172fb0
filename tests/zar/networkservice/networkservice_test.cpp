#include "zar/networkservice/networkservice.h"

#include <gmock/gmock.h>

#include <atomic>
#include <future>

#include "loopback/service.h"
#include "tests/kit/wait.h"

namespace {

using namespace std::chrono_literals;
using Result = ZarNetworkServiceResult;

struct NetworkService : testing::Test {
  /// The status, or the result's negative.
  int ask(const ZarNetworkServiceRequest& request) {
    ZarNetworkServiceResponse response;
    const Result result = ZarNetworkServiceHttpRequestSync(*service, request, response);
    return result == Result::Ok ? response.status : -static_cast<int>(result);
  }

  loopback::Service server;
  const std::string url = server.meetingUrl();
  const ovra5::tls::Authorities authorities{.file = server.authorityFile()};
  std::shared_ptr<ZarNetworkService> service =
      ZarNetworkServiceConstruct({.authorities = authorities, .productVersion = "1.2"});

  void answer(loopback::Answer fixed) {
    server.script("/api/meeting", [fixed](const auto&) { return fixed; });
  }
};

TEST_F(NetworkService, SendsMethodBodyAndAuthorization) {
  answer({.status = 404});
  EXPECT_EQ(ask({.url = url,
                 .method = ZarNetworkServiceMethod::Patch,
                 .body = "{}",
                 .contentType = "application/json",
                 .userName = "a",
                 .password = "b"}),
            404);
  EXPECT_EQ(ask({.url = url, .method = ZarNetworkServiceMethod::Get, .userName = "a"}), 404);
  const auto requests = server.requests();
  EXPECT_EQ(
      std::tuple(requests[0].method, requests[0].body, requests[0].contentType, requests[0].header("authorization")),
      std::tuple("PATCH", "{}", "application/json", "Basic YTpi"));
  EXPECT_TRUE(requests[0].header("user-agent").starts_with("DeridUzuviz Binary/1.2 (Linux "));
  EXPECT_EQ(std::tuple(requests[1].method, requests[1].headers.at("authorization")), std::tuple("GET", ""));
  EXPECT_EQ(ask({}), -2);

  answer({.headers = {{"X-Trace", "a b"}}});
  ZarNetworkServiceResponse response;
  ZarNetworkServiceHttpRequestSync(*service, {.url = url}, response);
  EXPECT_THAT(response.headers, testing::Contains(testing::Pair("X-Trace", "a b")));
}

TEST_F(NetworkService, TellsWhyTheServerWasNotReached) {
  answer({});
  service = ZarNetworkServiceConstruct({.resolveWebProxy = [&](const std::string&, auto found) {
    found({{"127.0.0.1", server.proxyPort()}});
  }});
  EXPECT_EQ(ask({.url = "https://127.0.0.1:1"}), 1002);
  EXPECT_EQ(ask({.url = url}), 1066);
  ZarNetworkServiceSetCertificateAuthority(*service, authorities);
  server.setProxyCredentials("u", "p");
  EXPECT_EQ(ask({.url = url, .discoverWebProxy = true}), 1057);
  EXPECT_EQ(ask({.url = url, .webProxy = {.user = "u", .password = "p"}}), 200);
  EXPECT_EQ(server.proxiedConnections(), 1);

  answer({.delay = 1h});
  service = ZarNetworkServiceConstruct({.authorities = authorities, .limit = 200ms});
  EXPECT_EQ(ask({.url = url}), -1);
}

TEST_F(NetworkService, GivesAProxysCredentialsToNoOther) {
  std::vector<ZarWebProxyEntry> found{{"127.0.0.1", 1, "u", "p"}};
  service = ZarNetworkServiceConstruct({.resolveWebProxy = [&](const std::string&, auto tell) { tell(found); }});
  const auto userAfter = [&](bool discovers) {
    std::promise<std::string> user;
    ZarNetworkServiceHttpRequestASync(*service, {.url = url, .discoverWebProxy = discovers},
                                      [&](Result, const auto&, const auto& used, const auto&) {
                                        user.set_value(std::string(used.user) + ':' + std::string(used.password));
                                      });
    return user.get_future().get();
  };
  EXPECT_EQ(userAfter(true), "u:p");
  EXPECT_EQ(userAfter(false), "u:p");
  found = {{"127.0.0.1", 2}};
  EXPECT_EQ(userAfter(true), ":");
}

TEST(WebProxy, SpeaksTlsAtItsUsualPortUnlessItIsNamedAsPlain) {
  for (const auto& [host, port, usesTls] : {std::tuple{"proxy", 3128, false},
                                            {"proxy", 443, true},
                                            {"proxy", 0, true},
                                            {"http://proxy", 443, false},
                                            {"https://proxy", 3128, true}}) {
    const auto proxy = ZarWebProxyComplete({.host = host, .port = static_cast<std::uint16_t>(port)});
    EXPECT_EQ(proxy.usesTls, usesTls) << host << ' ' << port;
  }
}

TEST_F(NetworkService, TakesTenAtATimeAndFailsThemWhenItIsDropped) {
  answer({.delay = 1h});
  std::atomic<int> failed = 0;
  const auto post = [&] {
    return ZarNetworkServiceHttpRequestASync(
        *service, {.url = url}, [&](Result result, const auto&...) { failed += result == Result::Failed; });
  };
  for (int i = 0; i < 10; ++i) EXPECT_EQ(post(), Result::Ok);
  EXPECT_EQ(post(), Result::TooManyRequests);
  EXPECT_TRUE(test::waitFor([&] { return server.requests().size() == 10; }));
  service = nullptr;
  EXPECT_EQ(failed, 10);
}

}  // namespace
