/*
 * Puts every posted call through one worker and one gate, and `callNow` through the same gate.
 * While a posted call runs, `thread_` holds the id of its thread, and `end` reads it to tell
 * whether a handler is calling. Closing the gate is the last step of `end`, after `last` has run
 * or the deadline has passed.
 */
#include "src/videosubscriber/applicationcallqueue.h"

#include <algorithm>
#include <future>
#include <utility>

#include "base/log/log.h"

namespace ovra5 {

void ApplicationCallQueue::post(std::function<void()> call) {
  worker_.schedule([self = shared_from_this(), call = std::move(call)] { self->run(call); });
}

void ApplicationCallQueue::run(const std::function<void()>& call) {
  thread_ = std::this_thread::get_id();
  callNow(call);
  thread_ = std::thread::id();
}

void ApplicationCallQueue::logFailure(const char* what) {
  KT_LOG(logLevel::Error, "A handler of the application failed : %s", what);
}

void ApplicationCallQueue::end(std::function<void()> last) {
  const auto deadline = std::chrono::steady_clock::now() + ZarThread::kPatience;
  if (thread_ == std::this_thread::get_id()) {
    last();  // `end` was called by a handler, which it can't wait for
  } else {
    auto isDone = std::make_shared<std::promise<void>>();
    const auto done = isDone->get_future();
    post([isDone = std::move(isDone), last = std::move(last)] {
      last();
      isDone->set_value();
    });
    done.wait_until(deadline);
  }
  // Both waits share one deadline, so the gate gets only the time that `last` left over, and 0 ms
  // when none is left.
  const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
  if (!gate_.close(std::max(left, std::chrono::milliseconds(0)))) {
    KT_LOG(logLevel::Warn, "The application still holds up one of its handlers; going on without it");
  }
}

}  // namespace ovra5
