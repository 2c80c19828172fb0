#pragma once

#include <atomic>
#include <chrono>
#include <exception>
#include <functional>
#include <memory>
#include <thread>
#include <utility>

#include "base/rxcpp/rx.hpp"
#include "base/zartask/callbackgate.h"

namespace ovra5 {

/// The way to the application's handlers: one after another, in the order of the events, on a worker that the engine
/// needs for nothing else. A handler may therefore wait for whatever it likes, also for the thread that stops the
/// client. An exception that leaves a handler is logged and goes no further.
class ApplicationCallQueue : public std::enable_shared_from_this<ApplicationCallQueue> {
 public:
  explicit ApplicationCallQueue(const rxcpp::observe_on_one_worker& coordination)
      : worker_(coordination.create_worker()) {}

  /// Calls after everything that was posted before.
  void post(std::function<void()> call);
  /// For what can't wait: calls at once, on this thread.
  template <class Call>
  void callNow(Call&& call) {
    if (const auto pass = gate_.enter()) tryTo(std::forward<Call>(call));
  }
  /// The same also when nothing else is called any more.
  template <class Call>
  static void tryTo(Call&& call) {
    try {
      std::forward<Call>(call)();
    } catch (const std::exception& error) {
      logFailure(error.what());
    } catch (...) {
      logFailure("an exception of unknown type");
    }
  }

  /// Runs everything that was posted, and then `last`. Afterwards nothing is called any more. A handler that blocks is
  /// waited for no longer than two seconds; what is behind it is dropped.
  void end(std::function<void()> last);

 private:
  static void logFailure(const char* what);
  void run(const std::function<void()>& call);

  const rxcpp::schedulers::worker worker_;
  std::atomic<std::thread::id> thread_;  // while a posted call runs
  ZarCallbackGate gate_;
};

}  // namespace ovra5
