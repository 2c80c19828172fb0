#include "zar/codecs/videoplan.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

TEST(VideoPlan, Sizes) {
  constexpr ZarPictureLimits kAny{}, kEven{2, 16, 36864};
  const struct {
    ZarVideoSize input;
    ZarShowRequest::Size wanted;
    ZarPictureLimits limits;
    ZarVideoSize chosen;
  } cases[] = {
      {{1280, 720}, {0, 0}, kAny, {1280, 720}},     {{1280, 720}, {640, 360}, kAny, {640, 360}},
      {{1280, 720}, {640, 361}, kAny, {1280, 720}}, {{1280, 720}, {16, 9}, kAny, {320, 180}},
      {{1278, 718}, {600, 300}, kEven, {638, 358}}, {{5120, 2880}, {0, 0}, kAny, {2560, 1440}},
      {{4096, 4096}, {0, 0}, kEven, {2048, 2048}},  {{9000, 1}, {0, 0}, kEven, {2250, 16}},
  };
  for (const auto& c : cases)
    EXPECT_EQ(ZarVideoChooseSize(c.input, {.size = c.wanted}, c.limits), c.chosen) << c.input.width;
}

TEST(VideoPlan, Threads) {
  const std::tuple<ZarVideoSize, unsigned, unsigned> cases[] = {
      {{640, 360}, 6, 1}, {{1280, 720}, 6, 2}, {{1920, 1080}, 3, 3}, {{4096, 2304}, 32, 8}, {{1280, 720}, 0, 1}};
  for (const auto& [size, allowed, chosen] : cases)
    EXPECT_EQ(ZarVideoChooseThreads(size, allowed, {}), chosen) << size.width;
}

TEST(VideoPlan, Rates) {
  const std::pair<ZarVideoRateInputs, ZarVideoRates> cases[] = {
      {{1000, 200}, {50'000, 1'500'000, 1'200'000, 240'000}},
      {{1000, 1010, 0, 1'200'000}, {50'000, 1'500'000, 1'200'000, 1'200'000}},  // a camera that runs a little fast
      {{1000, 1000, 0, 400'000}, {50'000, 1'500'000, 1'200'000, 400'000, true}},
      {{1000, 1000, 80'000, 900'000, 300'000}, {80'000, 300'000, 300'000, 300'000, true}},
      {{1000, 1000, 80'000, 900'000, 10'000}, {80'000, 80'000, 80'000, 80'000, true}},
      {{1000, 1000, 0, 900'000, 0}, {50'000, 1'500'000, 1'200'000, 900'000, true}},
  };
  for (const auto& [inputs, rates] : cases) EXPECT_EQ(ZarVideoChooseRates(inputs), rates) << rates.current;
}

TEST(VideoPlan, AnEncoderIsJudgedByFiveSecondsOfItsFrames) {
  using enum ZarPaceDegradation;
  const std::tuple<std::chrono::milliseconds, double, std::optional<ZarPaceDegradation>> cases[] = {
      {31ms, 30, Downsample},   {29ms, 30, std::nullopt}, {29ms, 33, Downsample},
      {13ms, 30, std::nullopt}, {11ms, 30, Upsample},     {29ms, 10, Upsample}};
  for (const auto& [spent, rate, verdict] : cases) {
    ZarEncodeLoad load;
    std::vector<std::optional<ZarPaceDegradation>> verdicts;
    for (int i = 0; i < 11 * rate; ++i)
      if (const auto given = load.add(spent, rate)) verdicts.push_back(given);
    EXPECT_EQ(verdicts, std::vector(verdict ? 2 : 0, verdict)) << spent.count() << " ms at " << rate;
  }
}

TEST(VideoPlan, CadenceThinsAnUnpunctualCameraAndIgnoresAPause) {
  for (const auto& [wanted, passing] : {std::pair(0, 300), {30, 300}, {20, 200}, {15, 150}, {7, 70}}) {
    ZarFrameCadence cadence;
    int passed = 0;
    for (int i = 0; i < 300; ++i) passed += cadence.admit(i * 33'333us + (i * 7 % 5) * 3ms, wanted);
    EXPECT_NEAR(passed, passing, 1) << wanted;
    EXPECT_TRUE(cadence.admit(60s, wanted));
    EXPECT_NEAR(cadence.rate().value(), passing / 10.0, passing / 80.0) << wanted;
    EXPECT_TRUE(cadence.admit(0s, wanted)) << "another source, with another clock";
  }
}

}  // namespace
