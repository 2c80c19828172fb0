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
  while (gate.enter()) std::this_thread::yield();  // entering is refused once the other thread waits in `close`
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

TEST(ThreadPool, RunsInOrderFinishesAndMayBeDroppedByItsOwnTask) {
  auto pool = std::make_shared<ZarThreadPool>("pool", 1, 3);
  std::promise<void> release;
  std::promise<void> begun;
  std::vector<int> order;
  ASSERT_TRUE(pool->post([&] {
    begun.set_value();
    release.get_future().wait();
    throw 1;
  }));
  begun.get_future().wait();
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(pool->post([&, i] { order.push_back(i); }));
  EXPECT_FALSE(pool->post([] {})) << "three tasks are waiting already";
  release.set_value();
  pool->finish();
  EXPECT_EQ(order, (std::vector{0, 1, 2}));
  EXPECT_FALSE(pool->post([] {}));

  pool = std::make_shared<ZarThreadPool>("pool", 2, 10);
  std::promise<void> dropped;
  std::promise<void> handedOver;
  pool->post([&] {
    handedOver.get_future().wait();
    pool.reset();
    dropped.set_value();
  });
  handedOver.set_value();
  dropped.get_future().wait();

  // The task holds the last reference to its pool, so the pool may be destroyed before `post` returns.
  for (int i = 0; i < 500; ++i) {
    auto last = std::make_shared<ZarWorker>("worker", 1);
    ZarWorker& ending = *last;
    EXPECT_TRUE(ending.post([last = std::move(last)] {}));
  }
}

TEST(ThreadPool, FinishesWithoutWaitingWhereItsTaskWaitsForTheCaller) {
  const auto gate = std::make_shared<ZarCallbackGate>();
  const auto isClosing = std::make_shared<std::promise<void>>();
  ZarWorker worker("worker");
  const auto pass = gate->enter();  // as in a callback of a device that destroys the device's owner
  worker.post([=] {
    isClosing->set_value();
    gate->close();
  });
  isClosing->get_future().wait();
  const auto log = ZarThread::log.exchange([](const std::string& line) { ADD_FAILURE() << line; });
  worker.finish();
  ZarThread::log = log;
}

TEST(ThreadPool, ATaskThatHangsHoldsUpNoEnd) {
  constexpr void (ZarThreadPool::*kEnds[])() = {&ZarThreadPool::close, &ZarThreadPool::abandon, &ZarThreadPool::finish};
  for (const auto end : kEnds) {
    const auto release = std::make_shared<std::promise<void>>(), begun = std::make_shared<std::promise<void>>();
    auto next = std::make_shared<std::promise<bool>>();  // broken when the task is dropped
    auto worker = std::make_shared<ZarWorker>("worker");
    worker->post([=] {
      begun->set_value();
      release->get_future().wait();
    });
    begun->get_future().wait();
    auto hasRun = next->get_future();
    worker->post([next = std::move(next)] { next->set_value(true); });
    ((*worker).*end)();
    release->set_value();
    if (end == &ZarThreadPool::finish) {
      EXPECT_TRUE(hasRun.get());
    } else {
      EXPECT_THROW(hasRun.get(), std::future_error);
    }
  }
}
