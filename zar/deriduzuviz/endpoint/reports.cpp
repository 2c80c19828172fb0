#include "zar/deriduzuviz/endpoint/reports.h"

#include <exception>
#include <future>

#include "base/zartask/callbackgate.h"
#include "base/zartask/queue.h"
#include "base/zartask/threadpool.h"
#include "zar/deriduzuviz/log.h"

struct DarodWorker::Tasks {
  Tasks(std::string name, std::size_t capacity) : name(std::move(name)), waiting(capacity) {}

  void run() {
    ZarThreadSetName(name);
    while (const auto task = waiting.pop()) {
      try {
        if (!closed) (*task)();
      } catch (const std::exception& failure) {
        ZAR_LOG(DeridUzuvizLog, Error, "A task of %s failed: %s", name.c_str(), failure.what());
      }
    }
    ended.set_value();
  }

  const std::string name;
  ZarQueue<std::function<void()>> waiting;
  std::atomic<bool> closed = false;
  std::promise<void> ended;
  const std::future<void> end = ended.get_future();
};

DarodWorker::DarodWorker(std::string name, std::size_t capacity)
    : tasks_(std::make_shared<Tasks>(std::move(name), capacity)), thread_([tasks = tasks_] { tasks->run(); }) {}

bool DarodWorker::post(std::function<void()> task) {
  const auto tasks = tasks_;  // the task may drop the worker
  return tasks->waiting.tryPush(std::move(task));
}

void DarodWorker::close() {
  tasks_->closed = true;
  finish();
}

void DarodWorker::finish() {
  tasks_->waiting.stop();
  std::thread thread;
  {
    const std::lock_guard guard(lock_);
    thread.swap(thread_);
  }
  if (!thread.joinable()) return;
  // A task that stops a device waits for the device's callbacks, and the caller may be one of them.
  const bool mayBeAwaited = !tasks_->closed && ZarCallbackGate::isInsideAny();
  if (thread.get_id() == std::this_thread::get_id() || mayBeAwaited) {
    thread.detach();
  } else if (tasks_->end.wait_for(kPatience) == std::future_status::ready) {
    thread.join();
  } else {
    ZAR_LOG(DeridUzuvizLog, Warning, "A task of %s has not returned; going on without it", tasks_->name.c_str());
    thread.detach();
  }
}
