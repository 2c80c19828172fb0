// A host of which one address swallows everything, as IPv6 does behind many a router.
#pragma once

#include <arpa/inet.h>
#include <dlfcn.h>
#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cstdint>

#include <gtest/gtest.h>

namespace test {

/// An address at which nobody answers, 127.0.0.2: its queue of connections is full.
struct BlackHole {
  explicit BlackHole(std::uint16_t port) {
    sockaddr_in address{AF_INET, htons(port), {inet_addr("127.0.0.2")}, {}};
    const auto* at = reinterpret_cast<const sockaddr*>(&address);
    EXPECT_EQ(bind(sockets[0], at, sizeof address), 0);
    EXPECT_EQ(listen(sockets[0], 0), 0);
    for (const int caller : {sockets[1], sockets[2]}) connect(caller, at, sizeof address);
  }
  ~BlackHole() {
    for (const int each : sockets) close(each);
  }

  static int open() { return socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0); }
  const std::array<int, 3> sockets{open(), open(), open()};
};

/// Calls the C library's `getaddrinfo`, for a test that replaces it.
inline int systemGetaddrinfo(const char* host, const char* service, const addrinfo* hints, addrinfo** found) {
  static const auto ask = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
  return ask(host, service, hints, found);
}
/// Finds the silent address first, and then 127.0.0.1.
inline int findSilentHost(const char* service, const addrinfo* hints, addrinfo** found) {
  const int status = systemGetaddrinfo("127.0.0.2", service, hints, found);
  return status ? status : systemGetaddrinfo("127.0.0.1", service, hints, &(*found)->ai_next);
}

}  // namespace test
