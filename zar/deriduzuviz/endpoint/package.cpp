#include "zar/deriduzuviz/endpoint/package.h"

#include <mutex>

#include "zar/deriduzuviz/endpoint/crashhandler.h"
#include "zar/deriduzuviz/endpoint/options.h"

namespace {

// Only the options and the crash handler need a start: log categories register themselves, and everything else has an
// owner.
constinit std::mutex lock;
constinit unsigned count = 0;

}  // namespace

bool DeridUzuvizPackageInitialize() {
  const std::lock_guard guard(lock);
  if (count++ != 0) return true;
  if (DarodOptionsSetInitialized(true)) DarodCrashHandlerInstall();
  return true;
}

void DeridUzuvizPackageUninitialize() {
  const std::lock_guard guard(lock);
  if (count == 0 || --count != 0) return;
  DarodCrashHandlerRemove();
  DarodOptionsSetInitialized(false);
}
