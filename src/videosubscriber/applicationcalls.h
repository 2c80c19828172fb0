#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <thread>

#include "base/rxcpp/rx.hpp"
#include "base/zartask/callbackgate.h"

namespace ovra5 {

/// The way to the application's handlers: one after another, in the order of the events, on a worker that the engine
/// needs for nothing else. A handler may therefore wait for whatever it likes, also for the thread that stops the
/// client.
class ApplicationCalls : public std::enable_shared_from_this<ApplicationCalls> {
 public:
  explicit ApplicationCalls(const rxcpp::observe_on_one_worker& coordination)
      : m_worker(coordination.create_worker()) {}

  void post(std::function<void()> call);
  /// For what can't wait: calls at once, on this thread.
  template <class Call>
  void callNow(Call&& call) {
    if (const auto pass = m_gate.enter()) std::forward<Call>(call)();
  }

  /// Lets everything run out that was posted, and then `last`. Afterwards nothing is called any more. A handler that is
  /// held up is waited for no longer than kPatience; what is behind it is dropped.
  void end(std::function<void()> last);

  static constexpr std::chrono::seconds kPatience{2};

 private:
  void run(const std::function<void()>& call);

  const rxcpp::schedulers::worker m_worker;
  std::atomic<std::thread::id> m_thread;  // while a posted call runs
  ZarCallbackGate m_gate;
};

}  // namespace ovra5
