#include "platform/webproxy/webproxy.h"

#include <gtest/gtest.h>

#include <cstdlib>

TEST(WebProxy, FollowsTheEnvironment) {
  setenv("https_proxy", "http://user:pass@secure.test:3128/", 1);
  setenv("http_proxy", "[2001:db8::1]", 1);
  setenv("no_proxy", ".inner.test, plain.test", 1);
  const std::pair<const char*, const char*> cases[] = {{"https://portal.test:8443/x", "secure.test 3128"},
                                                       {"http://portal.test", "2001:db8::1 1080"},
                                                       {"https://a.inner.test", ""},
                                                       {"https://PLAIN.test", ""},
                                                       {"https://explain.test", "secure.test 3128"},
                                                       {"https://127.0.0.2", ""},
                                                       {"https://[::1]:1", ""},
                                                       {"https://localhost", ""},
                                                       {"https://127.0.0.1.test", "secure.test 3128"}};
  for (const auto& [url, expected] : cases) {
    std::string found = "no answer";
    ZarWebProxyResolve(
        url, [&](const auto& list) { found = list.empty() ? "" : list[0].host + ' ' + std::to_string(list[0].port); });
    EXPECT_EQ(found, expected) << url;
  }
}
