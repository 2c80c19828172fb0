#include "tests/meeting/forwarder.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <utility>

#include "base/bytes/random.h"

namespace test {
namespace {

constexpr std::chrono::milliseconds kLookAgainAfter{500};

struct Socket {
  explicit Socket(int number) : number(number) {
    const int on = 1;
    setsockopt(number, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  }
  ~Socket() { close(number); }

  bool connectTo(std::uint16_t port) const {
    const sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
    return connect(number, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
  }
  void resetOnClose() const {
    const linger atOnce{1, 0};
    setsockopt(number, SOL_SOCKET, SO_LINGER, &atOnce, sizeof atOnce);
  }
  bool hasBytes() const {
    char byte = 0;
    return recv(number, &byte, 1, MSG_PEEK) == 1;
  }
  bool write(const void* bytes, ssize_t size) const { return send(number, bytes, size, MSG_NOSIGNAL) == size; }
  bool copyTo(const Socket& other, const std::function<void(std::string_view)>& overhear) const {
    char bytes[16384];
    const auto size = recv(number, bytes, sizeof bytes, 0);
    if (size > 0 && overhear) overhear({bytes, static_cast<std::size_t>(size)});
    return size > 0 && other.write(bytes, size);
  }

  const int number;
};

}  // namespace

int Forwarder::exchanges() const {
  const std::lock_guard lock(mutex_);
  return exchanges_;
}

void Forwarder::failAt(int exchange, Fault fault) {
  const std::lock_guard lock(mutex_);
  failsAt_ = exchange;
  fault_ = fault;
}

void Forwarder::failNow(Fault fault) {
  const std::lock_guard lock(mutex_);
  fault_ = fault;
  hasFailed_ = true;
}

bool Forwarder::hasFailed() const {
  const std::lock_guard lock(mutex_);
  return hasFailed_;
}

void Forwarder::mend() {
  const std::lock_guard lock(mutex_);
  isMended_ = true;
}

bool Forwarder::isOver() const {
  const std::lock_guard lock(mutex_);
  return isMended_ || (hasFailed_ && !lasts(fault_));
}

std::optional<Fault> Forwarder::present() const {
  const std::lock_guard lock(mutex_);
  return hasFailed_ && !(isMended_ && fault_ == Fault::Hung) ? std::optional(fault_) : std::nullopt;
}

void Forwarder::beginExchange() {
  const std::lock_guard lock(mutex_);
  if (++exchanges_ == failsAt_) hasFailed_ = true;
}

void Forwarder::serve(int number) {
  const Socket client(number), server(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  if (!server.connectTo(serverPort_)) return;
  for (bool isSpared = isOver(), isClientsTurn = false;;) {
    pollfd ends[] = {{client.number, POLLIN, 0}, {server.number, POLLIN, 0}};
    poll(ends, std::size(ends), kLookAgainAfter.count());
    if (ends[0].revents && client.hasBytes() && !std::exchange(isClientsTurn, true)) beginExchange();

    const auto fault = isSpared ? std::nullopt : present();
    if (fault == Fault::Killed || fault == Fault::Cut) return client.resetOnClose();
    if (fault == Fault::Silent || fault == Fault::Hung) {
      if (listener_.sleep(kLookAgainAfter)) continue;
      return;
    }
    if (fault == Fault::Garbled) {
      const auto junk = ZarRandomBytes(1000);
      client.write(junk.data(), std::ssize(junk));
      isSpared = true;
    }
    if ((ends[0].revents && !client.copyTo(server, overhear_)) ||
        (ends[1].revents && !server.copyTo(client, overhear_)))
      return;
    if (ends[1].revents) isClientsTurn = false;
  }
}

}  // namespace test
