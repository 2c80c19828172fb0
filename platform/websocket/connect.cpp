#include "platform/websocket/connect.h"

#include <curl/curl.h>
#include <fcntl.h>

#include <cerrno>

#include "platform/network/keepalive.h"

namespace ovra5::platform::websocket {
namespace {

using boost::system::error_code;

// Of these, an address that isn't the host's last one gets half. The look-up may take five, where the first name server
// is dead; a proxy then needs time for its answer.
constexpr long kLimitSeconds = 6, kProxyLimitSeconds = 11;
constexpr std::uint16_t kPlainPort = 80, kSecurePort = 443;

constexpr std::pair<Scheme, unsigned long> kProxySchemes[] = {{Scheme::Negotiate, CURLAUTH_NEGOTIATE},
                                                              {Scheme::Ntlm, CURLAUTH_NTLM},
                                                              {Scheme::Digest, CURLAUTH_DIGEST},
                                                              {Scheme::Basic, CURLAUTH_BASIC}};

error_code errorOf(CURLcode code) {
  struct Category final : boost::system::error_category {
    const char* name() const noexcept override { return "libcurl"; }
    std::string message(int value) const override { return curl_easy_strerror(static_cast<CURLcode>(value)); }
  };
  static const Category& category = *new Category;
  return {code, category};
}

int prepareSocket(void*, curl_socket_t socket, curlsocktype) {
  limitSegments(socket);
  return CURL_SOCKOPT_OK;
}

int abortsWhenSet(void* flag, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
  return *static_cast<const std::atomic<bool>*>(flag) ? 1 : 0;
}

void setProxy(CURL* easy, const Request& request) {
  // Both are set even when empty: that overrides the environment.
  curl_easy_setopt(easy, CURLOPT_PROXY, request.proxy ? ZarUrlFormat(*request.proxy).c_str() : "");
  curl_easy_setopt(easy, CURLOPT_NOPROXY, "");
  if (!request.proxy) return;
  curl_easy_setopt(easy, CURLOPT_HTTPPROXYTUNNEL, 1L);
  curl_easy_setopt(easy, CURLOPT_USERAGENT, request.userAgent.c_str());
  for (const auto& [scheme, bit] : kProxySchemes) {
    if (!request.proxyLogin || request.proxyLogin->scheme != scheme) continue;
    curl_easy_setopt(easy, CURLOPT_PROXYAUTH, bit);
    curl_easy_setopt(easy, CURLOPT_PROXYUSERNAME, request.proxyLogin->user.c_str());
    curl_easy_setopt(easy, CURLOPT_PROXYPASSWORD, request.proxyLogin->password.c_str());
  }
}

std::optional<Answer> refusalOfProxy(CURL* easy) {
  constexpr long kFirstRefusal = 300;
  long status = 0, offered = 0;
  curl_easy_getinfo(easy, CURLINFO_HTTP_CONNECTCODE, &status);
  curl_easy_getinfo(easy, CURLINFO_PROXYAUTH_AVAIL, &offered);
  if (status < kFirstRefusal) return std::nullopt;
  Answer answer{.status = static_cast<unsigned>(status), .isFromProxy = true};
  for (const auto& [scheme, bit] : kProxySchemes)
    if (offered & bit) answer.schemes.insert(scheme);
  return answer;
}

}  // namespace

ConnectResult connectToServer(const Request& request, const std::atomic<bool>& isDropped) {
  // Never undone: this thread may outlive the statics of the process.
  [[maybe_unused]] static const CURLcode setUp = curl_global_init(CURL_GLOBAL_ALL);
  const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> owner(curl_easy_init(), curl_easy_cleanup);
  CURL* const easy = owner.get();
  if (!easy) return errorOf(CURLE_OUT_OF_MEMORY);

  // Always "http": TLS that libcurl has begun can't be taken over.
  const auto port = request.port != 0 ? request.port : request.isSecure ? kSecurePort : kPlainPort;
  curl_easy_setopt(easy, CURLOPT_URL, ZarUrlFormat({"http", request.host, port}).c_str());
  curl_easy_setopt(easy, CURLOPT_CONNECT_ONLY, 1L);
  curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(easy, CURLOPT_SOCKOPTFUNCTION, prepareSocket);
  curl_easy_setopt(easy, CURLOPT_TIMEOUT, request.proxy ? kProxyLimitSeconds : kLimitSeconds);
  curl_easy_setopt(easy, CURLOPT_QUICK_EXIT, 1L);  // or it would wait for a silent name server all the same
  curl_easy_setopt(easy, CURLOPT_NOPROGRESS, 0L);
  curl_easy_setopt(easy, CURLOPT_XFERINFOFUNCTION, abortsWhenSet);
  curl_easy_setopt(easy, CURLOPT_XFERINFODATA, &isDropped);
  setProxy(easy, request);

  if (const auto code = curl_easy_perform(easy); code != CURLE_OK) {
    if (const auto refusal = refusalOfProxy(easy)) return *refusal;
    return errorOf(code);
  }
  curl_socket_t socket = CURL_SOCKET_BAD;
  curl_easy_getinfo(easy, CURLINFO_ACTIVESOCKET, &socket);
  const int own = fcntl(socket, F_DUPFD_CLOEXEC, 0);
  if (own < 0) return error_code(errno, boost::system::system_category());
  return own;
}

}  // namespace ovra5::platform::websocket
