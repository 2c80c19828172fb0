/*
 * Checks on a manual clock when the monitor reads the load and publishes a sample, across a stop
 * and a new start, and what it does when there is no reading.
 */
#include "src/limitter/ktclientmonitor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/kit/logcapture.h"
#include "tests/kit/manualclock.h"

namespace {

using namespace std::chrono_literals;
using ovra5::core::conference::limitter::KtClientMonitor;
using testing::ElementsAre;

TEST(KtClientMonitor, SamplesOnceASecondWhileItRuns) {
  const auto clock = std::make_shared<test::ManualClock>();
  double load = 0;
  // The load grows with each reading, so the samples also show how often it was read: start takes
  // 10, second 1 gives 20. If the refused second start read it too, the first sample would be 30.
  KtClientMonitor monitor([&]() -> std::optional<double> { return load += 10; }, clock);
  std::vector<std::pair<int, double>> samples;
  const auto begin = clock->now();
  monitor.rxMeasuredValues().subscribe(
      [&](const auto& sample) { samples.emplace_back((sample.time - begin) / 1ms, sample.systemCpuUsage); });
  EXPECT_TRUE(monitor.start());
  EXPECT_FALSE(monitor.start());
  clock->advance(2500ms);
  monitor.stop();
  clock->advance(5s);
  // The new run starts at 7500 ms and reads 40 without publishing it. Its first sample comes a
  // full second later, at 8500, not on the old run's grid at 8000.
  EXPECT_TRUE(monitor.start());
  clock->advance(1s);
  EXPECT_THAT(samples, ElementsAre(std::pair(1000, 20), std::pair(2000, 30), std::pair(8500, 50)))
      << "the first reading of a run only begins the measurement";
}

TEST(KtClientMonitor, AnUnknownLoadIsToldOnceAndNotPublished) {
  const auto clock = std::make_shared<test::ManualClock>();
  KtClientMonitor monitor([] { return std::nullopt; }, clock);
  int samples = 0;
  monitor.rxMeasuredValues().subscribe([&](const auto&) { ++samples; });
  const test::LogCapture log(ovra5::logLevel::Error);
  monitor.start();
  clock->advance(10s);
  EXPECT_EQ(samples, 0);
  EXPECT_THAT(log.lines(), ElementsAre(testing::HasSubstr("setupPdh() failed")));
}

}  // namespace
