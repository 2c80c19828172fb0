#include "platform/webproxy/webproxy.h"

#include <algorithm>
#include <cstdlib>
#include <sstream>
#include <string_view>

#include "platform/network/url.h"

namespace {

constexpr std::uint16_t kUsualPort = 1080, kTlsPort = 443;  // as other programs read these variables

std::string variable(std::initializer_list<const char*> names) {
  for (const char* name : names) {
    if (const char* value = std::getenv(name); value && *value) return value;
  }
  return {};
}

/// The list has hosts and domains, or "*", between commas.
bool isExempt(const std::string& host, std::string list) {
  std::ranges::replace(list, ',', ' ');
  std::istringstream entries(list);
  for (std::string entry; entries >> entry;) {
    if (entry == "*" || entry == host) return true;
    const auto domain = ZarUrlParse(entry.substr(entry.starts_with('.')));
    if (domain && ('.' + host).ends_with('.' + domain->host)) return true;
  }
  return false;
}

void takeCredentials(ZarWebProxyEntry& entry, std::string_view named) {
  if (const auto scheme = named.find("://"); scheme != named.npos) named.remove_prefix(scheme + 3);
  named = named.substr(0, named.find_first_of("/?#"));
  const auto end = named.rfind('@');
  if (end == named.npos) return;
  named = named.substr(0, end);
  const auto colon = std::min(named.find(':'), named.size());
  entry.user = ZarUrlUnescape(named.substr(0, colon));
  entry.password = ZarUrlUnescape(named.substr(std::min(colon + 1, named.size())));
}

std::vector<ZarWebProxyEntry> proxiesFor(const std::string& text) {
  const auto url = ZarUrlParse(text);
  if (!url || ZarHostIsLoopback(url->host) || isExempt(url->host, variable({"no_proxy", "NO_PROXY"}))) return {};
  // Not HTTP_PROXY: a web server sets that from a header of the request that it serves.
  const auto named = url->scheme == "https" ? variable({"https_proxy", "HTTPS_PROXY"}) : variable({"http_proxy"});
  if (named.empty()) return {};
  const auto proxy = ZarUrlParse(named).value_or(ZarUrl{});
  const bool usesTls = proxy.scheme == "https";
  const std::uint16_t usualPort = usesTls ? kTlsPort : kUsualPort;
  ZarWebProxyEntry entry{.host = proxy.host, .port = proxy.port != 0 ? proxy.port : usualPort, .usesTls = usesTls};
  takeCredentials(entry, named);
  return {entry};
}

}  // namespace

void ZarWebProxyResolve(const std::string& url, std::function<void(std::vector<ZarWebProxyEntry>)> answer) {
  answer(proxiesFor(url));
}
