#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <thread>
#include <vector>

#include "base/timer/timer.h"
#include "base/timer/timer2.h"
#include "tests/kit/logcapture.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/wait.h"

using namespace std::chrono_literals;
using ovra5::Timer2;
using ovra5::TimerService;

namespace {

/// Every cancel comes too late, as when the clock's thread has already begun the call.
class LateClock : public test::ManualClock {
  bool cancel(const TaskId&) override { return false; }
};

class SteppedTimers : public testing::TestWithParam<bool> {
 protected:
  int now() const { return static_cast<int>((clock->now() - begin) / 1ms); }
  auto note() {
    return [this] { calls.push_back(now()); };
  }

  const std::shared_ptr<test::ManualClock> clock =
      GetParam() ? std::make_shared<LateClock>() : std::make_shared<test::ManualClock>();
  const ovra5::Clock::Time begin = clock->now();
  std::vector<int> calls;  // when they came, in milliseconds
};

TEST_P(SteppedTimers, RepeatingTimerStaysOnItsGrid) {
  const auto timer = Timer2::createTimer(1000ms, true, clock);
  timer->connect(note());
  timer->connect([&] { clock->stall(calls.size() == 3 ? 2500ms : 300ms); });
  timer->start();
  clock->advance(500ms);
  timer->start();  // runs already: neither a second wait nor a new grid
  clock->advance(7000ms);
  EXPECT_EQ(calls, (std::vector{1000, 2000, 3000, 5500, 6000, 7000}));  // 4000 came late, 5000 was skipped
}

TEST_P(SteppedTimers, StartAfterStopBeginsAnew) {
  const auto timer = Timer2::createTimer(1000ms, true, clock);
  timer->connect(note());
  timer->start();
  clock->advance(900ms);
  timer->stop();
  EXPECT_FALSE(timer->isRunning());
  timer->start();
  clock->advance(2500ms);
  EXPECT_EQ(calls, (std::vector{1900, 2900}));
}

TEST_P(SteppedTimers, SingleExpiryMayBeStartedAgainFromItsSlot) {
  const auto timer = Timer2::createTimer(100ms, false, clock);
  timer->connect(note());
  timer->connect([&, raw = timer.get()] {
    if (calls.size() < 3) raw->start();
  });
  timer->start();
  clock->advance(1000ms);
  EXPECT_EQ(calls, (std::vector{100, 200, 300}));
  EXPECT_FALSE(timer->isRunning());
}

TEST_P(SteppedTimers, DroppedTimerCallsNobody) {
  auto timer = Timer2::createTimer(100ms, true, clock);
  timer->connect(note());
  timer->connect([&] { timer.reset(); });  // the last reference, in the middle of its own expiry
  timer->connect(note());
  timer->start();
  auto oneShot = std::make_unique<ovra5::unsafe::Timer>(clock);
  oneShot->start(150, note());
  clock->advance(120ms);
  oneShot.reset();
  clock->advance(1000ms);
  EXPECT_EQ(calls, (std::vector{100, 100}));
}

TEST_P(SteppedTimers, RestartChainRunsUntilStop) {
  ovra5::unsafe::Timer timer(clock);
  timer.restart(10, note());  // not running: nothing
  std::function<void()> again = [&] {
    note()();
    if (calls.size() < 3) timer.restart(50, again);
  };
  timer.start(100, again);
  timer.start(10, note());  // running: ignored
  clock->advance(1000ms);
  EXPECT_EQ(calls, (std::vector{100, 150, 200}));
  EXPECT_TRUE(timer.stop());
  EXPECT_FALSE(timer.stop());
}

TEST_P(SteppedTimers, RunEndsWithItsCallbackAlsoWhenThatThrows) {
  ovra5::unsafe::Timer timer(clock);
  timer.start(10, [] { throw std::runtime_error("callback"); });
  EXPECT_THROW(clock->advance(10ms), std::runtime_error);
  EXPECT_FALSE(timer.stop());
  timer.start(10, [&] {
    timer.stop();
    timer.start(20, note());  // a run of its own, which the end of this callback must not end
  });
  clock->advance(15ms);
  EXPECT_TRUE(timer.stop());
}

INSTANTIATE_TEST_SUITE_P(CancelInTimeOrLate, SteppedTimers, testing::Bool());

TEST(TimerService, CallsInOrderOnItsThreadAndOutlivesAThrowingCallback) {
  test::LogCapture log;
  TimerService service;
  std::vector<int> order;
  std::atomic<bool> done = false;
  // The service's thread is blocked until all calls are queued, however long that takes.
  std::promise<void> allAreIn;
  service.callAt(service.now(), [goOn = allAreIn.get_future().share()] { goOn.wait(); });
  const auto now = service.now();
  service.callAt(now + 30ms, [&] { done = true; });
  service.callAt(now + 20ms, [&] { order.push_back(2); });
  const auto cancelled = service.callAt(now + 20ms, [&] { order.push_back(3); });
  service.callAt(now + 10ms, [&] {
    order.push_back(1);
    throw std::runtime_error("lost its way");
  });
  EXPECT_TRUE(service.cancel(cancelled));
  EXPECT_FALSE(service.cancel(cancelled));
  allAreIn.set_value();
  ASSERT_TRUE(test::waitFor([&] { return done.load(); }));
  EXPECT_EQ(order, (std::vector{1, 2}));
  EXPECT_GE(service.now(), now + 30ms);
  EXPECT_TRUE(log.contains("lost its way"));
}

TEST(TimerService, MayBeReleasedByItsOwnCallback) {
  auto service = std::make_shared<TimerService>();
  std::atomic<bool> done = false;
  auto* raw = service.get();
  raw->callAt(raw->now() + 1ms, [&done, last = std::move(service)]() mutable {
    last.reset();
    done = true;
  });
  EXPECT_TRUE(test::waitFor([&] { return done.load(); }));
}

// Static objects end in an order that nobody controls, and threads may still be at work then.
TEST(TimerServiceDeathTest, IsThereUntilTheProcessHasEnded) {
  testing::FLAGS_gtest_death_test_style = "threadsafe";
  const auto exitWithALateTimer = [] {
    static const struct Late {
      ~Late() {
        const auto timer = Timer2::createTimer(1ms, true);
        timer->start();
        timer->stop();
      }
    } late;  // constructed before the service, so destroyed after it
    TimerService::instance();
    std::exit(7);
  };
  EXPECT_EXIT(exitWithALateTimer(), testing::ExitedWithCode(7), "");
}

// Ten thousand at once: stopped and started again from their own callback and from other threads, dropped while
// pending.
TEST(TimerService, StandsACrowdOfTimers) {
  constexpr int kTimers = 10000;
  const auto service = std::make_shared<TimerService>();
  std::atomic<int> lastRuns = 0;
  std::vector<boost::shared_ptr<Timer2>> timers;
  std::vector<std::unique_ptr<ovra5::unsafe::Timer>> oneShots;
  for (int i = 0; i < kTimers; ++i) {
    auto timer = Timer2::createTimer(std::chrono::milliseconds(1 + i % 20), i % 2 == 0, service);
    timer->connect([&, i, raw = timer.get()] {
      if (i % 3 == 0) raw->stop();
      if (i % 5 == 0) raw->start();
    });
    timer->start();
    timers.push_back(std::move(timer));
    oneShots.push_back(std::make_unique<ovra5::unsafe::Timer>(service));
    oneShots.back()->start(1 + i % 20, [] {});
  }

  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t)
    threads.emplace_back([&, t] {
      for (int i = t; i < kTimers; i += 4) {
        timers[i]->stop();
        timers[i]->start();
        if (i % 7 == 0) timers[i].reset();
        // The first run may be firing at this moment. The second must still fire, and leave the timer free again.
        oneShots[i]->stop();
        oneShots[i]->start(5, [&] { ++lastRuns; });
      }
    });
  for (auto& thread : threads) thread.join();

  EXPECT_TRUE(test::waitFor([&] { return lastRuns == kTimers; })) << lastRuns;
  timers.clear();
  EXPECT_TRUE(test::waitFor(
      [&] { return std::none_of(oneShots.begin(), oneShots.end(), [](auto& timer) { return timer->stop(); }); }));
}

}  // namespace
