#include "platform/thread/thread.h"

#include <gmock/gmock.h>

#include <atomic>
#include <future>
#include <stdexcept>

#include "platform/thread/activity.h"
#include "tests/kit/journal.h"

using namespace std::chrono_literals;

namespace {

struct Threads : testing::Test {
  Threads() {
    ZarThread::log = [](const std::string& line) { logged().note(line); };
  }
  ~Threads() override { ZarThread::log = nullptr; }
  static test::Journal& logged() {
    static test::Journal& journal = *new test::Journal;
    return journal;
  }

  std::promise<void> release;
  const std::shared_future<void> released = release.get_future().share();
};

TEST_F(Threads, EndWithinTheirTimeAndHaveThenReleasedTheirState) {
  using Body = std::function<void()>;
  const struct {
    Body body;
    bool hasEnded;
    test::Lines lines;
  } cases[] = {
      {[] {}, true, {}},
      {[] { std::this_thread::sleep_for(20ms); }, true, {}},
      {[] { throw std::runtime_error("no sound"); }, true, {"The thread kt-case has failed: no sound"}},
      {[] { throw 1; }, true, {"The thread kt-case has failed"}},
      {[=, this] { released.wait(); }, false, {"A task of kt-case has not returned; going on without it"}},
  };
  std::weak_ptr<const Body> held;
  for (const auto& [body, hasEnded, lines] : cases) {
    auto state = std::make_shared<const Body>(body);
    held = state;
    ZarThread thread("kt-case", std::move(state), [](const Body& run) { run(); });
    EXPECT_EQ(thread.end(hasEnded ? 1min : 50ms), hasEnded);
    EXPECT_EQ(held.expired(), hasEnded);
    EXPECT_EQ(logged().take(), lines);
  }
  release.set_value();
  EXPECT_TRUE(test::waitFor([&] { return held.expired(); }));
}

TEST_F(Threads, NeverWaitForThemselves) {
  struct Owner {
    bool endsItself;
    std::shared_future<void> isComplete;
    ZarThread thread{};
  };
  for (const bool endsItself : {true, false}) {
    std::promise<void> isComplete;
    std::shared_ptr<Owner> owner(new Owner{endsItself, isComplete.get_future().share()});
    owner->thread = ZarThread("kt-own", owner, [](Owner& own) {
      own.isComplete.wait();
      EXPECT_TRUE(!own.endsItself || own.thread.end());
    });
    const std::weak_ptr held = std::exchange(owner, nullptr);  // now only the thread holds it, and so itself
    isComplete.set_value();
    EXPECT_TRUE(test::waitFor([&] { return held.expired(); }));
  }
  EXPECT_THAT(logged().take(), testing::IsEmpty());
}

TEST_F(Threads, EndTogether) {
  const auto runs = std::make_shared<std::atomic<int>>(0);
  std::vector<ZarThread> threads;
  while (threads.size() < 200) threads.emplace_back("kt-many", runs, [](std::atomic<int>& count) { ++count; });
  EXPECT_TRUE(ZarThread::end(threads, 1min));
  EXPECT_EQ(*runs, 200);
  EXPECT_EQ(runs.use_count(), 1);

  const auto wait = std::make_shared<const std::shared_future<void>>(released);
  for (const char* name : {"kt-one", "kt-other"})
    threads.emplace_back(name, wait, [](const std::shared_future<void>& end) { end.wait(); });
  EXPECT_FALSE(ZarThread::end(threads, 50ms));
  EXPECT_EQ(logged().take().size(), 2u);
  release.set_value();
  EXPECT_TRUE(test::waitFor([&] { return wait.use_count() == 1; }));
}

TEST_F(Threads, OfADeviceFreeItBeforeTheyTellOfAFailure) {
  auto device = std::make_shared<int>();
  const std::weak_ptr held = device;
  std::promise<std::string> told;
  const auto broken = ZarStartThread(
      "kt-broken", [device = std::move(device)](ZarWaiter&) { throw std::runtime_error("unplugged"); },
      [&](const std::string& error) { told.set_value(held.expired() ? error : "the device is still taken"); });
  EXPECT_EQ(told.get_future().get(), "unplugged");

  // An error while a device is being stopped isn't reported as a failure of the device.
  auto stopped = ZarStartThread(
      "kt-stopped",
      [](ZarWaiter& waiter) {
        while (waiter.wait()) continue;
        throw std::runtime_error("closed");
      },
      [](const std::string& error) { ADD_FAILURE() << error; });
  stopped = nullptr;
  EXPECT_THAT(logged().take(), testing::IsEmpty());
}

TEST_F(Threads, OfADeviceSkipTheTicksThatTheyHaveMissed) {
  ZarWaiter waiter;
  const auto begin = std::chrono::steady_clock::now();
  auto tick = begin - 1s;
  EXPECT_TRUE(waiter.sleepToNextTick(tick, 1ms));
  EXPECT_GE(tick, begin);
}

}  // namespace
