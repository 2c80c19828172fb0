#pragma once

#include <cstddef>

namespace ovra5::platform {

/// A network that has gone silent would go unnoticed by a TCP socket for as long as nothing is sent, and then for a
/// quarter of an hour. After this call the connection breaks within a minute instead.
void enableKeepalive(int socket);

/// For a socket that is about to connect. Some tunnels drop long packets and tell nobody; these pass wherever IPv6 may.
void limitSegments(int socket);

/// Bytes that may wait for a peer to read on. One that has more of them waiting counts as lost.
inline constexpr std::size_t kMostUnsent = 4 << 20;

}  // namespace ovra5::platform
