#include "platform/network/keepalive.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

namespace ovra5::platform {

void enableKeepalive(int socket) {
  constexpr int kFirstProbeSeconds = 20, kNextProbeSeconds = 10, kProbes = 3, kUnacknowledgedMs = 25'000;
  const auto set = [socket](int level, int option, int value) {
    setsockopt(socket, level, option, &value, sizeof value);
  };
  set(SOL_SOCKET, SO_KEEPALIVE, true);
  set(IPPROTO_TCP, TCP_KEEPIDLE, kFirstProbeSeconds);
  set(IPPROTO_TCP, TCP_KEEPINTVL, kNextProbeSeconds);
  set(IPPROTO_TCP, TCP_KEEPCNT, kProbes);
  set(IPPROTO_TCP, TCP_USER_TIMEOUT, kUnacknowledgedMs);
}

void limitSegments(int socket) {
  constexpr int kBytes = 1280 - 40 - 20;  // the shortest packet that every IPv6 network must take, without its headers
  setsockopt(socket, IPPROTO_TCP, TCP_MAXSEG, &kBytes, sizeof kBytes);
}

}  // namespace ovra5::platform
