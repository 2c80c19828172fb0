#include "platform/claim/claim.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstddef>

namespace ovra5::platform {
namespace {

/// An abstract socket address is no file, and is free again as soon as its socket is closed.
bool isHeldByAnother(int socket, const std::string& name) {
  const auto path = '\0' + ("ktlite/" + name);
  sockaddr_un address{};
  if (path.size() > sizeof address.sun_path) return false;
  address.sun_family = AF_UNIX;
  path.copy(address.sun_path, path.size());
  const auto size = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + path.size());
  return bind(socket, reinterpret_cast<const sockaddr*>(&address), size) != 0 && errno == EADDRINUSE;
}

}  // namespace

Claim::Claim(const std::string& name) : socket_(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)), name_(name) {
  for (int next = 2; !name.empty() && isHeldByAnother(socket_, name_); ++next)
    name_ = name + '-' + std::to_string(next);
}

Claim::~Claim() {
  if (socket_ >= 0) close(socket_);
}

}  // namespace ovra5::platform
