#include "src/statistics/statisticsinfomonitor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include <boost/make_shared.hpp>

#include "ktlite/statistics.h"
#include "tests/kit/fakeadapter.h"
#include "tests/kit/manualclock.h"

namespace {

using namespace std::chrono_literals;
using namespace ovra5::core::conference;
using testing::ElementsAre;
using testing::IsEmpty;

/// "bytes: statistics' names | participants' names | maximum of views"
struct Sink final : IClientEventSink {
  void onConferenceStatisticsNotice(const KtConferenceStatisticsNotice& notice) override {
    std::string text = std::to_string(notice.statistics.bytesSentUdp) + ":";
    for (const auto& participant : notice.statistics.userStats.at(0).roomStats.at(0).participantStats) {
      text += " " + participant.resolvedName;
    }
    text += " |";
    for (const auto& name : notice.participantNames) text += " " + name;
    notices.push_back(text + " | " + std::to_string(notice.internalInformation.adjustedMaxViewCount));
    if (onNotice) onNotice();
  }
  std::vector<std::string> take() { return std::exchange(notices, {}); }
  std::vector<std::string> notices;
  std::function<void()> onNotice;
};

struct Adjuster final : adjust::IKtClientAdjuster {
  bool start(boost::shared_ptr<IKtClientAdjustable>, boost::shared_ptr<IKtClientAlarmable>) override { return true; }
  void stop() override {}
  void changeMaxLocalCameraResolution(std::uint32_t, std::uint32_t) override {}
  void changeMaxLocalCameraFrameRate(std::uint32_t) override {}
  void changeManualLocalCameraVideoQuality(const types::VideoQuality&) override {}
  void changeMaxCameraViewCount(std::uint32_t) override {}
  void changeSendMaxBitRateKbps(std::uint32_t) override {}
  void changeReceiveMaxBitRateKbps(std::uint32_t) override {}
  void limitLocalCameraResolution(const limitter::LimitedResolution&) override {}
  void limitLocalCameraFrameRate(const limitter::LimitedFrameRate&) override {}
  void limitCameraViewCount(const limitter::LimitedViewCount&) override {}
  void limitSendBitRateKbps(const limitter::LimitedSendBitRateKbps&) override {}
  void limitReceiveBitRateKbps(const limitter::LimitedReceiveBitRateKbps&) override {}
  rxcpp::observable<InternalInformation> rxInternalInformation() override { return information.get_observable(); }
  rxcpp::subjects::behavior<InternalInformation> information{InternalInformation()};
};

KtParticipantInfo_tag participant(const char* id, const char* name, int role = KT_ROLE_USER) {
  KtParticipantInfo_tag info;
  info.participantId = id;
  info.displayName = name;
  info.userRole = role;
  return info;
}

class StatisticsMonitor : public testing::Test {
 protected:
  StatisticsMonitor() {
    adapter->onReadStatistics = [this](KtDarodStatisticsInfo& to) {
      if (!isReadable) return false;
      to.bytesSentUdp = ++readings;
      to.userStats.resize(1);
      to.userStats[0].roomStats.resize(1);
      for (const auto& id : userIds) to.userStats[0].roomStats[0].participantStats.emplace_back().userId = id;
      return true;
    };
  }
  boost::shared_ptr<StatisticsInfoMonitor> make(rxcpp::observe_on_one_worker coordination,
                                                std::shared_ptr<ovra5::Clock> timers) {
    return boost::make_shared<StatisticsInfoMonitor>(adapter, adjuster,
                                                     boost::make_shared<ovra5::ApplicationCallTracker>(), sink,
                                                     std::move(coordination), std::move(timers));
  }
  std::vector<std::string> after(std::chrono::milliseconds time) {
    for (; time > 0ms; time -= 500ms) {
      clock->advance(std::min(time, 500ms));
      scheduler.run_until_idle();
    }
    scheduler.run_until_idle();
    return sink->take();
  }

  int readings = 0;
  bool isReadable = true;
  std::vector<std::string> userIds;
  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  const rxcpp::schedulers::test_scheduler scheduler;
  const boost::shared_ptr<test::FakeAdapter> adapter = boost::make_shared<test::FakeAdapter>();
  const boost::shared_ptr<Adjuster> adjuster = boost::make_shared<Adjuster>();
  const boost::shared_ptr<Sink> sink = boost::make_shared<Sink>();
  const boost::shared_ptr<StatisticsInfoMonitor> monitor = make(rxcpp::observe_on_one_worker(scheduler), clock);
};

TEST_F(StatisticsMonitor, ShowsThoseWhomTheMeetingShowsByTheirNames) {
  adapter->join("early", "joined before the subscription");
  EXPECT_TRUE(monitor->startSubscription());
  EXPECT_FALSE(monitor->startSubscription());
  for (const char* key : {"ann", "bob", "eve"})
    userIds.push_back(adapter->join(key, std::string(key) + "@stack")->signalingId);
  userIds.push_back("early");
  adapter->setDynamicParticipants({"bob", "eve", "ann"});
  const auto ann = participant("ann", "Ann"), eve = participant("eve", "Eve", KT_ROLE_SUPERVISOR);
  const KtParticipantInfo_tag* list[] = {&ann, &eve};
  monitor->updateParticipantStatusList(list, 2);

  EXPECT_TRUE(monitor->startStatisticsInfo());
  EXPECT_THAT(after(0ms), ElementsAre("1: Ann bob@stack | bob@stack Ann | 0"));
  monitor->updateParticipantStatus(participant("bob", "Bob"));
  for (const auto& left : {ann, eve}) monitor->removeParticipantStatus(left);
  adapter->leave("ann");
  EXPECT_THAT(after(5s), ElementsAre("2: Bob | Bob ann@stack | 0"));
  monitor->clearParticipantStatus();
  EXPECT_THAT(after(5s), ElementsAre("3: bob@stack eve@stack | bob@stack eve@stack ann@stack | 0"));
}

TEST_F(StatisticsMonitor, ReadsAtItsIntervalUntilStopped) {
  ASSERT_TRUE(monitor->startStatisticsInfo());
  EXPECT_THAT(after(10s), ElementsAre("1: | | 0", "2: | | 0", "3: | | 0"));
  EXPECT_TRUE(monitor->startStatisticsInfo(1000)) << "running already, but with the next reading it gets faster";
  EXPECT_EQ(after(7s).size(), 3u);
  adjuster->information.on_next({.adjustedMaxViewCount = 9});
  EXPECT_THAT(after(0ms), ElementsAre("6: | | 9")) << "new limits are told at once, with the last statistics";

  EXPECT_TRUE(monitor->stopStatisticsInfo());
  EXPECT_TRUE(monitor->stopStatisticsInfo());
  EXPECT_THAT(after(10s), IsEmpty());
  EXPECT_EQ(readings, 6);
}

TEST_F(StatisticsMonitor, AFailedReadingEndsTheNoticesUntilTheNextStart) {
  isReadable = false;
  EXPECT_FALSE(monitor->startStatisticsInfo());
  isReadable = true;
  EXPECT_TRUE(monitor->startStatisticsInfo());
  after(0ms);
  isReadable = false;
  EXPECT_THAT(after(20s), IsEmpty());
  isReadable = true;
  EXPECT_THAT(after(20s), IsEmpty());
  EXPECT_TRUE(monitor->startStatisticsInfo());
  EXPECT_THAT(after(0ms), ElementsAre("2: | | 0")) << "one notice, not one more for every start before";
}

TEST_F(StatisticsMonitor, AReadingThatWasDueAtTheStopBeginsNoSecondCycle) {
  monitor->startStatisticsInfo();
  after(0ms);
  clock->advance(5s);  // the reading waits for the worker
  monitor->stopStatisticsInfo();
  monitor->startStatisticsInfo();
  EXPECT_THAT(after(10s), ElementsAre("2: | | 0", "3: | | 0", "4: | | 0"));
}

TEST_F(StatisticsMonitor, NoticesOutliveAnExceptionButNotTheSubscription) {
  sink->onNotice = [this] {
    if (sink->notices.size() % 2 == 0) throw std::runtime_error("the application's own trouble");
    throw "and what no handler is expected to throw";
  };
  monitor->startSubscription();
  monitor->startStatisticsInfo();
  EXPECT_EQ(after(10s).size(), 3u);
  monitor->stopSubscription();
  EXPECT_THAT(after(10s), IsEmpty());
}

// An interval of 0 reads without a pause; the application stops from within its notice, and from another thread.
TEST_F(StatisticsMonitor, StopsWhileItIsReading) {
  const auto busy = make(rxcpp::observe_on_event_loop(), ovra5::TimerService::instance());
  std::promise<void> stopped;
  sink->onNotice = [&] {
    if (sink->notices.size() == 20) {
      busy->stopStatisticsInfo();
      stopped.set_value();
    }
  };
  busy->startStatisticsInfo(0);
  EXPECT_EQ(stopped.get_future().wait_for(10s), std::future_status::ready);
  ASSERT_TRUE(rxcpp::schedulers::event_loop::wait_until_idle());
  EXPECT_EQ(sink->notices.size(), 20u);
  for (int i = 0; i < 50; ++i) {
    EXPECT_TRUE(busy->startStatisticsInfo());
    busy->stopStatisticsInfo();
  }
  const int last = readings;  // unguarded: after the stop nothing reads any more
  ASSERT_TRUE(rxcpp::schedulers::event_loop::wait_until_idle());
  EXPECT_EQ(readings, last);
}

}  // namespace
