#pragma once

#include <fcntl.h>

namespace ovra5::platform {

/// For descriptors that a library has opened in our name. Or the programs that the application starts would get them,
/// and a connection that we close, or that ends with the application, would stay open there.
inline void keepFromChildren(int descriptor) { fcntl(descriptor, F_SETFD, FD_CLOEXEC); }

}  // namespace ovra5::platform
