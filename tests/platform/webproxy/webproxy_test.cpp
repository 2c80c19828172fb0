#include "platform/webproxy/webproxy.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace {

std::string proxyFor(const std::string& url) {
  std::string found = "no answer";
  ZarWebProxyResolve(url, [&](const auto& list) {
    found.clear();
    for (const auto& [host, port, user, password, usesTls] : list)
      found += user + ':' + password + '@' + host + ' ' + std::to_string(port) + (usesTls ? " by TLS" : "");
  });
  return found;
}

TEST(WebProxy, FollowsTheEnvironment) {
  setenv("https_proxy", "http://us%40er:p@ss%3a@secure.test:3128/", 1);
  setenv("http_proxy", "[2001:db8::1]", 1);
  const std::string secure = "us@er:p@ss:@secure.test 3128";
  setenv("no_proxy", ".inner.test, plain.test", 1);
  const std::pair<const char*, std::string> cases[] = {{"https://portal.test:8443/x", secure},
                                                       {"http://portal.test", ":@2001:db8::1 1080"},
                                                       {"https://a.inner.test", ""},
                                                       {"https://PLAIN.test", ""},
                                                       {"https://explain.test", secure},
                                                       {"https://127.0.0.2", ""},
                                                       {"https://[::1]:1", ""},
                                                       {"https://localhost", ""},
                                                       {"https://127.0.0.1.test", secure}};
  for (const auto& [url, expected] : cases) EXPECT_EQ(proxyFor(url), expected) << url;

  for (const auto& [named, expected] : {std::pair{"https://secure.test", ":@secure.test 443 by TLS"},
                                        {"https://secure.test:8443", ":@secure.test 8443 by TLS"}}) {
    setenv("https_proxy", named, 1);
    EXPECT_EQ(proxyFor("https://portal.test"), expected);
  }
}

}  // namespace
