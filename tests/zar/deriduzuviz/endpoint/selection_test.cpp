#include "zar/deriduzuviz/endpoint/selection.h"

#include <algorithm>
#include <future>
#include <sstream>
#include <thread>

#include "tests/kit/recordingreceiver.h"
#include "tests/zar/deriduzuviz/devices/fakes.h"
#include "tests/zar/deriduzuviz/endpoint/common.h"
#include "tests/zar/deriduzuviz/kit/recordingwindow.h"
#include "zar/deriduzuviz/devices/camera.h"
#include "zar/deriduzuviz/devices/microphone.h"
#include "zar/deriduzuviz/devices/videoframe.h"
#include "zar/deriduzuviz/devices/virtualaudio.h"
#include "zar/deriduzuviz/devices/virtualvideo.h"
#include "zar/deriduzuviz/endpoint/endpoint_impl.h"
#include "zar/deriduzuviz/participants/farend.h"

namespace {

DarodDevice noneOf(Type type) {
  const DarodDevice nones[] = {std::shared_ptr<DarodLocalCamera>(), std::shared_ptr<DarodLocalMicrophone>(),
                               std::shared_ptr<DarodLocalMonitor>(), std::shared_ptr<DarodLocalWindowShare>(),
                               std::shared_ptr<DarodLocalSpeaker>()};
  return nones[static_cast<int>(type)];
}

bool setPrivacy(Desk& desk, Type type, bool on) {
  return (type == Type::LocalCamera       ? DarodEndpointSetCameraPrivacy
          : type == Type::LocalMicrophone ? DarodEndpointSetMicrophonePrivacy
                                          : DarodEndpointSetSpeakerPrivacy)(*desk.endpoint, on);
}

/// False when the endpoint refuses.
bool perform(Desk& desk, Type type, const std::string& action) {
  std::string verb, name;
  std::istringstream(action) >> verb >> name;
  if (verb == "select") return desk.select(name == "none" ? noneOf(type) : desk.device(name));
  if (verb == "privacy") return setPrivacy(desk, type, name == "on");
  if (verb == "share")
    return type == Type::LocalCamera
               ? DarodEndpointSelectVideoContentShare(*desk.endpoint, desk.get<DarodLocalCamera>(name))
               : DarodEndpointSelectAudioContentShare(*desk.endpoint, desk.get<DarodLocalMicrophone>(name));
  if (verb == "follow")
    return (type == Type::LocalCamera       ? DarodEndpointSelectDefaultCamera
            : type == Type::LocalMicrophone ? DarodEndpointSelectDefaultMicrophone
                                            : DarodEndpointSelectDefaultSpeaker)(*desk.endpoint);
  if (verb == "plug") desk.plug(type, name);
  if (verb == "unplug") desk.unplug(name);
  if (verb == "busy" || verb == "free") {
    desk.managers.cameras->list().report(verb == "busy" ? ZarDeviceEvent::InUse : ZarDeviceEvent::Available,
                                         desk.cameras.at(name));
    const auto camera = desk.get<DarodLocalCamera>(name);
    EXPECT_TRUE(waitFor([&] { return DarodLocalCameraIsSuspended(*camera) == (verb == "busy"); }));
  }
  if (verb == "default" && type == Type::LocalMicrophone)
    desk.managers.microphones->list().setDefault(desk.microphones.at(name));
  if (verb == "default" && type == Type::LocalSpeaker)
    desk.managers.speakers->list().setDefault(desk.speakers.at(name));
  return true;
}

TEST(Selection, FollowsTheDevicesAndTheApplication) {
  struct Step {
    std::string action;
    Lines reports;
    bool accepted = true;
  };
  const std::vector<Type> cameras{Type::LocalCamera}, audio{Type::LocalMicrophone, Type::LocalSpeaker},
      shares{Type::LocalMonitor, Type::LocalWindowShare};
  const struct {
    const char* what;
    std::vector<Type> kinds;
    std::vector<Step> steps;
  } cases[] = {
      {"the newest camera wins",
       cameras,
       {{"plug A", {"+A", "=A"}}, {"plug B", {"+B", "=B"}}, {"unplug B", {"-B", "=A"}}, {"unplug A", {"-A", "=none"}}}},
      {"a choice holds until its camera goes",
       cameras,
       {{"select none", {}},
        {"plug A", {"+A"}},
        {"select A", {"=A"}},
        {"select A", {}},
        {"plug B", {"+B"}},
        {"plug C", {"+C"}},
        {"busy C", {"C InUse"}},
        {"unplug A", {"-A", "=B"}},
        {"select A", {}, false},
        {"free C", {"C Available"}},
        {"unplug B", {"-B", "=C"}}}},
      {"a chosen camera comes back, also with others of its dock",
       cameras,
       {{"plug A", {"+A", "=A"}},
        {"plug B", {"+B", "=B"}},
        {"plug C", {"+C", "=C"}},
        {"select B", {"=B"}},
        {"unplug B", {"-B", "=C"}},
        {"unplug C", {"-C", "=A"}},
        {"plug B", {"+B", "=B"}},
        {"plug C", {"+C"}}}},
      {"the only camera is replaced, and those that come later change nothing until the first is back",
       cameras,
       {{"plug A", {"+A", "=A"}},
        {"select A", {}},
        {"unplug A", {"-A", "=none"}},
        {"plug B", {"+B", "=B"}},
        {"plug C", {"+C"}},
        {"unplug B", {"-B", "=C"}},
        {"plug A", {"+A", "=A"}},
        {"plug D", {"+D"}}}},
      {"the default camera is the next to come",
       cameras,
       {{"select none", {}},
        {"follow", {}, false},
        {"plug A", {"+A", "=A"}},
        {"select none", {"=none"}},
        {"follow", {"=A"}}}},
      {"a camera that is shared replaces none",
       cameras,
       {{"plug A", {"+A", "=A"}},
        {"plug B", {"+B", "=B"}},
        {"share B", {"=none"}},
        {"plug C", {"+C", "=C"}},
        {"unplug C", {"-C", "=A"}}}},
      {"a microphone that is shared stays so as the default",
       {Type::LocalMicrophone},
       {{"plug A", {"+A"}}, {"share A", {}}, {"default A", {"A DefaultChanged"}}, {"follow", {"=A"}}}},
      {"camera privacy keeps the selection",
       cameras,
       {{"privacy on", {}}, {"plug A", {"+A", "=A"}}, {"privacy on", {}}, {"privacy off", {}}}},
      {"the system's default is followed",
       audio,
       {{"follow", {}, false},
        {"plug A", {"+A"}},
        {"plug B", {"+B"}},
        {"default A", {"A DefaultChanged", "=A"}},
        {"default B", {"B DefaultChanged", "=B"}},
        {"unplug B", {"-B", "=none"}},
        {"default A", {"A DefaultChanged", "=A"}}}},
      {"a choice outlasts the default, which takes over when it goes",
       audio,
       {{"plug A", {"+A"}},
        {"plug B", {"+B"}},
        {"plug C", {"+C"}},
        {"select A", {"=A"}},
        {"default B", {"B DefaultChanged"}},
        {"unplug B", {"-B"}},
        {"default C", {"C DefaultChanged"}},
        {"unplug A", {"-A", "=C"}},
        {"select A", {}, false},
        {"select none", {"=none"}},
        {"follow", {"=C"}}}},
      {"a choice comes back with its device, unless there was another one",
       audio,
       {{"plug A", {"+A"}},
        {"plug B", {"+B"}},
        {"default B", {"B DefaultChanged", "=B"}},
        {"select B", {}},
        {"unplug B", {"-B", "=none"}},
        {"default A", {"A DefaultChanged", "=A"}},
        {"plug B", {"+B", "=B"}},
        {"unplug B", {"-B", "=A"}},
        {"select A", {}},
        {"plug B", {"+B"}},
        {"select B", {"=B"}},
        {"unplug B", {"-B", "=A"}},
        {"follow", {}},
        {"plug B", {"+B"}},
        {"plug C", {"+C"}},
        {"select C", {"=C"}},
        {"unplug C", {"-C", "=A"}},
        {"default B", {"B DefaultChanged", "=B"}},
        {"plug C", {"+C"}}}},
      {"nor is the default a choice that comes with the other devices of a dock",
       audio,
       {{"plug A", {"+A"}},
        {"plug B", {"+B"}},
        {"plug C", {"+C"}},
        {"default B", {"B DefaultChanged", "=B"}},
        {"select C", {"=C"}},
        {"unplug C", {"-C", "=B"}},
        {"unplug B", {"-B", "=none"}},
        {"default A", {"A DefaultChanged", "=A"}},
        {"plug B", {"+B"}},
        {"plug D", {"+D"}},
        {"default B", {"B DefaultChanged", "=B"}},
        {"default D", {"D DefaultChanged", "=D"}},
        {"plug C", {"+C", "=C"}},
        {"unplug C", {"-C", "=D"}},
        {"plug E", {"+E"}},
        {"default B", {"B DefaultChanged", "=B"}},
        {"plug C", {"+C"}}}},
      {"the next to come replaces a choice that has gone, though the system names no default",
       audio,
       {{"plug A", {"+A"}},
        {"select A", {"=A"}},
        {"unplug A", {"-A", "=none"}},
        {"plug B", {"+B", "=B"}},
        {"plug C", {"+C"}},
        {"default C", {"C DefaultChanged", "=C"}},
        {"plug A", {"+A", "=A"}},
        {"select none", {"=none"}},
        {"unplug A", {"-A"}},
        {"plug A", {"+A"}}}},
      {"privacy is true only when it changes a device",
       audio,
       {{"privacy on", {}, false},
        {"plug A", {"+A"}},
        {"select A", {"=A"}},
        {"privacy on", {}, false},
        {"privacy off", {}},
        {"privacy off", {}, false}}},
      {"a share is never chosen for the user",
       shares,
       {{"plug A", {"+A"}},
        {"plug B", {"+B"}},
        {"select A", {"=A"}},
        {"select B", {"=B"}},
        {"unplug B", {"-B", "=none"}},
        {"select B", {}, false},
        {"select none", {}}}},
  };
  for (const auto& [what, kinds, steps] : cases) {
    for (const Type type : kinds) {
      Desk desk;
      desk.listen();
      for (const auto& step : steps) {
        SCOPED_TRACE(std::string(what) + ", " + DarodDeviceTypeToString(type) + ": " + step.action);
        EXPECT_EQ(perform(desk, type, step.action), step.accepted);
        ASSERT_EQ(desk.reports(step.reports.size()), step.reports);
      }
    }
  }
}

// No camera of this platform reports these two states.
TEST(Selection, ASuspendedCameraGivesWayAndComesBack) {
  Desk desk;
  desk.listen();
  const auto first = desk.add(Type::LocalCamera, "A"), second = desk.add(Type::LocalCamera, "B");
  using enum DarodDeviceState;
  const struct {
    DarodSelectionEvents::StateChanged event;
    DarodDevice selected;
  } steps[] = {{{first, Added}, first},
               {{second, Added}, second},
               {{second, Suspended}, first},
               {{first, Suspended}, {}},
               {{second, Unsuspended}, second}};
  DarodSelection selection;
  for (const auto& [event, selected] : steps) {
    selection = DarodSelectionStepOn(selection, event).next;
    EXPECT_EQ(selection.of(Type::LocalCamera).selected, selected) << static_cast<int>(event.state);
  }
}

TEST(Selection, NoneOfFiftyAudioDevicesIsLost) {
  Desk desk;
  desk.listen();
  Lines expected;
  for (int i = 0; i < 50; ++i) {
    desk.plug(Type::LocalMicrophone, std::to_string(i));
    expected.push_back("+" + std::to_string(i));
  }
  EXPECT_EQ(desk.reports(50), expected);
}

TEST(Selection, ANewListenerHearsWhatIsThere) {
  Desk desk;
  desk.listen();
  desk.add(Type::LocalMicrophone, "A");
  desk.select(desk.add(Type::LocalMicrophone, "B"));
  perform(desk, Type::LocalMicrophone, "default A");
  ASSERT_THAT(desk.reports(2), ElementsAre("=B", "A DefaultChanged"));
  desk.listen();
  EXPECT_THAT(desk.reports(), ElementsAre("+A", "+B", "=B", "A DefaultChanged"));

  ASSERT_TRUE(waitFor([&] { return desk.microphones["B"]->isRunning(); }));
  DarodEndpointUnregisterEventListener<DarodLocalMicrophone>(*desk.endpoint);
  EXPECT_TRUE(waitFor([&] { return !desk.microphones["B"]->isRunning(); }));
  desk.unplug("A");
  desk.plug(Type::LocalMicrophone, "C");
  desk.listen();
  EXPECT_THAT(desk.reports(5), ElementsAre("+A", "+B", "A DefaultChanged", "-A", "+C"));
}

TEST(Selection, AWindowWithoutATitleIsOfferedUnlessItIsKnownClutter) {
  Desk desk;
  desk.listen();
  const std::pair<const char*, const char*> windows[] = {{"explorer", ""}, {"explorer", "Files"}, {"editor", ""}};
  for (const auto& [process, title] : windows)
    desk.managers.windows->list().add(std::make_shared<ZarSyntheticWindow>(
        ZarWindowCapturer::Description{.number = 1, .processName = process}, ZarSyntheticSurface{title}));
  EXPECT_THAT(desk.reports(2), ElementsAre("+Files", "+"));
}

template <class Device>
void selectTheFirst(Desk& desk, Journal& selected) {
  const auto taken = std::make_shared<bool>(false);
  desk.select(std::shared_ptr<Device>());
  DarodEndpointRegisterEventListener<Device>(
      *desk.endpoint,
      {[&desk, taken](const auto& device) { EXPECT_TRUE(std::exchange(*taken, true) || desk.select(device)); }, nullptr,
       [&selected](const auto& device) { selected.note(DarodDeviceGetName(device)); }, nullptr});
}

TEST(Selection, TheEnginesStartEndsWithTheFirstDevicesSelectedAndPrivate) {
  Journal selected;
  Desk desk;
  for (const char* number : {"1", "2"}) {
    desk.plug(Type::LocalCamera, std::string("camera") + number);
    desk.plug(Type::LocalMicrophone, std::string("microphone") + number);
    desk.plug(Type::LocalSpeaker, std::string("speaker") + number);
  }
  desk.managers.microphones->list().setDefault(desk.microphones["microphone2"]);
  desk.managers.speakers->list().setDefault(desk.speakers["speaker2"]);
  DarodEndpointSetMediaGreenRoom(*desk.endpoint);
  for (const Type type : {Type::LocalCamera, Type::LocalMicrophone, Type::LocalSpeaker}) {
    desk.select(noneOf(type));
    setPrivacy(desk, type, true);
  }
  selectTheFirst<DarodLocalCamera>(desk, selected);
  selectTheFirst<DarodLocalMicrophone>(desk, selected);
  selectTheFirst<DarodLocalSpeaker>(desk, selected);
  EXPECT_THAT(selected.take(3), testing::UnorderedElementsAre("camera1", "microphone1", "speaker1"));

  const auto room = ScriptedRoom::join(desk);
  EXPECT_TRUE(waitFor([&] { return room->offered() == Lines{"microphone1 paused"}; }));
  std::this_thread::sleep_for(100ms);
  EXPECT_EQ(room->farEnd->encoded(ZAR_SOURCETYPE_InteractiveAudio).frames, 0u);
  EXPECT_EQ(desk.cameras["camera1"]->starts() + desk.speakers["speaker1"]->starts(), 0u);

  for (const Type type : {Type::LocalCamera, Type::LocalMicrophone, Type::LocalSpeaker})
    EXPECT_TRUE(setPrivacy(desk, type, false));
  EXPECT_TRUE(waitFor([&] {
    return room->farEnd->encoded(ZAR_SOURCETYPE_InteractiveAudio).frames > 0 &&
           room->farEnd->encoded(ZAR_SOURCETYPE_InteractiveVideo).frames > 0 && desk.speakers["speaker1"]->isRunning();
  }));
  EXPECT_THAT(selected.take(), IsEmpty());
}

TEST(Selection, OfTheCamerasThatAreThereAtTheStartOnlyOneIsSwitchedOn) {
  const auto window = std::make_shared<RecordingWindow>();
  Desk desk(window->setup());
  DarodEndpointSetMediaGreenRoom(*desk.endpoint);
  for (const char* name : {"A", "B", "C"}) desk.plug(Type::LocalCamera, name);
  desk.listen();
  EXPECT_THAT(desk.reports(4), ElementsAre("+A", "+B", "+C", "=C"));
  EXPECT_TRUE(waitFor([&] { return desk.cameras["C"]->isRunning(); }));
  EXPECT_EQ(desk.cameras["A"]->starts() + desk.cameras["B"]->starts(), 0u);
}

/// One device of every kind, none of them selected, and a view.
struct Wiring : testing::Test {
  Wiring() {
    desk.listen();
    desk.select(noneOf(Type::LocalCamera));
    desk.add(Type::LocalCamera, "camera");
    desk.add(Type::LocalMicrophone, "microphone");
    desk.add(Type::LocalSpeaker, "speaker");
    desk.add(Type::LocalMonitor, "monitor");
    desk.add(Type::LocalWindowShare, "window");
    DarodEndpointCreateVirtualVideoSource(endpoint, DarodVirtualVideoSourceType::Camera, "drawn", "drawn");
    DarodEndpointCreateVirtualVideoSource(endpoint, DarodVirtualVideoSourceType::Share, "slides", "slides");
    desk.reports();
    room = ScriptedRoom::join(desk);
  }

  bool act(const std::string& action) {
    if (action == "no drawing") return DarodEndpointRemoveVirtualWindowShare(endpoint, drawing);
    if (action.starts_with("no "))
      return desk.select(
          std::visit([](auto handle) { return DarodDevice(decltype(handle)()); }, desk.device(action.substr(3))));
    if (action == "drawn") return DarodEndpointSelectVirtualCamera(endpoint, desk.get<DarodVirtualVideoSource>(action));
    if (action == "voice") return DarodEndpointSwitchToVirtualMicrophoneSimple_(endpoint, voice);
    if (action == "drawing") return DarodEndpointAddVirtualWindowShare(endpoint, drawing);
    if (action == "hide previews" || action == "show previews") {
      const bool on = action == "show previews";
      DarodEndpointSetPreviews(endpoint, {on, on, on, on, on});
      return true;
    }
    if (action == "camera as content")
      return DarodEndpointSelectVideoContentShare(endpoint, desk.get<DarodLocalCamera>("camera"));
    if (action == "microphone as content")
      return DarodEndpointSelectAudioContentShare(endpoint, desk.get<DarodLocalMicrophone>("microphone"));
    if (action == "private" || action == "public") {
      DarodEndpointSetMicrophonePrivacy(endpoint, action == "private");
      return DarodEndpointSetCameraPrivacy(endpoint, action == "private");
    }
    if (action.ends_with("mute")) {
      const bool hard = action == "hard mute", mute = action != "unmute";
      DarodEndpointProcessModerationCameraMute(endpoint, *room->renderer, hard, mute);
      DarodEndpointProcessModerationMicrophoneMute(endpoint, *room->speaker, hard, mute);
    } else if (action == "lobby") {
      DarodAttachmentsSetLobby(*room->attachments, true);
    } else if (action == "next room") {
      room.reset();
      room = ScriptedRoom::join(desk);
    } else {
      return desk.select(desk.device(action));
    }
    return true;
  }

  void expectOffered(const Lines& expected) {
    waitFor([&] { return room->offered() == expected; });
    EXPECT_EQ(room->offered(), expected);
  }

  const std::shared_ptr<RecordingWindow> window = std::make_shared<RecordingWindow>();
  Desk desk{window->setup()};
  DarodEndpoint& endpoint = *desk.endpoint;
  std::shared_ptr<ScriptedRoom> room;
  const std::shared_ptr<DarodVirtualAudioSource> voice =
      DarodVirtualAudioSourceConstruct(desk.endpoint, "voice", "voice");
  const std::shared_ptr<DarodVirtualWindowShare> drawing = DarodVirtualWindowShareConstruct("drawing", "drawing", {});
};

struct WiringCase {
  Lines actions, sent, previewed;
  friend void PrintTo(const WiringCase& one, std::ostream* out) { *out << testing::PrintToString(one.actions); }
};
struct WiringTable : Wiring, testing::WithParamInterface<WiringCase> {};

TEST_P(WiringTable, GivesWhatIsSentAndPreviewed) {
  for (const auto& action : GetParam().actions) ASSERT_TRUE(act(action)) << action;
  expectOffered(GetParam().sent);
  waitFor([&] { return window->shown() == GetParam().previewed; });
  EXPECT_EQ(window->shown(), GetParam().previewed);
}

const Lines kCamera{"LOCAL - camera"}, kDrawn{"LOCAL - drawn"};
INSTANTIATE_TEST_SUITE_P(
    Selection, WiringTable,
    testing::ValuesIn(std::vector<WiringCase>{
        {{"camera", "microphone", "speaker"}, {"camera", "microphone"}, kCamera},
        {{"camera", "microphone", "private"}, {"microphone paused"}, {}},
        {{"private", "camera", "microphone", "public"}, {"camera", "microphone"}, kCamera},
        {{"camera", "drawn"}, {"drawn"}, kDrawn},
        {{"drawn", "camera"}, {"camera"}, kCamera},
        {{"drawn", "private"}, {}, {}},
        {{"monitor", "window", "private"}, {"monitor share", "window share"}, {}},
        {{"window", "slides"}, {"slides share"}, {}},
        {{"slides", "window"}, {"window share"}, {}},
        {{"camera", "camera as content"}, {"camera share"}, kCamera},
        {{"camera as content", "camera"}, {"camera"}, kCamera},
        {{"camera as content", "private"}, {"camera share"}, {}},
        {{"microphone", "private", "microphone as content"}, {"microphone unprocessed"}, {}},
        {{"camera", "microphone", "monitor", "soft mute"}, {"microphone paused", "monitor share"}, {}},
        {{"camera", "microphone", "soft mute", "public"}, {"camera", "microphone"}, kCamera},
        {{"camera", "microphone", "soft mute", "unmute"}, {"microphone paused"}, {}},
        {{"camera", "microphone", "hard mute", "public"}, {"microphone paused"}, {}},
        {{"camera", "microphone", "hard mute", "public", "unmute"}, {"camera", "microphone"}, kCamera},
        {{"hard mute", "microphone as content", "unmute"}, {"microphone unprocessed"}, {}},
        {{"camera", "hard mute", "public", "next room"}, {"camera"}, kCamera},
        {{"camera", "microphone", "monitor", "lobby"}, {"microphone", "monitor share"}, kCamera},
        {{"microphone", "voice"}, {"voice"}, {}},
        {{"voice", "private"}, {}, {}},
        {{"voice", "microphone"}, {"microphone"}, {}},
        {{"voice", "no microphone"}, {}, {}},
        {{"drawing"}, {"drawing share"}, {}},
        {{"drawing", "no drawing"}, {}, {}},
        {{"camera", "hide previews"}, {"camera"}, {}},
        {{"show previews", "camera", "monitor", "window"},
         {"camera", "monitor share", "window share"},
         {"LOCAL - 1", "LOCAL - camera", "LOCAL - monitor"}},
    }));

TEST_F(Wiring, AMonitoredMicrophoneIsHeardUntilTheMeetingBegins) {
  const auto isHeard = [&] { return desk.speakers["speaker"]->heard(100ms).toneLevel(440) > -25; };
  act("speaker");
  room.reset();
  ASSERT_TRUE(DarodEndpointLocalMicrophoneSelectAdvanced(endpoint, desk.get<DarodLocalMicrophone>("microphone"), true));
  EXPECT_TRUE(waitFor(isHeard));
  DarodEndpointSetMediaLive(endpoint);
  EXPECT_TRUE(waitFor([&] { return !isHeard(); }));
}

TEST_F(Wiring, ANewDefaultMicrophoneIsNotMonitoredAndLeavesAVirtualOneAlone) {
  const auto setDefault = [&](const char* name) {
    desk.managers.microphones->list().setDefault(desk.microphones.at(name));
    return desk.reports(1);
  };
  perform(desk, Type::LocalMicrophone, "select microphone");
  desk.unplug("microphone");
  EXPECT_EQ(desk.reports(3).size(), 3u);
  act("voice");
  desk.plug(Type::LocalMicrophone, "microphone");
  EXPECT_THAT(desk.reports(1), ElementsAre("+microphone"));
  EXPECT_THAT(setDefault("microphone"), ElementsAre("microphone DefaultChanged"));
  expectOffered({"voice"});

  ASSERT_TRUE(DarodEndpointLocalMicrophoneSelectAdvanced(endpoint, desk.get<DarodLocalMicrophone>("microphone"), true));
  const auto isMonitored = [&] {
    return endpoint.read(&DarodEndpoint::selection).of(Type::LocalMicrophone).isMonitored;
  };
  EXPECT_TRUE(isMonitored());
  desk.add(Type::LocalMicrophone, "other");
  setDefault("other");
  EXPECT_TRUE(isMonitored());
  ASSERT_TRUE(DarodEndpointSelectDefaultMicrophone(endpoint));
  EXPECT_FALSE(isMonitored());
}

TEST_F(Wiring, ANewCameraLeavesAVirtualOneAlone) {
  DarodEndpointSelectDefaultCamera(endpoint);
  act("drawn");
  desk.add(Type::LocalCamera, "other");
  expectOffered({"drawn"});
}

TEST_F(Wiring, TheNextCameraTakesOverTheEffect) {
  desk.add(Type::LocalCamera, "other");
  const auto secondRoom = ScriptedRoom::join(desk);
  ASSERT_TRUE(DarodCameraEffectStart(*DarodEndpointGetCameraEffect(endpoint), std::make_shared<Engine>(),
                                     {.type = DarodCameraEffectType::Blur}));
  for (int i = 0; i < 10; ++i) {
    const auto camera = desk.device(i % 2 == 0 ? "camera" : "other");
    ASSERT_TRUE(desk.select(camera));
    ASSERT_TRUE(waitFor([&] {
      const auto stats = DarodVideoSourceGetStats(*DarodDeviceGetVideoSource(camera));
      return stats && stats->cameraEffect.maxFrameProcessingTime > 0;
    })) << i;
  }
}

TEST_F(Wiring, SoundThatNobodyMeasuresDoesNotWaitForTheEndpoint) {
  const auto bob = room->admit("Bob");
  const std::lock_guard busy(endpoint.lock);
  DarodEndpointPostRemoteAudioLevel_(endpoint, bob.participant, nullptr, -20);
}

TEST_F(Wiring, APrivateCameraIsInNoRoomWhateverCameBefore) {
  act("camera");
  Lines actions{"hard mute", "public", "soft mute", "unmute"};
  do {
    SCOPED_TRACE(testing::PrintToString(actions));
    for (const auto& action : actions) act(action);
    act("private");
    act("unmute");
    expectOffered({});
    act("next room");
    expectOffered({});
    act("public");
    expectOffered({"camera"});
  } while (std::ranges::next_permutation(actions).found);
}

/// Until it is dropped, another thread is in the middle of sharing the monitor.
class HeldUpChange {
 public:
  explicit HeldUpChange(Desk& desk) {
    DarodEndpointAddConference(*desk.endpoint, slow_);
    slow_->holdsUp = true;
    other_ = std::jthread([&desk] { desk.select(desk.device("monitor")); });
    slow_->entered.get_future().wait();
  }
  ~HeldUpChange() { slow_->release.set_value(); }

 private:
  struct Slow : DarodConference {
    void selectionChanged(const DarodSelectedDevices&) override {
      if (!holdsUp.exchange(false)) return;
      entered.set_value();
      release.get_future().wait();
    }
    std::atomic<bool> holdsUp = false;
    std::promise<void> entered, release;
  };
  const std::shared_ptr<Slow> slow_ = std::make_shared<Slow>();
  std::jthread other_;
};

TEST_F(Wiring, MutingDoesNotWaitForAnotherThreadsChange) {
  act("microphone");
  {
    const HeldUpChange change(desk);
    EXPECT_TRUE(DarodEndpointSetMicrophonePrivacy(endpoint, true));
    EXPECT_TRUE(DarodLocalMicrophoneIsPaused(*desk.get<DarodLocalMicrophone>("microphone")));
    EXPECT_TRUE(DarodEndpointSetMicrophonePrivacy(endpoint, false));
  }
  expectOffered({"microphone", "monitor share"});
}

TEST_F(Wiring, CameraPrivacyDoesNotWaitForAnotherThreadsChangeAndSparesShares) {
  auto elapsed = 0s;
  const auto goesOn = [&](ZarSourceType type, std::chrono::milliseconds limit) {
    const auto sent = [&] { return room->farEnd->encoded(type).frames; };
    const auto before = sent();
    const auto isMore = [&] {
      for (const char* name : {"drawn", "slides"})
        DarodVirtualVideoSourceOnFrame(*desk.get<DarodVirtualVideoSource>(name),
                                       std::make_shared<DarodVideoFrame>(pictureOf({320, 180}, elapsed += 10s)));
      return sent() > before + 1;  // one may have been on its way
    };
    return waitFor(isMore, limit);
  };
  constexpr auto kPerson = ZAR_SOURCETYPE_InteractiveVideo, kShare = ZAR_SOURCETYPE_NoninteractiveVideo;
  for (const char* camera : {"camera", "drawn"}) {
    SCOPED_TRACE(camera);
    act(camera);
    act("public");
    ASSERT_TRUE(goesOn(kPerson, 30s));
    {
      const HeldUpChange change(desk);
      act("no camera");  // it is still being sent
      DarodEndpointSetCameraPrivacy(endpoint, true);
      EXPECT_FALSE(goesOn(kPerson, 500ms));
    }
    act("no monitor");
  }
  for (const char* share : {"camera as content", "slides"}) {
    act(share);
    EXPECT_TRUE(goesOn(kShare, 30s)) << share;
    DarodEndpointSelectVideoContentShare(endpoint, nullptr);
  }
}

TEST_F(Wiring, InLectureModeAShareCanBeStoppedButNotBegun) {
  for (const std::string share : {"monitor", "window", "slides"}) {
    DarodEndpointSetSharingAllowed_(endpoint, true);
    ASSERT_TRUE(act(share));
    DarodEndpointSetSharingAllowed_(endpoint, false);
    expectOffered({share + " share"});
    EXPECT_TRUE(act("no " + share));
    EXPECT_FALSE(act(share));
    expectOffered({});
  }
}

TEST_F(Wiring, AShareHasItsSoundOrIsNotBegun) {
  const auto monitor = desk.get<DarodLocalMonitor>("monitor");
  desk.loopback->refuseToStart(true);
  EXPECT_FALSE(DarodEndpointSelectLocalMonitorAdvanced(endpoint, monitor, {.enableAudio = true}));
  EXPECT_THAT(desk.reports(), IsEmpty());
  expectOffered({});

  desk.loopback->refuseToStart(false);
  ASSERT_TRUE(DarodEndpointSelectLocalMonitorAdvanced(endpoint, monitor, {.enableAudio = true}));
  ASSERT_TRUE(DarodEndpointSelectLocalWindowShareAdvanced(endpoint, desk.get<DarodLocalWindowShare>("window"),
                                                          {.enableAudio = true, .enableHighFramerate = true}));
  EXPECT_TRUE(waitFor([&] { return room->farEnd->encoded(ZAR_SOURCETYPE_InteractiveAudio).frames > 0; }));
  EXPECT_TRUE(waitFor([&] {
    return desk.screens["monitor"]->interval() >= 333ms && desk.windows["window"]->interval() > 0ms &&
           desk.windows["window"]->interval() < 40ms;
  }));
  EXPECT_EQ(desk.loopback->starts(), 1u);

  // The computer's sound is that of its default speaker.
  desk.managers.speakers->list().setDefault(desk.speakers["speaker"]);
  EXPECT_TRUE(waitFor([&] { return desk.loopback->starts() == 2; }));
  act("no monitor");
  EXPECT_TRUE(waitFor([&] { return room->offered().size() == 2; }));
  EXPECT_TRUE(desk.loopback->isRunning());
  desk.unplug("window");
  expectOffered({});
  EXPECT_TRUE(waitFor([&] { return !desk.loopback->isRunning(); }));
}

TEST_F(Wiring, SoundThatWasSharedDuringAMuteIsHeardAfterIt) {
  act("hard mute");
  ASSERT_TRUE(
      DarodEndpointSelectLocalMonitorAdvanced(endpoint, desk.get<DarodLocalMonitor>("monitor"), {.enableAudio = true}));
  ASSERT_TRUE(waitFor([&] { return room->offered().size() == 2; }));
  EXPECT_EQ(room->farEnd->encoded(ZAR_SOURCETYPE_InteractiveAudio).frames, 0u);
  act("unmute");
  EXPECT_TRUE(waitFor([&] { return room->farEnd->encoded(ZAR_SOURCETYPE_InteractiveAudio).frames > 0; }));
}

TEST_F(Wiring, AMeetingRaisesTheVolumeAndPutsItBack) {
  const auto volumeBecomes = [&](const char* name, std::uint32_t percent) {
    return waitFor([&] { return desk.microphones[name]->volume() == percent; });
  };
  const auto other = desk.add(Type::LocalMicrophone, "other");
  desk.microphones["microphone"]->setVolume(10);
  desk.microphones["other"]->setVolume(20);
  act("microphone");
  EXPECT_TRUE(volumeBecomes("microphone", 50));
  desk.select(other);
  EXPECT_TRUE(volumeBecomes("microphone", 10) && volumeBecomes("other", 50));
  room.reset();
  EXPECT_TRUE(volumeBecomes("other", 20));
  DarodEndpointSetMediaLive(endpoint);
  EXPECT_TRUE(volumeBecomes("other", 50));
  desk.endpoint.reset();
  EXPECT_TRUE(volumeBecomes("other", 20));
  EXPECT_TRUE(waitFor([&] { return window->content().disabled && !desk.microphones["other"]->isRunning(); }));
}

TEST(VirtualSources, AreToldAtOnceAndEndOnlyTheirOwnSelection) {
  Journal states;
  Desk desk;
  const auto room = ScriptedRoom::join(desk);
  std::vector<std::shared_ptr<DarodVirtualVideoSource>> sources;  // only this thread may change it
  const std::vector<std::uint8_t> pixels(64 * 36 * 4);
  DarodEndpointRegisterEventListener(
      *desk.endpoint,
      DarodVirtualVideoSourceEvents{[&](const auto& source) { sources.push_back(source); },
                                    [&](const auto& source) { std::erase(sources, source); },
                                    [&](const auto&, DarodDeviceState state) {
                                      if (state != DarodDeviceState::ConfigurationChanged)
                                        states.note(state == DarodDeviceState::Started ? "started" : "stopped");
                                    },
                                    [&](const auto& source, const std::uint8_t* buffer, std::size_t size) {
                                      EXPECT_EQ(source, sources[0]);
                                      EXPECT_EQ(buffer, pixels.data());
                                      states.note("released " + std::to_string(size));
                                    }});
  for (std::size_t i = 0; i <= 10; ++i) {
    const auto name = std::to_string(i);
    EXPECT_EQ(DarodEndpointCreateVirtualVideoSource(*desk.endpoint, DarodVirtualVideoSourceType::Share, name, name),
              i < 10);
    ASSERT_EQ(sources.size(), std::min<std::size_t>(i + 1, 10));
  }
  const auto shown = sources[0], other = sources[1];
  EXPECT_FALSE(DarodEndpointSelectVirtualCamera(*desk.endpoint, shown));
  EXPECT_TRUE(desk.select(shown));
  EXPECT_FALSE(desk.select(shown));
  EXPECT_THAT(states.take(1), ElementsAre("started"));
  DarodVirtualVideoSourceOnFrame(*shown, DarodVideoFrameConstructFromKnownFormatWithExternalBuffer(
                                             DarodMediaFormat::BGRA, pixels.data(), pixels.size(), nullptr, 64, 36));
  EXPECT_THAT(states.take(1), ElementsAre("released 9216"));

  DarodEndpointDestroyVirtualVideoSource(*desk.endpoint, other);
  EXPECT_EQ(sources.size(), 9u);
  EXPECT_FALSE(desk.select(other));
  EXPECT_THAT(room->offered(), ElementsAre("0 share"));
  DarodEndpointSetSharingAllowed_(*desk.endpoint, false);
  DarodEndpointDestroyVirtualVideoSource(*desk.endpoint, shown);
  EXPECT_TRUE(waitFor([&] { return room->offered().empty(); }));
}

TEST(VirtualSources, TheLogNamesTheOneThatIsNoLongerSelected) {
  Desk desk;
  desk.listen();
  DarodEndpointCreateVirtualVideoSource(*desk.endpoint, DarodVirtualVideoSourceType::Share, "slides", "slides");
  const StackLog log;
  DarodEndpointSelectVirtualSourceWindowShare(*desk.endpoint, nullptr);
  EXPECT_EQ(log.text().find("unselected"), std::string::npos);
  ASSERT_TRUE(desk.select(desk.get<DarodVirtualVideoSource>("slides")));
  DarodEndpointSelectVirtualSourceWindowShare(*desk.endpoint, nullptr);
  EXPECT_THAT(log.text(), testing::HasSubstr("virtual window share slides unselected."));
}

TEST(VirtualSources, OfOneThatIsRemovedOnlyTheBuffersAreStillHeardOf) {
  std::promise<void> release, reconfigured;
  Journal heard;
  Desk desk;
  auto& endpoint = *desk.endpoint;
  desk.listen();
  const auto room = ScriptedRoom::join(desk);
  DarodEndpointCreateVirtualVideoSource(endpoint, DarodVirtualVideoSourceType::Share, "slides", "slides");
  const auto source = desk.get<DarodVirtualVideoSource>("slides");

  DarodEndpointGetReportQueue(endpoint).post([&] { release.get_future().wait(); });
  const auto noting = [&](const char* what) { return [&heard, what](const auto&...) { heard.note(what); }; };
  DarodEndpointRegisterEventListener(
      endpoint, DarodVirtualVideoSourceEvents{noting("added"), noting("removed"), noting("state"), noting("released")});
  desk.select(source);
  const std::vector<std::uint8_t> pixels(64 * 36 * 4);
  DarodVirtualVideoSourceOnFrame(*source, DarodVideoFrameConstructFromKnownFormatWithExternalBuffer(
                                              DarodMediaFormat::BGRA, pixels.data(), pixels.size(), nullptr, 64, 36));
  DarodEndpointPostTask_(endpoint, [&] { reconfigured.set_value(); });
  reconfigured.get_future().wait();
  DarodEndpointDestroyVirtualVideoSource(endpoint, source);
  release.set_value();
  desk.reports();
  EXPECT_THAT(heard.take(), ElementsAre("added", "removed", "released"));
}

}  // namespace
