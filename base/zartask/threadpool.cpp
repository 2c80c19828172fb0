#include "base/zartask/threadpool.h"

#include <pthread.h>

#include <algorithm>
#include <exception>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "base/log/log.h"
#include "base/zartask/queue.h"

namespace {

using Tasks = ZarQueue<std::function<void()>>;

}  // namespace

struct ZarThreadPool {
  explicit ZarThreadPool(std::size_t capacity) : tasks(std::make_shared<Tasks>(capacity)) {}
  ~ZarThreadPool() { ZarThreadPoolStop(*this); }

  const std::shared_ptr<Tasks> tasks;  // shared with the threads, which may outlive a pool that is dropped by a task
  std::mutex lock;
  std::vector<std::thread> threads;
};

std::shared_ptr<ZarThreadPool> ZarThreadPoolConstruct(const std::string& name, unsigned threads, std::size_t capacity) {
  auto pool = std::make_shared<ZarThreadPool>(capacity);
  for (unsigned i = 0; i < threads; ++i) {
    pool->threads.emplace_back([tasks = pool->tasks, name] {
      ZarThreadSetName(name);
      while (auto task = tasks->pop()) {
        try {
          (*task)();
        } catch (const std::exception& failure) {
          KT_LOG(logLevel::Error, "A task of %s failed : %s", name.c_str(), failure.what());
        }
      }
    });
  }
  return pool;
}

bool ZarThreadPoolExecute(ZarThreadPool& pool, std::function<void()> task) {
  const auto tasks = pool.tasks;  // the task may drop the pool
  return tasks->tryPush(std::move(task));
}

void ZarThreadPoolStop(ZarThreadPool& pool) {
  pool.tasks->stop();
  std::vector<std::thread> threads;
  {
    const std::lock_guard guard(pool.lock);
    threads.swap(pool.threads);
  }
  ZarThreadsEnd(threads);
}

void ZarThreadsEnd(std::vector<std::thread>& threads) {
  const bool callerIsOne = std::ranges::any_of(
      threads, [](const std::thread& thread) { return thread.get_id() == std::this_thread::get_id(); });
  for (auto& thread : threads) {
    if (callerIsOne) {
      thread.detach();
    } else {
      thread.join();
    }
  }
}

void ZarThreadSetName(const std::string& name) { pthread_setname_np(pthread_self(), name.substr(0, 15).c_str()); }
