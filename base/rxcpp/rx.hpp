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
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <functional>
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

/// Between its ends a stream carries pointers to void: whatever moves values is compiled once, in rx.cpp, and not again
/// for every type in every file. Only the handlers and functions that a caller passes in know the type.
namespace detail {

/// A value that outlives the call which brought it.
using kept = std::shared_ptr<const void>;
using keeper = kept (*)(const void* value);

template <class T>
const T& as(const void* value) {
  return *static_cast<const T*>(value);
}
template <class T>
kept keep(const void* value) {
  return std::make_shared<const T>(as<T>(value));
}
template <class T>
bool same(const void* one, const void* other) {
  return as<T>(one) == as<T>(other);
}

/// Where a stream goes. Whoever feeds it calls it from one thread at a time.
struct sink {
  virtual ~sink() = default;
  virtual void next(const void* value) = 0;
  virtual void error(const std::exception_ptr& reason) = 0;
  virtual void completed() = 0;
};
using sink_ptr = std::shared_ptr<sink>;

/// Where a stream comes from.
struct source {
  virtual ~source() = default;
  /// Feeds the sink, one call at a time, until the lifetime ends.
  virtual void attach(sink_ptr to, const composite_subscription& lifetime) const = 0;
};
using source_ptr = std::shared_ptr<const source>;

/// What stands behind a subject: it hands on what it is fed.
struct hub : sink, source {
  virtual bool has_observers() = 0;
  virtual kept value() = 0;  ///< the latest, if it began with one
};
/// With a first value it begins with the latest one for every new subscriber.
std::shared_ptr<hub> make_hub(composite_subscription lifetime, keeper keep, kept first);

/// The caller's end of a chain. An error that has no handler is logged.
struct handlers {
  std::function<void(const void* value)> next;
  std::function<void(const std::exception_ptr&)> error;
  std::function<void()> completed;
};
void connect(const source& from, composite_subscription lifetime, handlers last);

/// Handles one value, and passes on none, one or several. Every subscriber gets a copy, which may have a state.
using step = std::function<void(const void* value, sink& to)>;
using combiner = std::function<void(const kept* values, sink& to)>;
struct input {
  source_ptr from;
  keeper keep;
};
source_ptr through(source_ptr from, step step);
source_ptr distinct(source_ptr from, keeper keep, bool (*same)(const void*, const void*));
source_ptr on_worker(source_ptr from, keeper keep, observe_on_one_worker coordination);
source_ptr latest(std::vector<input> inputs, combiner combine);
source_ptr merged(source_ptr streams, source_ptr (*streamIn)(const void* value), keeper keep);
source_ptr listed(std::vector<kept> values);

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

struct make_tuple_of {
  template <class... Ts>
  std::tuple<Ts...> operator()(const Ts&... values) const {
    return std::tuple<Ts...>(values...);
  }
};

template <class Out, class... Ts, class F, std::size_t... I>
combiner combine_by(F function, std::index_sequence<I...>) {
  return [function = std::move(function)](const kept* values, sink& to) mutable {
    const Out& result = function(as<Ts>(values[I].get())...);
    to.next(&result);
  };
}

template <class T>
struct element_of {};
template <class T>
struct element_of<observable<T>> {
  using type = T;
};

}  // namespace detail

/// A stream of values that somebody may subscribe to. Copies are cheap and mean the same stream.
template <class T>
class observable {
 public:
  using value_type = T;

  explicit observable(detail::source_ptr source) : source_(std::move(source)) {}
  const detail::source_ptr& source() const { return source_; }

  /// subscribe([lifetime,] on_next [, on_error] [, on_completed]). The result ends this subscription alone; a lifetime
  /// that is passed in ends it too.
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
    return observable<Out>(detail::through(source_, [f = std::move(f)](const void* value, detail::sink& to) mutable {
      const Out& result = detail::invoke(f, detail::as<T>(value));
      to.next(&result);
    }));
  }
  observable distinct_until_changed() const {
    return observable(detail::distinct(source_, detail::keep<T>, detail::same<T>));
  }
  /// (previous, current) for every value but the first.
  observable<std::tuple<T, T>> pairwise() const {
    return observable<std::tuple<T, T>>(
        detail::through(source_, [last = std::optional<T>()](const void* value, detail::sink& to) mutable {
          const T& current = detail::as<T>(value);
          auto previous = std::exchange(last, current);
          if (!previous) return;
          const std::tuple<T, T> both(std::move(*previous), current);
          to.next(&both);
        }));
  }

  observable observe_on(const observe_on_one_worker& coordination) const {
    return observable(detail::on_worker(source_, detail::keep<T>, coordination));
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
  template <class Next, class... Last>
  composite_subscription connect(composite_subscription lifetime, Next next, Last... last) const {
    detail::handlers handlers;
    handlers.next = [next = std::move(next)](const void* value) mutable { detail::invoke(next, detail::as<T>(value)); };
    (take(handlers, last), ...);
    detail::connect(*source_, lifetime, std::move(handlers));
    return lifetime;
  }

  template <class Last>
  static void take(detail::handlers& handlers, Last& handler) {
    if constexpr (std::is_invocable_v<Last&, std::exception_ptr>) {
      handlers.error = std::move(handler);
    } else {
      handlers.completed = std::move(handler);
    }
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
    return observable<Out>(
        detail::latest({{source_, detail::keep<T>}, {others.source(), detail::keep<Us>}...},
                       detail::combine_by<Out, T, Us...>(std::move(function), std::index_sequence_for<T, Us...>())));
  }

  detail::source_ptr source_;
};

namespace subjects {

/// Hands values on to whoever is subscribed at that moment. Copies share their state.
template <class T>
class subject {
 public:
  explicit subject(composite_subscription lifetime = {}) : subject(std::move(lifetime), nullptr) {}

  void on_next(const T& value) const {
    const auto keep = hub_;  // a handler may release this object
    keep->next(&value);
  }
  void on_error(const std::exception_ptr& reason) const { hub_->error(reason); }
  void on_completed() const { hub_->completed(); }
  bool has_observers() const { return hub_->has_observers(); }
  observable<T> get_observable() const { return observable<T>(hub_); }

 protected:
  subject(composite_subscription lifetime, detail::kept first)
      : hub_(detail::make_hub(std::move(lifetime), detail::keep<T>, std::move(first))) {}
  std::shared_ptr<detail::hub> hub_;
};

/// Keeps the latest value and begins with it for every new subscriber.
template <class T>
class behavior : public subject<T> {
 public:
  explicit behavior(T first, composite_subscription lifetime = {})
      : subject<T>(std::move(lifetime), std::make_shared<const T>(std::move(first))) {}
  T get_value() const { return detail::as<T>(this->hub_->value().get()); }
};

}  // namespace subjects

namespace sources {

/// The given values, then the end.
template <class T, std::same_as<T>... Ts>
observable<T> from(const T& first, const Ts&... rest) {
  return observable<T>(detail::listed({detail::keep<T>(&first), detail::keep<T>(&rest)...}));
}

}  // namespace sources

template <class T>
template <class... Others>
auto observable<T>::merge(const Others&... others) const {
  if constexpr (sizeof...(Others) > 0) {
    return sources::from(*this, others...).merge();
  } else {
    using Out = typename detail::element_of<T>::type;
    return observable<Out>(detail::merged(
        source_, [](const void* stream) { return detail::as<T>(stream).source(); }, detail::keep<Out>));
  }
}

/// observable<>::from(a, b).merge()
template <>
class observable<void> {
 public:
  template <class... Ts>
  static auto from(const Ts&... values) {
    return sources::from(values...);
  }
};

}  // namespace rxcpp
