// What a dialog's state machine decides under its lock and does after it: first the commands go out, then the listener
// is told, each in the order in which it was decided, whichever thread decided it.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <utility>

#include "base/zartask/notifier.h"

/// Tells an operation that a command of its own could not be sent. Nearly always that is known before the operation
/// returns; when another thread was sending, it isn't, and the failure is for the listener.
class ZarSendReceipt {
 public:
  /// For the sender. True when the operation will return false for it.
  bool fail() const {
    auto before = State::Open;
    return state_->compare_exchange_strong(before, State::Failed) || before == State::Failed;
  }

  /// For the operation, as it returns: whether nothing has failed.
  bool take() const { return state_->exchange(State::Taken) != State::Failed; }

 private:
  enum class State { Open, Failed, Taken };
  std::shared_ptr<std::atomic<State>> state_ = std::make_shared<std::atomic<State>>(State::Open);
};

struct ZarDialogCalls {
  /// Runs `decide(receipt)` under the lock, then what it has posted. False when it says so, or a command of it failed.
  /// The caller keeps the dialog alive.
  template <class Decide>
  bool run(Decide decide) {
    const ZarSendReceipt receipt;
    std::unique_lock guard(lock);
    const bool accepted = decide(receipt);
    guard.unlock();
    sends.flush();
    const bool sent = receipt.take();
    reports.flush();
    return accepted && sent;
  }

  /// Under the lock: queues a call of one of a listener's functions, if there is a listener and it has that one.
  template <class Listener, class Function, class... Arguments>
  void report(const std::shared_ptr<const Listener>& listener, Function Listener::*function, Arguments... arguments) {
    if (!listener || !((*listener).*function)) return;
    reports.post([listener, function, ... arguments = std::move(arguments)]() mutable {
      ((*listener).*function)(std::move(arguments)...);
    });
  }

  mutable std::mutex lock;
  // Two queues, so that a listener's own commands go out while it runs, and it learns whether they did.
  ZarNotifier sends, reports;
};
