#include "base/rxcpp/rx.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <future>
#include <thread>

namespace {

using namespace std::chrono_literals;
using rxcpp::composite_subscription;
using rxcpp::observable;
using rxcpp::schedulers::event_loop;
using rxcpp::schedulers::test_scheduler;
using rxcpp::subjects::behavior;
using rxcpp::subjects::subject;
using testing::ElementsAre;
using testing::IsEmpty;

template <class T>
struct Recorder {
  std::vector<T> values;
  std::vector<std::string> ends;
  composite_subscription follow(const observable<T>& source) {
    return source.subscribe([this](const T& value) { values.push_back(value); },
                            [this](std::exception_ptr) { ends.push_back("error"); },
                            [this] { ends.push_back("completed"); });
  }
};

TEST(Rx, OperatorsChain) {
  const subject<int> source;
  const auto parity = [](int value) { return value % 2; };
  Recorder<std::tuple<int, int>> changes;
  changes.follow(source.get_observable().map(parity).distinct_until_changed().pairwise());
  for (int value : {1, 3, 2, 4, 5}) source.on_next(value);
  EXPECT_THAT(changes.values, ElementsAre(std::tuple(1, 0), std::tuple(0, 1)));
}

TEST(Rx, BehaviorReplaysItsValueAndSubjectDoesNot) {
  const subject<int> plain;
  const behavior<int> state(1);
  plain.on_next(1);
  state.on_next(2);
  Recorder<int> fromPlain, fromState;
  fromPlain.follow(plain.get_observable());
  fromState.follow(state.get_observable());
  plain.on_next(5);
  state.on_next(6);
  EXPECT_THAT(fromPlain.values, ElementsAre(5));
  EXPECT_THAT(fromState.values, ElementsAre(2, 6));
  EXPECT_EQ(state.get_value(), 6);
}

TEST(Rx, NothingFollowsTheEndOfAStream) {
  const behavior<int> ends(1), fails(1);
  Recorder<int> ended, failed, late;
  ended.follow(ends.get_observable());
  failed.follow(fails.get_observable());
  ends.on_completed();
  ends.on_next(2);
  fails.on_error(std::make_exception_ptr(std::runtime_error("x")));
  fails.on_next(2);
  late.follow(ends.get_observable());
  EXPECT_THAT(ended.values, ElementsAre(1));
  EXPECT_THAT(ended.ends, ElementsAre("completed"));
  EXPECT_THAT(failed.values, ElementsAre(1));
  EXPECT_THAT(failed.ends, ElementsAre("error"));
  EXPECT_THAT(late.values, IsEmpty());
  EXPECT_THAT(late.ends, ElementsAre("completed"));
}

TEST(Rx, CombineLatestWaitsForEveryInput) {
  const subject<int> a;
  const behavior<std::string> b("x");
  const behavior<bool> c(false);
  const test_scheduler scheduler;
  const rxcpp::observe_on_one_worker coordination{scheduler};
  std::vector<std::string> direct, onWorker;
  const auto text = [](int number, const std::string& name, bool flag) {
    return std::to_string(number) + name + (flag ? "+" : "-");
  };
  a.get_observable().combine_latest(text, b.get_observable(), c.get_observable()).subscribe([&](const std::string& s) {
    direct.push_back(s);
  });
  a.get_observable()
      .combine_latest(coordination, b.get_observable(), c.get_observable())
      .subscribe([&](int number, const std::string& name, bool flag) { onWorker.push_back(text(number, name, flag)); });
  b.on_next("y");
  a.on_next(1);
  c.on_next(true);
  EXPECT_THAT(direct, ElementsAre("1y-", "1y+"));
  EXPECT_THAT(onWorker, IsEmpty());
  scheduler.run_until_idle();
  EXPECT_EQ(onWorker, direct);
}

template <class... Ts>
concept MakeAStream = requires(Ts... values) {
  rxcpp::sources::from(values...);
};
static_assert(MakeAStream<int, int> && !MakeAStream<int, long>, "all are read as the first one's type");

TEST(Rx, MergeEndsWithItsLastInput) {
  const subject<int> a;
  const behavior<int> b(10);
  Recorder<int> merged, asMember;
  merged.follow(observable<>::from(a.get_observable(), b.get_observable()).merge());
  asMember.follow(a.get_observable().merge(b.get_observable()));
  a.on_next(1);
  b.on_next(11);
  a.on_completed();
  b.on_next(12);
  EXPECT_THAT(merged.ends, IsEmpty());
  b.on_completed();
  EXPECT_THAT(merged.values, ElementsAre(10, 1, 11, 12));
  EXPECT_EQ(asMember.values, merged.values);
  EXPECT_THAT(merged.ends, ElementsAre("completed"));
}

TEST(Rx, UnsubscribingDropsWhatIsQueued) {
  const subject<int> source;
  const test_scheduler scheduler;
  const composite_subscription group;
  std::vector<int> values;
  const auto keep = std::make_shared<int>();
  const auto own = source.get_observable()
                       .observe_on(rxcpp::observe_on_one_worker(scheduler))
                       .subscribe(group, [&, keep](int value) { values.push_back(value); });
  source.on_next(1);
  source.on_next(2);
  scheduler.run_one();
  group.unsubscribe();
  source.on_next(3);
  EXPECT_FALSE(own.is_subscribed());
  scheduler.run_until_idle();
  EXPECT_THAT(values, ElementsAre(1));
  EXPECT_EQ(keep.use_count(), 1) << "an ended subscription must let go of what its handler holds";
  EXPECT_FALSE(source.has_observers());
}

TEST(Rx, CompositeSubscriptionEndsItsMembersOnce) {
  int ended = 0;
  const composite_subscription group, child;
  group.add(child);
  const auto removed = group.add([&] { ended += 100; });
  group.add([&] { ++ended; });
  group.remove(removed);
  group.clear();
  EXPECT_TRUE(group.is_subscribed());
  EXPECT_FALSE(child.is_subscribed());
  EXPECT_EQ(ended, 1);
  group.unsubscribe();
  group.unsubscribe();
  group.add([&] { ++ended; });
  EXPECT_EQ(ended, 2) << "what joins an ended group ends at once";
}

// One member of a shared lifetime that completes or fails must not take the others with it.
TEST(Rx, AFailingHandlerEndsOnlyItsOwnSubscription) {
  const subject<int> source;
  const composite_subscription group;
  std::vector<int> healthy, throwing, throwingInMap;
  const auto boom = [](int value) {
    if (value == 2) throw std::runtime_error("boom");
    return value;
  };
  source.get_observable().subscribe(group, [&](int value) { throwing.push_back(boom(value)); });
  source.get_observable().map(boom).subscribe(group, [&](int value) { throwingInMap.push_back(value); });
  source.get_observable().subscribe(group, [&](int value) { healthy.push_back(value); });
  for (int value : {1, 2, 3}) source.on_next(value);
  EXPECT_THAT(throwing, ElementsAre(1));
  EXPECT_THAT(throwingInMap, ElementsAre(1));
  EXPECT_THAT(healthy, ElementsAre(1, 2, 3));
  EXPECT_TRUE(group.is_subscribed());
}

TEST(Rx, AHandlerMayEmitSubscribeAndUnsubscribe) {
  const behavior<int> source(0);
  std::vector<int> first, second, inner;
  composite_subscription once;
  source.get_observable().subscribe([&](int value) {
    first.push_back(value);
    if (value == 1) {
      source.on_next(2);
      EXPECT_EQ(source.get_value(), 2);
      source.get_observable().subscribe([&](int late) { inner.push_back(late); });
    }
  });
  once = source.get_observable().subscribe([&](int value) {
    second.push_back(value);
    if (value == 2) once.unsubscribe();
  });
  source.on_next(1);
  source.on_next(3);
  EXPECT_THAT(first, ElementsAre(0, 1, 2, 3));
  EXPECT_THAT(second, ElementsAre(0, 1, 2)) << "a value emitted by a handler comes after the one in delivery";
  EXPECT_THAT(inner, ElementsAre(2, 3)) << "the value that was current when it joined, once";
}

TEST(Rx, AHandlerMayReleaseTheSubject) {
  auto source = std::make_unique<subject<int>>();
  std::vector<int> seen;
  source->get_observable().subscribe([&](int) { source.reset(); });
  source->get_observable().subscribe([&](int value) { seen.push_back(value); });
  source->on_next(1);
  EXPECT_THAT(seen, ElementsAre(1));
}

TEST(Rx, StreamsOfAPinnedCoordinationKeepTheOrderOfEvents) {
  const subject<int> a, b;
  const auto one = rxcpp::observe_on_event_loop().pinned();
  std::vector<int> seen;
  for (const auto* source : {&a, &b}) {
    source->get_observable().observe_on(one).subscribe([&](int value) { seen.push_back(value); });
  }
  std::vector<int> expected;
  for (int i = 0; i < 2000; ++i) {
    (i % 3 == 0 ? a : b).on_next(i);
    expected.push_back(i);
  }
  ASSERT_TRUE(event_loop::wait_until_idle());
  EXPECT_EQ(seen, expected);
}

// Four threads emit into one behavior while others come and go: all who stay see the same order, without repeats after
// distinct_until_changed, and those who join begin with the current value and miss nothing after it.
TEST(Rx, OverlappingEmittersGiveOneOrder) {
  constexpr int kThreads = 4, kRounds = 3000;
  const behavior<int> source(-1);
  const auto numbers = source.get_observable();
  std::vector<int> first, second, distinct, onWorker;
  numbers.subscribe([&](int value) { first.push_back(value); });
  numbers.subscribe([&](int value) { second.push_back(value); });
  numbers.map([](int value) { return value % 2; }).distinct_until_changed().subscribe([&](int v) {
    distinct.push_back(v);
  });
  numbers.observe_on(rxcpp::observe_on_event_loop()).subscribe([&](int value) { onWorker.push_back(value); });

  std::vector<std::vector<int>> joined(200);
  std::vector<std::atomic<bool>> hasBegun(joined.size());
  std::vector<std::thread> threads;
  for (int t = 0; t < kThreads; ++t) {
    threads.emplace_back([&, t] {
      for (int i = 0; i < kRounds; ++i) source.on_next(i * kThreads + t);
    });
  }
  for (std::size_t i = 0; i < joined.size(); ++i) {
    const auto life = numbers.subscribe([&, i](int value) {
      joined[i].push_back(value);
      hasBegun[i] = true;
    });
    EXPECT_TRUE(hasBegun[i]) << "the current value comes within subscribe";
    if (i + 1 < joined.size()) life.unsubscribe();
  }
  for (auto& thread : threads) thread.join();
  ASSERT_TRUE(event_loop::wait_until_idle());

  ASSERT_EQ(first.size(), 1u + kThreads * kRounds);
  EXPECT_EQ(first, second);
  EXPECT_EQ(first, onWorker);
  EXPECT_EQ(first.back(), source.get_value());
  EXPECT_EQ(std::adjacent_find(distinct.begin(), distinct.end()), distinct.end());
  const auto& last = joined.back();
  EXPECT_TRUE(std::equal(last.rbegin(), last.rend(), first.rbegin())) << "the last to join missed or repeated a value";
}

TEST(Rx, OverlappingInputsLeaveTheLatestCombination) {
  const behavior<int> a(0), b(0), c(0);
  std::vector<std::tuple<int, int, int>> direct, onWorker;
  a.get_observable().combine_latest(b.get_observable(), c.get_observable()).subscribe([&](const auto& all) {
    direct.push_back(all);
  });
  a.get_observable()
      .combine_latest(rxcpp::observe_on_event_loop(), b.get_observable(), c.get_observable())
      .subscribe([&](const auto& all) { onWorker.push_back(all); });
  std::vector<std::thread> threads;
  for (const auto* input : {&a, &b, &c}) {
    threads.emplace_back([input] {
      for (int i = 1; i <= 3000; ++i) input->on_next(i);
    });
  }
  for (auto& thread : threads) thread.join();
  ASSERT_TRUE(event_loop::wait_until_idle());
  for (const auto* seen : {&direct, &onWorker}) {
    EXPECT_EQ(seen->size(), 9001u);
    EXPECT_EQ(seen->back(), std::tuple(3000, 3000, 3000));
  }
}

// Subscriptions end on one thread while values, queued ones too, are delivered on others.
TEST(Rx, LifetimesEndWhileValuesFlow) {
  const behavior<std::shared_ptr<int>> source(std::make_shared<int>(0));
  std::atomic<bool> done = false;
  std::thread emitter([&] {
    for (int i = 0; !done; ++i) {
      source.on_next(std::make_shared<int>(i));
      std::this_thread::sleep_for(10us);  // a pace that the subscribers can keep
    }
  });
  std::atomic<int> calls = 0;
  for (int i = 0; i < 500; ++i) {
    const composite_subscription group;
    source.get_observable()
        .observe_on(rxcpp::observe_on_event_loop())
        .combine_latest(source.get_observable())
        .subscribe(group,
                   [&](const std::shared_ptr<int>& a, const std::shared_ptr<int>& b) { calls += *a >= 0 && *b >= 0; });
    group.unsubscribe();
  }
  done = true;
  emitter.join();
  EXPECT_FALSE(source.has_observers());
  ASSERT_TRUE(event_loop::wait_until_idle());
}

// A worker blocked in a handler must not hold up the others.
TEST(Rx, ABlockedWorkerHoldsUpNobodyElse) {
  const subject<int> source;
  std::promise<void> release;
  const auto released = release.get_future().share();
  source.get_observable().observe_on(rxcpp::observe_on_event_loop()).subscribe([released](int) { released.wait(); });
  std::promise<int> other;
  source.get_observable().observe_on(rxcpp::observe_on_event_loop()).subscribe([&](int value) {
    other.set_value(value);
  });
  source.on_next(7);
  auto seen = other.get_future();
  EXPECT_EQ(seen.wait_for(10s), std::future_status::ready);
  release.set_value();
  ASSERT_TRUE(event_loop::wait_until_idle());
}

// The process may end while workers are busy, from any thread.
TEST(RxDeathTest, ProcessEndsCleanlyWhileWorkersRun) {
  testing::FLAGS_gtest_death_test_style = "threadsafe";
  const auto busy = [](bool exitFromWorker) {
    static const subject<int> source;
    source.get_observable().observe_on(rxcpp::observe_on_event_loop()).subscribe([&](int value) {
      if (exitFromWorker && value == 100) std::exit(7);
      source.on_next(value + 1);
    });
    source.on_next(0);
    if (exitFromWorker) std::this_thread::sleep_for(10s);
    std::exit(7);
  };
  EXPECT_EXIT(busy(false), testing::ExitedWithCode(7), "");
  EXPECT_EXIT(busy(true), testing::ExitedWithCode(7), "");
}

// An application forks to start a program, finds none, and exits in the child, which has no workers to wait for.
TEST(Rx, AForkedChildEndsAtOnce) {
  const subject<int> source;
  source.get_observable().observe_on(rxcpp::observe_on_event_loop()).subscribe([](int) {});
  source.on_next(7);
  ASSERT_TRUE(event_loop::wait_until_idle());
  const pid_t child = fork();
  if (child == 0) {
    alarm(2);
    std::exit(0);
  }
  int status = 0;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  EXPECT_FALSE(WIFSIGNALED(status)) << "it hangs";
}

}  // namespace
