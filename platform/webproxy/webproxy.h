// Which web proxy the system names for an address.
#pragma once

#include <cstdint>
#include <cstring>
#include <functional>
#include <string>
#include <vector>

struct ZarWebProxyEntry {
  std::string host{};  ///< without scheme, user or brackets; empty when the system's text names none
  std::uint16_t port = 0;
  std::string user{}, password{};  ///< as the system's text has them, "http://user:password@host"
  bool usesTls = false;            ///< on the leg to the proxy: the text began with "https://"

  ~ZarWebProxyEntry() { explicit_bzero(password.data(), password.size()); }
  bool operator==(const ZarWebProxyEntry&) const = default;
};

/// Answers once, on any thread and perhaps before it returns: the proxies in the order in which to try them. None
/// means a direct connection.
using ZarWebProxyResolver =
    std::function<void(const std::string& url, std::function<void(std::vector<ZarWebProxyEntry>)> answer)>;

/// The resolver of this system: `https_proxy` or `http_proxy` by the URL's scheme, unless `no_proxy` names its host.
/// Loopback addresses are always reached directly.
void ZarWebProxyResolve(const std::string& url, std::function<void(std::vector<ZarWebProxyEntry>)> answer);
