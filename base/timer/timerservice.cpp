#include "base/timer/timerservice.h"

#include <sys/timerfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <system_error>

#include "base/log/log.h"
#include "base/timer/duetasks.h"
#include "platform/thread/atexit.h"

using namespace std::chrono_literals;

namespace ovra5 {
namespace {

/// The thread sleeps on this and not on a condition variable, because it can be set to another time without waking
/// the thread, and a client sets timers hundreds of times a second.
class Alarm {
 public:
  Alarm() : descriptor_(timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC)) {
    if (descriptor_ < 0) throw std::system_error(errno, std::generic_category(), "timerfd_create");
  }
  Alarm(const Alarm&) = delete;
  Alarm& operator=(const Alarm&) = delete;
  ~Alarm() { close(descriptor_); }

  void set(Clock::Time time) {
    const auto since = std::max<std::chrono::nanoseconds>(time.time_since_epoch(), 1ns);  // 0 would switch it off
    const itimerspec setting{.it_interval = {}, .it_value = {since / 1s, (since % 1s).count()}};
    timerfd_settime(descriptor_, TFD_TIMER_ABSTIME, &setting, nullptr);
  }

  /// May return too early.
  void sleep() {
    std::uint64_t expiries;
    [[maybe_unused]] const auto size = read(descriptor_, &expiries, sizeof expiries);
  }

 private:
  const int descriptor_;
};

}  // namespace

struct TimerService::State {
  std::mutex mutex;
  DueTasks tasks;
  Alarm alarm;
  bool isAsleep = false, isStopping = false;
};

const std::shared_ptr<TimerService>& TimerService::instance() {
  // Never destroyed, since other threads and static objects may still ask for it while the process ends; the guard ends
  // its thread.
  static const auto& service = *new auto(std::make_shared<TimerService>());
  static const ZarAtExit guard([] { service->end(); });
  return service;
}

TimerService::TimerService() : state_(std::make_shared<State>()), thread_("kt-timer", state_, run) {}

TimerService::~TimerService() { end(); }

void TimerService::end() {
  {
    const std::lock_guard lock(state_->mutex);
    state_->isStopping = true;
    state_->alarm.set({});
  }
  thread_.end();
}

Clock::TaskId TimerService::callAt(Time due, Task task) {
  std::lock_guard lock(state_->mutex);
  const TaskId id = state_->tasks.add(due, std::move(task));
  if (state_->isAsleep && state_->tasks.first() == id) state_->alarm.set(due);
  return id;
}

bool TimerService::cancel(const TaskId& id) {
  Task dropped;  // destroyed after unlocking, since what it holds may call this service
  std::lock_guard lock(state_->mutex);
  dropped = state_->tasks.remove(id);
  return dropped != nullptr;
}

void TimerService::run(State& state) {
  std::unique_lock lock(state.mutex);
  while (!state.isStopping) {
    const auto next = state.tasks.first();
    if (!next || std::chrono::steady_clock::now() < next->due) {
      state.alarm.set(next ? next->due : Time::max());
      state.isAsleep = true;
      lock.unlock();
      state.alarm.sleep();
      lock.lock();
      state.isAsleep = false;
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
}

}  // namespace ovra5
