#include <cmath>

#include "tests/zar/deriduzuviz/devices/fakes.h"
#include "zar/deriduzuviz/devices/cameramotion.h"
#include "zar/deriduzuviz/devices/videoframe.h"
#include "zar/deriduzuviz/devices/videorules.h"
#include "zar/deriduzuviz/mediaformat/mediaformat.h"
#include "zar/xmpp/fecc.xsd.h"

namespace {

using namespace std::chrono_literals;
using std::chrono::nanoseconds;
using testing::ElementsAre;
using Size = ZarVideoSize;
using Capabilities = std::vector<ZarVideoCapturerCapability>;

constexpr auto k30 = 33'333'333ns, k15 = 66'666'666ns, k5 = 200'000'000ns;

ZarVideoCapturerCapability offer(Size size, nanoseconds interval = k30, std::vector<ZarFourCC> formats = {kZarYUY2}) {
  return {size, {{interval, interval, {}, std::move(formats)}}};
}

std::vector<Size> sizesOf(const ZarVideoSourceConstraints& constraints) {
  std::vector<Size> sizes;
  for (const auto& capability : constraints.capabilities.value())
    sizes.push_back({capability.width, capability.height});
  return sizes;
}

TEST(VideoRules, TheClosestCapability) {
  const struct {
    const char* why;
    Capabilities offered;
    Size wanted;
    int chosen;
    bool allowLarger = true;
  } cases[] = {
      {"exact", {offer({640, 480}), offer({1280, 720}), offer({1920, 1080})}, {1280, 720}, 1},
      {"none covers", {offer({640, 480}), offer({800, 600})}, {1280, 720}, 1},
      {"covering beats nearer", {offer({1200, 700}), offer({1920, 1080})}, {1280, 720}, 1},
      {"one side covers", {offer({1920, 1080}), offer({960, 720})}, {1280, 720}, 1},
      {"the rate counts", {offer({1280, 720}, k5), offer({1600, 900})}, {1280, 720}, 1},
      {"the first of equals", {offer({1280, 720}), offer({1280, 720})}, {1280, 720}, 0},
      {"not larger", {offer({1920, 1080}), offer({640, 360})}, {1280, 720}, 1, false},
      {"upright wanted", {offer({1280, 720})}, {720, 1280}, -1},
      {"upright offered", {offer({720, 1280}), offer({320, 180})}, {1280, 720}, 1},
      {"nothing offered", {}, {1280, 720}, -1},
      {"no width", {offer({720, 1280})}, {0, 720}, -1},
      {"no height", {offer({1280, 720})}, {1280, 0}, -1},
  };
  for (const auto& c : cases) {
    const auto* const found = DarodLocalCameraGetClosestCapability(c.offered, c.wanted, k30, c.allowLarger);
    EXPECT_EQ(found ? found - c.offered.data() : -1, c.chosen) << c.why;
  }
}

TEST(VideoRules, WhatACameraCapturesAndOffers) {
  const struct {
    ZarVideoCapturerCapability offered;
    Size wanted;
    nanoseconds interval;
    DarodCameraChoice choice;
  } cases[] = {
      {offer({1280, 720}, k30, {kZarMJPG, kZarYUY2}), {640, 480}, k30, {{{1280, 720}, k30}, {640, 360}, k30}},
      {offer({640, 360}, k30, {kZarMJPG, kZarI420}), {640, 360}, k30, {{{640, 360}, k30, kZarI420}, {640, 360}, k30}},
      {offer({640, 480}, k15), {1920, 1080}, k30, {{{640, 480}, k15}, {640, 360}, k30}},
      {offer({640, 360}), {640, 360}, 0ns, {{{640, 360}, k30}, {640, 360}, 1ns}},
      {{{640, 360}, {{k30, k30}, {k15, k15}, {k5, k5}}}, {640, 360}, 80ms, {{{640, 360}, k15}, {640, 360}, 80ms}},
      {{{640, 360}, {{k30, k5}}}, {640, 360}, 80ms, {{{640, 360}, 80ms}, {640, 360}, 80ms}},
  };
  for (const auto& c : cases)
    EXPECT_EQ(DarodLocalCameraChoose({&c.offered, 1}, c.wanted, c.interval), c.choice) << &c - cases;
}

TEST(VideoRules, Snap) {
  const std::pair<Size, Size> cases[] = {{{1919, 1079}, {1280, 720}}, {{1920, 1080}, {1920, 1080}},
                                         {{1000, 1000}, {960, 540}},  {{700, 1000}, {540, 960}},
                                         {{700, 1300}, {540, 960}},   {{319, 179}, {320, 180}},
                                         {{639, 2}, {320, 180}},      {{9000, 9000}, {3840, 2160}}};
  for (const auto& [size, snapped] : cases) EXPECT_EQ(DarodVideoSnapToStandardSize(size), snapped);
}

TEST(VideoRules, TheCamerasLadder) {
  const auto ladder = DarodLocalCameraLadder({}, {1920, 1080}, k30);
  const Size low{320, 180};
  EXPECT_THAT(sizesOf(ladder), ElementsAre(low, low, low, low, Size{480, 270}, Size{640, 360}, Size{960, 540},
                                           Size{1280, 720}, Size{1600, 900}, Size{1920, 1080}));
  std::vector<long> slower;
  for (const auto& step : *ladder.capabilities) slower.push_back(step.frameIntervalRanges.at(0).lastInterval / k30);
  EXPECT_THAT(slower, ElementsAre(1, 2, 3, 4, 1, 1, 1, 1, 1, 1));

  const Size tiny{160, 90};
  EXPECT_THAT(sizesOf(DarodLocalCameraLadder({}, low, k30)), ElementsAre(tiny, tiny, tiny, tiny, low));
  const auto cut = DarodLocalCameraLadder({}, {642, 480}, k30);
  EXPECT_EQ(cut.maxWidth.effective(), 642u);
  EXPECT_EQ(cut.maxHeight.effective(), 360u);
}

TEST(VideoRules, WhatSharesOffer) {
  const auto bounds = [](std::uint32_t width, std::uint32_t height) {
    return DarodFrameBounds{5s, k30, width, 300, height, 200};
  };
  const auto fitted = [&](Size captured, Size most) {
    return sizesOf(DarodVideoCapabilityCreateMaxSizeConstraints(bounds(most.width, most.height), captured, 9)).at(0);
  };
  EXPECT_EQ(fitted({1920, 1080}, {1280, 1280}), (Size{1280, 720}));
  EXPECT_EQ(fitted({1000, 2000}, {1280, 720}), (Size{360, 720}));
  EXPECT_EQ(fitted({640, 480}, {1280, 720}), (Size{640, 480}));
  EXPECT_EQ(fitted({0, 0}, {1280, 720}), (Size{1280, 720}));
  EXPECT_EQ(fitted({0, 0}, {0, 0}), Size{});

  const auto all = DarodVideoCapabilityCreateMaxSizeConstraints(bounds(1280, 720), {}, 9);
  EXPECT_THAT((std::array{all.minWidth.effective(), all.maxWidth.effective(), all.minHeight.effective(),
                          all.maxHeight.effective(), all.preference.effective()}),
              ElementsAre(300u, 1280u, 200u, 720u, 9u));
  EXPECT_EQ(all.maxFrameInterval.effective(), 5s);
  EXPECT_EQ(all.minFrameInterval.effective(), k30);
  EXPECT_EQ(all.capabilities->at(0).frameIntervalRanges.at(0).firstInterval, 5s);

  EXPECT_THAT(sizesOf(DarodVideoCapabilityCreateLadderConstraints(bounds(1000, 1000), {1280, 720}, 1)),
              ElementsAre(Size{853, 480}, Size{640, 360}, Size{512, 288}, Size{427, 240}, Size{366, 206}));
  EXPECT_THAT(sizesOf(DarodVideoCapabilityCreateDiscreteConstraints({5s, k30, 1279, 719, 2}, 9)),
              ElementsAre(Size{639, 359}));
  EXPECT_THAT(sizesOf(DarodVideoCapabilityCreateDiscreteConstraints({5s, k30, 1279, 719, 0}, 9)), ElementsAre());
}

TEST(VideoRules, RatesAndThreads) {
  const auto need = [](std::vector<std::optional<nanoseconds>> encoders, bool hasPreviews) {
    return DarodShareCaptureNeed(encoders, hasPreviews, k5, 1s);
  };
  EXPECT_EQ(need({}, false), DarodCaptureNeed{});
  EXPECT_EQ(need({}, true), DarodCaptureNeed{k5});
  EXPECT_EQ(need({k15, std::nullopt, k30}, true), DarodCaptureNeed{k30});
  EXPECT_EQ(need({std::nullopt}, true), (DarodCaptureNeed{1s, true}));
  EXPECT_EQ(need({0ns, k30}, false), DarodCaptureNeed{1s});

  const auto threads = DarodLocalMonitorThreadCount;
  EXPECT_THAT((std::array{threads(2160, k30), threads(2160, 100ms), threads(1080, k15), threads(1080, 100ms),
                          threads(720, k30)}),
              ElementsAre(3, 2, 2, 1, 1));
  EXPECT_EQ(DarodLocalCameraJudgeFrameRate({{1920, 1080}, k30}, 21 * 30).stepDownTo, std::nullopt);
  EXPECT_EQ(DarodLocalCameraJudgeFrameRate({{1920, 1080}, k30}, 21 * 30 - 1).stepDownTo, (Size{1280, 720}));
}

TEST(MediaFormat, CodesAndNames) {
  for (int value = 0; value <= 30; ++value) {
    const auto format = static_cast<DarodMediaFormat>(value);
    EXPECT_EQ(DarodMediaFormatFromFourCC(DarodMediaFormatToFourCC(format)), format);
  }
  const std::tuple<int, std::string, std::string> cases[] = {{0, "in16", "DAROD_MEDIAFORMAT_IN16"},
                                                             {2, "NULL", "DAROD_MEDIAFORMAT_NULL"},
                                                             {16, "raw ", "DAROD_MEDIAFORMAT_raw"},
                                                             {23, "MJPG", "DAROD_MEDIAFORMAT_MJPG"},
                                                             {30, "Y8  ", "DAROD_MEDIAFORMAT_Y8"},
                                                             {31, "NULL", "Unknown"},
                                                             {-1, "NULL", "Unknown"}};
  for (const auto& [value, code, name] : cases) {
    EXPECT_EQ(ZarFourCCName(DarodMediaFormatToFourCC(static_cast<DarodMediaFormat>(value))), code);
    EXPECT_EQ(DarodMediaFormatToString(static_cast<DarodMediaFormat>(value)), name);
  }
  EXPECT_EQ(DarodMediaFormatFromFourCC(0x30323449), DarodMediaFormat::I420);
  EXPECT_EQ(DarodMediaFormatFromFourCC(ZarFourCCOf("IN16")), DarodMediaFormat::Null);
}

TEST(VideoFrame, ResizingKeepsTheShapeOrCutsTheEdges) {
  ZarBufferPool pool;
  const auto canvas = *ZarVideoFrameAllocate(kZarI420, {64, 48}, pool);
  std::memset(canvas.data(0), 200, 64 * 48 * 3 / 2);
  std::memset(canvas.data(0), 20, 64 * 6);  // what a 16:9 picture loses at the top

  const auto kept = DarodVideoFrameResizeFrame(canvas.frame, {32, 18}, kZarI420, true, pool).value();
  EXPECT_EQ(kept.size(), (Size{24, 18}));
  EXPECT_NEAR(kept.planes[0].data[0], 20, 2);
  const auto cut = DarodVideoFrameResizeFrame(canvas.frame, {33, 19}, kZarI420, false, pool).value();
  EXPECT_EQ(cut.size(), (Size{32, 18}));
  EXPECT_NEAR(cut.planes[0].data[0], 200, 2);
  EXPECT_EQ(DarodVideoFrameResizeFrame(canvas.frame, {64, 48}, kZarI420, false, pool)->planes[0].data, canvas.data(0));
  EXPECT_EQ(DarodVideoFrameResizeFrame(canvas.frame, {64, 48}, kZarBGRA, false, pool)->format, kZarBGRA);
  EXPECT_FALSE(DarodVideoFrameResizeFrame(canvas.frame, {0, 18}, kZarI420, false, pool));
  EXPECT_FALSE(DarodVideoFrameResizeFrame(canvas.frame, {32, 18}, kZarMJPG, false, pool));
}

ZarXmppFeccCommands commandsOf(std::vector<ZarXmppFeccCommands::Commands> commands) {
  return {.commands = std::move(commands)};
}
using Go = ZarXmppFeccGo;
using Nudge = ZarXmppFeccNudge;
using Set = ZarXmppFeccSet;

TEST(CameraMotion, WhatMotorsAreTold) {
  using enum DarodCameraMotorPlan::Action;
  const std::pair<ZarXmppFeccCommands, DarodCameraMotorPlan> cases[] = {
      {commandsOf({}), {Stop}},
      {commandsOf({ZarXmppFeccStop{"pan"}}), {Stop}},
      {commandsOf({Go{"pan", 1, 100}, Go{"tilt", -0.5, 200}, Go{"pan", 0.25, UINT32_MAX}}),
       {Move, 0.25, -0.5, 0, UINT32_MAX * 1ms}},
      {commandsOf({Go{"pan", 1, 100}, ZarXmppFeccNudge{"zoom", -3}}), {Nudge, 0, 0, -3}},
      {commandsOf({Go{"pan", NAN, 100}, Go{"zoom", INFINITY, 100}, Go{"roll", 1, 100}}), {Stop}},
  };
  for (const auto& c : cases) EXPECT_EQ(DarodCameraPlanMotors(c.first), c.second) << &c - cases;
}

TEST(CameraMotion, TheCropFollowsTheCommands) {
  const std::pair<ZarXmppFeccCommands, std::optional<ZarVideoRect>> cases[] = {
      {commandsOf({Set{"tilt", 1}}), std::nullopt},
      {commandsOf({Set{"zoom", 1}, Set{"pan", 0.5}, Set{"tilt", 0.5}}), {{480, 270, 320, 180}}},
      {commandsOf({Nudge{"zoom", 1}}), {{48, 26, 1184, 666}}},
      {commandsOf({Nudge{"zoom", INT32_MAX}, Set{"pan", 7}, Nudge{"tilt", -6}}), {{960, 540, 320, 180}}},
      {commandsOf({Set{"zoom", 1}, Set{"pan", NAN}, Set{"Zoom", 0}}), {{480, 270, 320, 180}}},
  };
  for (const auto& c : cases) {
    DarodLocalCameraDigitalPtz ptz;
    DarodLocalCameraDigitalPtzApply(ptz, c.first);
    EXPECT_EQ(DarodLocalCameraDigitalPtzCropRect(ptz, {1280, 720}), c.second) << &c - cases;
  }
}

TEST(CameraMotion, ARateRampsUpAndEndsAtTheBound) {
  DarodLocalCameraDigitalPtz ptz{{}, {}};
  auto now = std::chrono::steady_clock::time_point(100h);
  DarodLocalCameraDigitalPtzApply(ptz, commandsOf({Go{"pan", 0.9}, Go{"tilt", NAN}}));
  DarodLocalCameraDigitalPtzStep(ptz, now);
  EXPECT_EQ(ptz.pan.position, 0);
  DarodLocalCameraDigitalPtzStep(ptz, now += 150ms);
  EXPECT_NEAR(ptz.pan.rate, 0.2, 1e-9);
  DarodLocalCameraDigitalPtzStep(ptz, now += 1s);
  EXPECT_NEAR(ptz.pan.position, 0.03 + 0.3, 1e-9);
  DarodLocalCameraDigitalPtzStep(ptz, now += 10s);
  EXPECT_THAT((std::array{ptz.pan.position, ptz.pan.rate, ptz.pan.targetRate, ptz.tilt.position}),
              ElementsAre(1, 0, 0, 0));
}

}  // namespace
