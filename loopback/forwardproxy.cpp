#include "loopback/forwardproxy.h"

#include <netdb.h>
#include <openssl/evp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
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

void connectTo(Socket& to, const std::string& address) {
  const auto colon = address.rfind(':');
  addrinfo hints{}, *found = nullptr;
  hints.ai_socktype = SOCK_STREAM;
  const auto port = colon == address.npos ? "80" : address.substr(colon + 1);
  if (getaddrinfo(address.substr(0, colon).c_str(), port.c_str(), &hints, &found) != 0) return;
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> list(found, freeaddrinfo);
  to.number = socket(found->ai_family, SOCK_STREAM | SOCK_CLOEXEC, 0);
  if (connect(to.number, found->ai_addr, found->ai_addrlen) != 0) close(std::exchange(to.number, -1));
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
  const Socket client{socket};
  std::string head;
  char buffer[4096];
  while (true) {
    const auto end = head.find("\r\n\r\n");
    if (end == head.npos) {
      const auto size = recv(client.number, buffer, sizeof buffer, 0);
      if (size <= 0 || head.size() > 65536) return;
      head.append(buffer, static_cast<std::size_t>(size));
      continue;
    }
    if (!isWelcome(std::string_view(head).substr(0, end + 2))) {
      head.erase(0, end + 4);  // the client asks again on the same connection, now with credentials
      if (!sendAll(client.number,
                   "HTTP/1.1 407 Proxy Authentication Required\r\nContent-Length: 0\r\n"
                   "Proxy-Authenticate: Basic realm=\"loopback\"\r\n\r\n")) {
        return;
      }
      continue;
    }
    const bool isTunnel = head.starts_with("CONNECT ");
    auto address = head.substr(head.find(' ') + 1);
    if (!isTunnel) address.erase(0, address.find("//") + 2);
    address.resize(std::min(address.find_first_of("/ "), address.size()));
    Socket server;
    connectTo(server, address);
    if (server.number < 0) {
      sendAll(client.number, "HTTP/1.1 502 Bad Gateway\r\nContent-Length: 0\r\n\r\n");
      return;
    }
    ++forwarded_;
    if (isTunnel
            ? sendAll(client.number, "HTTP/1.1 200 Connected\r\n\r\n") && sendAll(server.number, head.substr(end + 4))
            : sendAll(server.number, head)) {
      pump(client.number, server.number);
    }
    return;
  }
}

}  // namespace loopback
