#include <future>

#include "base/timer/timerservice.h"
#include "base/zartimer/timer.h"
#include "tests/kit/commalocale.h"
#include "tests/kit/manualclock.h"

using namespace std::chrono_literals;

TEST(Timer, CallsOnceForTheLastStartAndMayRestartOrDropItself) {
  const auto clock = std::make_shared<test::ManualClock>();
  const auto begin = clock->now();
  std::vector<std::chrono::nanoseconds> calls;
  std::shared_ptr<ZarTimer> timer;
  timer = ZarTimerConstruct(clock, [&] {
    calls.push_back(clock->now() - begin);
    calls.size() < 3 ? ZarTimerStart(*timer, 5s) : timer.reset();
  });
  ZarTimerStart(*timer, 1s);
  ZarTimerStart(*timer, 2s);
  clock->advance(2s);
  ZarTimerStop(*timer);
  clock->advance(60s);
  EXPECT_EQ(calls, (std::vector<std::chrono::nanoseconds>{2s}));
  ZarTimerStart(*timer, 1s);
  clock->advance(60s);
  EXPECT_EQ(calls, (std::vector<std::chrono::nanoseconds>{2s, 63s, 68s}));
  EXPECT_EQ(timer, nullptr);
}

TEST(Timer, StopWaitsForACallbackOnAnotherThreadWhichRestartsInVain) {
  std::promise<void> begun, release;
  std::atomic<int> ended{0};
  std::shared_ptr<ZarTimer> timer;
  timer = ZarTimerConstruct(std::make_shared<ovra5::TimerService>(), [&] {
    begun.set_value();
    release.get_future().wait();
    ZarTimerStart(*timer, 0s);  // would fail on the second call of set_value
    ++ended;
  });
  ZarTimerStart(*timer, 0s);
  begun.get_future().wait();
  const auto releasing = std::async(std::launch::async, [&] {
    std::this_thread::sleep_for(1ms);  // gives the stop a chance to be early
    release.set_value();
  });
  ZarTimerStop(*timer);
  EXPECT_EQ(ended, 1);
}

TEST(Timer, LetsGoOfItsCallbackWhenTheLastCallUnderWayHasCome) {
  // Can't cancel a call that its thread has already begun.
  struct LateClock : test::ManualClock {
    bool cancel(const TaskId& id) override { return !late && ManualClock::cancel(id); }
    bool late = false;
  };
  for (const bool late : {false, true}) {
    const auto clock = std::make_shared<LateClock>();
    clock->late = late;
    const auto calls = std::make_shared<int>();
    auto timer = ZarTimerConstruct(clock, [calls] { ++*calls; });
    for (const auto after : {1s, 3s, 2s}) ZarTimerStart(*timer, after);
    clock->advance(1s);
    timer.reset();
    clock->advance(1s);
    EXPECT_EQ(calls.use_count(), late ? 2 : 1);
    clock->advance(1s);
    EXPECT_EQ(calls.use_count(), 1);
    EXPECT_EQ(*calls, 0);
  }
}

TEST(Timer, DurationsReadWell) {
  const test::CommaLocale locale;
  EXPECT_EQ(ZarDurationFormat(30s), "30 s");
  EXPECT_EQ(ZarDurationFormat(112500us), "112.5 ms");
  EXPECT_EQ(ZarDurationFormat(20us), "20 us");
  EXPECT_EQ(ZarDurationFormat(0ns), "0 ns");
}
