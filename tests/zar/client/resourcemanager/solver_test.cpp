#include "zar/client/resourcemanager/solver.h"

#include <gmock/gmock.h>

#include "tests/zar/client/resourcemanager/machine.h"
#include "zar/client/resourcemanager/bandwidthstep.h"
#include "zar/client/resourcemanager/capabilities.h"
#include "zar/client/resourcemanager/cpuscore.h"
#include "zar/client/resourcemanager/ideal.h"
#include "zar/client/resourcemanager/sinkcount.h"
#include "zar/client/resourcemanager/utilization.h"

using namespace std::chrono_literals;
using Processor = ovra5::platform::ProcessorDescription;
using Source = ZarVideoSourceConstraints;
using enum Processor::Architecture;
constexpr auto kIntel = Processor::Vendor::Intel, kAmd = Processor::Vendor::Amd;
using enum ZarVideoOperatingModeLevel;
using testing::ElementsAre;

namespace {

ZarVideoSourceConfigurations solve(std::vector<Source> sources, std::uint64_t pixelRate, bool cameras = true) {
  return ZarResourceManagerProcessVideoSourceConstraints({.videoSourceConstraints = sources, .processor = kMachine}, {},
                                                         pixelRate, [&](auto&) { return cameras; });
}

std::vector<ZarVideoSourceCapability> offering(std::vector<ZarVideoCapability> formats) {
  std::vector<ZarVideoSourceCapability> capabilities;
  for (const auto& [width, height, interval] : formats) capabilities.push_back({width, height, {{interval, interval}}});
  return capabilities;
}

TEST(CpuScore, WeighsMegahertzByGenerationAndGivesAtLeastOneThread) {
  const std::tuple<Processor, std::uint32_t, std::uint32_t> cases[] = {
      {{X86, kIntel, 23, 4, 3000, false, true}, 162'000, 3},
      {{X64, kIntel, 0, 8, 1000}, 48'000, 6},
      {{X64, kAmd, 23, 16, 1000, false, true}, 77'760, 6},
      {{X64, kAmd, 0, 1, 1000}, 810, 1},
      {{Arm, Processor::Vendor::Qualcomm, 0, 8, 1000, true}, 32'000, 2},
      {{Arm64, Processor::Vendor::Apple, 75, 5, 1000, true}, 36'000, 4},
      {{X64, kIntel, 23, 4, 0}, 6000, 3}};
  for (const auto& [processor, score, threads] : cases) {
    EXPECT_EQ(ZarResourceManagerGetCpuScore(processor), score);
    EXPECT_EQ(ZarResourceManagerGetEncoderThreadCount(1920, 1080, processor), threads) << score;
  }
}

TEST(Capabilities, TablesAndRanges) {
  EXPECT_EQ(ZarResourceManagerBuildCapabilities({}, {16, 9}).size(), 12u * 4);
  EXPECT_EQ(ZarResourceManagerBuildCapabilities({}, {4, 3}).size(), 23u * 4);
  const auto expand = [](auto first, auto last) {
    return ZarResourceManagerExpandCapabilities({{640, 360, {{first, last}}}}, {});
  };
  EXPECT_THAT(expand(every(30), every(15)), ElementsAre(wide(360, 30), wide(360, 15)));
  EXPECT_THAT(expand(every(27), every(30)), ElementsAre(wide(360, 27), wide(360, 28), wide(360, 29), wide(360, 30)));
  EXPECT_THAT(expand(0ns, every(30)), ElementsAre(wide(360, 30)));
  EXPECT_LE(expand(1s, 1ns).size(), 1001u);
}

TEST(Solver, BudgetsNeed64Bits) {
  const ZarResourceConstraints large{.maxVideoSendBitrate = {253'000'000, 300'000'000},
                                     .processor = {X64, kIntel, 16, 180, 3000}};
  EXPECT_EQ(ZarResourceManagerComputeDecodeBudget(large, {}, 0).processor, 540'000ull * 8910 / 100 * 45);
  EXPECT_EQ(ZarResourceManagerComputeEncodeBudget(large, {}, 0).bandwidth, 17 * 253'000'000ull);
  EXPECT_EQ(ZarResourceManagerComputeEncodeBudget(large, {}, 100).rate(), 540'000ull * 45);
}

TEST(Solver, ChoosesACamerasFormat) {
  struct Case {
    const char* what;
    Source source;
    std::uint64_t pixelRate;
    ZarVideoCapability format;
  };
  const auto leaning = [](std::uint32_t value, std::uint32_t levels) {
    return Source{.temporalSpatialTradeoff = {value}, .tradeoffLevels = {levels}};
  };
  const Case cases[] = {
      {"pixels before frame rate", {}, 21'000'000, wide(1080, 10)},
      {"unless the interval is bounded", {.maxFrameInterval = {every(15)}}, 21'000'000, wide(810, 15)},
      {"which is exact", {.maxFrameInterval = {every(15) - 1ns}}, 21'000'000, wide(540, 30)},
      {"or the trade-off says so", leaning(0, 5), 21'000'000, wide(540, 30)},
      {"the smaller limit holds",
       {.maxHeight = {720, 360}, .minFrameInterval = {every(15)}},
       99'000'000,
       wide(360, 15)},
      {"a pixel rate", {.maxHeight = {720}, .maxPixelRate = {10'000'000}}, 99'000'000, wide(720, 10)},
      {"the table of its aspect",
       {.frameAspectWidth = {4}, .frameAspectHeight = {3}, .maxWidth = {500}},
       99'000'000,
       {480, 360, every(30)}},
      {"what cropping leaves most of",
       {.capabilities = offering({{2000, 2000, every(10)}, {640, 480, every(10)}}),
        .frameAspectWidth = {16},
        .frameAspectHeight = {9}},
       99'000'000,
       {640, 480, every(10)}},
      {"the first of equals",
       {.capabilities = offering({{400, 100, every(5)}, {400, 100, every(5) - 1ns}})},
       9'000'000,
       {400, 100, every(5)}},
      {"no room", {}, 400'000, kZarVideoNoCapability},
      {"no size", {.minHeight = {4000}}, 99'000'000, kZarVideoNoCapability},
      // Each of these would divide by 0.
      {"no levels", leaning(0, 0), 21'000'000, wide(1080, 10)},
      {"one level", leaning(0, 1), 21'000'000, wide(1080, 10)},
      {"too many levels", leaning(0, 34), 21'000'000, wide(1080, 10)},
      {"an aspect of 0", {.frameAspectWidth = {0}, .frameAspectHeight = {9}}, 21'000'000, wide(1080, 10)},
      {"intervals of 0", {.minFrameInterval = {0ns}, .maxFrameInterval = {0ns}}, 21'000'000, wide(1080, 10)},
      {"formats of 0",
       {.capabilities = offering({{0, 0, every(5)}, {640, 360, 0ns}})},
       21'000'000,
       kZarVideoNoCapability},
  };
  for (const Case& each : cases) EXPECT_EQ(solve({each.source}, each.pixelRate).at(0).format, each.format) << each.what;
  EXPECT_EQ(ZarVideoSourceConstraintsGetTradeoff(leaning(0, 5)), (ZarTradeoff{true, 2, 2}));
  EXPECT_EQ(ZarVideoSourceConstraintsGetTradeoff(leaning(20, 5)), (ZarTradeoff{false, 1, 2}));
}

TEST(Solver, TheIdealPointLiesOnTheDiagonalOrBesideIt) {
  const auto ideal = [](std::uint64_t pixelRate, ZarTradeoff tradeoff) {
    const auto point = ZarResourceManagerComputeIdealOperatingPoint(pixelRate, 1080, tradeoff, {});
    return std::pair(point.height, ZarFrameRateOf(point.frameInterval));
  };
  EXPECT_EQ(ideal(1, {}), std::pair(180u, 7u));
  EXPECT_EQ(ideal(99'000'000, {}), std::pair(1080u, 30u));
  EXPECT_EQ(ideal(13'100'000, {}), std::pair(630u, 18u));
  EXPECT_EQ(ideal(13'100'000, {true, 2, 2}), std::pair(450u, 30u));
  EXPECT_EQ(ideal(13'100'000, {false, 2, 2}), std::pair(990u, 7u));
}

TEST(Solver, SplitsByPreferenceAndLetsAShareKeepItsSize) {
  const Source screen{.capabilities = offering({wide(360, 30), wide(1080, 30)}), .preference = {11}};
  Source preferred = screen;
  preferred.preference = {10};
  const auto solved = solve({preferred, screen}, 1920 * 1080 * 15, false);
  EXPECT_EQ(solved.at(0).format, wide(1080, 10));
  EXPECT_EQ(solved.at(1).format, wide(1080, 5));
  EXPECT_EQ(solved.at(1).bitrate, 1920u * 1080 * 5 / 17);
  EXPECT_EQ(solved.at(1).encodingThreads, 6u);
  EXPECT_EQ(solve({screen}, 999'000'000, false).at(0).format, wide(1080, 30));
  const Source slow{.capabilities = offering({wide(360, 5)}), .minFrameInterval = {every(10)}};
  EXPECT_EQ(solve({slow}, 999'000'000, false).at(0).format, wide(360, 10));
}

TEST(Solver, ChoosesTheOperatingMode) {
  const auto modeOf = [](Source source) { return solve({source}, 999'000'000).at(0).operatingMode; };
  EXPECT_EQ(modeOf({.maxHeight = {1080}}), (ZarVideoOperatingMode{High, Med, High, 1}));
  EXPECT_EQ(modeOf({}), (ZarVideoOperatingMode{Low, Med, High, 1}));
  EXPECT_EQ(modeOf({.maxHeight = {360}, .firstEncoderMode = 2, .secondEncoderMode = 2}),
            (ZarVideoOperatingMode{Low, Med, High, 2}));
  EXPECT_EQ(modeOf({.operatingMode = {{Med, Low, Med, 3}}}), (ZarVideoOperatingMode{Med, Low, Med, 3}));
}

TEST(Solver, TheIdealConfigurationOfAMachine) {
  const auto ideal = [](float cpu) {
    return ZarResourceManagerComputeIdealVideoSourceConfiguration({.maxFrameInterval = {every(30)}}, cpu, {}, kMachine);
  };
  EXPECT_EQ(ideal(150).pixelRate, 32'076'000u);
  EXPECT_EQ(ideal(100).source.value().format, wide(720, 30));
  EXPECT_EQ(ideal(80).source.value().format, wide(630, 30));
  EXPECT_FALSE(ideal(-5).source);
}

TEST(Solver, SinksShareByTheirWishesAndOneWithoutIsSkipped) {
  const auto shares = [](std::vector<ZarVideoSinkConstraints> sinks, std::uint64_t pixelRate) {
    std::vector<std::uint64_t> rates;
    const auto solved = ZarResourceManagerProcessVideoSinkConstraints(sinks, pixelRate);
    for (const auto& sink : solved.value_or(std::vector<ZarVideoSinkConfiguration>()))
      rates.push_back((sink.pixelRate + 1) / 10);
    return solved ? std::optional(rates) : std::nullopt;
  };
  auto endless = sinkOf("c", 720);
  endless.minFrameInterval = 0ns;
  EXPECT_EQ(shares({sinkOf("a", 720), {}, endless, sinkOf("b", 360)}, 5000), (std::vector<std::uint64_t>{400, 100}));
  EXPECT_EQ(shares(std::vector(20, sinkOf("a", 2160)), 2000), std::vector<std::uint64_t>(20, 10))
      << "a sum beyond 32 bits";
  EXPECT_EQ(shares({sinkOf("a", 720), sinkOf("b", 360)}, 4), std::nullopt);
  EXPECT_EQ(shares({endless}, 5000), std::nullopt);
}

TEST(Solver, ChoosesAnAudioFormat) {
  const std::vector<ZarAudioSourceCapability> formats{
      {0, 20000, 2, 16}, {16000, 20000, 1, 16}, {48000, 30000, 2, 16}, {48000, 10000, 2, 16}, {48000, 20000, 1, 16}};
  const auto solved = ZarResourceManagerProcessAudioSourceConstraints(
      {{.capabilities = formats},
       {.capabilities = formats, .minChannels = {3}},
       {.capabilities = formats, .minChannels = {2}},
       {.capabilities = formats, .maxSamplingRate = {32000}, .sourceValue = 9}});
  ASSERT_EQ(solved.size(), 3u);
  EXPECT_EQ((std::vector{solved[0].format, solved[1].format, solved[2].format}),
            (std::vector{formats[4], formats[3], formats[1]}));
  EXPECT_EQ(solved[2].sourceValue, 9u);
}

TEST(BandwidthStep, TakesTheNextSizeBeforeTheNextFrameRate) {
  const Source any, oneSize{.capabilities = {{{640, 360, {{every(1), every(30)}}}}}};
  const std::tuple<Source, ZarVideoCapability, bool, std::optional<ZarVideoCapability>> cases[] = {
      {any, wide(360, 15), true, wide(450, 15)},     {any, wide(360, 30), false, wide(270, 30)},
      {oneSize, wide(360, 15), true, wide(360, 22)}, {oneSize, wide(360, 15), false, wide(360, 10)},
      {oneSize, wide(360, 30), true, std::nullopt},  {{.minHeight = {360}}, wide(360, 7), false, std::nullopt}};
  for (const auto& [source, current, increase, next] : cases)
    EXPECT_EQ(ZarVideoSourceChooseStep(source, {}, current, increase), next)
        << testing::PrintToString(current) << increase;

  const ZarResourceConstraints two{.videoSourceConstraints = {{"a", {}}, {.sourceId = "b", .preference = {1}}}};
  const ZarVideoSourceConfigurations running{{"a", wide(360, 10)}, {"b", wide(180, 10)}};
  EXPECT_EQ(ZarResourceManagerComputeRequiredPixelRate(two, running, "a", 1000), 576'000u * 6);
  EXPECT_EQ(ZarResourceManagerComputeRequiredPixelRate(two, running, "a", 5'000'000), 6'000'000u);
}

TEST(SinkCount, FallsAtHalfAWindowAndRisesOnlyAtAWholeOne) {
  const auto after = [](int samples, std::uint32_t room, std::uint32_t configured, std::uint32_t count) {
    ZarSinkCountSampler sampler;
    sampler.add(room, 9, 0, std::nullopt);
    while (--samples > 0) sampler.add(room, 9, configured, count);
    return sampler.add(room, 9, configured, count);
  };
  EXPECT_EQ((std::vector{after(31, 8, 2, 4), after(16, 8, 2, 4), after(17, 2, 1, 6)}), (std::vector{5u, 4u, 6u}));
  EXPECT_EQ((std::vector{after(31, 2, 1, 6), after(16, 2, 1, 6), after(16, 2, 8, 8), after(16, 0, 1, 1)}),
            (std::vector{4u, 4u, 3u, 1u}));
}

TEST(BandwidthMeter, JudgesItsWindows) {
  using Level = ZarUsageLevel;
  const ovra5::Clock::Time start(1h);
  const auto windows = [&](std::optional<std::uint32_t> available, std::uint32_t usage, auto age) {
    ZarBandwidthMeter meter;
    meter.start(start);
    for (int i = 0; i < 1500; ++i) meter.add(available, usage, start + 20s - age);
    return meter.measure(start + 20s, {});
  };
  const auto sending = [&](std::uint32_t available, std::uint32_t usage, std::uint32_t wanted) {
    return ZarResourceManagerMeasureSendBandwidth(windows(available, usage, 4s).value(), 100'000, wanted).level;
  };
  EXPECT_EQ((std::vector{sending(200'000, 100'000, 100'000), sending(110'000, 100'000, 100'000),
                         sending(200'000, 100'000, 300'000), sending(50'000, 80'000, 100'000),
                         sending(60'000, 80'000, 100'000)}),
            (std::vector{Level::Low, Level::Normal, Level::Normal, Level::High, Level::Normal}));
  EXPECT_EQ(ZarResourceManagerMeasureRecvBandwidth(windows(100'000'000, 200'000'000, 0s).value()),
            (ZarBandwidthReport{Level::High, 200'000'000, 100'000'000}));
  EXPECT_FALSE(windows(std::nullopt, 1, 0s));
  EXPECT_FALSE(windows(1, 1, 5s));
}

}  // namespace
