#include "base/zartask/notifier.h"

#include <gmock/gmock.h>

#include <numeric>

#include "tests/kit/wait.h"

namespace {

TEST(NotifierTest, CallsRunUnlockedInTheOrderOfTheirDecisions) {
  ZarNotifier notifier;
  std::mutex lock;
  int decided = 0;
  std::vector<int> told;  // unguarded: calls never overlap
  const auto decide = [&] {
    for (int i = 0; i < 2000; ++i) {
      const ZarNotifier::Lock guard(notifier, lock);
      notifier.post([&, number = decided++] {
        const ZarNotifier::Lock again(notifier, lock);
        told.push_back(number);
      });
    }
  };
  { const std::jthread threads[] = {std::jthread(decide), std::jthread(decide), std::jthread(decide)}; }
  std::vector<int> expected(6000);
  std::iota(expected.begin(), expected.end(), 0);
  EXPECT_EQ(told, expected);
}

TEST(NotifierTest, ACallMayThrowOrDestroyTheNotifier) {
  auto notifier = std::make_unique<ZarNotifier>();
  notifier->post([] { throw std::runtime_error("a listener's fault"); });
  notifier->post([&] { notifier.reset(); });
  notifier->post([] { ADD_FAILURE() << "called after the end"; });
  notifier->flush();
  EXPECT_EQ(notifier, nullptr);
}

TEST(NotifierTest, ClosingWaitsForTheRunningCallAndDropsTheRest) {
  ZarNotifier notifier;
  std::atomic<bool> began = false, ended = false;
  notifier.post([&] {
    began = true;
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    ended = true;
  });
  const std::jthread runner([&] { notifier.flush(); });
  ASSERT_TRUE(test::waitFor([&] { return began.load(); }));
  notifier.close();
  EXPECT_TRUE(ended);
  notifier.post([] { ADD_FAILURE() << "called after the close"; });
  notifier.flush();
}

}  // namespace
