#include "src/network/winhttp/opening.h"

#include <algorithm>
#include <cerrno>
#include <string_view>
#include <utility>

#include <boost/system/system_error.hpp>

namespace ovra5::core::network::utilities::winHTTP {
namespace {

using platform::websocket::Scheme;

constexpr unsigned kUnauthorized = 401, kProxyAuthenticationRequired = 407;
constexpr Scheme kStrongestFirst[] = {Scheme::Negotiate, Scheme::Ntlm, Scheme::Passport, Scheme::Digest, Scheme::Basic};

bool isVisible(char letter) { return letter > ' ' && letter < '\x7f'; }

ZarUrl parse(const std::string& uri) {
  const auto url = ZarUrlParse(uri);
  if (!url || url->scheme.empty() || url->host.empty() || !std::ranges::all_of(url->host, isVisible)) refuse(EINVAL);
  return *url;
}

/// The path, with the characters escaped that would break the request line.
std::string resourceOf(const ZarUrl& url) {
  return (url.path.starts_with('/') ? "" : "/") + ZarUrlEscape(url.path, isVisible);
}

const std::string& checkedValue(const std::string& value) {
  if (value.find_first_of(std::string_view("\r\n\0", 3)) != value.npos) refuse(kInvalidParameter);
  return value;
}

}  // namespace

void refuse(int systemError) { throw boost::system::system_error(systemError, boost::system::system_category()); }

Opening::Opening(const std::string& uri) {
  const bool isWebSocket = uri.starts_with("ws:") || uri.starts_with("wss:");
  const auto url = parse(isWebSocket ? "http" + uri.substr(2) : uri);
  if (url.scheme != "http" && url.scheme != "https") refuse(kUnsupportedScheme);
  request_ = {.isSecure = url.scheme == "https", .host = url.host, .port = url.port, .resource = resourceOf(url)};
}

void Opening::setUserAgent(const std::string& userAgent) { request_.userAgent = checkedValue(userAgent); }

void Opening::appendHeader(const std::string& name, const std::string& value) {
  if (name.empty() || !std::ranges::all_of(name, isVisible) || name.find(':') != name.npos) refuse(kInvalidParameter);
  request_.headers.emplace_back(name, checkedValue(value));
}

void Opening::setProxy(const std::string& uri) {
  constexpr std::uint16_t kUsualPort = 80;
  const auto url = parse(uri);
  if (url.scheme != "http") refuse(kUnsupportedScheme);
  request_.proxy = {url.scheme, url.host, url.port != 0 ? url.port : kUsualPort};
}

void Opening::setProxyLogin(const std::string& user, const std::string& password) {
  proxyLogin_ = {.user = user, .password = password};
}

bool Opening::prepareRetry(const platform::websocket::Answer& refusal) {
  // A 407 must come from the proxy: answering one of the server would send it the proxy's password through the tunnel.
  if (refusal.status != (refusal.isFromProxy ? kProxyAuthenticationRequired : kUnauthorized)) return false;
  if (std::exchange(refusal.isFromProxy ? proxyAuthTried_ : serverAuthTried_, true)) return false;
  auto schemes = refusal.schemes;
  if (!proxyLogin_.user.empty() && schemes.size() > 1) schemes.erase(Scheme::Negotiate);  // it takes no password
  const auto scheme = std::ranges::find_first_of(kStrongestFirst, schemes);
  if (scheme == std::end(kStrongestFirst)) return false;
  auto& login = refusal.isFromProxy ? request_.proxyLogin : request_.serverLogin;
  login = refusal.isFromProxy ? proxyLogin_ : platform::websocket::Login{};
  login->scheme = *scheme;
  return true;
}

}  // namespace ovra5::core::network::utilities::winHTTP
