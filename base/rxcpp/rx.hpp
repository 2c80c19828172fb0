// Observable streams of values: the part of RxCpp that this house uses, under the same names and with the same meaning.
//
//   rxcpp::subjects::behavior<int> volume(50);
//   rxcpp::composite_subscription lifetime;
//   volume.get_observable()
//       .map([](int percent) { return percent == 0; })
//       .distinct_until_changed()
//       .observe_on(rxcpp::observe_on_event_loop())
//       .subscribe(lifetime, [](bool isMuted) { … });
//   volume.on_next(0);
//   lifetime.unsubscribe();
//
// What holds everywhere:
// - No lock is held while a handler runs. Every subscriber of a stream sees its values one after another and in one
//   order, however many threads emit. A value emitted while another one is being delivered (by a second thread, or by
//   a handler itself) is delivered after it, by the thread that is delivering already.
// - Unsubscribing drops what is still queued. It is no barrier: a handler that runs at that moment runs to its end.
// - An exception that leaves a handler is logged and ends that subscription, no other one.
// - A handler of a stream of tuples may take the tuple, or its elements as separate arguments.
#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

namespace rxcpp {

/// Names one entry of a composite_subscription, to take it out again.
using weak_subscription = std::uint64_t;

/// The lifetime of one subscription or of a group of them. Copies share their state.
class composite_subscription {
 public:
  composite_subscription() : state_(std::make_shared<State>()) {}

  bool is_subscribed() const noexcept { return state_->subscribed.load(std::memory_order_acquire); }
  /// Ends everything that was added, once. What is added afterwards is ended at once.
  void unsubscribe() const;
  /// Ends everything that was added so far and stays usable.
  void clear() const;

  weak_subscription add(std::function<void()> onUnsubscribe) const;
  /// `child` ends with this one; a child that ends by itself leaves the group.
  weak_subscription add(const composite_subscription& child) const;
  /// Takes an entry out without ending it.
  void remove(weak_subscription entry) const;

  friend bool operator==(const composite_subscription&, const composite_subscription&) = default;

 private:
  struct State {
    std::atomic<bool> subscribed{true};
    std::mutex mutex;
    weak_subscription last = 0;
    std::map<weak_subscription, std::function<void()>> entries;
  };
  void end_entries() const;
  std::shared_ptr<State> state_;
};

namespace schedulers {

/// One piece of work of a worker.
struct runnable {
  virtual ~runnable() = default;
  virtual void run() = 0;
};

class strand;

/// A queue whose tasks run one after another, first in, first out. Copies share the queue.
class worker {
 public:
  explicit worker(std::shared_ptr<strand> tasks) : strand_(std::move(tasks)) {}
  void schedule(std::shared_ptr<runnable> task) const;
  void schedule(std::function<void()> task) const;

 private:
  std::shared_ptr<strand> strand_;
};

/// Where the tasks of workers run.
struct scheduler_interface {
  virtual ~scheduler_interface() = default;
  /// `ready` has tasks; it is handed over once until it has run dry.
  virtual void submit(std::shared_ptr<strand> ready) = 0;
};

class scheduler {
 public:
  explicit scheduler(std::shared_ptr<scheduler_interface> inner) : inner_(std::move(inner)) {}
  worker create_worker() const;

 private:
  std::shared_ptr<scheduler_interface> inner_;
};

/// The threads that the whole process shares; workers cost no thread of their own.
class event_loop final : public scheduler_interface {
 public:
  void submit(std::shared_ptr<strand> ready) override;
  /// Waits until no worker has anything left to do; false when that took too long. For tests.
  static bool wait_until_idle(std::chrono::milliseconds atMost = std::chrono::seconds(10));
};

scheduler make_event_loop();

/// Runs nothing by itself: a test steps the tasks of all its workers by hand, on its own thread.
class test_scheduler {
 public:
  test_scheduler();
  test_scheduler(const test_scheduler&) = delete;
  test_scheduler& operator=(const test_scheduler&) = delete;
  ~test_scheduler();           ///< what has not run by then never does
  operator scheduler() const;  // NOLINT: a test passes it wherever a scheduler is wanted
  /// Runs the next task; false when there is none.
  bool run_one() const;
  /// Runs tasks until none is left, also those that the tasks add; returns how many ran.
  std::size_t run_until_idle() const;

 private:
  struct Inner;
  std::shared_ptr<Inner> inner_;
};

}  // namespace schedulers

/// Moves handlers onto workers: every operator that is given this coordination takes a worker of its own from it.
class observe_on_one_worker {
 public:
  explicit observe_on_one_worker(schedulers::scheduler scheduler) : scheduler_(std::move(scheduler)) {}

  schedulers::worker create_worker() const { return pinned_ ? *pinned_ : scheduler_.create_worker(); }
  /// The same scheduler, but always the same worker: operators that share it handle their values in the order in which
  /// these happened, also across streams.
  observe_on_one_worker pinned() const {
    observe_on_one_worker result(*this);
    result.pinned_ = create_worker();
    return result;
  }

 private:
  schedulers::scheduler scheduler_;
  std::optional<schedulers::worker> pinned_;
};

/// The coordination over the process-wide event loop.
observe_on_one_worker observe_on_event_loop();

template <class T = void>
class observable;

namespace detail {

void log_unhandled(const std::exception_ptr& error) noexcept;

/// Where a stream goes. Whoever feeds it calls it from one thread at a time.
struct any_sink {
  virtual ~any_sink() = default;
  virtual void error(const std::exception_ptr& reason) = 0;
  virtual void completed() = 0;
};
template <class T>
struct sink : any_sink {
  virtual void next(const T& value) = 0;
};
template <class T>
using sink_ptr = std::shared_ptr<sink<T>>;

/// Where a stream comes from.
template <class T>
struct source {
  virtual ~source() = default;
  /// Feeds the sink, one call at a time, until the lifetime ends.
  virtual void attach(sink_ptr<T> to, const composite_subscription& lifetime) const = 0;
};

/// Operators let exceptions pass; the source that feeds them turns one into the stream's error.
template <class T, class Make>
void feed(sink<T>& to, Make&& make) noexcept {
  try {
    to.next(make());
  } catch (...) {
    to.error(std::current_exception());
  }
}

/// Calls `f` with the value, or with its elements if it is a tuple that `f` doesn't take whole.
template <class F, class T>
decltype(auto) invoke(F& f, const T& value) {
  if constexpr (std::is_invocable_v<F&, const T&>) {
    return f(value);
  } else {
    return std::apply(f, value);
  }
}
template <class F, class T>
using result_of = std::decay_t<decltype(detail::invoke(std::declval<F&>(), std::declval<const T&>()))>;

/// Lets one caller through at a time without making another one wait: what arrives while the gate is taken is run by
/// whoever took it.
class serial_gate {
 public:
  explicit serial_gate(bool isTaken = false) : state_(isTaken ? Taken : Free) {}

  std::unique_lock<std::mutex> lock() { return std::unique_lock(mutex_); }

  /// Runs `now` without the lock, or keeps the task that `later` makes. `held` is this gate's lock.
  template <class Now, class Later>
  void pass(std::unique_lock<std::mutex>& held, Now&& now, Later&& later) {
    // Whoever holds the lock is the only one who takes the gate, but it may become free meanwhile.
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

  void run_waiting();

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
template <class In, class Out>
struct relay : sink<In> {
  explicit relay(sink_ptr<Out> to) : down(std::move(to)) {}
  void error(const std::exception_ptr& reason) override { down->error(reason); }
  void completed() override { down->completed(); }
  const sink_ptr<Out> down;
};

template <class In, class Out, class F>
struct map_sink final : relay<In, Out> {
  map_sink(sink_ptr<Out> to, F function) : relay<In, Out>(std::move(to)), f(std::move(function)) {}
  void next(const In& value) override { this->down->next(detail::invoke(f, value)); }
  F f;
};

template <class T>
struct distinct_sink final : relay<T, T> {
  using relay<T, T>::relay;
  void next(const T& value) override {
    if (last && *last == value) return;
    last = value;
    this->down->next(value);
  }
  std::optional<T> last;
};

template <class T>
struct pairwise_sink final : relay<T, std::tuple<T, T>> {
  using relay<T, std::tuple<T, T>>::relay;
  void next(const T& value) override {
    auto previous = std::exchange(last, value);
    if (previous) this->down->next(std::tuple<T, T>(std::move(*previous), value));
  }
  std::optional<T> last;
};

/// Carries a stream over to a worker. One task per value keeps the order among the streams of one worker.
template <class T>
struct hop final : sink<T>, std::enable_shared_from_this<hop<T>> {
  hop(sink_ptr<T> to, composite_subscription life, schedulers::worker by)
      : down(std::move(to)), lifetime(std::move(life)), worker(std::move(by)) {}

  void next(const T& value) override {
    struct Delivery final : schedulers::runnable {
      Delivery(std::shared_ptr<hop> h, const T& v) : through(std::move(h)), value(v) {}
      void run() override {
        if (through->lifetime.is_subscribed()) feed(*through->down, [this]() -> const T& { return value; });
      }
      const std::shared_ptr<hop> through;
      const T value;
    };
    if (lifetime.is_subscribed()) worker.schedule(std::make_shared<Delivery>(this->shared_from_this(), value));
  }
  void error(const std::exception_ptr& reason) override {
    worker.schedule([self = this->shared_from_this(), reason] { self->down->error(reason); });
  }
  void completed() override {
    worker.schedule([self = this->shared_from_this()] { self->down->completed(); });
  }

  const sink_ptr<T> down;
  const composite_subscription lifetime;
  const schedulers::worker worker;
};

/// Several streams that feed one: each input passes the gate, so that the inner state needs no lock of its own.
template <class Out>
struct junction : std::enable_shared_from_this<junction<Out>> {
  junction(sink_ptr<Out> to, std::size_t inputs) : down(std::move(to)), open(inputs) {}
  void close() {
    if (--open == 0) down->completed();
  }
  serial_gate gate;
  const sink_ptr<Out> down;
  std::size_t open;
};

template <class In, class Junction, class Accept>
struct junction_input final : sink<In> {
  junction_input(std::shared_ptr<Junction> to, Accept function) : shared(std::move(to)), accept(std::move(function)) {}
  void next(const In& value) override {
    auto held = shared->gate.lock();
    shared->gate.pass(
        held, [&] { accept(*shared, value); }, [&] { return [to = shared, f = accept, value] { f(*to, value); }; });
  }
  void error(const std::exception_ptr& reason) override {
    shared->gate.pass([to = shared, reason] { to->down->error(reason); });
  }
  void completed() override {
    shared->gate.pass([to = shared] { to->close(); });
  }
  const std::shared_ptr<Junction> shared;
  const Accept accept;
};
template <class In, class Junction, class Accept>
sink_ptr<In> input_of(std::shared_ptr<Junction> to, Accept accept) {
  return std::make_shared<junction_input<In, Junction, Accept>>(std::move(to), std::move(accept));
}

template <class Out, class F, class... Ts>
struct latest final : junction<Out> {
  latest(sink_ptr<Out> to, F function) : junction<Out>(std::move(to), sizeof...(Ts)), combine(std::move(function)) {}
  template <std::size_t I, class T>
  void accept(const T& value) {
    std::get<I>(values) = value;
    if (!std::apply([](const auto&... each) { return (each.has_value() && ...); }, values)) return;
    feed(*this->down, [this] { return std::apply([this](const auto&... each) { return combine(*each...); }, values); });
  }
  F combine;
  std::tuple<std::optional<Ts>...> values;
};

struct make_tuple_of {
  template <class... Ts>
  std::tuple<Ts...> operator()(const Ts&... values) const {
    return std::tuple<Ts...>(values...);
  }
};

struct ignore {
  template <class... Ts>
  void operator()(const Ts&...) const {}
};

/// The end of a chain: the caller's handlers.
template <class T, class Next, class Error, class Completed>
struct handler_sink final : sink<T> {
  handler_sink(composite_subscription life, Next n, Error e, Completed c)
      : lifetime(std::move(life)), on_next(std::move(n)), on_error(std::move(e)), on_completed(std::move(c)) {}

  void next(const T& value) override {
    if (!lifetime.is_subscribed()) return;
    try {
      detail::invoke(on_next, value);
    } catch (...) {
      log_unhandled(std::current_exception());
      finish([&, reason = std::current_exception()] { on_error(reason); });
    }
  }
  void error(const std::exception_ptr& reason) override {
    if constexpr (std::is_same_v<Error, ignore>) {
      if (lifetime.is_subscribed()) log_unhandled(reason);
    }
    finish([&] { on_error(reason); });
  }
  void completed() override { finish(on_completed); }

 private:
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
  Next on_next;
  Error on_error;
  Completed on_completed;
};

template <class T, class F>
struct source_of final : source<T> {
  explicit source_of(F function) : f(std::move(function)) {}
  void attach(sink_ptr<T> to, const composite_subscription& lifetime) const override { f(std::move(to), lifetime); }
  const F f;
};
/// A stream out of a function (sink, lifetime).
template <class T, class F>
observable<T> make_observable(F f) {
  return observable<T>(std::make_shared<source_of<T, F>>(std::move(f)));
}

template <class T>
struct element_of {};
template <class T>
struct element_of<observable<T>> {
  using type = T;
};

}  // namespace detail

/// The end of a stream at which values go in.
template <class T>
class subscriber {
 public:
  subscriber(detail::sink_ptr<T> to, composite_subscription lifetime)
      : to_(std::move(to)), lifetime_(std::move(lifetime)) {}
  void on_next(const T& value) const {
    const auto keep = to_;  // a handler may release this object
    keep->next(value);
  }
  void on_error(const std::exception_ptr& reason) const { to_->error(reason); }
  void on_completed() const { to_->completed(); }
  bool is_subscribed() const noexcept { return lifetime_.is_subscribed(); }
  void unsubscribe() const { lifetime_.unsubscribe(); }
  const composite_subscription& get_subscription() const { return lifetime_; }

 private:
  detail::sink_ptr<T> to_;
  composite_subscription lifetime_;
};

/// A stream of values that somebody may subscribe to. Copies are cheap and mean the same stream.
template <class T>
class observable {
 public:
  using value_type = T;

  explicit observable(std::shared_ptr<const detail::source<T>> source) : source_(std::move(source)) {}
  void attach(detail::sink_ptr<T> to, const composite_subscription& lifetime) const {
    source_->attach(std::move(to), lifetime);
  }

  /// subscribe([lifetime,] on_next [, on_error] [, on_completed]) or subscribe(subscriber). The result ends this
  /// subscription alone; a lifetime that is passed in ends it too.
  template <class... Handlers>
  composite_subscription subscribe(Handlers... handlers) const {
    return connect(composite_subscription(), std::move(handlers)...);
  }
  template <class... Handlers>
  composite_subscription subscribe(const composite_subscription& group, Handlers... handlers) const {
    composite_subscription lifetime;
    group.add(lifetime);
    return connect(std::move(lifetime), std::move(handlers)...);
  }

  template <class F>
  auto map(F f) const {
    using Out = detail::result_of<F, T>;
    return through<Out, detail::map_sink<T, Out, F>>(std::move(f));
  }
  observable distinct_until_changed() const { return through<T, detail::distinct_sink<T>>(); }
  /// (previous, current) for every value but the first.
  observable<std::tuple<T, T>> pairwise() const { return through<std::tuple<T, T>, detail::pairwise_sink<T>>(); }

  observable observe_on(const observe_on_one_worker& coordination) const {
    return detail::make_observable<T>([source = *this, coordination](detail::sink_ptr<T> to,
                                                                     const composite_subscription& lifetime) {
      source.attach(std::make_shared<detail::hop<T>>(std::move(to), lifetime, coordination.create_worker()), lifetime);
    });
  }

  /// The latest value of every input, each time one of them has a new one and all have had one. With a coordination the
  /// inputs are handled on one worker, without one on the thread that emits.
  /// combine_latest([coordination,] [function,] others…); without a function the result is a tuple.
  template <class First, class... Rest>
  auto combine_latest(First first, Rest... rest) const {
    if constexpr (std::is_same_v<First, observe_on_one_worker>) {
      return with_workers(first.pinned(), std::move(rest)...);
    } else if constexpr (requires { typename detail::element_of<First>::type; }) {
      return combine(detail::make_tuple_of(), std::move(first), std::move(rest)...);
    } else {
      return combine(std::move(first), std::move(rest)...);
    }
  }

  /// merge(): of a stream of streams, their values as they come. merge(others…): the same of these streams.
  template <class... Others>
  auto merge(const Others&... others) const;

 private:
  template <class Next, class Error, class Completed>
  composite_subscription connect(composite_subscription lifetime, Next next, Error error, Completed completed) const {
    using Sink = detail::handler_sink<T, Next, Error, Completed>;
    attach(std::make_shared<Sink>(lifetime, std::move(next), std::move(error), std::move(completed)), lifetime);
    return lifetime;
  }
  template <class Next, class Last>
  composite_subscription connect(composite_subscription lifetime, Next next, Last last) const {
    if constexpr (std::is_invocable_v<Last&, std::exception_ptr>) {
      return connect(std::move(lifetime), std::move(next), std::move(last), detail::ignore());
    } else {
      return connect(std::move(lifetime), std::move(next), detail::ignore(), std::move(last));
    }
  }
  template <class Next = detail::ignore>
  composite_subscription connect(composite_subscription lifetime, Next next = {}) const {
    return connect(std::move(lifetime), std::move(next), detail::ignore(), detail::ignore());
  }
  composite_subscription connect(composite_subscription lifetime, subscriber<T> to) const {
    to.get_subscription().add(lifetime);
    return connect(
        std::move(lifetime), [to](const T& value) { to.on_next(value); },
        [to](const std::exception_ptr& reason) { to.on_error(reason); }, [to] { to.on_completed(); });
  }

  template <class Out, class Sink, class... Args>
  observable<Out> through(Args... args) const {
    return detail::make_observable<Out>(
        [source = *this, args...](detail::sink_ptr<Out> to, const composite_subscription& lifetime) {
          source.attach(std::make_shared<Sink>(std::move(to), args...), lifetime);
        });
  }

  template <class First, class... Rest>
  auto with_workers(const observe_on_one_worker& one, First first, Rest... rest) const {
    const auto on = [&](auto& each) {
      if constexpr (requires { each.observe_on(one); }) {
        return each.observe_on(one);
      } else {
        return std::move(each);
      }
    };
    return observe_on(one).combine_latest(on(first), on(rest)...);
  }

  template <class F, class... Us>
  auto combine(F function, observable<Us>... others) const {
    static_assert(sizeof...(Us) >= 1 && sizeof...(Us) <= 8, "two to nine inputs");
    using Out = std::decay_t<std::invoke_result_t<F&, const T&, const Us&...>>;
    return detail::make_observable<Out>([inputs = std::tuple(*this, std::move(others)...), function](
                                            detail::sink_ptr<Out> to, const composite_subscription& lifetime) {
      auto shared = std::make_shared<detail::latest<Out, F, T, Us...>>(std::move(to), function);
      [&]<std::size_t... I>(std::index_sequence<I...>) {
        (std::get<I>(inputs).attach(detail::input_of<typename std::tuple_element_t<I, decltype(inputs)>::value_type>(
                                        shared, [](auto& all, const auto& value) { all.template accept<I>(value); }),
                                    lifetime),
         ...);
      }
      (std::index_sequence_for<T, Us...>());
    });
  }

  std::shared_ptr<const detail::source<T>> source_;
};

namespace detail {

/// The subscribers of a subject. A value goes to those who were there when it was emitted.
class subject_core {
 public:
  struct member {
    member(std::shared_ptr<any_sink> to, bool catchesUp) : down(std::move(to)), joined(!catchesUp), gate(catchesUp) {}
    const std::shared_ptr<any_sink> down;
    // Until a new member has had the replayed value, later ones wait at its gate.
    std::atomic<bool> joined;
    serial_gate gate;
  };
  using members = std::vector<std::shared_ptr<member>>;

  explicit subject_core(composite_subscription life) : lifetime(std::move(life)) {}
  bool has_observers();

  const composite_subscription lifetime;

 protected:
  /// `held` is the gate's lock. Null when the subject has ended, which the sink is told.
  std::shared_ptr<member> join(std::unique_lock<std::mutex> held, std::shared_ptr<any_sink> to, bool catchesUp);
  void leave(const std::shared_ptr<member>& leaving);
  void end(std::shared_ptr<subject_core> self, const std::exception_ptr& why);

  serial_gate gate;
  std::shared_ptr<const members> subscribers = std::make_shared<const members>();
  bool ended = false;
  std::exception_ptr reason;
};

template <class T, bool Replays>
struct subject_state final : sink<T>, source<T>, subject_core, std::enable_shared_from_this<subject_state<T, Replays>> {
  subject_state(composite_subscription life, std::optional<T> first)
      : subject_core(std::move(life)), current(std::move(first)) {}

  void next(const T& value) override {
    if (!lifetime.is_subscribed()) return;
    std::optional<T> replaced;  // dies after the lock: a value's destructor may call back
    if constexpr (Replays) replaced = value;
    auto held = gate.lock();
    if (ended) return;
    if constexpr (Replays) current.swap(replaced);
    const auto to = subscribers;
    gate.pass(
        held, [&] { deliver(*to, value); },
        [&] { return [self = this->shared_from_this(), to, value] { deliver(*to, value); }; });
  }
  void error(const std::exception_ptr& why) override { end(this->shared_from_this(), why); }
  void completed() override { end(this->shared_from_this(), nullptr); }

  void attach(sink_ptr<T> to, const composite_subscription& life) const override {
    const auto self = std::const_pointer_cast<subject_state>(this->shared_from_this());
    std::optional<T> replay;
    auto held = self->gate.lock();
    if constexpr (Replays) replay = current;
    const auto joining = self->join(std::move(held), to, Replays);
    if (!joining) return;
    life.add([state = std::weak_ptr(self), gone = std::weak_ptr(joining)] {
      const auto alive = state.lock();
      const auto leaving = gone.lock();
      if (alive && leaving) alive->leave(leaving);
    });
    if constexpr (Replays) {
      feed(*to, [&]() -> const T& { return *replay; });
      joining->gate.leave();
      joining->joined.store(true, std::memory_order_release);
    }
  }

  T value() {
    const auto held = gate.lock();
    return *current;
  }

 private:
  static void deliver(const members& to, const T& value) noexcept {
    for (const auto& each : to) {
      const auto pass = [](member& to, const T& what) {
        feed(static_cast<sink<T>&>(*to.down), [&]() -> const T& { return what; });
      };
      if (each->joined.load(std::memory_order_acquire)) {
        pass(*each, value);
      } else {
        auto held = each->gate.lock();
        each->gate.pass(
            held, [&] { pass(*each, value); }, [&] { return [pass, each, value] { pass(*each, value); }; });
      }
    }
  }

  std::optional<T> current;
};

}  // namespace detail

namespace subjects {

/// Hands values on to whoever is subscribed at that moment. Copies share their state.
template <class T, bool Replays = false>
class subject {
 public:
  explicit subject(composite_subscription lifetime = {}) requires(!Replays)
      : state_(std::make_shared<State>(std::move(lifetime), std::nullopt)) {}

  void on_next(const T& value) const {
    const auto keep = state_;  // a handler may release this object
    keep->next(value);
  }
  void on_error(const std::exception_ptr& reason) const { state_->error(reason); }
  void on_completed() const { state_->completed(); }
  bool has_observers() const { return state_->has_observers(); }
  const composite_subscription& get_subscription() const { return state_->lifetime; }
  subscriber<T> get_subscriber() const { return subscriber<T>(state_, state_->lifetime); }
  observable<T> get_observable() const { return observable<T>(state_); }

 protected:
  using State = detail::subject_state<T, Replays>;
  explicit subject(std::shared_ptr<State> state) : state_(std::move(state)) {}
  std::shared_ptr<State> state_;
};

/// Keeps the latest value and begins with it for every new subscriber.
template <class T>
class behavior : public subject<T, true> {
  using Base = subject<T, true>;

 public:
  explicit behavior(T first, composite_subscription lifetime = {})
      : Base(std::make_shared<typename Base::State>(std::move(lifetime), std::move(first))) {}
  T get_value() const { return this->state_->value(); }
};

}  // namespace subjects

namespace sources {

/// The given values, then the end.
template <class T, class... Ts>
observable<T> from(T first, Ts... rest) {
  return detail::make_observable<T>([values = std::vector<T>{std::move(first), std::move(rest)...}](
                                        const detail::sink_ptr<T>& to, const composite_subscription& lifetime) {
    for (const auto& value : values) {
      if (!lifetime.is_subscribed()) return;
      detail::feed(*to, [&]() -> const T& { return value; });
    }
    to->completed();
  });
}

}  // namespace sources

template <class T>
template <class... Others>
auto observable<T>::merge(const Others&... others) const {
  if constexpr (sizeof...(Others) > 0) {
    return sources::from(*this, others...).merge();
  } else {
    using Out = typename detail::element_of<T>::type;
    return detail::make_observable<Out>(
        [source = *this](detail::sink_ptr<Out> to, const composite_subscription& lifetime) {
          const auto pass = [](auto& all, const Out& value) {
            detail::feed(*all.down, [&]() -> const Out& { return value; });
          };
          const auto open = [pass, lifetime](auto& all, const T& inner) {
            ++all.open;
            inner.attach(detail::input_of<Out>(all.shared_from_this(), pass), lifetime);
          };
          source.attach(detail::input_of<T>(std::make_shared<detail::junction<Out>>(std::move(to), 1), open), lifetime);
        });
  }
}

/// observable<>::from(a, b).merge()
template <>
class observable<void> {
 public:
  template <class... Ts>
  static auto from(Ts... values) {
    return sources::from(std::move(values)...);
  }
};

}  // namespace rxcpp
