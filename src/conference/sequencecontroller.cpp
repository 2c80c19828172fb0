#include "src/conference/sequencecontroller.h"

#include <utility>

#include <picojson.h>

#include "base/log/log.h"

namespace ovra5 {

std::uint32_t SequenceController::registerRequest(const boost::shared_ptr<IAsyncRequest>& request) {
  const std::lock_guard lock(mutex_);
  waiting_[next_] = request;
  return next_++;
}

boost::shared_ptr<IAsyncRequest> SequenceController::popRequest(const picojson::value& data) {
  // The service may answer under the misspelt name alone.
  const double number = data.get(data.contains("sequence") ? "sequence" : "squence").get<double>();
  const std::lock_guard lock(mutex_);
  const auto found = waiting_.extract(number);
  if (!found) {
    KT_LOG(logLevel::Info, "Response Callback is not found...");
    return nullptr;
  }
  return found.mapped();
}

SequenceController::Waiting SequenceController::forgetRequests() {
  const std::lock_guard lock(mutex_);
  return std::exchange(waiting_, {});
}

}  // namespace ovra5
