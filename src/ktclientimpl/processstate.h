// What `KtClient::initialize` sets up once for all clients of the process.
#pragma once

#include "ktlite/types.h"

namespace ovra5 {

/// The application's own kind of platform, which status notices report.
KtPlatformType platformType();

}  // namespace ovra5
