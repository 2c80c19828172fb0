#include "base/zartask/threadpool.h"

#include <atomic>
#include <exception>
#include <utility>

#include "base/log/log.h"
#include "base/zartask/callbackgate.h"
#include "base/zartask/queue.h"

struct ZarThreadPool::Tasks {
  Tasks(std::string name, std::size_t capacity) : name(std::move(name)), waiting(capacity) {}

  void run() {
    while (const auto task = waiting.pop()) {
      try {
        if (!isClosed) (*task)();
      } catch (const std::exception& failure) {
        KT_LOG(logLevel::Error, "A task of %s failed : %s", name.c_str(), failure.what());
      } catch (...) {
        KT_LOG(logLevel::Error, "A task of %s failed", name.c_str());
      }
    }
  }

  const std::string name;
  ZarQueue<std::function<void()>> waiting;
  std::atomic<bool> isClosed = false;
};

// By way of the other constructor, so that the destructor ends the first threads when a later one fails to start.
ZarThreadPool::ZarThreadPool(const std::string& name, unsigned threads, std::size_t capacity)
    : ZarThreadPool(std::make_shared<Tasks>(name, capacity)) {
  while (threads_.size() < threads) threads_.emplace_back(name, tasks_, [](Tasks& tasks) { tasks.run(); });
}

bool ZarThreadPool::post(std::function<void()> task) {
  const auto tasks = tasks_;  // the task may drop the pool
  return tasks->waiting.tryPush(std::move(task));
}

void ZarThreadPool::close() {
  tasks_->isClosed = true;
  end(true);
}

void ZarThreadPool::abandon() {
  tasks_->isClosed = true;
  end(false);
}

// A task that stops a device waits for the device's callbacks, and the caller may be one of them.
void ZarThreadPool::finish() { end(!ZarCallbackGate::isInsideAny()); }

void ZarThreadPool::end(bool waits) {
  tasks_->waiting.stop();
  std::vector<ZarThread> threads;
  {
    const std::lock_guard guard(lock_);
    threads.swap(threads_);
  }
  if (waits) {
    ZarThread::end(threads);
  } else {
    for (ZarThread& thread : threads) thread.detach();
  }
}
