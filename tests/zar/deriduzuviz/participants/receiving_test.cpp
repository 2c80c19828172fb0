#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "tests/kit/wait.h"
#include "tests/zar/deriduzuviz/kit/recordingwindow.h"
#include "tests/zar/deriduzuviz/kit/scriptedroom.h"
#include "zar/deriduzuviz/participants/remotemicrophone.h"
#include "zar/deriduzuviz/participants/showplan.h"
#include "zar/xmpp/fecc.xsd.h"

using namespace std::chrono_literals;
using namespace test;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr std::chrono::nanoseconds k30 = 33'333'333ns, k15 = 66'666'666ns;

TEST(Rules, Initials) {
  const std::pair<const char*, const char*> cases[] = {
      {"Ann Lee", "AL"}, {"Ann   Lee Smith", "AL"}, {"Ann", "A"}, {"Ann ", "A"}, {" Ann", " A"},
      {"", ""},          {"Émile 山田", "É山"}};
  for (const auto& [name, initials] : cases) EXPECT_EQ(DarodInitialsOf(name), initials) << name;
}

TEST(Rules, SignallingUserIds) {
  const std::pair<const char*, std::optional<std::string>> cases[] = {{"ann_example.org@tenant", "ann@example.org"},
                                                                      {"a_b@c_d@e_f", "a_b@c@d"},
                                                                      {"ann_example.org", std::nullopt},
                                                                      {"ann@ten_ant", std::nullopt}};
  for (const auto& [userId, expected] : cases) {
    const auto remote = ZarRemoteParticipantConstruct({.id = "id", .userId = userId}, {}, {});
    EXPECT_EQ(DarodParticipantGetUserId(*DarodParticipantConstruct(remote, {}, nullptr, true)),
              expected.value_or(userId));
    EXPECT_EQ(DarodParticipantGetUserId(*DarodParticipantConstruct(remote, {}, nullptr, false)), userId);
  }
}

TEST(Rules, LipSyncWindows) {
  const std::pair<std::vector<std::chrono::nanoseconds>, DarodDelayWindow> cases[] = {
      {{}, {0ms, 75ms}},         {{0ms}, {0ms, 75ms}},      {{100ms}, {0ms, 150ms}},
      {{400ms}, {250ms, 400ms}}, {{900ms}, {500ms, 650ms}}, {{300ms, 0ms, 500ms}, {250ms, 400ms}}};
  for (const auto& [delays, window] : cases) EXPECT_EQ(DarodLipSyncWindow(delays), window) << delays.size();
}

TEST(Rules, SinkConstraints) {
  const auto bounds = [](std::uint32_t width, std::uint32_t height, std::chrono::nanoseconds interval, bool isCamera) {
    const auto sink = DarodVideoSinkConstraintsConstruct({}, width, height, interval, isCamera);
    return std::tuple(*sink.minWidth, *sink.minHeight, *sink.maxFrameInterval);
  };
  EXPECT_EQ(bounds(1280, 720, k30, true), std::tuple(320u, 180u, k15));
  EXPECT_EQ(bounds(320, 180, 1s, true), std::tuple(160u, 90u, 500ms));
  EXPECT_EQ(bounds(1280, 720, k30, false), std::tuple(320u, 180u, 1s));
}

struct Receiving : testing::Test {
  explicit Receiving(DarodEndpointSetup setup = {}) : desk(std::move(setup)) { desk.listen(); }

  Desk desk;
  const std::shared_ptr<ScriptedRoom> room = ScriptedRoom::join(desk);
  const ScriptedRoom::Member bob = room->admit("Bob");
};

TEST_F(Receiving, StreamsDecideWhatIsAskedOfTheSender) {
  enum Action { AddStatic, AddDynamic, Place, Remove, Go };
  struct Step {
    Action action;
    int renderer;
    Lines requests;
    int staticSources;
    DarodStreamWish place{};
  };
  const auto at = [](std::uint32_t width, std::uint32_t height, std::chrono::nanoseconds interval = k30) {
    return DarodStreamWish{DarodShowMode::Static, width, height, interval};
  };
  const auto camera = ZAR_SOURCETYPE_InteractiveVideo, share = ZAR_SOURCETYPE_NoninteractiveVideo;
  const struct {
    const char* what;
    std::vector<ZarSourceType> kinds;
    std::vector<Step> steps;  // "end" is "auto" for a camera and "off" for a share
  } cases[] = {
      {"without a size",
       {camera, share},
       {{AddStatic, 0, {"on"}, 1}, {Place, 0, {}, 1, at(0, 0)}, {Remove, 0, {"end"}, 0}}},
      {"the same size again",
       {camera, share},
       {{AddStatic, 0, {"on"}, 1},
        {Place, 0, {"on 640x360@30"}, 1, at(640, 360, 0ns)},
        {Place, 0, {}, 1, at(640, 360)},
        {Remove, 0, {"end"}, 0},
        {AddStatic, 0, {"on"}, 1},
        {Place, 0, {"on 640x360@30"}, 1, at(640, 360)},
        {Place, 0, {"on"}, 1, at(0, 0)},
        {Place, 0, {"on 640x360@30"}, 1, at(640, 360)},
        {Place, 0, {"on 640x360@15"}, 1, at(640, 360, k15)},
        {Go, 0, {"off"}, 0}}},
      {"two listeners",
       {camera, share},
       {{AddStatic, 0, {"on"}, 1},
        {Place, 0, {"on 640x360@30"}, 1, at(640, 360)},
        {AddStatic, 1, {}, 1},
        {Place, 1, {"on 1280x720@30"}, 1, at(1280, 720, k15)},
        {Remove, 0, {"on 1280x720@15"}, 1},
        {Remove, 0, {}, 1},
        {Remove, 1, {"end"}, 0},
        {Go, 0, {}, 0}}},
      {"dynamic and static",
       {camera},
       {{AddDynamic, 0, {"auto"}, 0},
        {AddStatic, 0, {}, 0},
        {Place, 0, {}, 0, at(640, 360)},
        {AddStatic, 1, {"on"}, 1},
        {Remove, 1, {"auto"}, 0},
        {Remove, 0, {"auto"}, 0}}},
      {"a share is never dynamic", {share}, {{AddDynamic, 0, {"on"}, 1}, {Go, 0, {"off"}, 0}, {AddStatic, 1, {}, 0}}},
  };
  for (const auto& [what, kinds, steps] : cases) {
    for (const auto kind : kinds) {
      const auto source = bob.add(kind, "it");
      desk.reports();
      const auto device = desk.device("Bob (it)");
      const std::shared_ptr<DarodLocalRenderer> renderers[] = {DarodLocalRendererConstructVirtual("0", "0", {}),
                                                               DarodLocalRendererConstructVirtual("1", "1", {})};
      for (const auto& step : steps) {
        SCOPED_TRACE(std::string(what) + (kind == camera ? ", camera" : ", share") + ", step " +
                     std::to_string(&step - steps.data()));
        const auto& renderer = renderers[step.renderer];
        if (step.action == AddStatic || step.action == AddDynamic)
          DarodDeviceAddToLocalRenderer(device, renderer, step.action == AddStatic);
        if (step.action == Place)
          DarodDeviceSetPositionInLocalRenderer(device, renderer, step.place.width, step.place.height,
                                                step.place.frameInterval);
        if (step.action == Remove) DarodDeviceRemoveFromLocalRenderer(device, renderer);
        if (step.action == Go) bob.remove(*source);
        auto expected = step.requests;
        std::ranges::replace(expected, "end", kind == camera ? "auto" : "off");
        EXPECT_EQ(room->requests.take(), expected);
        EXPECT_EQ(room->staticSources, step.staticSources);
      }
      bob.remove(*source);
    }
  }
}

TEST_F(Receiving, StatisticsTellWhatWasAskedForWhileFramesCome) {
  const auto source = bob.add(ZAR_SOURCETYPE_InteractiveVideo, "camera");
  desk.reports();
  DarodEndpointRegisterRemoteFrameListener<DarodRemoteCamera>(
      *desk.endpoint, nullptr, desk.get<DarodRemoteCamera>("Bob (camera)"), 1280, 720, k15);
  DarodParticipantUpdateDebugShowParams_(*bob.participant, *source, {640, 360, 10, 99});
  EXPECT_EQ(DarodRemoteCameraGetShowPixelCount(*desk.get<DarodRemoteCamera>("Bob (camera)")), 640u * 360);
  const auto cameras = [&] { return DarodParticipantGetStats(*bob.participant).remoteCameraStats; };
  EXPECT_THAT(cameras(), IsEmpty());

  bob.send(*source, pictureOf({64, 36}));
  ASSERT_TRUE(waitFor([&] { return cameras().at(0).maxStreamWidth > 0; }));
  desk.clock->stall(100s);
  const auto stats = cameras().at(0);
  EXPECT_EQ(
      std::tuple(stats.id, stats.showState, stats.maxStreamWidth, stats.maxStreamHeight, stats.maxStreamFrameRate),
      std::tuple("1001", "on", 1280u, 720u, 15u));
  EXPECT_EQ(std::tuple(stats.showWidth, stats.showHeight, stats.showFrameRate, stats.showPixelRate, stats.lastFrameMs),
            std::tuple(640u, 360u, 10u, 99u, 100'000));
  EXPECT_EQ(stats.localRendererStreams.at(0).name, "Bob - camera");
  desk.clock->stall(1ms);
  EXPECT_THAT(cameras(), IsEmpty());
}

/// 20 ms of 440 Hz at -20 dBFS.
ZarAudioFrame tone(int number) {
  std::vector<float> samples(640);
  for (std::size_t i = 0; i < samples.size(); ++i)
    samples[i] = 0.1414f * std::sin(2 * std::numbers::pi * 440 * (number * samples.size() + i) / 32000);
  return ZarAudioFrameOf(std::move(samples), 32000, 1);
}

/// The speaker plays only what the test makes it play.
void playTone(const ScriptedRoom::Member& member, const ZarRemoteSource& source, ZarSyntheticSpeaker& speaker) {
  speaker.setRealRate(0);
  ASSERT_TRUE(waitFor([&] { return speaker.isRunning(); }));
  for (int number = 0; number < 40; ++number) {
    member.send(source, tone(number));
    ASSERT_TRUE(speaker.step(2));
  }
}

TEST_F(Receiving, ARemoteToneReachesTheSelectedSpeaker) {
  const auto first = desk.add(DarodDeviceType::LocalSpeaker, "A"),
             second = desk.add(DarodDeviceType::LocalSpeaker, "B");
  const auto voice = bob.add({.name = "voice", .attributes = {{"paused", "false"}}});
  EXPECT_THAT(room->microphoneEvents.take(), ElementsAre("Added", "Resumed"));

  desk.select(first);
  playTone(bob, *voice, *desk.speakers["A"]);
  EXPECT_NEAR(desk.speakers["A"]->heard(200ms).toneLevel(440), -20, 1);
  EXPECT_THAT(room->requests.take(), IsEmpty());

  desk.select(second);
  playTone(bob, *voice, *desk.speakers["B"]);
  EXPECT_NEAR(desk.speakers["B"]->heard(200ms).toneLevel(440), -20, 1);
  EXPECT_TRUE(waitFor([&] { return !desk.speakers["A"]->isRunning(); }));
  EXPECT_THAT(room->requests.take(2), ElementsAre("off", "auto"));

  const auto music = bob.add({.name = "music", .processing = "unprocessed"});
  EXPECT_THAT(room->requests.take(1), ElementsAre("on"));
  EXPECT_THAT(DarodParticipantGetRemoteMicrophones(*bob.participant), testing::SizeIs(2));
  bob.remove(*music);
  EXPECT_THAT(DarodParticipantGetRemoteMicrophones(*bob.participant), testing::SizeIs(1));
  desk.select(std::shared_ptr<DarodLocalSpeaker>());
  EXPECT_THAT(room->requests.take(2), ElementsAre("off", "off"));
}

TEST_F(Receiving, AVirtualRendererHasASlotForEachWhoIsShown) {
  std::size_t told = 0;
  std::tuple<int, int, unsigned, unsigned> place;
  const auto renderer = DarodLocalRendererConstructVirtual(
      "id", "name",
      {.onPosition = [&](auto... position) { place = {position...}; },
       .onSelectedParticipants = [&](const auto& shown, const auto&) { told = shown.size(); }});
  DarodLocalRendererApplyPosition(*renderer, -5, 10, 640, 360);
  EXPECT_EQ(place, std::tuple(-5, 10, 640u, 360u)) << "its owner places it";
  DarodLocalRendererSetDynamicRoom(*renderer, room);
  const auto show = [&](std::size_t count) {
    DarodLocalRendererSelectedParticipantsChanged(*renderer, {}, DarodParticipants(count, bob.participant), {});
    EXPECT_EQ(told, count);
    return room->requests.take();
  };
  EXPECT_THAT(show(2), ElementsAre("slot 0 on", "slot 1 on"));
  EXPECT_THAT(show(3), ElementsAre("slot 2 on"));
  DarodLocalRendererImplProcessDynamicChange(*renderer, 2, 320, 180, k30, true);
  EXPECT_THAT(room->requests.take(), ElementsAre("on 320x180@30"));
  EXPECT_THAT(show(1), ElementsAre("slot 1 off", "slot 2 off"));
}

struct HasWindow {
  const std::shared_ptr<RecordingWindow> window = std::make_shared<RecordingWindow>();
};
struct InAView : HasWindow, Receiving {
  InAView() : Receiving(window->setup()) {}
};

TEST_F(InAView, ParticipantsAndTheirPicturesAreShownExceptInTheLobby) {
  DarodAttachmentsSetParticipantPresent(*room->attachments, bob.participant, true);
  const ZarCameraControlCapabilities control{"lens", {{"tilt", {{"relative", std::nullopt}}}, {"capture", {}}}};
  bob.add({.name = "camera", .type = ZAR_SOURCETYPE_InteractiveVideo, .cameraControl = control});
  bob.add(ZAR_SOURCETYPE_NoninteractiveVideo, "share");
  EXPECT_THAT(window->shown(), ElementsAre("Bob - camera", "Bob - share"));
  EXPECT_TRUE(window->content().levels.contains("Bob-id"));
  EXPECT_THAT(room->requests.take(), ElementsAre("auto", "on"));
  EXPECT_THAT(desk.reports(), ElementsAre("+Bob (camera)", "Bob (camera) Controllable", "+Bob (share)"));

  const auto camera = desk.get<DarodRemoteCamera>("Bob (camera)");
  EXPECT_EQ(DarodRemoteCameraGetControlCapabilities(*camera),
            (DarodCameraControlCapabilities{.panTiltHasContinuousMove = true, .hasPhotoCapture = true}));
  const auto tile = window->content().tiles["Bob - camera"];
  ASSERT_TRUE(tile.showsControls);
  ZarXmppFeccCommands commands;
  tile.steer(commands);
  commands.commands.emplace_back();
  tile.steer(commands);
  DarodLocalRendererStreamSetWish(*tile.stream, {DarodShowMode::Off});
  EXPECT_THAT(room->requests.take(), ElementsAre("steer lens", "off"));

  DarodAttachmentsSetLobby(*room->attachments, true);
  EXPECT_THAT(window->shown(), IsEmpty());
  EXPECT_THAT(window->content().levels, IsEmpty());
  DarodAttachmentsSetLobby(*room->attachments, false);
  EXPECT_THAT(window->shown(), ElementsAre("Bob - camera", "Bob - share"));
}

TEST_F(InAView, CamerasAreKeptInStepWithTheVoiceEveryThreeSeconds) {
  const auto camera = bob.add(ZAR_SOURCETYPE_InteractiveVideo, "camera");
  const auto voice = bob.add(ZAR_SOURCETYPE_InteractiveAudio, "voice");
  bob.add(ZAR_SOURCETYPE_NoninteractiveVideo, "share");
  const auto delta = [&] {
    return DarodParticipantGetStats(*bob.participant).remoteCameraStats.at(0).videoDeltaFromAudioMs;
  };
  auto picture = pictureOf({64, 36});
  bob.send(*camera, picture);
  EXPECT_EQ(window->content().tiles["Bob - camera"].delay, (DarodDelayWindow{0ms, 75ms}));

  desk.select(desk.add(DarodDeviceType::LocalSpeaker, "A"));
  playTone(bob, *voice, *desk.speakers["A"]);
  EXPECT_TRUE(waitFor([&] { return window->content().levels["Bob-id"] == -20; }));
  desk.clock->stall(3s);
  bob.send(*camera, picture);
  EXPECT_EQ(delta(), kDarodUnknownMs) << "no frame had a timestamp";
  const auto delay = window->content().tiles["Bob - camera"].delay.value();
  EXPECT_EQ(delay.maximum - delay.minimum, 150ms);
  EXPECT_FALSE(window->content().tiles["Bob - share"].delay);

  // Both were taken at the same moment.
  auto sound = tone(0);
  sound.times.timestamp = picture.times.timestamp = std::chrono::system_clock::now();
  bob.send(*voice, sound);
  desk.clock->stall(2999ms);
  bob.send(*camera, picture);
  EXPECT_EQ(delta(), kDarodUnknownMs);
  desk.clock->stall(1ms);
  bob.send(*camera, picture);
  EXPECT_EQ(delta(), 3000);
}

}  // namespace
