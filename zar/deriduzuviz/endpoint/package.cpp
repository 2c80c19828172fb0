#include "zar/deriduzuviz/endpoint/package.h"

#include <mutex>

#include "zar/deriduzuviz/endpoint/options.h"

namespace {

// The options are all that needs a start: log categories register themselves, and everything else has an owner.
constinit std::mutex lock;
constinit unsigned count = 0;

}  // namespace

bool DeridUzuvizPackageInitialize() {
  const std::lock_guard guard(lock);
  if (count++ == 0) DarodOptionsSetInitialized_(true);
  return true;
}

void DeridUzuvizPackageUninitialize() {
  const std::lock_guard guard(lock);
  if (count != 0 && --count == 0) DarodOptionsSetInitialized_(false);
}
