#include "src/adjust/ktclientadjuster.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include <boost/make_shared.hpp>

#include "src/adjust/ktclientadjustable.h"
#include "tests/kit/fakeadapter.h"
#include "tests/kit/logcapture.h"

namespace {

using namespace ovra5::core::conference;
using namespace ovra5::core::conference::adjust;
using rxcpp::subjects::behavior;
using testing::ElementsAre;
using testing::IsEmpty;

/// What is applied and what is alarmed, in order. An alarm that is off is left out, as most reports say nothing new.
struct Record {
  void add(std::string call) {
    const std::lock_guard held(mutex);
    calls.push_back(std::move(call));
  }
  std::vector<std::string> take() {
    const std::lock_guard held(mutex);
    return std::exchange(calls, {});
  }
  std::mutex mutex;
  std::vector<std::string> calls;
};

struct Subscriber {
  void setMaxRemoteCameraViewCount(unsigned count) { record.add("views " + std::to_string(count)); }
  rxcpp::observable<unsigned> getLocalCameraWatchObservable() { return local.get_observable(); }
  rxcpp::observable<unsigned> getRemoteCameraWatchObservable() { return remote.get_observable(); }
  rxcpp::observable<unsigned> getSharingWatchObservable() { return sharing.get_observable(); }
  explicit Subscriber(Record& to) : record(to) {}
  Record& record;
  behavior<unsigned> local{1}, remote{3}, sharing{0};
};

struct Alarms final : IKtClientAlarmable {
  explicit Alarms(Record& to) : record(to) {}
  void alarmTxDownsamplingResolutionCpu(bool on) override { note("tx", on); }
  void alarmTxRecudedFpsCpu(bool on) override { note("fps", on); }
  void alarmRxSourcesReducedCPU(bool on) override { note("rxCpu", on); }
  void alarmRxSourcesReducedBandWidth(bool on) override { note("rxRate", on); }
  void alarmRxResolutionReducedCPU(bool) override { FAIL(); }
  void note(const char* what, bool on) {
    if (on) record.add(std::string("alarm ") + what);
  }
  Record& record;
};

/// Puts the adapter's calls in line with the others.
struct Adapter final : IKtClientAdjustable {
  Adapter(boost::shared_ptr<test::FakeAdapter> fake, boost::shared_ptr<Subscriber> subscriber, Record& to)
      : adapter(fake), inner(fake, subscriber), record(to) {}
  bool note(bool result) {
    for (auto& call : adapter->takeCalls()) record.add(std::move(call));
    if (afterCall) afterCall();
    return result && isRunning;
  }
  bool changeLocalCameraVideoQuality(unsigned w, unsigned h, unsigned f) override {
    return note(inner.changeLocalCameraVideoQuality(w, h, f));
  }
  bool changeMaxSendBitRateKbps(unsigned kbps) override { return note(inner.changeMaxSendBitRateKbps(kbps)); }
  bool changeMaxReceiveBitRateKbps(unsigned kbps) override { return note(inner.changeMaxReceiveBitRateKbps(kbps)); }
  void changeMaxRemoteCameraViewCount(unsigned count) override { inner.changeMaxRemoteCameraViewCount(count); }
  rxcpp::observable<unsigned> rxLocalCameraViewCount() override { return inner.rxLocalCameraViewCount(); }
  rxcpp::observable<unsigned> rxRemoteCameraCount() override { return inner.rxRemoteCameraCount(); }
  rxcpp::observable<unsigned> rxSharingViewCount() override { return inner.rxSharingViewCount(); }
  boost::shared_ptr<test::FakeAdapter> adapter;
  KtClientAdjustable<Subscriber> inner;
  Record& record;
  bool isRunning = true;
  std::function<void()> afterCall;
};

class Adjuster : public testing::Test {
 protected:
  bool start() { return adjuster.start(adapter, alarms); }
  std::vector<std::string> applied() {
    scheduler.run_until_idle();
    return record.take();
  }

  Record record;
  const rxcpp::schedulers::test_scheduler scheduler;
  const boost::shared_ptr<Subscriber> subscriber = boost::make_shared<Subscriber>(record);
  const boost::shared_ptr<Adapter> adapter =
      boost::make_shared<Adapter>(boost::make_shared<test::FakeAdapter>(), subscriber, record);
  const boost::shared_ptr<Alarms> alarms = boost::make_shared<Alarms>(record);
  KtClientAdjuster adjuster{rxcpp::observe_on_one_worker(scheduler), AdjusterSetting()};
};

TEST_F(Adjuster, AppliesWhatChangesAndTellsWhyFirst) {
  std::vector<KtInternalInformation_tag> records;
  adjuster.rxInternalInformation().subscribe([&](const auto& next) { records.push_back(next); });
  EXPECT_EQ(records.back(), KtInternalInformation_tag());

  ASSERT_TRUE(start());
  EXPECT_FALSE(start());
  EXPECT_THAT(applied(), ElementsAre("changeLocalCameraVideoQuality 1920 1080 30", "changeMaxSendBitRateKbps 10240",
                                     "changeMaxReceiveBitRateKbps 10240", "views 15"));
  EXPECT_EQ(records.back(),
            (KtInternalInformation_tag{1920, 1080, 30, 16, 10240, 10240, 1920, 1080, 30, 16, 10240, 10240}));

  adjuster.changeMaxCameraViewCount(16);  // nothing new
  EXPECT_THAT(applied(), IsEmpty());
  EXPECT_EQ(records.size(), 2u);

  adjuster.limitSendBitRateKbps({1, 4250});
  adjuster.limitLocalCameraFrameRate({1, 20});
  EXPECT_THAT(applied(), ElementsAre("alarm fps", "changeLocalCameraVideoQuality 1920 1080 20", "alarm tx",
                                     "changeMaxSendBitRateKbps 4250"));

  subscriber->remote.on_next(8);
  EXPECT_THAT(applied(), ElementsAre("views 15")) << "another number of cameras applies the count again";
  adjuster.changeReceiveMaxBitRateKbps(1000);
  EXPECT_THAT(applied(), ElementsAre("changeMaxReceiveBitRateKbps 1000", "alarm rxRate", "views 5"));
  subscriber->remote.on_next(5);
  EXPECT_THAT(applied(), ElementsAre("views 5")) << "no camera is missing, so there is no alarm";
  subscriber->sharing.on_next(1);
  EXPECT_THAT(applied(), ElementsAre("alarm tx", "changeMaxSendBitRateKbps 4450", "changeMaxReceiveBitRateKbps 1200"));
}

TEST_F(Adjuster, EveryStartBeginsAnew) {
  EXPECT_FALSE(adjuster.start(nullptr, alarms));
  EXPECT_FALSE(adjuster.start(adapter, nullptr));
  adjuster.changeSendMaxBitRateKbps(500);
  start();
  adjuster.changeReceiveMaxBitRateKbps(700);
  adjuster.stop();
  adjuster.stop();
  EXPECT_THAT(applied(), IsEmpty()) << "what was queued ends with the run";
  subscriber->sharing.on_next(1);
  subscriber->sharing.on_next(0);
  ASSERT_TRUE(start());
  EXPECT_THAT(applied(), ElementsAre("changeLocalCameraVideoQuality 1920 1080 30", "changeMaxSendBitRateKbps 10240",
                                     "changeMaxReceiveBitRateKbps 10240", "views 15"));
}

TEST_F(Adjuster, WhatTheAdapterMissedComesAgain) {
  adapter->isRunning = false;
  start();
  applied();
  adapter->isRunning = true;
  adjuster.limitSendBitRateKbps({0, 10240});  // as the limiter's first sample does; nothing new
  EXPECT_THAT(applied(), ElementsAre("changeLocalCameraVideoQuality 1920 1080 30", "changeMaxSendBitRateKbps 10240",
                                     "changeMaxReceiveBitRateKbps 10240"));
}

TEST_F(Adjuster, AStopBetweenTwoResultsDropsTheRest) {
  const test::LogCapture log;
  adapter->afterCall = [&] { adjuster.stop(); };
  start();
  EXPECT_THAT(applied(), ElementsAre("changeLocalCameraVideoQuality 1920 1080 30"));
  EXPECT_TRUE(log.contains("rxAdjustedMaxSendBitRateKbps()::subscribe() Not running"));
}

TEST_F(Adjuster, TheLogTellsHowAValueCameAbout) {
  start();
  applied();
  const test::LogCapture log(ovra5::logLevel::Info);
  adjuster.changeReceiveMaxBitRateKbps(2000);
  adjuster.limitReceiveBitRateKbps({1, 1000});
  applied();
  using testing::HasSubstr;
  EXPECT_THAT(log.lines(),
              ElementsAre(HasSubstr("receive bit rate kbps was limited. bitrate = 1000"),
                          HasSubstr("max receive bit rate kbps manual setting : kbps = 2000"),
                          HasSubstr("max receive bit rate kbps limited setting : kbps = 1000"),
                          HasSubstr("max receive bit rate kbps selected setting : kbps = 1000"),
                          HasSubstr("max receive bit rate kbps selected setting : kbps = 1000"),
                          HasSubstr("max camera view count manual setting : count = 16"),
                          HasSubstr("max camera view count limited setting : count = 16"),
                          HasSubstr("max camera view count limited setting from receive bitrate : count = 6"),
                          HasSubstr("max remote view count adjusted setting : count = 6")));
}

TEST_F(Adjuster, ABitRateWithoutLimitReachesTheAdapterAsOne) {
  start();
  applied();
  adjuster.limitSendBitRateKbps({0, 0xFFFFFFFF});
  adjuster.changeSendMaxBitRateKbps(0xFFFFFFFF);
  EXPECT_THAT(applied(), ElementsAre("changeMaxSendBitRateKbps 2147483647"));
}

// Settings, limits and counts arrive on several threads while the adjuster is stopped and started.
TEST_F(Adjuster, TheLastValueOfEveryThreadIsApplied) {
  KtClientAdjuster busy(rxcpp::observe_on_event_loop(), AdjusterSetting());
  busy.start(adapter, alarms);
  const auto fromThreads = [&] {
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t) {
      threads.emplace_back([&, t] {
        for (unsigned i = 0; i <= 500; ++i) {
          if (t == 0) busy.changeSendMaxBitRateKbps(1000 + i);
          if (t == 1) busy.limitReceiveBitRateKbps({1, 4000 + i});
          if (t == 2) subscriber->sharing.on_next(i % 2);
          if (t == 3) busy.changeManualLocalCameraVideoQuality({i, i, 10});
        }
      });
    }
    return threads;
  };
  auto threads = fromThreads();
  for (int i = 0; i < 20; ++i) {
    busy.stop();
    EXPECT_TRUE(busy.start(adapter, alarms));
  }
  for (auto& thread : threads) thread.join();
  threads = fromThreads();
  for (auto& thread : threads) thread.join();
  ASSERT_TRUE(rxcpp::schedulers::event_loop::wait_until_idle());
  const auto calls = record.take();
  const auto last = [&](const std::string& name) {
    return *std::find_if(calls.rbegin(), calls.rend(), [&](const auto& call) { return call.starts_with(name); });
  };
  EXPECT_EQ(last("changeMaxSend"), "changeMaxSendBitRateKbps 1500");
  EXPECT_EQ(last("changeMaxReceive"), "changeMaxReceiveBitRateKbps 4500");
  EXPECT_EQ(last("changeLocalCamera"), "changeLocalCameraVideoQuality 500 500 10");
  busy.stop();
}

}  // namespace
