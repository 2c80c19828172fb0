#include "base/timer/timerservice.h"

#include <pthread.h>

#include <map>
#include <memory_resource>

#include "base/log/log.h"

namespace ovra5 {

struct TimerService::State {
  std::mutex mutex;
  std::condition_variable changed;               // a task became the first one, or the service stops or has ended
  std::pmr::unsynchronized_pool_resource nodes;  // so that a timer which is set again and again allocates nothing
  std::pmr::map<Ticket, Task> tasks{&nodes};
  std::uint64_t lastNumber = 0;
  bool isStopping = false, hasEnded = false;
};

const std::shared_ptr<TimerService>& TimerService::instance() {
  // Never destroyed, since other threads and static objects may still ask for it while the process ends; the guard ends
  // its thread.
  static const auto& service = *new auto(std::make_shared<TimerService>());
  static const struct Guard {
    ~Guard() { service->end(); }
  } guard;
  return service;
}

TimerService::TimerService() : state_(std::make_shared<State>()), thread_([state = state_] { run(*state); }) {}

TimerService::~TimerService() { end(); }

void TimerService::end() {
  if (!thread_.joinable()) return;
  std::unique_lock lock(state_->mutex);
  state_->isStopping = true;
  state_->changed.notify_all();
  // Two threads can't be waited for: the service's own, when the last timer is dropped by its callback, and one whose
  // callback hangs. The latter must not keep the process from ending.
  const bool mayJoin = thread_.get_id() != std::this_thread::get_id() &&
                       state_->changed.wait_for(lock, std::chrono::seconds(2), [this] { return state_->hasEnded; });
  lock.unlock();
  if (mayJoin)
    thread_.join();
  else
    thread_.detach();
}

Clock::Ticket TimerService::callAt(Time due, Task task) {
  std::lock_guard lock(state_->mutex);
  const Ticket ticket{due, ++state_->lastNumber};
  const auto place = state_->tasks.emplace(ticket, std::move(task)).first;
  if (place == state_->tasks.begin()) state_->changed.notify_one();
  return ticket;
}

bool TimerService::cancel(const Ticket& ticket) {
  Task dropped;  // destroyed after unlocking: what it holds may come back here
  std::lock_guard lock(state_->mutex);
  const auto node = state_->tasks.extract(ticket);
  if (node) dropped.swap(node.mapped());
  return !node.empty();
}

void TimerService::run(State& state) {
  pthread_setname_np(pthread_self(), "kt-timer");
  std::unique_lock lock(state.mutex);
  while (!state.isStopping) {
    const auto next = state.tasks.begin();
    if (next == state.tasks.end()) {
      state.changed.wait(lock);
    } else if (const Time due = next->first.due; std::chrono::steady_clock::now() < due) {
      state.changed.wait_until(lock, due);
    } else {
      Task task = std::move(state.tasks.extract(next).mapped());
      lock.unlock();
      try {
        task();
      } catch (const std::exception& failure) {
        KT_LOG(logLevel::Error, "A timer's callback failed : %s", failure.what());
      } catch (...) {
        KT_LOG(logLevel::Error, "A timer's callback failed");
      }
      task = nullptr;
      lock.lock();
    }
  }
  state.hasEnded = true;
  state.changed.notify_all();
}

}  // namespace ovra5
