#include "base/lifecycle/serialrunner.h"

#include <condition_variable>
#include <deque>
#include <exception>
#include <system_error>
#include <thread>

#include "base/log/log.h"

namespace ovra5 {

struct SerialRunner::Worker {
  std::mutex mutex;
  std::condition_variable changed;
  std::deque<std::function<void()>> tasks;
  std::thread::id thread;
  bool isStopped = false;
  bool hasEnded = false;

  void run() {
    std::unique_lock held(mutex);
    thread = std::this_thread::get_id();
    for (;;) {
      changed.wait(held, [this] { return isStopped || !tasks.empty(); });
      if (isStopped) break;
      auto task = std::move(tasks.front());
      tasks.pop_front();
      held.unlock();
      try {
        task();
      } catch (const std::exception& error) {
        KT_LOG(logLevel::Error, "A background task ended with an exception: %s", error.what());
      } catch (...) {
        KT_LOG(logLevel::Error, "A background task ended with an exception of unknown type");
      }
      task = nullptr;  // what it holds may end with it, this runner included
      held.lock();
    }
    hasEnded = true;
    changed.notify_all();
  }
};

bool SerialRunner::post(std::function<void()> task) {
  const std::lock_guard heldRunner(mutex_);
  if (!worker_) {
    auto worker = std::make_shared<Worker>();
    try {
      std::thread([worker] { worker->run(); }).detach();
    } catch (const std::system_error& error) {
      KT_LOG(logLevel::Error, "No thread for background tasks: %s", error.what());
      return false;
    }
    worker_ = std::move(worker);
  }
  const std::lock_guard held(worker_->mutex);
  if (worker_->isStopped) return false;
  worker_->tasks.push_back(std::move(task));
  worker_->changed.notify_all();
  return true;
}

bool SerialRunner::stop(std::optional<std::chrono::milliseconds> atMost) {
  std::shared_ptr<Worker> worker;
  {
    const std::lock_guard held(mutex_);
    worker = worker_;
  }
  if (!worker) return true;
  std::deque<std::function<void()>> dropped;
  bool hasEnded = true;
  {
    std::unique_lock held(worker->mutex);
    worker->isStopped = true;
    dropped.swap(worker->tasks);
    worker->changed.notify_all();
    const auto isOver = [&] { return worker->hasEnded; };
    if (worker->thread == std::this_thread::get_id()) {
      hasEnded = false;
    } else if (atMost) {
      hasEnded = worker->changed.wait_for(held, *atMost, isOver);
    } else {
      worker->changed.wait(held, isOver);
    }
  }
  const std::lock_guard held(mutex_);
  if (worker_ == worker) worker_.reset();
  return hasEnded;
}

}  // namespace ovra5
