// The TCP connections of this process, for tests that let the network fail under a connection that they don't own.
#pragma once

#include <linux/filter.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstdint>
#include <filesystem>
#include <string>
#include <system_error>
#include <vector>

namespace test {

enum class End { Client, Server };

/// The sockets at one end of all connections to a port of 127.0.0.1.
inline std::vector<int> socketsAt(End end, std::uint16_t port) {
  std::vector<int> sockets;
  for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
    const int socket = std::stoi(entry.path().filename());
    sockaddr_in own{}, peer{};
    socklen_t ownSize = sizeof own, peerSize = sizeof peer;
    if (getsockname(socket, reinterpret_cast<sockaddr*>(&own), &ownSize) != 0 || own.sin_family != AF_INET) continue;
    if (getpeername(socket, reinterpret_cast<sockaddr*>(&peer), &peerSize) != 0) continue;
    if (ntohs((end == End::Server ? own : peer).sin_port) == port) sockets.push_back(socket);
  }
  return sockets;
}

/// The most bytes that a packet of this connection carries.
inline int longestSegment(int socket) {
  int bytes = 0;
  socklen_t size = sizeof bytes;
  if (getsockopt(socket, IPPROTO_TCP, TCP_MAXSEG, &bytes, &size) == 0) return bytes;
  throw std::system_error(errno, std::generic_category(), "TCP_MAXSEG");
}

/// Why a test that needs `dropAllPackets` is skipped when that gives false.
inline constexpr char kOnlyRootDropsPackets[] = "here only root may attach a filter to a socket";

/// From now on every packet for this socket is lost, so that none is acknowledged either.
inline bool dropAllPackets(int socket) {
  sock_filter dropIt{BPF_RET | BPF_K, 0, 0, 0};
  const sock_fprog program{1, &dropIt};
  if (setsockopt(socket, SOL_SOCKET, SO_ATTACH_FILTER, &program, sizeof program) == 0) return true;
  if (errno != EPERM) throw std::system_error(errno, std::generic_category(), "SO_ATTACH_FILTER");
  return false;
}

/// The port that a URL names.
inline std::uint16_t portOf(const std::string& url) {
  return static_cast<std::uint16_t>(std::stoi(url.substr(url.rfind(':') + 1)));
}

}  // namespace test
