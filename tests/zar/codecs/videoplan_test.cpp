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

TEST(VideoPlan, LargerFramesComeBackOnlyWhereTheyServeTheFarEnd) {
  constexpr ZarVideoSize k720{1280, 720}, k540{960, 540}, k360{640, 360}, k270{480, 270};
  const struct {
    std::vector<ZarVideoSize> frames;
    ZarVideoSize encoded;
    ZarShowRequest::Size wanted;
    std::optional<ZarVideoSize> chosen;
  } cases[] = {
      {{k360, k540, k720}, k270, {0, 0}, k360},
      {{k360, k540, k720}, k270, {640, 360}, k360},
      {{k540, k720}, k270, {640, 360}, k720},  // which is halved
      {{k540, k720}, k360, {640, 360}, std::nullopt},
      {{k540, k720}, k360, {1280, 720}, k540},
      {{}, k360, {0, 0}, std::nullopt},
  };
  for (const auto& c : cases)
    EXPECT_EQ(ZarVideoChooseLarger(c.frames, c.encoded, {.size = c.wanted}, {}), c.chosen) << c.wanted.width;
}

TEST(VideoPlan, AnEncodersLoadIsMeasuredOverFiveSecondsAndToldForOtherWork) {
  ZarEncodeLoad load;
  std::vector<double> loads;
  for (int i = 0; i < 11 * 25; ++i)
    if (const auto measured = load.add(i < 130 ? 10ms : 30ms, 25)) loads.push_back(*measured);
  ASSERT_EQ(loads.size(), 2u);
  EXPECT_NEAR(loads[0], 0.25, 0.01);
  EXPECT_NEAR(loads[1], 0.75, 0.03);

  const std::tuple<ZarEncodeWork, ZarEncodeWork, double> cases[] = {{{{960, 540}}, {{1280, 720}}, 0.71},
                                                                    {{{960, 540}}, {{1280, 720}, 2}, 0.44},
                                                                    {{{960, 540}, 2}, {{1280, 720}, 2}, 0.71}};
  for (const auto& [now, next, expected] : cases) EXPECT_NEAR(ZarEncodeLoad::expect(0.4, now, next), expected, 0.01);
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

    const auto rate = cadence.rate();
    for (int i = 1; i < 30; ++i) {
      cadence.pause();
      cadence.admit(i * 1s, wanted);
    }
    EXPECT_EQ(cadence.rate(), rate) << "paused again after every frame";
  }
}

}  // namespace
