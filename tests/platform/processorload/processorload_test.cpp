#include "platform/processorload/processorload.h"

#include <gtest/gtest.h>

namespace {

using namespace ovra5::platform;

TEST(ProcessorLoad, ComesFromTheDifferenceOfTwoReadings) {
  const auto before = parseProcessorTimes("cpu  1000 10 200 5000 100 5 5 0 900 0\ncpu0 1 1 1 1\n");
  ASSERT_TRUE(before);
  EXPECT_EQ(before->busy, 1220u) << "guests are part of the first column";
  EXPECT_EQ(before->idle, 5100u);
  const struct {
    const char* text;
    std::optional<double> load;
  } cases[] = {
      {"cpu  1075 10 200 5020 105 5 5 0 999 0", 75.0},
      {"cpu  1000 10 200 5100 100 5 5 0", 0.0},
      {"cpu  1100 10 200 5000 90 5 5 0", 100.0},  // the wait for disks is known to run backwards
      {"cpu  1000 10 200 5000 100 5 5 0", std::nullopt},
  };
  for (const auto& c : cases) {
    const auto after = parseProcessorTimes(c.text);
    ASSERT_TRUE(after) << c.text;
    EXPECT_EQ(loadBetween(*before, *after), c.load) << c.text;
  }
  for (const char* bad : {"", "cpu", "cpu0 1 2 3 4", "cpu  1 2 x", "intr 5"})
    EXPECT_FALSE(parseProcessorTimes(bad)) << bad;
}

TEST(ProcessorLoad, MeasuresThisMachine) {
  ProcessorLoad load;
  EXPECT_FALSE(load());
  std::optional<double> percent;
  volatile std::uint64_t work = 0;
  for (int i = 0; i < 10000 && !percent; ++i) {  // until the system's clock has ticked
    for (int j = 0; j < 100000; ++j) work = work + 1;
    percent = load();
  }
  ASSERT_TRUE(percent);
  EXPECT_GE(*percent, 0);
  EXPECT_LE(*percent, 100);
}

}  // namespace
