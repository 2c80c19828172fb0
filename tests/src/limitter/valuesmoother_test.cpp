#include "src/limitter/valuesmoother.h"

#include <gtest/gtest.h>

#include <vector>

TEST(ValueSmoother, AveragesTheNewestSamples) {
  const struct {
    unsigned window;
    std::vector<double> averages;
  } cases[] = {{3, {10, 15, 20, 30}}, {1, {10, 20, 30, 40}}, {0, {0, 0, 0, 0}}};
  for (const auto& c : cases) {
    ovra5::core::conference::limitter::ValueSmoother smoother(c.window);
    std::vector<double> averages;
    for (const double sample : {10, 20, 30, 40}) {
      smoother.add(sample);
      averages.push_back(smoother.average());
    }
    EXPECT_EQ(averages, c.averages) << c.window;
  }
}
