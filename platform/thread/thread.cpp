#include "platform/thread/thread.h"

#include <pthread.h>

#include <exception>
#include <future>
#include <thread>

namespace {

void report(const std::string& line) {
  if (const auto write = ZarThread::log.load()) write(line);
}

}  // namespace

struct ZarThread::Running {
  ~Running() { end(kPatience); }

  bool end(std::chrono::nanoseconds atMost) {
    if (!thread.joinable()) return true;
    const bool isOwn = thread.get_id() == std::this_thread::get_id();
    if (!isOwn && ended.wait_for(atMost) == std::future_status::ready) {
      thread.join();
      return true;
    }
    thread.detach();
    if (!isOwn) report("A task of " + name + " has not returned; going on without it");
    return isOwn;
  }

  std::string name;
  std::future<void> ended;
  std::thread thread;
};

ZarThread::ZarThread(const std::string& name, std::function<void()> body) : running_(std::make_shared<Running>()) {
  std::promise<void> ended;
  running_->name = name;
  running_->ended = ended.get_future();
  running_->thread = std::thread([name, body = std::move(body), ended = std::move(ended)]() mutable {
    pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
    try {
      body();
    } catch (const std::exception& failure) {
      report("The thread " + name + " has failed: " + failure.what());
    } catch (...) {
      report("The thread " + name + " has failed");
    }
    body = nullptr;  // releases what it holds before `end` returns
    ended.set_value();
  });
}

bool ZarThread::end(std::chrono::nanoseconds atMost) {
  const auto running = std::exchange(running_, nullptr);
  return !running || running->end(atMost);
}

bool ZarThread::end(std::vector<ZarThread>& threads, std::chrono::nanoseconds atMost) {
  const auto limit = std::chrono::steady_clock::now() + atMost;
  bool haveEnded = true;
  for (ZarThread& thread : threads) haveEnded &= thread.end(limit - std::chrono::steady_clock::now());
  return haveEnded;
}

void ZarThread::detach() {
  if (const auto running = std::exchange(running_, nullptr)) running->thread.detach();
}
