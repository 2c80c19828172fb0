// From the engine's threads to the one that draws.
#pragma once

#include <functional>
#include <mutex>
#include <utility>
#include <vector>

/// The engine calls from its own threads, and must not be kept waiting; a window belongs to one thread. So a handler
/// leaves here what is to be done, and the window's thread does it in its next round. Toolkits have this built in: GTK
/// as `g_idle_add`, Qt as `QMetaObject::invokeMethod`.
class MainLoop {
 public:
  void post(std::function<void()> task) {
    const std::lock_guard lock(mutex_);
    tasks_.push_back(std::move(task));
  }

  /// On the window's thread: does what was left since the last call.
  void run() {
    std::vector<std::function<void()>> tasks;
    {
      const std::lock_guard lock(mutex_);
      tasks.swap(tasks_);
    }
    for (const auto& task : tasks) task();
  }

 private:
  std::mutex mutex_;
  std::vector<std::function<void()>> tasks_;
};
