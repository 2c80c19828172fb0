#include "base/zartask/notifier.h"

#include <condition_variable>
#include <deque>
#include <exception>
#include <thread>
#include <utility>

#include "base/log/log.h"

struct ZarNotifier::Calls {
  using Queue = std::deque<std::function<void()>>;

  void flush() {
    std::unique_lock guard(lock);
    if (runner != std::thread::id()) return;
    runner = std::this_thread::get_id();
    while (!waiting.empty()) {
      auto call = std::move(waiting.front());
      waiting.pop_front();
      guard.unlock();
      try {
        call();
      } catch (const std::exception& failure) {
        KT_LOG(logLevel::Error, "A notification failed : %s", failure.what());
      }
      call = nullptr;  // destroyed here, without the lock: what it holds may call the notifier
      guard.lock();
    }
    runner = {};
    idle.notify_all();
  }

  void shut() {
    Queue dropped;
    const std::lock_guard guard(lock);
    isOpen = false;
    dropped.swap(waiting);
  }

  std::mutex lock;
  std::condition_variable idle;
  Queue waiting;
  std::thread::id runner;
  bool isOpen = true;
};

ZarNotifier::Lock::~Lock() {
  guard_.unlock();
  calls_->flush();
}

ZarNotifier::ZarNotifier() : calls_(std::make_shared<Calls>()) {}

ZarNotifier::~ZarNotifier() { calls_->shut(); }

void ZarNotifier::post(std::function<void()> call) {
  const std::lock_guard guard(calls_->lock);
  if (calls_->isOpen) calls_->waiting.push_back(std::move(call));
}

void ZarNotifier::flush() { std::shared_ptr(calls_)->flush(); }

void ZarNotifier::close() {
  const auto calls = calls_;
  calls->shut();
  std::unique_lock guard(calls->lock);
  calls->idle.wait(guard,
                   [&] { return calls->runner == std::thread::id() || calls->runner == std::this_thread::get_id(); });
}

void ZarNotifier::open() {
  const std::lock_guard guard(calls_->lock);
  calls_->isOpen = true;
}
