#include "base/rxcpp/rx.hpp"

#include <condition_variable>
#include <deque>
#include <iterator>
#include <list>
#include <mutex>
#include <system_error>

#include "base/log/log.h"
#include "platform/thread/atexit.h"
#include "platform/thread/thread.h"

namespace rxcpp {
namespace {

void log_unhandled(const std::exception_ptr& error) noexcept {
  try {
    std::rethrow_exception(error);
  } catch (const std::exception& known) {
    KT_LOG(logLevel::Error, "A handler ended with an exception: %s", known.what());
  } catch (...) {
    KT_LOG(logLevel::Error, "A handler ended with an exception of unknown type");
  }
}

}  // namespace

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

  /// Discards the tasks, which will never run. They hold their worker, so the queue would keep itself alive.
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
        log_unhandled(std::current_exception());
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
class Pool : public std::enable_shared_from_this<Pool> {
 public:
  static constexpr std::size_t kMaxThreads = 16;
  static constexpr int kTasksPerTurn = 64;  // then another worker gets its turn

  /// Lives until the process ends, so that late callers find it; the guard ends the threads before that.
  static Pool& instance() {
    static const auto& pool = *new auto(std::make_shared<Pool>());
    static const ZarAtExit guard([] { pool->stop(); });
    return *pool;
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
  void grow() {
    try {
      threads_.emplace_back("kt-worker", shared_from_this(), [](Pool& pool) { pool.work(); });
    } catch (const std::system_error& error) {
      KT_LOG(logLevel::Error, "No further worker thread: %s", error.what());
      if (threads_.empty()) throw;
    }
  }

  void work() {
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
  }

  void stop() {
    std::vector<ZarThread> threads;
    {
      const std::lock_guard held(mutex_);
      isStopped_ = true;
      wake_.notify_all();
      threads.swap(threads_);
    }
    ZarThread::end(threads);
  }

  std::mutex mutex_;
  std::condition_variable wake_, quiet_;
  std::deque<std::shared_ptr<strand>> ready_;
  std::vector<ZarThread> threads_;
  std::size_t idle_ = 0;
  bool isStopped_ = false;
};

}  // namespace

void event_loop::submit(std::shared_ptr<strand> ready) { Pool::instance().submit(std::move(ready)); }
bool event_loop::wait_until_idle(std::chrono::milliseconds atMost) { return Pool::instance().waitUntilIdle(atMost); }

scheduler make_event_loop() {
  Pool::instance();  // so that its threads outlast a static object that is made with this loop
  return scheduler(std::make_shared<event_loop>());
}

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
namespace {

/// Operators let exceptions pass; the source that feeds them turns one into the stream's error.
void feed(sink& to, const void* value) noexcept {
  try {
    to.next(value);
  } catch (...) {
    to.error(std::current_exception());
  }
}

/// Lets one caller through at a time without making another one wait: what arrives while the gate is taken is run by
/// whoever took it.
class serial_gate {
 public:
  explicit serial_gate(bool isTaken = false) : state_(isTaken ? Taken : Free) {}

  std::unique_lock<std::mutex> lock() { return std::unique_lock(mutex_); }

  /// Runs `now` without the lock, or keeps the task that `later` makes. `held` is this gate's lock.
  template <class Now, class Later>
  void pass(std::unique_lock<std::mutex>& held, Now&& now, Later&& later) {
    // The gate is only taken under the lock, but `leave` can free it without, even between these two accesses.
    if (state_.load(std::memory_order_acquire) != Free && state_.exchange(Awaited, std::memory_order_acq_rel) != Free) {
      waiting_.emplace_back(later());
      held.unlock();
      return;
    }
    state_.store(Taken, std::memory_order_relaxed);
    held.unlock();
    run(now);
    leave();
  }
  template <class Task>
  void pass(Task task) {
    auto held = lock();
    pass(held, task, [&] { return std::move(task); });
  }

  /// Frees the gate after running what has arrived meanwhile.
  void leave() {
    int expected = Taken;
    if (!state_.compare_exchange_strong(expected, Free, std::memory_order_acq_rel)) run_waiting();
  }

 private:
  enum : int { Free, Taken, Awaited };

  void run_waiting() {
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

  // An exception must not leave the gate shut.
  template <class Task>
  static void run(Task& task) noexcept {
    try {
      task();
    } catch (...) {
      log_unhandled(std::current_exception());
    }
  }

  std::mutex mutex_;
  std::atomic<int> state_;
  std::list<std::function<void()>> waiting_;
};

/// An operator between two streams: passes on how the stream ends.
struct relay : sink {
  explicit relay(sink_ptr to) : down(std::move(to)) {}
  void error(const std::exception_ptr& reason) override { down->error(reason); }
  void completed() override { down->completed(); }
  const sink_ptr down;
};

struct step_sink final : relay {
  step_sink(sink_ptr to, step function) : relay(std::move(to)), f(std::move(function)) {}
  void next(const void* value) override { f(value, *down); }
  const step f;
};

struct distinct_sink final : relay {
  distinct_sink(sink_ptr to, keeper k, bool (*s)(const void*, const void*)) : relay(std::move(to)), keep(k), same(s) {}
  void next(const void* value) override {
    if (last && same(last.get(), value)) return;
    last = keep(value);
    down->next(value);
  }
  const keeper keep;
  bool (*const same)(const void*, const void*);
  kept last;
};

/// Carries a stream over to a worker. One task per value keeps the order among the streams of one worker.
struct hop final : sink, std::enable_shared_from_this<hop> {
  hop(sink_ptr to, composite_subscription life, schedulers::worker by, keeper k)
      : down(std::move(to)), lifetime(std::move(life)), worker(std::move(by)), keep(k) {}

  void next(const void* value) override {
    struct Delivery final : schedulers::runnable {
      Delivery(std::shared_ptr<hop> h, kept v) : through(std::move(h)), value(std::move(v)) {}
      void run() override {
        if (through->lifetime.is_subscribed()) feed(*through->down, value.get());
      }
      const std::shared_ptr<hop> through;
      const kept value;
    };
    if (lifetime.is_subscribed()) worker.schedule(std::make_shared<Delivery>(shared_from_this(), keep(value)));
  }
  void error(const std::exception_ptr& reason) override {
    worker.schedule([self = shared_from_this(), reason] { self->down->error(reason); });
  }
  void completed() override {
    worker.schedule([self = shared_from_this()] { self->down->completed(); });
  }

  const sink_ptr down;
  const composite_subscription lifetime;
  const schedulers::worker worker;
  const keeper keep;
};

/// Several streams that feed one: each input passes the gate, so that the inner state needs no lock of its own.
struct junction {
  junction(sink_ptr to, std::size_t inputs) : down(std::move(to)), open(inputs) {}
  void close() {
    if (--open == 0) down->completed();
  }
  serial_gate gate;
  const sink_ptr down;
  std::size_t open;
};

template <class Junction>
struct junction_input : sink {
  explicit junction_input(std::shared_ptr<Junction> to) : shared(std::move(to)) {}
  void error(const std::exception_ptr& reason) override {
    shared->gate.pass([to = shared, reason] { to->down->error(reason); });
  }
  void completed() override {
    shared->gate.pass([to = shared] { to->close(); });
  }
  const std::shared_ptr<Junction> shared;
};

struct combination final : junction {
  combination(sink_ptr to, std::size_t inputs, combiner function)
      : junction(std::move(to), inputs), combine(std::move(function)), values(inputs), missing(inputs) {}
  void accept(std::size_t index, const kept& value) {
    if (!std::exchange(values[index], value)) --missing;
    if (missing > 0) return;
    try {
      combine(values.data(), *down);
    } catch (...) {
      down->error(std::current_exception());
    }
  }
  const combiner combine;
  std::vector<kept> values;
  std::size_t missing;
};

struct combined_input final : junction_input<combination> {
  combined_input(std::shared_ptr<combination> to, std::size_t i, keeper k)
      : junction_input(std::move(to)), index(i), keep(k) {}
  void next(const void* value) override {
    shared->gate.pass([to = shared, i = index, own = keep(value)] { to->accept(i, own); });
  }
  const std::size_t index;
  const keeper keep;
};

struct merged_input final : junction_input<junction> {
  merged_input(std::shared_ptr<junction> to, keeper k) : junction_input(std::move(to)), keep(k) {}
  void next(const void* value) override {
    auto held = shared->gate.lock();
    shared->gate.pass(
        held, [&] { feed(*shared->down, value); },
        [&] { return [to = shared, own = keep(value)] { feed(*to->down, own.get()); }; });
  }
  const keeper keep;
};

/// The streams that are to be merged, as they come.
struct merger final : junction_input<junction> {
  using StreamIn = source_ptr (*)(const void* value);
  merger(std::shared_ptr<junction> to, composite_subscription life, StreamIn s, keeper k)
      : junction_input(std::move(to)), lifetime(std::move(life)), streamIn(s), keep(k) {}
  void next(const void* value) override {
    shared->gate.pass([to = shared, life = lifetime, stream = streamIn(value), k = keep] {
      ++to->open;
      stream->attach(std::make_shared<merged_input>(to, k), life);
    });
  }
  const composite_subscription lifetime;
  const StreamIn streamIn;
  const keeper keep;
};

struct handler_sink final : sink {
  handler_sink(composite_subscription life, handlers last) : lifetime(std::move(life)), on(std::move(last)) {}

  void next(const void* value) override {
    if (!lifetime.is_subscribed()) return;
    try {
      on.next(value);
    } catch (...) {
      log_unhandled(std::current_exception());
      fail(std::current_exception());
    }
  }
  void error(const std::exception_ptr& reason) override {
    if (!on.error && lifetime.is_subscribed()) log_unhandled(reason);
    fail(reason);
  }
  void completed() override {
    finish([this] {
      if (on.completed) on.completed();
    });
  }

 private:
  void fail(const std::exception_ptr& reason) {
    finish([&] {
      if (on.error) on.error(reason);
    });
  }
  template <class F>
  void finish(F&& last) {
    if (!lifetime.is_subscribed()) return;
    try {
      last();
    } catch (...) {
      log_unhandled(std::current_exception());
    }
    lifetime.unsubscribe();
  }

  const composite_subscription lifetime;
  const handlers on;
};

/// A stream out of a function (sink, lifetime).
template <class F>
source_ptr make_source(F function) {
  struct source_of final : source {
    explicit source_of(F f) : attachTo(std::move(f)) {}
    void attach(sink_ptr to, const composite_subscription& lifetime) const override {
      attachTo(std::move(to), lifetime);
    }
    const F attachTo;
  };
  return std::make_shared<source_of>(std::move(function));
}

/// A value goes to those who were there when it was emitted.
class subject_hub final : public hub, public std::enable_shared_from_this<subject_hub> {
 public:
  subject_hub(composite_subscription lifetime, keeper keep, kept first)
      : lifetime_(std::move(lifetime)), keep_(keep), replays_(first != nullptr), current_(std::move(first)) {}

  void next(const void* value) override {
    if (!lifetime_.is_subscribed()) return;
    kept replaced;  // dies after the lock: a value's destructor may call back
    if (replays_) replaced = keep_(value);
    auto held = gate_.lock();
    if (ended_) return;
    if (replays_) current_.swap(replaced);
    const auto to = subscribers_;
    gate_.pass(
        held, [&] { deliver(*to, value); },
        [&] {
          return [self = shared_from_this(), to, own = replays_ ? current_ : keep_(value)] {
            self->deliver(*to, own.get());
          };
        });
  }
  void error(const std::exception_ptr& why) override { end(why); }
  void completed() override { end(nullptr); }

  void attach(sink_ptr to, const composite_subscription& life) const override {
    const auto self = std::const_pointer_cast<subject_hub>(shared_from_this());
    auto held = self->gate_.lock();
    const kept replay = current_;
    const auto joining = self->join(std::move(held), to);
    if (!joining) return;
    life.add([state = std::weak_ptr(self), gone = std::weak_ptr(joining)] {
      const auto alive = state.lock();
      const auto leaving = gone.lock();
      if (alive && leaving) alive->leave(leaving);
    });
    if (replays_) {
      feed(*to, replay.get());
      joining->gate.leave();
      joining->joined.store(true, std::memory_order_release);
    }
  }

  bool has_observers() override {
    const auto held = gate_.lock();
    return !subscribers_->empty();
  }
  kept value() override {
    const auto held = gate_.lock();
    return current_;
  }

 private:
  struct member {
    member(sink_ptr to, bool catchesUp) : down(std::move(to)), joined(!catchesUp), gate(catchesUp) {}
    const sink_ptr down;
    // Until a new member has had the replayed value, later ones wait at its gate.
    std::atomic<bool> joined;
    serial_gate gate;
  };
  using members = std::vector<std::shared_ptr<member>>;

  void deliver(const members& to, const void* value) const {
    for (const auto& each : to) {
      if (each->joined.load(std::memory_order_acquire)) {
        feed(*each->down, value);
      } else {
        auto held = each->gate.lock();
        each->gate.pass(
            held, [&] { feed(*each->down, value); },
            [&] { return [each, own = keep_(value)] { feed(*each->down, own.get()); }; });
      }
    }
  }

  /// `held` is the gate's lock. Null when the subject has ended, which the sink is told.
  std::shared_ptr<member> join(std::unique_lock<std::mutex> held, sink_ptr to) {
    if (ended_) {
      held.unlock();
      reason_ ? to->error(reason_) : to->completed();
      return nullptr;
    }
    auto joining = std::make_shared<member>(std::move(to), replays_);
    auto more = std::make_shared<members>(*subscribers_);
    more->push_back(joining);
    const auto before = std::exchange(subscribers_, std::move(more));
    held.unlock();
    return joining;
  }

  void leave(const std::shared_ptr<member>& leaving) {
    std::shared_ptr<const members> before;  // the handlers die without the lock
    const auto held = gate_.lock();
    auto fewer = std::make_shared<members>();
    fewer->reserve(subscribers_->size());
    std::copy_if(subscribers_->begin(), subscribers_->end(), std::back_inserter(*fewer),
                 [&](const auto& each) { return each != leaving; });
    before = std::exchange(subscribers_, std::move(fewer));
  }

  void end(const std::exception_ptr& why) {
    auto held = gate_.lock();
    if (ended_ || !lifetime_.is_subscribed()) return;
    ended_ = true;
    reason_ = why;
    const auto to = std::exchange(subscribers_, std::make_shared<const members>());
    const auto finish = [self = shared_from_this(), to, why] {
      for (const auto& each : *to) {
        each->gate.pass([each, why] { why ? each->down->error(why) : each->down->completed(); });
      }
      self->lifetime_.unsubscribe();
    };
    gate_.pass(held, finish, [&] { return finish; });
  }

  const composite_subscription lifetime_;
  const keeper keep_;
  const bool replays_;
  serial_gate gate_;
  kept current_;
  std::shared_ptr<const members> subscribers_ = std::make_shared<const members>();
  bool ended_ = false;
  std::exception_ptr reason_;
};

}  // namespace

std::shared_ptr<hub> make_hub(composite_subscription lifetime, keeper keep, kept first) {
  return std::make_shared<subject_hub>(std::move(lifetime), keep, std::move(first));
}

void connect(const source& from, composite_subscription lifetime, handlers last) {
  from.attach(std::make_shared<handler_sink>(lifetime, std::move(last)), lifetime);
}

source_ptr through(source_ptr from, step step) {
  return make_source([=](sink_ptr to, const composite_subscription& lifetime) {
    from->attach(std::make_shared<step_sink>(std::move(to), step), lifetime);
  });
}

source_ptr distinct(source_ptr from, keeper keep, bool (*same)(const void*, const void*)) {
  return make_source([=](sink_ptr to, const composite_subscription& lifetime) {
    from->attach(std::make_shared<distinct_sink>(std::move(to), keep, same), lifetime);
  });
}

source_ptr on_worker(source_ptr from, keeper keep, observe_on_one_worker coordination) {
  return make_source([=](sink_ptr to, const composite_subscription& lifetime) {
    from->attach(std::make_shared<hop>(std::move(to), lifetime, coordination.create_worker(), keep), lifetime);
  });
}

source_ptr latest(std::vector<input> inputs, combiner combine) {
  return make_source([=](sink_ptr to, const composite_subscription& lifetime) {
    const auto shared = std::make_shared<combination>(std::move(to), inputs.size(), combine);
    for (std::size_t i = 0; i < inputs.size(); ++i) {
      inputs[i].from->attach(std::make_shared<combined_input>(shared, i, inputs[i].keep), lifetime);
    }
  });
}

source_ptr merged(source_ptr streams, source_ptr (*streamIn)(const void* value), keeper keep) {
  return make_source([=](sink_ptr to, const composite_subscription& lifetime) {
    const auto shared = std::make_shared<junction>(std::move(to), 1);
    streams->attach(std::make_shared<merger>(shared, lifetime, streamIn, keep), lifetime);
  });
}

source_ptr listed(std::vector<kept> values) {
  return make_source([values = std::move(values)](const sink_ptr& to, const composite_subscription& lifetime) {
    for (const auto& value : values) {
      if (!lifetime.is_subscribed()) return;
      feed(*to, value.get());
    }
    to->completed();
  });
}

}  // namespace detail
}  // namespace rxcpp
