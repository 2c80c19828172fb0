#include "tests/meeting/forwarder.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <deque>
#include <utility>

#include "base/bytes/random.h"

namespace test {
namespace {

using std::chrono::milliseconds, std::chrono::steady_clock;

constexpr milliseconds kLookAgainAfter{500};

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

  const int number;
};

// One direction of a connection. What it has read may be on its way for a while.
struct Direction {
  bool read(const std::function<void(std::string_view)>& overhear, milliseconds delay) {
    char bytes[16384];
    const auto size = recv(from.number, bytes, sizeof bytes, 0);
    if (size <= 0) return false;
    if (overhear) overhear({bytes, static_cast<std::size_t>(size)});
    underWay.emplace_back(steady_clock::now() + delay, std::string(bytes, size));
    return true;
  }
  bool deliver() {
    for (; !underWay.empty() && underWay.front().first <= steady_clock::now(); underWay.pop_front())
      if (const auto& bytes = underWay.front().second; !to.write(bytes.data(), std::ssize(bytes))) return false;
    return true;
  }
  milliseconds timeToNext() const {
    if (underWay.empty()) return kLookAgainAfter;
    return std::max(std::chrono::ceil<milliseconds>(underWay.front().first - steady_clock::now()), milliseconds(0));
  }

  const Socket &from, &to;
  std::deque<std::pair<steady_clock::time_point, std::string>> underWay{};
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
  Direction up{client, server}, down{server, client};
  for (bool isSpared = isOver(), isClientsTurn = false;;) {
    pollfd ends[] = {{client.number, POLLIN, 0}, {server.number, POLLIN, 0}};
    poll(ends, std::size(ends), std::min(up.timeToNext(), down.timeToNext()).count());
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
    if ((ends[0].revents && !up.read(overhear_, delay_)) || (ends[1].revents && !down.read(overhear_, delay_)) ||
        !up.deliver() || !down.deliver())
      return;
    if (ends[1].revents) isClientsTurn = false;
  }
}

}  // namespace test
