#include "base/rxcpp/rx.hpp"

#include <pthread.h>

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <iterator>
#include <system_error>
#include <thread>

#include "base/log/log.h"

namespace rxcpp {

void composite_subscription::end_entries() const {
  std::map<weak_subscription, std::function<void()>> ended;
  {
    const std::lock_guard held(state_->mutex);
    ended.swap(state_->entries);
  }
  for (const auto& [id, end] : ended) end();
}

void composite_subscription::unsubscribe() const {
  const auto keep = state_;  // an entry may release the last copy of this object
  {
    const std::lock_guard held(keep->mutex);
    keep->subscribed.store(false, std::memory_order_release);
  }
  end_entries();
}

void composite_subscription::clear() const { end_entries(); }

weak_subscription composite_subscription::add(std::function<void()> onUnsubscribe) const {
  {
    const std::lock_guard held(state_->mutex);
    if (is_subscribed()) {
      state_->entries.emplace(++state_->last, std::move(onUnsubscribe));
      return state_->last;
    }
  }
  onUnsubscribe();
  return 0;
}

weak_subscription composite_subscription::add(const composite_subscription& child) const {
  if (child.state_ == state_) return 0;
  const auto entry = add([child] { child.unsubscribe(); });
  if (entry != 0) {
    child.add([parent = std::weak_ptr(state_), entry] {
      std::function<void()> removed;
      if (const auto alive = parent.lock()) {
        const std::lock_guard held(alive->mutex);
        if (auto node = alive->entries.extract(entry)) removed = std::move(node.mapped());
      }
    });
  }
  return entry;
}

void composite_subscription::remove(weak_subscription entry) const {
  decltype(state_->entries)::node_type removed;
  const std::lock_guard held(state_->mutex);
  removed = state_->entries.extract(entry);
}

namespace schedulers {

class strand {
 public:
  explicit strand(std::shared_ptr<scheduler_interface> scheduler) : scheduler_(std::move(scheduler)) {}

  static void add(const std::shared_ptr<strand>& self, std::shared_ptr<runnable> task) {
    {
      const std::lock_guard held(self->mutex_);
      if (self->isDropped_) return;
      self->tasks_.push_back(std::move(task));
      if (std::exchange(self->isSubmitted_, true)) return;
    }
    self->scheduler_->submit(self);
  }

  /// For tasks that will never run. They hold their worker, so the queue would keep itself alive.
  void drop() {
    std::deque<std::shared_ptr<runnable>> dropped;
    const std::lock_guard held(mutex_);
    isDropped_ = true;
    dropped.swap(tasks_);
  }

  /// Runs up to `most` tasks; true when there are more.
  bool run(int most) {
    for (;;) {
      std::shared_ptr<runnable> task;
      {
        const std::lock_guard held(mutex_);
        if (tasks_.empty()) {
          isSubmitted_ = false;
          return false;
        }
        if (most-- == 0) return true;
        task = std::move(tasks_.front());
        tasks_.pop_front();
      }
      try {
        task->run();
      } catch (...) {
        detail::log_unhandled(std::current_exception());
      }
    }
  }

 private:
  const std::shared_ptr<scheduler_interface> scheduler_;
  std::mutex mutex_;
  std::deque<std::shared_ptr<runnable>> tasks_;
  bool isSubmitted_ = false;
  bool isDropped_ = false;
};

void worker::schedule(std::shared_ptr<runnable> task) const { strand::add(strand_, std::move(task)); }

void worker::schedule(std::function<void()> task) const {
  struct Call final : runnable {
    explicit Call(std::function<void()> f) : function(std::move(f)) {}
    void run() override { function(); }
    std::function<void()> function;
  };
  schedule(std::make_shared<Call>(std::move(task)));
}

worker scheduler::create_worker() const { return worker(std::make_shared<strand>(inner_)); }

namespace {

/// The threads of the event loop. Their number grows when work waits, since a handler may block on a device or on the
/// application, and stays small.
class Pool {
 public:
  static constexpr std::size_t kMaxThreads = 16;
  static constexpr int kTasksPerTurn = 64;  // then another worker gets its turn
  static constexpr std::chrono::seconds kPatienceAtExit{2};

  /// Lives until the process ends, so that late callers find it; the guard ends the threads before that.
  static Pool& instance() {
    static Pool& pool = *new Pool;
    static const struct Guard {
      ~Guard() { pool.stop(); }
    } guard;
    return pool;
  }

  void submit(std::shared_ptr<strand> ready) {
    std::unique_lock held(mutex_);
    if (isStopped_) {
      held.unlock();
      ready->drop();
      return;
    }
    ready_.push_back(std::move(ready));
    if (ready_.size() <= idle_) {
      wake_.notify_one();
    } else if (threads_.size() < kMaxThreads) {
      grow();
    }
  }

  bool waitUntilIdle(std::chrono::milliseconds atMost) {
    std::unique_lock held(mutex_);
    return quiet_.wait_for(held, atMost, [this] { return ready_.empty() && idle_ == threads_.size(); });
  }

 private:
  struct Thread {
    std::thread thread;
    bool isFinished = false;
  };

  void grow() {
    auto& added = threads_.emplace_back();
    try {
      added.thread = std::thread([this, &added] { work(added); });
    } catch (const std::system_error& error) {
      threads_.pop_back();
      KT_LOG(logLevel::Error, "No further worker thread: %s", error.what());
      if (threads_.empty()) throw;
    }
  }

  void work(Thread& self) {
    pthread_setname_np(pthread_self(), "kt-worker");
    std::unique_lock held(mutex_);
    while (!isStopped_) {
      if (ready_.empty()) {
        ++idle_;
        quiet_.notify_all();
        wake_.wait(held, [this] { return isStopped_ || !ready_.empty(); });
        --idle_;
        continue;
      }
      auto next = std::move(ready_.front());
      ready_.pop_front();
      held.unlock();
      const bool hasMore = next->run(kTasksPerTurn);
      if (!hasMore) next.reset();
      held.lock();
      if (hasMore) ready_.push_back(std::move(next));
    }
    self.isFinished = true;
    quiet_.notify_all();
  }

  void stop() {
    std::unique_lock held(mutex_);
    isStopped_ = true;
    wake_.notify_all();
    // exit() may have been called by one of the threads, and a handler may be stuck in the application.
    const auto isDone = [](const Thread& each) {
      return each.isFinished || each.thread.get_id() == std::this_thread::get_id();
    };
    quiet_.wait_for(held, kPatienceAtExit, [&] { return std::all_of(threads_.begin(), threads_.end(), isDone); });
    for (auto& each : threads_) {
      if (!each.isFinished) {
        each.thread.detach();
        continue;
      }
      held.unlock();
      each.thread.join();
      held.lock();
    }
  }

  std::mutex mutex_;
  std::condition_variable wake_, quiet_;
  std::deque<std::shared_ptr<strand>> ready_;
  std::list<Thread> threads_;
  std::size_t idle_ = 0;
  bool isStopped_ = false;
};

}  // namespace

void event_loop::submit(std::shared_ptr<strand> ready) { Pool::instance().submit(std::move(ready)); }
bool event_loop::wait_until_idle(std::chrono::milliseconds atMost) { return Pool::instance().waitUntilIdle(atMost); }

scheduler make_event_loop() { return scheduler(std::make_shared<event_loop>()); }

struct test_scheduler::Inner final : scheduler_interface {
  void submit(std::shared_ptr<strand> next) override {
    std::unique_lock held(mutex);
    if (isOpen) {
      ready.push_back(std::move(next));
    } else {
      held.unlock();
      next->drop();
    }
  }
  std::mutex mutex;
  std::deque<std::shared_ptr<strand>> ready;
  bool isOpen = true;
};

test_scheduler::test_scheduler() : inner_(std::make_shared<Inner>()) {}
test_scheduler::~test_scheduler() {
  decltype(inner_->ready) dropped;
  {
    const std::lock_guard held(inner_->mutex);
    inner_->isOpen = false;
    dropped.swap(inner_->ready);
  }
  for (const auto& each : dropped) each->drop();
}
test_scheduler::operator scheduler() const { return scheduler(inner_); }

bool test_scheduler::run_one() const {
  std::shared_ptr<strand> next;
  {
    const std::lock_guard held(inner_->mutex);
    if (inner_->ready.empty()) return false;
    next = std::move(inner_->ready.front());
    inner_->ready.pop_front();
  }
  if (next->run(1)) inner_->submit(std::move(next));
  return true;
}

std::size_t test_scheduler::run_until_idle() const {
  std::size_t count = 0;
  while (run_one()) ++count;
  return count;
}

}  // namespace schedulers

observe_on_one_worker observe_on_event_loop() {
  static const observe_on_one_worker& shared = *new observe_on_one_worker(schedulers::make_event_loop());
  return shared;
}

namespace detail {

void serial_gate::run_waiting() {
  std::function<void()> task;
  for (;;) {
    {
      const std::lock_guard held(mutex_);
      if (waiting_.empty()) {
        state_.store(Free, std::memory_order_release);
        return;
      }
      task = std::move(waiting_.front());
      waiting_.pop_front();
    }
    run(task);
    task = nullptr;
  }
}

bool subject_core::has_observers() {
  const auto held = gate.lock();
  return !subscribers->empty();
}

std::shared_ptr<subject_core::member> subject_core::join(std::unique_lock<std::mutex> held,
                                                         std::shared_ptr<any_sink> to, bool catchesUp) {
  if (ended) {
    held.unlock();
    reason ? to->error(reason) : to->completed();
    return nullptr;
  }
  auto joining = std::make_shared<member>(std::move(to), catchesUp);
  auto more = std::make_shared<members>(*subscribers);
  more->push_back(joining);
  const auto before = std::exchange(subscribers, std::move(more));
  held.unlock();
  return joining;
}

void subject_core::leave(const std::shared_ptr<member>& leaving) {
  std::shared_ptr<const members> before;  // the handlers die without the lock
  const auto held = gate.lock();
  auto fewer = std::make_shared<members>();
  fewer->reserve(subscribers->size());
  std::copy_if(subscribers->begin(), subscribers->end(), std::back_inserter(*fewer),
               [&](const auto& each) { return each != leaving; });
  before = std::exchange(subscribers, std::move(fewer));
}

void subject_core::end(std::shared_ptr<subject_core> self, const std::exception_ptr& why) {
  auto held = gate.lock();
  if (ended || !lifetime.is_subscribed()) return;
  ended = true;
  reason = why;
  const auto to = std::exchange(subscribers, std::make_shared<const members>());
  const auto finish = [self = std::move(self), to, why] {
    for (const auto& each : *to) {
      each->gate.pass([each, why] { why ? each->down->error(why) : each->down->completed(); });
    }
    self->lifetime.unsubscribe();
  };
  gate.pass(held, finish, [&] { return finish; });
}

void log_unhandled(const std::exception_ptr& error) noexcept {
  try {
    std::rethrow_exception(error);
  } catch (const std::exception& known) {
    KT_LOG(logLevel::Error, "A handler ended with an exception: %s", known.what());
  } catch (...) {
    KT_LOG(logLevel::Error, "A handler ended with an exception of unknown type");
  }
}

}  // namespace detail
}  // namespace rxcpp
