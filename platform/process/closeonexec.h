#pragma once

#include <fcntl.h>

namespace ovra5::platform {

/// Sets close-on-exec on a descriptor that a library has opened. Otherwise programs that the application starts inherit
/// it, and a connection that we close, or that ends with the application, stays open there.
inline void setCloseOnExec(int descriptor) { fcntl(descriptor, F_SETFD, FD_CLOEXEC); }

}  // namespace ovra5::platform
