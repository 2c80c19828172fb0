/*
 * Drives the limitter, its factory and LoadJudge with made-up loads and times, so that each step
 * can be worked out to the second. Samples come from a bare subject or from a real monitor on a
 * manual clock; the limitter's answers pass through a test scheduler and end up as text in the
 * limited object. The scheduler has to run after each sample, before the second moves on, or a
 * limit would be noted under a later second.
 */
#include "src/limitter/ktclientlimitter.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <boost/make_shared.hpp>

#include "src/limitter/ktclientlimitterfactory.h"
#include "src/limitter/loadjudge.h"
#include "tests/kit/logcapture.h"
#include "tests/kit/manualclock.h"

namespace {

using namespace std::chrono_literals;
using namespace ovra5::core::conference::limitter;
using ovra5::core::conference::IKtClientLimitable;
using testing::ElementsAre;
using testing::IsEmpty;

struct Monitor final : IKtClientMonitor {
  bool start() override { return true; }
  void stop() override {}
  rxcpp::observable<MeasuredValues> rxMeasuredValues() override { return samples.get_observable(); }
  rxcpp::subjects::subject<MeasuredValues> samples;
};

/// Writes down each limit with the second in which it came; "*" marks one that the processor load imposes.
struct Limited final : IKtClientLimitable {
  // The zeros carry nothing; the entry is there so that an unexpected call breaks an exact list of
  // calls.
  void limitLocalCameraResolution(const LimitedResolution&) override { note("resolution", 0, 0); }
  void limitLocalCameraFrameRate(const LimitedFrameRate& l) override { note("fps", l.isLimited, l.value); }
  void limitCameraViewCount(const LimitedViewCount&) override { note("views", 0, 0); }
  void limitSendBitRateKbps(const LimitedSendBitRateKbps& l) override { note("send", l.isLimited, l.value); }
  void limitReceiveBitRateKbps(const LimitedReceiveBitRateKbps& l) override { note("receive", l.isLimited, l.value); }
  void note(const std::string& what, unsigned isLimited, unsigned value) {
    calls.push_back(std::to_string(second) + " " + what + " " + std::to_string(value) + (isLimited ? "*" : ""));
  }
  std::vector<std::string> take() { return std::exchange(calls, {}); }
  int second = 0;
  std::vector<std::string> calls;
};

class Limitter : public testing::Test {
 protected:
  /// One sample a second.
  void run(int seconds, double load) {
    for (int i = 0; i < seconds; ++i) {
      // Counted up before the sample goes out, so the first is second 1. The same number is the
      // sample's time and the label of the calls it causes, and it runs on over stop and start.
      ++limited->second;
      monitor->samples.on_next({ovra5::Clock::Time(std::chrono::seconds(limited->second)), load});
      scheduler.run_until_idle();
    }
  }
  std::vector<std::string> sends() {
    auto calls = limited->take();
    std::erase_if(calls, [](const std::string& call) { return call.find("send") == std::string::npos; });
    return calls;
  }

  // Declared before the limitter, whose initializer uses it: members are initialized in the order
  // of declaration.
  const rxcpp::schedulers::test_scheduler scheduler;
  const boost::shared_ptr<Monitor> monitor = boost::make_shared<Monitor>();
  const boost::shared_ptr<Limited> limited = boost::make_shared<Limited>();
  const boost::shared_ptr<KtClientLimitter2Jx> limitter =
      boost::make_shared<KtClientLimitter2Jx>(LimitterSetting(), rxcpp::observe_on_one_worker(scheduler));
};

TEST_F(Limitter, StepsThroughTheTableByTheLoad) {
  ASSERT_TRUE(limitter->start(limited, monitor));
  EXPECT_FALSE(limitter->start(limited, monitor));
  run(1, 20);
  EXPECT_THAT(limited->take(), ElementsAre("1 fps 30", "1 send 10240", "1 receive 10240"));
  // The average of the newest samples reaches 80 in second 4 and holds for 10 seconds, then for 5 after one more
  // sample.
  run(24, 100);
  EXPECT_THAT(limited->take(),
              ElementsAre("14 fps 20*", "14 send 4250*", "14 receive 4250*", "20 send 4000*", "20 receive 4000*"));
  run(4, 100);
  run(60, 65);  // the average falls below 80 in second 32, with which the next step would come
  EXPECT_THAT(limited->take(), ElementsAre("26 send 3750*", "26 receive 3750*"));
  // Seconds 90 and 91 average 72 and 79; second 92 gives 86 and starts the long wait again.
  // Counting rows from 0, row 4 comes in second 102, and 13 more steps of 6 seconds reach row 17
  // in second 180.
  run(200, 100);
  EXPECT_EQ(limited->take().back(), "180 receive 400*") << "the last row is the end";
}

// A morning's load, as the real monitor samples it on a stepped clock. The average is that of 5 samples; the first step
// needs it on one side for 10 seconds, each further one comes 6 seconds later.
TEST_F(Limitter, ARecordedLoadMakesTheseStepsAndNoOther) {
  const auto clock = std::make_shared<test::ManualClock>();
  double load = 0;
  const auto sampling = boost::make_shared<KtClientMonitor>([&] { return load; }, clock);
  ASSERT_TRUE(sampling->start());
  ASSERT_TRUE(limitter->start(limited, sampling));

  struct Stretch {
    int seconds;
    double load;
  };
  // The parts run through one limitter, so row, average and waiting time carry over and their
  // order matters: the part at 80 ends in row 3, from which the part at 50 climbs back to row 1.
  const struct {
    const char* what;
    // Repeats the whole list of stretches. In a round of spikes, four loads of 100 and one of 5
    // average 81, three of 100 only 62, so samples 4 to 13 are high: they span 9 seconds, one too
    // few for a step.
    int times;
    std::vector<Stretch> stretches;
    std::vector<std::string> steps;  // by the second within this part
  } recording[] = {
      {"idle", 1, {{600, 5}}, {"1 send 10240"}},
      {"spikes, whose average is high for 10 samples", 20, {{12, 100}, {18, 5}}, {}},
      {"an hour at the upper edge", 240, {{14, 80}, {1, 79}}, {}},
      {"exactly on the upper threshold", 1, {{30, 80}}, {"15 send 4250*", "21 send 4000*", "27 send 3750*"}},
      {"between the thresholds", 1, {{600, 65}}, {}},
      {"an hour at the lower edge", 240, {{14, 50}, {1, 51}}, {}},
      {"exactly on the lower threshold", 1, {{23, 50}}, {"15 send 4000*", "21 send 4250*"}},
      {"a spike, after which it takes the long wait again", 1, {{1, 100}, {60, 50}}, {"16 send 10240"}},
      {"the steps that the first row had no room for aren't owed", 1, {{15, 100}}, {"13 send 4250*"}},
  };
  for (const auto& part : recording) {
    // Only the label starts over. The part at 80 still has the 79 before it in the window, so it
    // is high from sample 5 and steps in second 15.
    limited->second = 0;
    for (int time = 0; time < part.times; ++time) {
      for (const auto& stretch : part.stretches) {
        load = stretch.load;
        for (int second = 0; second < stretch.seconds; ++second) {
          ++limited->second;
          clock->advance(1s);
          scheduler.run_until_idle();
        }
      }
    }
    EXPECT_EQ(sends(), part.steps) << part.what;
  }
}

TEST_F(Limitter, ANewStartBeginsAtTheFirstRowWithTheOldAverage) {
  limitter->start(limited, monitor);
  run(14, 100);
  limitter->stop();
  // Only the fixture's own pointer is left: stop has to let go of the limited object.
  EXPECT_EQ(limited.use_count(), 1);
  limited->take();
  // The old samples still count, but the wait starts over. Four loads of 100 and one of 50 make
  // second 15 high, hence the step in 25; an empty window would pass 80 only in second 17 and step
  // in 27.
  limitter->start(limited, monitor);
  run(1, 50);  // by itself this would be low; the average is 90
  run(10, 100);
  EXPECT_THAT(sends(), ElementsAre("15 send 10240", "25 send 4250*"));
}

TEST_F(Limitter, SwitchedOffItStillFollowsTheLoad) {
  limitter->setLimitEnabled(false);
  limitter->start(limited, monitor);
  // High from second 1, the load makes steps in 11, 17, 23, 29 and 35 without telling them, so
  // switching on goes straight to row 5 with 3250.
  run(40, 100);
  EXPECT_THAT(limited->take(), ElementsAre("1 fps 30", "1 send 10240", "1 receive 10240"));
  limitter->setLimitEnabled(true);
  scheduler.run_until_idle();
  EXPECT_THAT(sends(), ElementsAre("40 send 3250*"));
  // Both calls come before the scheduler runs: the first changes nothing, the second returns to
  // the unlimited values, so a single send is left.
  limitter->setLimitEnabled(true);
  limitter->setLimitEnabled(false);
  scheduler.run_until_idle();
  EXPECT_THAT(sends(), ElementsAre("40 send 10240"));

  limitter->stop();
  run(5, 100);
  EXPECT_THAT(limited->take(), IsEmpty());
  limitter->start(limited, monitor);
  run(1, 100);
  EXPECT_THAT(sends(), ElementsAre("46 send 10240"));
}

TEST_F(Limitter, NeedsBothPartners) {
  EXPECT_FALSE(limitter->start(nullptr, monitor));
  EXPECT_FALSE(limitter->start(limited, nullptr));
  EXPECT_TRUE(limitter->start(limited, monitor));
}

TEST(KtClientLimitterFactory, SaysByWhichValuesItLimits) {
  const test::LogCapture log;
  const auto byFactory = KtClientLimitterFactory::createDefault();
  EXPECT_TRUE(log.contains("Higher Threshold Value : 80.0"));
  EXPECT_TRUE(
      log.contains("Limitter Options[17] (maxSendBitRateKbps, maxReceiveBitRateKbps, maxLocalCameraFrameRate) "
                   ": (400, 400, 3)"));
  EXPECT_TRUE(byFactory->start(boost::make_shared<Limited>(), boost::make_shared<Monitor>()));
}

TEST(LoadJudge, HoldTimes) {
  LimitterSetting setting;
  setting.averageWindowSize = 1;
  // Taken as unsigned 32-bit milliseconds, -1 is 4294967295, about 49.7 days: 49 days of high load
  // are too short, 50 are enough.
  setting.higherThreshold.trigger = -1;  // never within 49 days
  setting.lowerThreshold = {50, 2000, 0};
  LoadJudge judge(setting);
  const struct {
    int hour;
    int second;
    double load;
    // 1 asks for a stricter row, -1 for an easier one. Second 9 is 2 seconds after the low load in
    // 7, but the 100 in 8 ended that wait, so the step comes only in 11.
    int step;
  } cases[] = {
      {0, 0, 80, 0},     {49 * 24, 0, 100, 0}, {50 * 24, 0, 80, 1},  // exactly on the threshold counts as above it
      {2000, 0, 50, 0},  {2000, 1, 50.1, 0},   {2000, 2, 50, 0},    {2000, 3, 50, 0},
      {2000, 4, 0, -1},  {2000, 5, 0, -1},     {2000, 6, 79.9, 0},  {2000, 7, 0, 0},
      {2000, 8, 100, 0}, {2000, 9, 0, 0},      {2000, 11, 0, -1},  // a high load in between begins the wait anew
  };
  for (const auto& c : cases) {
    EXPECT_EQ(judge.judge(ovra5::Clock::Time(std::chrono::hours(c.hour) + std::chrono::seconds(c.second)), c.load),
              c.step)
        << c.hour << ":" << c.second;
  }
}

}  // namespace
