// What `KtClient::initialize` sets up once for all clients of the process.
#pragma once

#include <string>

#include "ktlite/types.h"

namespace ovra5 {

/// The application's own kind of platform, which status notices report.
KtPlatformType platformType();

/// How the conferencing stack is started and ended with the process. The connector enters itself here while the library
/// is loaded; without it the engine runs, but no meeting has media.
struct StackRuntime {
  bool (*initialize)(const std::string& logFilter) = nullptr;
  void (*uninitialize)() = nullptr;
};
extern StackRuntime stackRuntime;

}  // namespace ovra5
