#include "zar/codecs/pace/pace.h"

#include <gtest/gtest.h>

#include "tests/kit/manualclock.h"

using namespace std::chrono_literals;
using std::chrono::milliseconds;
using Point = ZarPaceOperatingPoint;
using enum ZarVideoOperatingModeLevel;

namespace {

constexpr Point kLarge{1280, 720, 30}, kMedium{640, 360, 30}, kSmall{320, 180, 30};

// They need 1,382, 345 and 86 kbit/s.
std::uint32_t estimate(std::uint32_t width, std::uint32_t height, std::uint32_t fps) {
  return width * height * fps / 20'000;
}

/// Does at once what PACE recommends.
struct Encoder {
  explicit Encoder(std::vector<Point> allowed = {kSmall, kLarge, kMedium}, ZarPaceOptions options = {})
      : pace(ZarPaceConstruct(clock, estimate, options)) {
    ZarPaceApplySetUp(*pace, {"camera", [this](const auto& info) { obey(info); }, kLarge, allowed});
    target(1'700'000);
  }

  void obey(const ZarPaceUpdateInfo& info) {
    recommendations.push_back(info);
    if (info.resolutionChange) point = {info.width, info.height, point.frameRate};
    if (info.frameRateChange) point.frameRate = info.frameRate;
    if (info.operatingModeChange) mode = info.operatingMode;
    ZarPaceSetEncoderParams(*pace, point, static_cast<unsigned>(mode.s) + 1, mode);
  }

  void target(std::uint32_t bitrate) { ZarPaceEncoderParamsUpdateTargetBitrate(*pace, bitrate); }
  void show(const ZarShowRequest& request = {}) { ZarPaceSetServerParams(*pace, request); }

  /// Ends early when the point changes, and gives the time that it ran.
  milliseconds run(milliseconds limit) {
    const Point before = point;
    milliseconds time = 0ms;
    for (; time < limit && point == before; time += 33ms) {
      ZarPaceSetEncoderParams(*pace, point, static_cast<unsigned>(mode.s) + 1, mode);
      ZarPaceUpdate(*pace);
      clock->advance(33ms);
    }
    return time;
  }

  Point settle(milliseconds time = 50s) {
    while (time > 0s) time -= run(time);
    return point;
  }

  std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();
  std::shared_ptr<ZarPace> pace;
  Point point = kLarge;
  ZarVideoOperatingMode mode{Med, Med, High, 7};
  std::vector<ZarPaceUpdateInfo> recommendations;
};

TEST(Pace, FollowsALastingChangeOfTheTargetWhereverInItsWindowThatFalls) {
  std::vector<milliseconds> down, up;
  for (auto phase = 0ms; phase <= 20s; phase += 500ms) {
    Encoder encoder;
    encoder.show();
    ASSERT_EQ(encoder.settle(20s + phase), kLarge);
    encoder.target(500'000);
    down.push_back(encoder.run(60s));
    ASSERT_EQ(encoder.point, kMedium);
    ASSERT_EQ(encoder.settle(phase), kMedium);
    encoder.target(1'700'000);
    up.push_back(encoder.run(60s));
    ASSERT_EQ(encoder.point, kLarge);
  }
  std::ranges::sort(down);
  std::ranges::sort(up);
  EXPECT_GE(down.front(), 10s);
  EXPECT_LE(down.back(), 36s);
  EXPECT_GE(up.front(), 18s);
  EXPECT_LE(up.back(), 45s);
  RecordProperty("figures", testing::PrintToString(
                                std::vector{down.front() / 1ms, down.back() / 1ms, up.front() / 1ms, up.back() / 1ms}));
}

TEST(Pace, ADipOfEightSecondsChangesNothing) {
  for (auto phase = 0s; phase <= 20s; ++phase) {
    Encoder encoder;
    encoder.show();
    encoder.settle(20s + phase);
    encoder.recommendations.clear();
    encoder.target(60'000);
    encoder.settle(8s);
    encoder.target(1'700'000);
    encoder.settle();
    EXPECT_TRUE(encoder.recommendations.empty()) << phase.count();
  }
}

TEST(Pace, RemembersWhenItIsGivenTheSamePointsButBeginsItsWindowAnewWhenAsked) {
  Encoder encoder;
  encoder.show();
  encoder.target(500'000);
  encoder.settle(15s);
  ZarPaceSetEncoderParams(*encoder.pace, kLarge, 2, std::nullopt, true);
  EXPECT_GT(encoder.run(60s), 19s);
  ASSERT_EQ(encoder.point, kMedium);

  ZarPaceApplySetUp(*encoder.pace, {.allowed = {{kLarge, kMedium, kSmall}}});
  EXPECT_EQ(encoder.settle(6s), kMedium);
}

TEST(Pace, ChoosesPointAndLayersByTargetAndRequest) {
  struct Case {
    const char* what;
    std::uint32_t target;
    ZarShowRequest request;
    ZarPaceOptions options;
    Point point;
    ZarVideoOperatingModeLevel b, s;
  };
  const Case cases[] = {
      {"plenty", 1'700'000, {}, {}, kLarge, High, Med},
      {"less than the picture needs", 900'000, {}, {}, kLarge, Low, Low},
      {"less than three fifths of that", 820'000, {}, {}, kMedium, High, Med},
      {"a poor receiver wants three layers", 1'700'000, {.minBandwidth = 50'000}, {}, kLarge, High, High},
      {"which must be paid for", 1'400'000, {.minBandwidth = 50'000}, {}, kMedium, High, High},
      {"unless there is only one", 1'400'000, {.minBandwidth = 50'000}, {.singleLayer = true}, kLarge, High, Med},
      {"so does a small one", 1'700'000, {.minPixelRate = 1'000'000}, {}, kLarge, High, High},
      {"one of half its pixels wants two", 900'000, {.minPixelRate = 10'000'000}, {}, kMedium, High, Med},
      {"one layer serves who gets the whole target", 900'000, {.minBandwidth = 1'000'000}, {}, kLarge, Low, Low},
      {"but not who gets less", 900'000, {.minBandwidth = 500'000}, {}, kMedium, High, Med},
      {"nothing fits", 20'000, {}, {}, kSmall, Low, Low},
      {"starving is allowed", 20'000, {}, {.lowBitrateModeAllowed = true}, kLarge, Low, Low},
  };
  for (const Case& each : cases) {
    Encoder encoder({kSmall, kLarge, kMedium}, each.options);
    encoder.target(each.target);
    encoder.show(each.request);
    EXPECT_EQ(encoder.settle(), each.point) << each.what;
    EXPECT_EQ(encoder.mode, (ZarVideoOperatingMode{Med, each.b, each.s, 7})) << each.what;
  }
}

TEST(Pace, KeepsToTheResourceManagersLimitAndToWhatTheSourceOffers) {
  Encoder encoder({kLarge, {1280, 720, 15}, kMedium, {320, 180, 10}});
  encoder.show();
  const std::pair<Point, Point> limits[] = {{{1280, 720, 20}, {1280, 720, 15}},
                                            {{960, 540, 30}, kMedium},
                                            {{640, 360, 15}, {320, 180, 10}},
                                            {{16, 9, 1}, {320, 180, 10}},
                                            {{1920, 1080, 60}, kLarge}};
  for (const auto& [limit, point] : limits) {
    ZarPaceApplySetUp(*encoder.pace, {.current = limit});
    EXPECT_EQ(encoder.settle(6s), point) << limit.width;
  }
  EXPECT_TRUE(ZarPaceSetEncoderParams(*encoder.pace, {1000, 700, 30}, 1, std::nullopt));
}

TEST(Pace, ChoosesAnewEveryFiveSecondsHoweverOftenTheLimitChanges) {
  Encoder encoder;
  encoder.show();
  encoder.run(1ms);
  for (const Point& limit : {kMedium, kSmall, kLarge}) {
    ZarPaceApplySetUp(*encoder.pace, {.current = limit});
    EXPECT_NEAR(encoder.run(60s) / 1ms, 5000, 50);
    EXPECT_EQ(encoder.point, limit);
  }
}

TEST(Pace, BringsAnEncoderDownToPointsThatHaveBecomeFewer) {
  Encoder encoder;
  encoder.show();
  ZarPaceApplySetUp(*encoder.pace, {.allowed = {{{640, 360, 15}, {320, 180, 15}}}});
  EXPECT_EQ(encoder.settle(6s), (Point{640, 360, 15}));
}

TEST(Pace, IsSilentUntilARequestHasComeAndThenNamesTheLeastBitRate) {
  Encoder encoder;
  encoder.target(60'000);
  EXPECT_EQ(encoder.settle(), kLarge);
  EXPECT_TRUE(encoder.recommendations.empty());

  const std::pair<ZarShowRequest, std::uint32_t> requests[] = {
      {{.bandwidth = 800'000}, 1'000'000},
      {{.bandwidth = 800'000, .minBandwidth = 80'000}, 100'000},
      {{.minBandwidth = 30'000}, 50'000}};
  for (const auto& [request, least] : requests) {
    encoder.show(request);
    encoder.run(1ms);
    EXPECT_TRUE(encoder.recommendations.back().bitrateRangeChange);
    EXPECT_EQ(encoder.recommendations.back().minBitrate, least);
    EXPECT_EQ(encoder.recommendations.back().sourceId, "camera");
  }
  EXPECT_EQ(encoder.point, kSmall);

  encoder.point.frameRate = 19;
  encoder.show({.minBandwidth = 90'000});
  encoder.run(1ms);
  EXPECT_EQ(encoder.recommendations.back().minBitrate, 100'000u) << "few frames need less room above it";
}

TEST(Pace, AnEncoderMayAskForASmallerSizeUnlessThatIsSwitchedOff) {
  Encoder encoder;
  encoder.show();
  encoder.settle(1s);
  const auto after = [&](ZarPaceDegradation type, const Point& point) {
    ZarPaceSetGdParams(*encoder.pace, {point.width, point.height}, type);
    return encoder.settle(6s);
  };
  using enum ZarPaceDegradation;
  const std::tuple<ZarPaceDegradation, Point, Point, std::size_t> steps[] = {
      {Downsample, kLarge, kMedium, 1}, {Downsample, kMedium, kSmall, 2}, {Downsample, kSmall, kSmall, 2},
      {Upsample, kMedium, kMedium, 1},  {Upsample, kLarge, kLarge, 0},    {Downsample, {638, 358, 30}, kSmall, 2},
      {Upsample, kLarge, kLarge, 0},    {Downsample, kLarge, kMedium, 1}};
  for (const auto& [type, size, point, withheld] : steps) {
    EXPECT_EQ(after(type, size), point) << size.width;
    EXPECT_EQ(ZarPaceGetWithheldSizes(*encoder.pace).size(), withheld) << size.width;
  }
  ZarPaceApplySetUp(*encoder.pace, {.current = kLarge});
  EXPECT_EQ(encoder.settle(6s), kMedium) << "a new limit doesn't end it";
  EXPECT_EQ(after(Upsample, kLarge), kLarge);
  ZarPaceApplySetUp(*encoder.pace, {.disableDegradation = true});
  EXPECT_EQ(after(Downsample, kLarge), kLarge);
}

}  // namespace
