#include <future>

#include "base/zartask/callbackgate.h"
#include "base/zartask/queue.h"
#include "base/zartask/threadpool.h"

TEST(CallbackGate, CloseWaitsForOtherThreadsButNotForItsOwn) {
  ZarCallbackGate gate;
  std::promise<void> entered, release;
  std::atomic<bool> left{false};
  std::thread callback([&] {
    const auto pass = gate.enter();
    EXPECT_TRUE(pass);
    entered.set_value();
    release.get_future().wait();
    left = true;
  });
  entered.get_future().wait();

  const auto own = gate.enter();  // as if this thread closed the gate from within a callback
  auto closed = std::async(std::launch::async, [&] { release.set_value(); });
  gate.close();
  EXPECT_TRUE(left);
  EXPECT_FALSE(gate.enter());
  gate.open();
  EXPECT_TRUE(gate.enter());
  callback.join();
}

TEST(CallbackGate, CloseEndsThoughTheGateIsOpenedAgainMeanwhile) {
  ZarCallbackGate gate;
  std::optional<ZarCallbackGate::Pass> inside(gate.enter());
  std::thread closer([&] { gate.close(); });
  while (gate.enter()) std::this_thread::yield();  // refused as soon as the other thread waits
  gate.open();
  inside.reset();
  closer.join();
}

TEST(Queue, IsBoundedAndGivesOutWhatItHoldsAfterTheStop) {
  ZarQueue<int> queue(2);
  EXPECT_TRUE(queue.push(1));
  EXPECT_TRUE(queue.tryPush(2));
  EXPECT_FALSE(queue.tryPush(3));
  auto waiting = std::async(std::launch::async, [&] { return queue.push(3); });
  EXPECT_EQ(queue.pop(), 1);
  EXPECT_TRUE(waiting.get());
  queue.stop();
  EXPECT_FALSE(queue.push(4));
  EXPECT_EQ(queue.pop(), 2);
  EXPECT_EQ(queue.pop(), 3);
  EXPECT_EQ(queue.pop(), std::nullopt);
}

TEST(ThreadPool, RunsInOrderFinishesAtStopAndMayBeDroppedByItsOwnTask) {
  auto pool = ZarThreadPoolConstruct("pool", 1, 3);
  std::promise<void> release;
  std::promise<void> begun;
  std::vector<int> order;
  ASSERT_TRUE(ZarThreadPoolExecute(*pool, [&] {
    begun.set_value();
    release.get_future().wait();
  }));
  begun.get_future().wait();
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(ZarThreadPoolExecute(*pool, [&, i] { order.push_back(i); }));
  EXPECT_FALSE(ZarThreadPoolExecute(*pool, [] {})) << "three tasks are waiting already";
  release.set_value();
  ZarThreadPoolStop(*pool);
  EXPECT_EQ(order, (std::vector{0, 1, 2}));
  EXPECT_FALSE(ZarThreadPoolExecute(*pool, [] {}));

  pool = ZarThreadPoolConstruct("pool", 2, 10);
  std::promise<void> dropped;
  std::promise<void> handedOver;
  ZarThreadPoolExecute(*pool, [&] {
    handedOver.get_future().wait();
    pool.reset();
    dropped.set_value();
  });
  handedOver.set_value();
  dropped.get_future().wait();

  // With the last reference in the task, the pool may end before the call that handed the task over returns.
  for (int i = 0; i < 500; ++i) {
    auto last = ZarThreadPoolConstruct("pool", 1, 1);
    ZarThreadPool& ending = *last;
    EXPECT_TRUE(ZarThreadPoolExecute(ending, [last = std::move(last)] {}));
  }
}
