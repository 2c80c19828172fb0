#include "src/network/proxy.h"

#include <boost/system/system_error.hpp>

#include "base/log/log.h"
#include "platform/network/url.h"

namespace ovra5::core::network::utilities {

bool hasLogin(const http::Proxy& proxy) { return !proxy.host.empty() && !proxy.user.empty(); }

std::optional<ProxyRefusal> applyProxy(IWebsocketConnection& connection, const http::Proxy& proxy) {
  if (proxy.host.empty()) {
    KT_LOG(logLevel::Info, "Proxy Non Setting.");
    return std::nullopt;
  }
  const auto address = "http://" + ZarUrlHost(proxy.host) + ":" + std::to_string(proxy.port);
  try {
    connection.setProxy(address);
  } catch (const boost::system::system_error& e) {
    return ProxyRefusal{ProxyRefusal::Address, "Proxy URI Setting Failed.", e.code()};
  }
  KT_LOG(logLevel::Info, "Proxy Set OK.");

  if (proxy.user.empty()) {
    KT_LOG(logLevel::Info, "Proxy Non Auth Setting.");
    return std::nullopt;
  }
  try {
    connection.setProxyBasicAuth(proxy.user, proxy.password);
  } catch (const boost::system::system_error& e) {
    return ProxyRefusal{ProxyRefusal::Login, "Proxy AUTH Setting Failed.", e.code()};
  }
  KT_LOG(logLevel::Error, "ProxyAddress : %s", address.c_str());
  KT_LOG(logLevel::Error, "ProxyID      : ****");
  KT_LOG(logLevel::Error, "ProxyPassword: %s", proxy.password.empty() ? "" : "****");
  KT_LOG(logLevel::Info, "Proxy Auth Set OK.");
  return std::nullopt;
}

}  // namespace ovra5::core::network::utilities
