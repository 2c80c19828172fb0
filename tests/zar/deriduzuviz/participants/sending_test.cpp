#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/zar/deriduzuviz/kit/scriptedroom.h"
#include "zar/deriduzuviz/participants/remoterenderer.h"
#include "zar/deriduzuviz/participants/remotespeaker.h"

using namespace std::chrono_literals;
using namespace test;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

constexpr auto kCamera = ZAR_SOURCETYPE_InteractiveVideo, kShare = ZAR_SOURCETYPE_NoninteractiveVideo,
               kSound = ZAR_SOURCETYPE_InteractiveAudio;

struct Sending : testing::Test {
  /// Shared; the resource manager configures it for 320 × 180 every 40 ms.
  std::shared_ptr<DarodRemoteVideoStream> share(ZarSourceType type, bool lowLatency = false) {
    const ZarVideoSourceConstraints constraints{.capabilities = {{{320, 180, {{40ms, 40ms}}}}}};
    auto stream =
        DarodRemoteRendererGetSink(room->renderer)->createStream("it", type, constraints, [this] { ++configured; });
    stream->setLowLatencyProfile(lowLatency);
    EXPECT_TRUE(stream->enable());
    return stream;
  }

  static void configure(const std::shared_ptr<DarodRemoteVideoStream>& stream, ZarEncoderConfiguration configuration) {
    DarodRemoteRendererStreamUpdateEncoderConfiguration({"", stream, configuration});
  }

  /// The size at which the encoder has got it; 0 × 0 when it hasn't.
  ZarVideoSize send(DarodRemoteVideoStream& stream, ZarSourceType type, ZarVideoSize size,
                    std::chrono::nanoseconds time) {
    const auto before = room->farEnd->encoded(type).frames;
    stream.sendFrame(pictureOf(size, time));
    const auto after = room->farEnd->encoded(type);
    return after.frames == before ? ZarVideoSize{} : after.size;
  }

  Desk desk;
  const std::shared_ptr<ScriptedRoom> room = ScriptedRoom::join(desk);
  int configured = 0;
};

TEST_F(Sending, AFrameIsDroppedResizedOrSent) {
  const auto unconfigured = DarodRemoteRendererGetSink(room->renderer)->createStream("new", kCamera, {}, nullptr);
  unconfigured->sendFrame(pictureOf({320, 180}));
  EXPECT_EQ(unconfigured->stats().framesDropped, 1u);
  EXPECT_EQ(unconfigured->minFrameInterval(), std::nullopt);

  const auto stream = share(kCamera);
  ASSERT_EQ(stream->minFrameInterval(), 40ms);
  const ZarVideoSize dropped{}, full{320, 180};
  const struct {
    std::optional<ZarVideoCapability> format;
    std::chrono::microseconds time;
    ZarVideoSize size, sent;
    std::uint32_t fps = 25;
  } steps[] = {
      {{}, 0ms, full, full},
      {{}, 37ms, full, dropped},
      {{}, 37500us, full, full},
      {{}, 100ms, {640, 360}, full},
      {{}, 200ms, {160, 90}, {160, 90}},
      {{}, 300ms, {320, 240}, full},
      {{{0, 180, 40ms}}, 400ms, full, dropped},
      {{{320, 180, 0ms}}, 500ms, full, dropped, 0},
      {kZarVideoNoCapability, 600ms, full, dropped, 0},
      {{{160, 90, 100ms}}, 700ms, full, {160, 90}, 10},
  };
  std::uint32_t drops = 0;
  for (const auto& [format, time, size, sent, fps] : steps) {
    SCOPED_TRACE(time.count());
    const int before = configured;
    if (format) configure(stream, {format});
    EXPECT_EQ(configured - before, format && sent != dropped);
    EXPECT_EQ(send(*stream, kCamera, size, time), sent);
    const auto stats = stream->stats();
    drops += sent == dropped;
    EXPECT_EQ(std::tuple(stats.framesDropped, stats.fps, stats.lastWidth, stats.lastHeight),
              std::tuple(drops, fps, size.width, size.height));
  }
  // A camera that starts anew counts its time from wherever it likes.
  stream->resetLastFrameTime();
  EXPECT_EQ(send(*stream, kCamera, {160, 90}, 0ms), (ZarVideoSize{160, 90}));
}

TEST_F(Sending, ALateFrameCostsNoOther) {
  const auto stream = share(kCamera);
  configure(stream, {ZarVideoCapability{320, 180, 66'666'666ns}});
  const auto sentOf = [&](std::chrono::seconds start, std::chrono::microseconds interval) {
    constexpr auto kStep = 4ms;  // in which the drivers of USB cameras count
    const auto before = room->farEnd->encoded(kCamera).frames;
    for (int i = 0; i < 30; ++i) stream->sendFrame(pictureOf({320, 180}, start + (i * interval / kStep + 1) * kStep));
    return room->farEnd->encoded(kCamera).frames - before;
  };
  EXPECT_GE(sentOf(0s, 66'667us), 29u);
  EXPECT_LE(sentOf(10s, 33'333us), 16u);
}

TEST_F(Sending, AnUprightPictureIsSentWhole) {
  for (const auto type : {kCamera, kShare})
    EXPECT_EQ(send(*share(type), type, {360, 640}, 0s), (ZarVideoSize{180, 320}));
}

TEST_F(Sending, TheStatisticsGiveTheSizeThatLeavesBesideTheSizeThatCame) {
  const auto stream = share(kCamera);
  const auto sizes = [&] {
    const auto stats = stream->stats();
    return std::array{stats.width, stats.height, stats.lastWidth, stats.lastHeight};
  };
  EXPECT_EQ(sizes(), (std::array{320u, 180u, 0u, 0u}));
  send(*stream, kCamera, {640, 360}, 0s);
  EXPECT_EQ(sizes(), (std::array{160u, 90u, 640u, 360u}));
  configure(stream, {ZarVideoCapability{80, 44, 40ms}});
  EXPECT_EQ(sizes(), (std::array{80u, 44u, 640u, 360u}));
}

TEST_F(Sending, AConfigurationMayComeFromInsideAFrame) {
  std::weak_ptr<DarodRemoteVideoStream> weak;
  room->farEnd->onEncode = [&] {
    configure(weak.lock(), {ZarVideoCapability{160, 90, 40ms}});
    weak.lock()->stats();
  };
  const auto stream = share(kCamera);
  weak = stream;
  EXPECT_EQ(send(*stream, kCamera, {320, 180}, 0s), (ZarVideoSize{320, 180}));
  EXPECT_EQ(send(*stream, kCamera, {320, 180}, 1s), (ZarVideoSize{160, 90}));
}

TEST_F(Sending, AnotherSizeIsNoNewsForTheFarEnd) {
  const auto stream = share(kShare);
  const int before = room->farEnd->offers;
  for (std::uint32_t width = 320; width < 340; ++width)
    stream->setConstraints({.capabilities = {{{width, 180, {{40ms, 40ms}}}}}});
  EXPECT_EQ(room->farEnd->offers, before);
  EXPECT_EQ(stream->stats().width, 339u) << "the resource manager has to know it";

  stream->setLowLatencyProfile(true);
  stream->setLowLatencyProfile(true);
  EXPECT_EQ(room->farEnd->offers, before + 1);
  EXPECT_THAT(room->farEnd->sources().at(0).attributes, SizeIs(1));
}

TEST_F(Sending, OnlyAPlainShareIsKeptToOneLayer) {
  const struct {
    ZarSourceType type;
    bool lowLatency;
    std::uint32_t layers;
  } cases[] = {{kCamera, false, 3}, {kShare, false, 1}, {kShare, true, 3}};
  for (const auto& [type, lowLatency, layers] : cases) {
    const auto stream = share(type, lowLatency);
    ASSERT_TRUE(room->farEnd->encoded(type).configuration) << "the encoder came after the first configuration";
    stream->setLowLatencyProfile(lowLatency);
    stream->setLowLatencyProfile(false);
    configure(stream, {.operatingMode = ZarVideoOperatingMode{.s = ZarVideoOperatingModeLevel::High}, .threads = 5});
    const auto given = *room->farEnd->encoded(type).configuration;
    EXPECT_EQ(static_cast<std::uint32_t>(given.operatingMode.value().s) + 1, layers);
    EXPECT_EQ(given.threads, 5u);
    EXPECT_EQ(stream->stats().codecLayers, layers);
    EXPECT_EQ(room->farEnd->sources().at(0).attributes,
              ZarNameValuePairs(lowLatency, {"content-semantic", "interactive-video"}));
  }
  EXPECT_THAT(room->offered(), IsEmpty());
}

TEST_F(Sending, PauseAndResumeFollowTheModerator) {
  const auto camera = share(kCamera), slides = share(kShare);
  const auto voice = DarodRemoteSpeakerGetSink(room->speaker)->createStream("voice");
  ASSERT_TRUE(voice->share());

  const auto soft = [](DarodFarEnd& farEnd) { return DarodFarEndPauseByModerator(farEnd, true); };
  const auto hard = [](DarodFarEnd& farEnd) { return DarodFarEndPauseByModerator(farEnd, false); };
  const auto clear = [](DarodFarEnd& farEnd) { return DarodFarEndClearPause(farEnd), true; };
  const auto user = DarodFarEndResume, moderator = DarodFarEndResumeByModerator;
  const struct {
    bool (*action)(DarodFarEnd&);
    bool result, paused;
  } steps[] = {{user, false, false}, {moderator, false, false}, {soft, true, true},       {soft, false, true},
               {user, true, false},  {soft, true, true},        {hard, true, true},       {soft, false, true},
               {hard, false, true},  {user, false, true},       {moderator, true, false}, {hard, true, true},
               {clear, true, false}, {soft, true, true},        {user, true, false}};
  std::chrono::seconds time{};
  const auto whatPasses = [&] {
    const auto before = room->farEnd->encoded(kSound).frames;
    voice->sendFrame(ZarAudioFrameOf(std::vector<float>(960), 48000, 1));
    ++time;
    return std::tuple(room->farEnd->encoded(kSound).frames > before, send(*camera, kCamera, {64, 36}, time).width > 0,
                      send(*slides, kShare, {64, 36}, time).width > 0);
  };
  for (const auto& [action, result, paused] : steps) {
    SCOPED_TRACE(time.count());
    EXPECT_EQ(action(DarodFarEndOf(*room->renderer)), result);
    EXPECT_EQ(action(DarodFarEndOf(*room->speaker)), result);
    EXPECT_EQ(whatPasses(), std::tuple(!paused, !paused, true));
  }

  camera->disable();
  DarodFarEndDisable(DarodFarEndOf(*room->renderer));
  DarodFarEndDisable(DarodFarEndOf(*room->speaker));
  EXPECT_FALSE(camera->enable());
  EXPECT_EQ(whatPasses(), std::tuple(false, false, false));
}

}  // namespace
