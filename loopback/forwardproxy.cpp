#include "loopback/forwardproxy.h"

#include <netdb.h>
#include <openssl/evp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <memory>
#include <string_view>
#include <utility>

namespace loopback {
namespace {

struct Socket {
  int number = -1;
  ~Socket() {
    if (number >= 0) close(number);
  }
};

bool sendAll(int socket, std::string_view data) {
  while (!data.empty()) {
    const auto sent = send(socket, data.data(), data.size(), MSG_NOSIGNAL);
    if (sent <= 0) return false;
    data.remove_prefix(static_cast<std::size_t>(sent));
  }
  return true;
}

/// A socket connected to "host:port", or -1.
int connectTo(const std::string& address) {
  const auto colon = address.rfind(':');
  if (colon == address.npos) return -1;
  addrinfo hints{};
  hints.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  if (getaddrinfo(address.substr(0, colon).c_str(), address.substr(colon + 1).c_str(), &hints, &found) != 0) return -1;
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> list(found, freeaddrinfo);
  for (; found; found = found->ai_next) {  // "localhost" may be ::1 first, where nothing of ours listens
    Socket attempt{socket(found->ai_family, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    if (connect(attempt.number, found->ai_addr, found->ai_addrlen) == 0) return std::exchange(attempt.number, -1);
  }
  return -1;
}

/// The next request up to its empty line; empty when the client has gone. Byte by byte, so that what follows stays in
/// the socket for the tunnel.
std::string receiveHead(int socket) {
  constexpr std::size_t kLongestHead = 64 * 1024;
  std::string head;
  while (!head.ends_with("\r\n\r\n")) {
    char byte = 0;
    if (head.size() == kLongestHead || recv(socket, &byte, 1, 0) != 1) return {};
    head += byte;
  }
  return head;
}

void refuse(int socket, const std::string& statusAndHeaders) {
  sendAll(socket, "HTTP/1.1 " + statusAndHeaders + "\r\nContent-Length: 0\r\n\r\n");
}

/// Copies both ways until either side ends.
void pump(int one, int other) {
  pollfd ends[] = {{one, POLLIN, 0}, {other, POLLIN, 0}};
  char buffer[16384];
  while (poll(ends, 2, -1) > 0) {
    for (int i = 0; i < 2; ++i) {
      if (!ends[i].revents) continue;
      const auto size = recv(ends[i].fd, buffer, sizeof buffer, 0);
      if (size <= 0 || !sendAll(ends[1 - i].fd, {buffer, static_cast<std::size_t>(size)})) return;
    }
  }
}

}  // namespace

ForwardProxy::ForwardProxy() : listener_([this](int socket) { serve(socket); }) {}

void ForwardProxy::setCredentials(const std::string& user, const std::string& password) {
  const auto plain = user + ":" + password;
  std::string encoded(4 * (plain.size() + 2) / 3 + 1, '\0');
  encoded.resize(static_cast<std::size_t>(EVP_EncodeBlock(reinterpret_cast<unsigned char*>(encoded.data()),
                                                          reinterpret_cast<const unsigned char*>(plain.data()),
                                                          static_cast<int>(plain.size()))));
  const std::lock_guard lock(mutex_);
  credentials_ = user.empty() ? "" : "Basic " + encoded + "\r\n";
}

bool ForwardProxy::isWelcome(std::string_view head) const {
  const std::lock_guard lock(mutex_);
  return credentials_.empty() || head.find("Proxy-Authorization: " + credentials_) != head.npos;
}

void ForwardProxy::serve(int socket) {
  constexpr std::string_view kMethod = "CONNECT ";
  const Socket client{socket};
  auto head = receiveHead(client.number);
  while (head.starts_with(kMethod) && !isWelcome(head)) {  // the client may ask again, now with credentials
    refuse(client.number, "407 Proxy Authentication Required\r\nProxy-Authenticate: Basic realm=\"loopback\"");
    head = receiveHead(client.number);
  }
  if (!head.starts_with(kMethod)) return refuse(client.number, "405 Method Not Allowed\r\nAllow: CONNECT");

  const auto target = head.substr(kMethod.size());
  const Socket server{connectTo(target.substr(0, target.find(' ')))};
  if (server.number < 0) return refuse(client.number, "502 Bad Gateway");
  ++forwarded_;
  if (sendAll(client.number, "HTTP/1.1 200 Connected\r\n\r\n")) pump(client.number, server.number);
}

}  // namespace loopback
