#include "src/alarm/ktclientalarm.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <future>
#include <thread>

#include <boost/make_shared.hpp>

namespace {

using namespace std::chrono_literals;
using ovra5::core::conference::alarm::KtClientAlarm;
using testing::ElementsAre;

/// The record's 32 bytes as the application sees them: the places of the flags that are set.
std::vector<int> flags(const KtAppStreamAlarm_teg& record) {
  unsigned char bytes[sizeof(record)];
  std::memcpy(bytes, &record, sizeof(record));
  std::vector<int> set;
  for (int i = 0; i < static_cast<int>(sizeof(record)); ++i) {
    if (bytes[i]) set.push_back(i);
  }
  return set;
}

TEST(KtClientAlarm, OneRecordForEveryChange) {
  const rxcpp::schedulers::test_scheduler scheduler;
  const auto alarm = boost::make_shared<KtClientAlarm>(rxcpp::observe_on_one_worker(scheduler));
  std::vector<std::vector<int>> records;
  const auto take = [&] {
    scheduler.run_until_idle();
    return std::exchange(records, {});
  };
  const KtClientAlarm::Handler handler = [&](KtAppStreamAlarm_teg record) { records.push_back(flags(record)); };
  using Flags = std::vector<int>;

  EXPECT_FALSE(alarm->start(nullptr));
  alarm->alarmTxRecudedFpsCpu(true);
  ASSERT_TRUE(alarm->start(handler));
  EXPECT_FALSE(alarm->start([](auto) { FAIL(); }));
  EXPECT_THAT(take(), ElementsAre(Flags{5})) << "what was reported before the start";

  alarm->alarmTxRecudedFpsCpu(true);
  alarm->alarmTxDownsamplingResolutionCpu(true);
  alarm->alarmTxDownsamplingResolutionCpu(false);
  EXPECT_THAT(take(), ElementsAre(Flags{4, 5}, Flags{5})) << "a report that changes nothing gives no record";

  alarm->alarmRxSourcesReducedCPU(true);
  alarm->alarmRxSourcesReducedBandWidth(true);
  alarm->alarmRxResolutionReducedCPU(true);
  EXPECT_THAT(take(), ElementsAre(Flags{5, 10}, Flags{5, 6, 10}, Flags{5, 6, 9, 10}));

  alarm->alarmTxRecudedFpsCpu(false);
  alarm->stop();
  alarm->alarmRxSourcesReducedCPU(false);
  EXPECT_THAT(take(), ElementsAre()) << "nothing is told once it is stopped";
  alarm->start(handler);
  EXPECT_THAT(take(), ElementsAre(Flags{6, 9}));
}

// The application may stop the engine from within the alarm; another thread's stop waits until the alarm has returned.
TEST(KtClientAlarm, StopAndTheRunningHandler) {
  const auto alarm = boost::make_shared<KtClientAlarm>(rxcpp::observe_on_event_loop());
  std::promise<void> entered, release, stopped;
  std::atomic<bool> hasLeft = false;
  alarm->start([&](auto) {
    entered.set_value();
    release.get_future().wait();
    hasLeft = true;
  });
  entered.get_future().wait();
  std::thread stopper([&] {
    alarm->stop();
    EXPECT_TRUE(hasLeft);
  });
  release.set_value();
  stopper.join();

  alarm->start([&](auto) {
    alarm->stop();
    stopped.set_value();
  });
  EXPECT_EQ(stopped.get_future().wait_for(10s), std::future_status::ready);
  ASSERT_TRUE(rxcpp::schedulers::event_loop::wait_until_idle());
}

}  // namespace
