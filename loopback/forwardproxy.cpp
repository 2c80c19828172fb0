#include "loopback/forwardproxy.h"

#include <netdb.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "base/bytes/base64.h"
#include "base/bytes/random.h"
#include "zar/conferenceserver/webproxy/ntlm.h"

namespace loopback {
namespace {

// Blocking, and under TLS when it has a session.
struct Socket {
  ~Socket() {
    SSL_free(tls);
    if (number >= 0) close(number);
  }

  /// 0 when the peer has gone.
  std::size_t receive(char* buffer, int size) const {
    return static_cast<std::size_t>(
        std::max<long>(0, tls ? SSL_read(tls, buffer, size) : recv(number, buffer, size, 0)));
  }

  bool sendAll(std::string_view data) const {
    while (!data.empty()) {
      const int size = static_cast<int>(data.size());
      const long sent = tls ? SSL_write(tls, data.data(), size) : send(number, data.data(), size, 0);
      if (sent <= 0) return false;
      data.remove_prefix(static_cast<std::size_t>(sent));
    }
    return true;
  }

  int number = -1;
  SSL* tls = nullptr;
};

/// Writing to a peer that has gone must not end the process, and OpenSSL doesn't ask for that.
void ignoreBrokenPipesOnThisThread() {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

/// A socket connected to the host, or -1.
int connectTo(const std::string& host, const std::string& port) {
  addrinfo hints{};
  hints.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  if (getaddrinfo(host.c_str(), port.c_str(), &hints, &found) != 0) return -1;
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> list(found, freeaddrinfo);
  for (; found; found = found->ai_next) {  // "localhost" may be ::1 first, where nothing of ours listens
    Socket attempt{socket(found->ai_family, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    if (connect(attempt.number, found->ai_addr, found->ai_addrlen) == 0) return std::exchange(attempt.number, -1);
  }
  return -1;
}

/// The next request up to its empty line; empty when the client has gone. Byte by byte, so that what follows stays in
/// the socket for the tunnel.
std::string receiveHead(const Socket& client) {
  constexpr std::size_t kLongestHead = 64 * 1024;
  std::string head;
  while (!head.ends_with("\r\n\r\n")) {
    char byte = 0;
    if (head.size() == kLongestHead || client.receive(&byte, 1) != 1) return {};
    head += byte;
  }
  return head;
}

void refuse(const Socket& client, const std::string& statusAndHeaders) {
  client.sendAll("HTTP/1.1 " + statusAndHeaders + "\r\nContent-Length: 0\r\n\r\n");
}

/// Copies both ways until either side ends.
void pump(const Socket& client, const Socket& server) {
  char buffer[16384];
  const auto copy = [&](const Socket& from, const Socket& to) {
    const auto size = from.receive(buffer, sizeof buffer);
    return size > 0 && to.sendAll({buffer, size});
  };
  // OpenSSL may already hold data behind the request, which `poll` doesn't show. Later records fit the buffer.
  if (client.tls && SSL_pending(client.tls) > 0 && !copy(client, server)) return;
  pollfd ends[] = {{client.number, POLLIN, 0}, {server.number, POLLIN, 0}};
  while (poll(ends, 2, -1) > 0)
    if ((ends[0].revents && !copy(client, server)) || (ends[1].revents && !copy(server, client))) return;
}

/// What the request presents under this scheme; empty when nothing.
ZarBytes presented(std::string_view head, const std::string& scheme) {
  const std::string start = "Proxy-Authorization: " + scheme + ' ';
  const auto at = head.find(start);
  if (at == head.npos) return {};
  head.remove_prefix(at + start.size());
  return ZarBase64Decode(head.substr(0, head.find('\r'))).value_or(ZarBytes());
}

/// With extended session security, and without names.
std::string makeNtlmChallenge() {
  using namespace std::string_literals;
  return "NTLMSSP\0\2\0\0\0"s + std::string(8, '\0') + "\x05\x82\x08\0"s + ZarRandomText(8) + std::string(16, '\0');
}

/// It knows only the stack's own layout of the message, where the client's challenge follows the header.
bool provesNtlm(const ZarBytes& message, const std::string& challenge, const std::string& credentials) {
  constexpr std::size_t kHeaderSize = 64;
  std::array<std::uint8_t, 8> theirs;
  if (message.size() < kHeaderSize + theirs.size()) return false;
  std::copy_n(message.begin() + kHeaderSize, theirs.size(), theirs.begin());
  const auto expected =
      ZarCsWebProxyNtlmConstructAuthenticate(ZarAsBytes(challenge), *ZarCsWebProxyLoginParse(credentials), theirs);
  return expected && std::ranges::equal(*expected, message);
}

std::shared_ptr<SSL_CTX> makeContext(const std::string& certificateFile, const std::string& keyFile) {
  std::shared_ptr<SSL_CTX> context(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
  if (!context || SSL_CTX_use_certificate_chain_file(context.get(), certificateFile.c_str()) != 1 ||
      SSL_CTX_use_PrivateKey_file(context.get(), keyFile.c_str(), SSL_FILETYPE_PEM) != 1)
    throw std::runtime_error("no certificate in " + certificateFile);
  return context;
}

}  // namespace

ForwardProxy::ForwardProxy() : ForwardProxy(nullptr) {}

ForwardProxy::ForwardProxy(const std::string& certificateFile, const std::string& keyFile)
    : ForwardProxy(makeContext(certificateFile, keyFile)) {}

ForwardProxy::ForwardProxy(std::shared_ptr<ssl_ctx_st> tls)
    : tls_(std::move(tls)), listener_([this](int socket) { serve(socket); }) {}

void ForwardProxy::setCredentials(const std::string& user, const std::string& password, Scheme scheme) {
  const std::lock_guard lock(mutex_);
  credentials_ = user.empty() ? "" : user + ':' + password;
  scheme_ = scheme;
}

void ForwardProxy::mapPort(std::uint16_t asked, std::uint16_t served) {
  const std::lock_guard lock(mutex_);
  ports_[std::to_string(asked)] = std::to_string(served);
}

std::string ForwardProxy::servedPort(const std::string& asked) const {
  const std::lock_guard lock(mutex_);
  const auto found = ports_.find(asked);
  return found == ports_.end() ? asked : found->second;
}

std::string ForwardProxy::demand(std::string_view head, std::string& challenge) const {
  const std::lock_guard lock(mutex_);
  if (credentials_.empty()) return {};
  if (scheme_ == Scheme::Basic) {  // as company proxies do, after Negotiate, which takes a Kerberos ticket
    constexpr char kOffer[] = "Negotiate\r\nProxy-Authenticate: Basic realm=\"loopback\"";
    return ZarAsText(presented(head, "Basic")) == credentials_ ? "" : kOffer;
  }
  if (scheme_ == Scheme::Negotiate) return presented(head, "Negotiate").empty() ? "Negotiate" : "";
  const auto message = presented(head, "NTLM");
  if (message.empty()) return "NTLM";
  if (!challenge.empty()) return provesNtlm(message, std::exchange(challenge, {}), credentials_) ? "" : "NTLM";
  challenge = makeNtlmChallenge();
  return "NTLM " + ZarBase64Encode(ZarAsBytes(challenge));
}

void ForwardProxy::serve(int socket) {
  constexpr std::string_view kMethod = "CONNECT ";
  ignoreBrokenPipesOnThisThread();
  const Socket client{socket, tls_ ? SSL_new(tls_.get()) : nullptr};
  if (tls_ && (SSL_set_fd(client.tls, socket) != 1 || SSL_accept(client.tls) != 1)) return;

  std::string head, challenge;
  while (true) {  // the client may ask again, now with credentials
    head = receiveHead(client);
    if (!head.starts_with(kMethod)) return refuse(client, "405 Method Not Allowed\r\nAllow: CONNECT");
    const auto wanted = demand(head, challenge);
    if (wanted.empty()) break;
    refuse(client, "407 Proxy Authentication Required\r\nProxy-Authenticate: " + wanted);
  }

  const auto target = head.substr(kMethod.size(), head.find(' ', kMethod.size()) - kMethod.size());
  const auto colon = target.rfind(':');
  const Socket server{colon == target.npos ? -1
                                           : connectTo(target.substr(0, colon), servedPort(target.substr(colon + 1)))};
  if (server.number < 0) return refuse(client, "502 Bad Gateway");
  ++forwarded_;
  if (client.sendAll("HTTP/1.1 200 Connected\r\n\r\n")) pump(client, server);
}

}  // namespace loopback
