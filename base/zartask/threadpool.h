// Threads that run tasks in the order in which they were handed over.
#pragma once

#include <cstddef>
#include <functional>
#include <limits>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/thread/thread.h"

/// Its end never hangs on what it runs, be that the application or a device.
class ZarThreadPool {
 public:
  static constexpr std::size_t kUnbounded = std::numeric_limits<std::size_t>::max();

  ZarThreadPool(const std::string& name, unsigned threads, std::size_t capacity);
  ZarThreadPool(const ZarThreadPool&) = delete;
  ZarThreadPool& operator=(const ZarThreadPool&) = delete;
  ~ZarThreadPool() { close(); }

  /// Only queues, so any lock may be held. False when `capacity` tasks are waiting already, or after the end. What a
  /// task throws is logged.
  bool post(std::function<void()> task);

  // A task may call these too, and isn't waited for then.
  void close();    ///< No task begins any more.
  void abandon();  ///< The same, but this waits for none.
  void finish();   ///< Takes no more tasks, but runs those that wait.

 private:
  struct Tasks;
  explicit ZarThreadPool(std::shared_ptr<Tasks> tasks) : tasks_(std::move(tasks)) {}
  void end(bool waits);

  const std::shared_ptr<Tasks> tasks_;
  std::mutex lock_;
  std::vector<ZarThread> threads_;
};

/// One task after another.
class ZarWorker : public ZarThreadPool {
 public:
  explicit ZarWorker(const std::string& name, std::size_t capacity = kUnbounded) : ZarThreadPool(name, 1, capacity) {}
};
