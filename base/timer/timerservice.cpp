#include "base/timer/timerservice.h"

#include <pthread.h>

#include "base/log/log.h"
#include "base/timer/duetasks.h"

namespace ovra5 {

struct TimerService::State {
  std::mutex mutex;
  std::condition_variable changed;  // a task became the first one, or the service stops or has ended
  DueTasks tasks;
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
  const Ticket ticket = state_->tasks.add(due, std::move(task));
  if (state_->tasks.first() == ticket) state_->changed.notify_one();
  return ticket;
}

bool TimerService::cancel(const Ticket& ticket) {
  Task dropped;  // destroyed after unlocking: what it holds may come back here
  std::lock_guard lock(state_->mutex);
  dropped = state_->tasks.remove(ticket);
  return dropped != nullptr;
}

void TimerService::run(State& state) {
  pthread_setname_np(pthread_self(), "kt-timer");
  std::unique_lock lock(state.mutex);
  while (!state.isStopping) {
    const auto next = state.tasks.first();
    if (!next) {
      state.changed.wait(lock);
    } else if (std::chrono::steady_clock::now() < next->due) {
      state.changed.wait_until(lock, next->due);
    } else {
      Task task = state.tasks.remove(*next);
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
