#include <atomic>
#include <future>

#include "tests/zar/deriduzuviz/endpoint/common.h"
#include "tests/zar/deriduzuviz/kit/recordingwindow.h"

namespace {

template <class Device>
void checkLocalFrameListener(Type type, auto hardware) {
  SCOPED_TRACE(DarodDeviceTypeToString(type));
  std::atomic<int> first = 0, second = 0, third = 0;
  Desk desk;
  desk.listen();
  DarodEndpointSetCameraPrivacy(*desk.endpoint, true);  // concerns only the meeting
  const auto a = DarodDeviceAs<Device>(desk.add(type, "A")), b = DarodDeviceAs<Device>(desk.add(type, "B"));
  const auto listen = [&](const std::shared_ptr<Device>& device, std::function<void()> onFrame) {
    const auto listener = [device, onFrame](const auto& from, const DarodVideoFrame& frame) {
      EXPECT_EQ(from, device);
      EXPECT_EQ(DarodVideoFrameGetWidth(frame), 320u);
      onFrame();
    };
    return DarodEndpointRegisterLocalFrameListener<Device>(*desk.endpoint, listener, device, 160, 90, 0ns);
  };
  const auto runs = [&](const char* name) { return (desk.*hardware)[name]->isRunning(); };

  ASSERT_TRUE(listen(a, [&] { ++first; }));
  ASSERT_TRUE(waitFor([&] { return first > 0; }));
  ASSERT_TRUE(listen(a, [&] { ++second; }));
  ASSERT_TRUE(waitFor([&] { return second > 0; }));
  const int firstAtItsEnd = first;
  EXPECT_EQ((desk.*hardware)["A"]->starts(), 1u);

  DarodEndpointUnregisterFrameListener(*desk.endpoint, b);
  const int soFar = second;
  EXPECT_TRUE(waitFor([&] { return second > soFar + 1; })) << "another device has ended it";

  ASSERT_TRUE(listen(b, [&] {
    DarodEndpointUnregisterFrameListener(*desk.endpoint, b);
    ++third;
  }));
  EXPECT_TRUE(waitFor([&] { return third > 0 && !runs("B"); }));
  EXPECT_EQ(third, 1);
  const int atThatTime = second;
  EXPECT_TRUE(waitFor([&] { return second > atThatTime + 1; })) << "another device's listener has replaced it";
  EXPECT_EQ(first, firstAtItsEnd);

  desk.unplug("A");
  desk.reports(1);
  EXPECT_TRUE(waitFor([&] { return !runs("A"); }));
  EXPECT_FALSE(listen(a, [] {}));
  EXPECT_FALSE(listen(nullptr, [] {}));
}

TEST(FrameListeners, EachLocalDeviceHasOneWhichMayUnregisterItself) {
  checkLocalFrameListener<DarodLocalCamera>(Type::LocalCamera, &Desk::cameras);
  checkLocalFrameListener<DarodLocalMonitor>(Type::LocalMonitor, &Desk::screens);
  checkLocalFrameListener<DarodLocalWindowShare>(Type::LocalWindowShare, &Desk::windows);
}

TEST(FrameListeners, EachRemoteDeviceHasItsOwnUntilItGoes) {
  Desk desk;
  desk.listen();
  auto room = ScriptedRoom::join(desk);
  const auto ann = room->admit("Ann"), bob = room->admit("Bob");
  const auto annCamera = ann.add(ZAR_SOURCETYPE_InteractiveVideo, "camera");
  const auto bobCamera = bob.add(ZAR_SOURCETYPE_InteractiveVideo, "camera");
  const auto bobShare = bob.add(ZAR_SOURCETYPE_NoninteractiveVideo, "share");
  bob.add(ZAR_SOURCETYPE_InteractiveOther, "data");
  room->admit("Me", true).add(ZAR_SOURCETYPE_InteractiveVideo, "camera");
  ASSERT_THAT(desk.reports(), ElementsAre("+Ann (camera)", "+Bob (camera)", "+Bob (share)"));

  Lines got;
  const auto picture = pictureOf({64, 36});
  const auto listen = [&]<class Device>(const std::shared_ptr<Device>& device, std::string mark, bool once = false) {
    const auto listener = [&, mark, once](const auto& from, const auto& participant, const DarodVideoFrame& frame) {
      EXPECT_EQ(DarodVideoFrameGetDataY(frame), picture.planes[0].data) << "the pixels were copied";
      got.push_back(mark + " " + DarodParticipantGetName(*participant) + " " + DarodDeviceGetName(from));
      if (once) DarodEndpointUnregisterFrameListener(*desk.endpoint, from);
    };
    return DarodEndpointRegisterRemoteFrameListener<Device>(*desk.endpoint, listener, device, 640, 360, 0ns);
  };
  const auto sendAll = [&] {
    desk.settle();
    ann.send(*annCamera, picture);
    bob.send(*bobCamera, picture);
    bob.send(*bobShare, picture);
    return std::exchange(got, {});
  };
  const auto camera = desk.get<DarodRemoteCamera>("Bob (camera)");
  const auto share = desk.get<DarodRemoteWindowShare>("Bob (share)");

  ASSERT_TRUE(listen(camera, "1") && listen(share, "2"));
  EXPECT_THAT(sendAll(), ElementsAre("1 Bob camera", "2 Bob share"));
  ASSERT_TRUE(listen(camera, "3") && listen(desk.get<DarodRemoteCamera>("Ann (camera)"), "4", true));
  EXPECT_THAT(sendAll(), ElementsAre("4 Ann camera", "3 Bob camera", "2 Bob share"));
  DarodEndpointUnregisterFrameListener(*desk.endpoint, camera);
  EXPECT_THAT(sendAll(), ElementsAre("2 Bob share"));

  bob.remove(*bobShare);
  EXPECT_THAT(sendAll(), IsEmpty());
  EXPECT_FALSE(listen(share, "5"));
  EXPECT_EQ(room->staticSources, 0);
  EXPECT_THAT(desk.reports(), ElementsAre("-Bob (share)"));
  desk.listen();
  EXPECT_THAT(desk.reports(), ElementsAre("+Ann (camera)", "Ann (camera) NotControllable", "+Bob (camera)",
                                          "Bob (camera) NotControllable"));

  ASSERT_TRUE(listen(camera, "6"));
  room.reset();
  EXPECT_THAT(sendAll(), IsEmpty());
  EXPECT_THAT(desk.reports(), ElementsAre("-Ann (camera)", "-Bob (camera)"));
  desk.endpoint.reset();
  EXPECT_EQ(DarodRemoteCameraGetId(*camera) + DarodRemoteCameraGetName(*camera), "1002camera");
  EXPECT_EQ(DarodRemoteWindowShareGetId(*share) + DarodRemoteWindowShareGetName(*share), "1003share");
  EXPECT_EQ(DarodParticipantGetId(*bob.participant) + DarodParticipantGetUserId(*bob.participant), "Bob-idBob-user");
}

TEST(View, TakesThePlaceOfFrameListenersAndShowsTheLevels) {
  std::atomic<int> energy = 0;
  const auto window = std::make_shared<RecordingWindow>();
  Desk desk(window->setup());
  desk.listen();
  const auto camera = DarodDeviceAs<DarodLocalCamera>(desk.add(Type::LocalCamera, "A"));
  EXPECT_FALSE(DarodEndpointRegisterLocalFrameListener<DarodLocalCamera>(*desk.endpoint, nullptr, camera, 0, 0, 0ns));
  EXPECT_THAT(window->shown(), IsEmpty());
  DarodEndpointSetMediaGreenRoom(*desk.endpoint);
  EXPECT_TRUE(waitFor([&] { return window->shown() == Lines{"LOCAL - A"}; }));

  DarodEndpointRegisterLocalMicrophoneEnergyListener(*desk.endpoint, [&](const auto&, int level) { energy = level; });
  desk.select(desk.add(Type::LocalMicrophone, "M"));
  EXPECT_TRUE(waitFor([&] { return energy == -20 && window->content().levels[kDarodLocalParticipantId] == -20; }));

  ASSERT_TRUE(DarodEndpointSetDefaultView_(*desk.endpoint, {.id = 1, .remoteParticipants = 8}));
  ASSERT_TRUE(
      DarodEndpointSetAdvancedOptions(*desk.endpoint, R"({"orientation":"left","maxCropping":30,"numPreferred":2})"));
  const auto settings = window->content().settings;
  EXPECT_EQ(std::tuple(settings.paused, settings.dynamicSlotCount, settings.maxStreams, settings.maxCropping,
                       settings.numPreferred, settings.orientation),
            std::tuple(false, 8u, 9u, 30u, 2u, DarodOrientation::Left));
  EXPECT_FALSE(window->content().disabled);

  ASSERT_TRUE(DarodEndpointSetDefaultView_(*desk.endpoint, {}));
  EXPECT_TRUE(waitFor([&] { return window->content().disabled && window->shown().empty(); }));
  EXPECT_TRUE(DarodEndpointRegisterLocalFrameListener<DarodLocalCamera>(*desk.endpoint, nullptr, camera, 0, 0, 0ns));
}

TEST(View, RestsInTheBackgroundAndBeginsWithTheDefaults) {
  const auto window = std::make_shared<RecordingWindow>();
  Desk desk({.makeRenderer = window->setup().makeRenderer});
  DarodEndpointSetMode(*desk.endpoint, DarodEndpointMode::Background);
  DarodEndpointSetRendererDefaults(*desk.endpoint, [](auto& settings) {
    settings.showDebugStats = true;
    settings.numPreferred = 3;
  });
  ASSERT_TRUE(DarodEndpointSetDefaultView_(*desk.endpoint, {.id = 1, .remoteParticipants = 4}));
  EXPECT_TRUE(window->content().settings.showDebugStats);
  EXPECT_TRUE(window->content().settings.paused);
  ASSERT_TRUE(DarodEndpointSetAdvancedOptions(*desk.endpoint, R"({"enableAutoReconnect":true})"));
  EXPECT_EQ(window->content().settings.numPreferred, 3u) << "another option leaves it alone";
  DarodEndpointSetMode(*desk.endpoint, DarodEndpointMode::Foreground);
  EXPECT_FALSE(window->content().settings.paused);
}

TEST(View, OfACameraIsSmallBelowTwiceTheSmallest) {
  Desk desk;
  desk.listen();
  const auto room = ScriptedRoom::join(desk);
  const auto ann = room->admit("Ann"), bob = room->admit("Bob");
  ann.add(ZAR_SOURCETYPE_InteractiveVideo, "camera");
  const auto bobs = bob.add(ZAR_SOURCETYPE_InteractiveVideo, "camera");
  desk.reports(2);
  const auto assign = [&](const char* name, std::uint64_t size) {
    return DarodEndpointAssignCameraToView(*desk.endpoint, desk.get<DarodRemoteCamera>(name), size);
  };
  const auto medium = [&](std::uint64_t size) { return DarodEndpointGetMediumWindowSize(*desk.endpoint, size); };
  EXPECT_TRUE(assign("Ann (camera)", 1000));
  EXPECT_EQ(medium(1000), 0u);
  EXPECT_TRUE(assign("Bob (camera)", 1999));
  EXPECT_EQ(medium(1000), 0u);
  EXPECT_TRUE(assign("Bob (camera)", 2000));
  EXPECT_EQ(medium(1000), 2000u);
  EXPECT_EQ(medium(400), 800u);
  bob.remove(*bobs);
  EXPECT_EQ(medium(0), 0u);
  EXPECT_FALSE(assign("Bob (camera)", 2000));
}

TEST(Energy, OfAParticipantsMicrophoneIsToldWithoutAView) {
  Desk desk;
  const auto room = ScriptedRoom::join(desk);
  const auto bob = room->admit("Bob");
  const auto source = bob.add(ZAR_SOURCETYPE_InteractiveAudio, "microphone");
  Journal heard;
  DarodEndpointRegisterRemoteMicrophoneEnergyListener(
      *desk.endpoint, [&](const auto& microphone, const auto& participant, int energy) {
        heard.note(DarodParticipantGetName(*participant) + " " + DarodDeviceGetName(microphone) + " " +
                   std::to_string(energy));
      });
  bob.send(*source, ZarAudioFrameOf(std::vector<float>(960, 0.1f), 48000, 1));
  EXPECT_THAT(heard.take(1), ElementsAre("Bob microphone -20"));
}

TEST(Energy, IsDroppedWhenItComesFasterThanItIsTaken) {
  std::atomic<int> samples = 0, energy = 0;
  Desk desk;
  const auto room = ScriptedRoom::join(desk);
  const auto bob = room->admit("Bob");
  const auto source = bob.add(ZAR_SOURCETYPE_InteractiveAudio, "microphone");
  const auto say = [&](float volume) { bob.send(*source, ZarAudioFrameOf(std::vector<float>(960, volume), 48000, 1)); };
  std::promise<void> drawn;
  DarodEndpointRegisterRemoteMicrophoneEnergyListener(
      *desk.endpoint, [&, isDrawn = drawn.get_future().share()](const auto&, const auto&, int level) {
        isDrawn.wait();
        energy = level;
        ++samples;
      });
  for (int i = 0; i < 100; ++i) say(0.1f);
  drawn.set_value();
  EXPECT_TRUE(waitFor([&] { return say(0.01f), energy == -40; }));
  EXPECT_LT(samples, 50) << "a meter would lag behind";
}

TEST(VirtualManager, TakesThePlaceOfThePlatformsAndHearsOfTheMode) {
  Journal told;
  Desk desk({.virtualDevices = DarodVirtualManager{
                 [&] {
                   told.note("start");
                   return true;
                 },
                 [&] { told.note("stop"); },
                 [&](DarodMediaMode mode) { told.note("mode " + std::to_string(static_cast<int>(mode))); }}});
  desk.plug(Type::LocalCamera, "camera");
  desk.plug(Type::LocalMonitor, "monitor");
  desk.listen();
  EXPECT_THAT(desk.reports(1), ElementsAre("+monitor"));
  DarodEndpointSetMediaLive(*desk.endpoint);
  desk.endpoint.reset();
  EXPECT_THAT(told.take(4), ElementsAre("start", "mode 2", "stop", "mode 0"));
}

TEST(Ending, TheLastReferenceMayGoInsideAnyCallback) {
  for (const std::string where : {"report", "frame", "energy", "task"}) {
    SCOPED_TRACE(where);
    Desk desk;
    desk.listen();
    const auto camera = DarodDeviceAs<DarodLocalCamera>(desk.add(Type::LocalCamera, "A"));
    desk.select(desk.add(Type::LocalMicrophone, "M"));
    desk.reports();

    struct Shared {
      std::promise<std::shared_ptr<DarodEndpoint>> last;
      std::atomic<int> calls = 0;
      std::atomic<bool> done = false;
    };
    const auto shared = std::make_shared<Shared>();
    const auto drop = [shared](const auto&...) {
      if (shared->calls++ != 0) return;
      shared->last.get_future().get().reset();
      shared->done = true;
    };
    auto& endpoint = *desk.endpoint;
    if (where == "report") DarodEndpointGetReportQueue(endpoint).post(drop);
    if (where == "report") DarodEndpointGetReportQueue(endpoint).post(drop);
    if (where == "frame") DarodEndpointRegisterLocalFrameListener<DarodLocalCamera>(endpoint, drop, camera, 0, 0, 0ns);
    if (where == "energy") DarodEndpointRegisterLocalMicrophoneEnergyListener(endpoint, drop);
    if (where == "task") DarodEndpointPostTask_(endpoint, drop);
    shared->last.set_value(std::move(desk.endpoint));

    ASSERT_TRUE(waitFor([&] { return shared->done.load(); }));
    EXPECT_TRUE(waitFor([&] { return !desk.cameras["A"]->isRunning() && !desk.microphones["M"]->isRunning(); }));
    EXPECT_TRUE(waitFor([&] { return shared.use_count() == 2; })) << "a listener was kept";
    EXPECT_EQ(shared->calls, 1);
  }
}

TEST(Ending, DoesNotHangOnTheApplicationAndStillRunsTheTasks) {
  Desk desk;
  const auto release = std::make_shared<std::promise<void>>();
  std::promise<void> entered;
  DarodEndpointGetReportQueue(*desk.endpoint).post([&entered, release] {
    entered.set_value();
    release->get_future().wait();
  });
  entered.get_future().wait();
  DarodEndpointDisable(*desk.endpoint);
  EXPECT_FALSE(DarodEndpointGetReportQueue(*desk.endpoint).post([] {}));

  bool ran = false;
  EXPECT_TRUE(DarodEndpointPostTask_(*desk.endpoint, [] { std::this_thread::sleep_for(50ms); }));
  EXPECT_TRUE(DarodEndpointPostTask_(*desk.endpoint, [&] { ran = true; }));
  desk.endpoint.reset();
  EXPECT_TRUE(ran);
  release->set_value();
  EXPECT_TRUE(waitFor([&] { return release.use_count() == 1; }));
}

}  // namespace
