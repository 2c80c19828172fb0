#include "base/lifecycle/serialrunner.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <future>

#include "tests/kit/wait.h"

namespace {

using namespace std::chrono_literals;
using ovra5::SerialRunner;

TEST(SerialRunner, RunsTasksInOrderAndOneAtATime) {
  std::vector<int> seen;  // unguarded on purpose: the thread sanitizer sees any overlap
  SerialRunner runner;
  std::promise<void> done;
  for (int i = 0; i < 100; ++i) runner.post([&, i] { seen.push_back(i); });
  runner.post([] { throw std::runtime_error("must not end the worker"); });
  runner.post([&] { done.set_value(); });
  done.get_future().wait();
  ASSERT_EQ(seen.size(), 100u);
  EXPECT_TRUE(std::is_sorted(seen.begin(), seen.end()));
}

TEST(SerialRunner, StopDropsWhatWaitsAndWaitsForWhatRuns) {
  SerialRunner runner;
  std::promise<void> started, release;
  std::atomic<bool> isDone = false, ranDropped = false;
  runner.post([&] {
    started.set_value();
    release.get_future().wait();
    isDone = true;
  });
  runner.post([&] { ranDropped = true; });
  started.get_future().wait();
  auto stopped = std::async(std::launch::async, [&] { return runner.stop(); });
  EXPECT_TRUE(test::waitFor([&] { return !runner.post([&] { ranDropped = true; }); })) << "no new task while it stops";
  release.set_value();
  EXPECT_TRUE(stopped.get());
  EXPECT_TRUE(isDone);
  std::promise<void> again;
  EXPECT_TRUE(runner.post([&] { again.set_value(); }));
  again.get_future().wait();
  EXPECT_FALSE(ranDropped);
}

TEST(SerialRunner, AHangingTaskHoldsUpNobody) {
  const auto release = std::make_shared<std::promise<void>>();
  const auto released = release->get_future().share();
  const auto hasEnded = std::make_shared<std::atomic<bool>>(false);
  {
    SerialRunner runner;
    std::promise<void> started;
    runner.post([&started, released, hasEnded] {
      started.set_value();
      released.wait();
      *hasEnded = true;
    });
    started.get_future().wait();
    EXPECT_FALSE(runner.stop(20ms));
    std::promise<void> next;
    runner.post([&] { next.set_value(); });
    EXPECT_EQ(next.get_future().wait_for(10s), std::future_status::ready);
  }
  release->set_value();
  EXPECT_TRUE(test::waitFor([&] { return hasEnded->load(); }));
}

// An owner that retries from its own callback, or whose last reference is the running task's.
TEST(SerialRunner, ATaskMayStopOrDestroyItsRunner) {
  struct Owner : std::enable_shared_from_this<Owner> {
    SerialRunner runner;
    std::promise<void>* gone = nullptr;
    ~Owner() { gone->set_value(); }
  };
  std::promise<void> gone, posted;
  auto owner = std::make_shared<Owner>();
  owner->gone = &gone;
  owner->runner.post(owner->weak_from_this(), [&, released = posted.get_future().share()](Owner& self) {
    released.wait();
    self.runner.stop();
  });
  owner.reset();
  posted.set_value();
  EXPECT_EQ(gone.get_future().wait_for(10s), std::future_status::ready);
}

}  // namespace
