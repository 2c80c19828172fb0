// The tiles on a stepped clock: what they publish, what they draw, and what input does.
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <random>

#include "platform/scene/canvas.h"
#include "platform/window/window.h"
#include "tests/kit/desktop.h"
#include "tests/kit/journal.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/wait.h"
#include "zar/conferenceui/icons.h"
#include "zar/conferenceui/tiles.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using Icons = ZarTileIcons;
using Mouse = ZarMouseEvent::Type;
using Touch = ZarTouchEvent::Type;
using enum ZarTileCameraControl::Way;

constexpr ZarColor kRed{200, 40, 40}, kGreen{40, 160, 60}, kBlue{40, 80, 200}, kSand{220, 200, 150};

class Tiles : public testing::Test {
 protected:
  struct Person {
    std::shared_ptr<ZarConferenceTilesParticipant> participant{};
    std::shared_ptr<ZarConferenceTilesStream> stream{};
    std::shared_ptr<std::string> name;

    void leave() const {
      ZarConferenceTilesStreamDestroy(*stream);
      ZarConferenceTilesParticipantDestroy(*participant);
    }
  };

  void SetUp() override { construct({}); }

  void construct(ZarConferenceTilesSetup setup) {
    const auto nameOf = [](const auto& stream) {
      return *std::static_pointer_cast<std::string>(ZarConferenceTilesStreamGetUserData(stream));
    };
    const auto textOf = [](const ZarTileShowing& showing) -> std::string {
      if (!showing.size) return showing.state == ZarTileShowing::State::Hidden ? "off" : "slot";
      return fmt::format("{}x{}@{}", showing.size->width, showing.size->height, showing.frameRate);
    };
    setup.clock = clock;
    setup.onUpdate = [=, this](const ZarConferenceTilesUpdateBatch& batch) {
      for (const auto& [stream, showing] : batch.streams) heard.note(nameOf(*stream) + " " + textOf(showing));
      for (const auto& [slot, showing] : batch.slots) heard.note(fmt::format("{} {}", slot, textOf(showing)));
      for (const auto& update : batch.participants)
        cameras.note(
            *std::static_pointer_cast<std::string>(ZarConferenceTilesParticipantGetUserData(*update.participant)) +
            (update.hasOffSlotCamera ? " leaves its slot" : " takes a slot"));
    };
    setup.onControl = [=, this](auto& stream, ZarCameraGesture gesture, ZarCameraVector vector) {
      constexpr const char* kNames[] = {"start", "change", "stop", "nudge", "presets"};
      const auto tenths = [](double value) { return std::lround(value * 10); };
      gestures.note(fmt::format("{} {} {} {} {}", nameOf(stream), kNames[static_cast<int>(gesture)], tenths(vector.pan),
                                tenths(vector.tilt), tenths(vector.zoom)));
    };
    tiles = ZarConferenceTilesConstructEx(std::move(setup));
    view = ZarConferenceTilesCreateView(*tiles);
    ZarConferenceTilesViewSetRect(*view, {0, 0, 1280, 720}, {}, false);
    ZarConferenceTilesSetAnimationSpeed_(*tiles, 1);
  }

  Person join(const std::string& name, std::optional<ZarColor> color = kRed, bool isRemote = true,
              ZarTileSource source = ZarTileSource::Camera) {
    Person person{.name = std::make_shared<std::string>(name)};
    person.participant = ZarConferenceTilesCreateParticipant(*tiles, name, isRemote, person.name);
    ZarConferenceTilesParticipantSetSelectable(*person.participant, true);
    person.stream = ZarConferenceTilesParticipantCreateStream(*person.participant, name, source, person.name);
    if (color) ZarConferenceTilesStreamSetFrame(*person.stream, plainPicture(*color));
    const std::lock_guard guard(lock);
    return people.emplace_back(person);
  }

  void run(std::chrono::milliseconds time, std::chrono::microseconds frame = 16'667us) {
    scene = ZarConferenceTilesViewDrawFrame(*view);
    for (std::chrono::microseconds done{}; done < time; done += frame) {
      using std::chrono::floor, std::chrono::milliseconds;
      clock->advance(floor<milliseconds>(done + frame) - floor<milliseconds>(done));
      scene = ZarConferenceTilesViewDrawFrame(*view);
    }
  }

  template <class Shape>
  std::vector<ZarSceneItem> all(const std::optional<Shape>& wanted = {}) const {
    auto items = scene.items;
    std::erase_if(items, [&](const ZarSceneItem& item) {
      return !std::holds_alternative<Shape>(item.shape) || (wanted && std::get<Shape>(item.shape) != *wanted);
    });
    return items;
  }
  bool shows(const std::string& text) const {
    return std::ranges::any_of(all<ZarSceneText>(),
                               [&](auto& item) { return std::get<ZarSceneText>(item.shape).text == text; });
  }
  ZarVideoRect partOfPicture() const { return std::get<ZarSceneVideo>(all<ZarSceneVideo>().at(0).shape).part; }

  /// At this place of an icon, from -1 to 1.
  void mouse(Mouse type, ZarSceneIcon icon, double right = 0, double up = 0) {
    const ZarSceneRect rect = all<ZarSceneIcon>(icon).at(0).rect;
    const auto [x, y] =
        ZarSceneToWindow(scene, {rect.centre().x + right * rect.width() / 2, rect.centre().y + up * rect.height() / 2});
    ZarConferenceTilesViewMouseEvent(*view, {type, static_cast<int>(x), static_cast<int>(y)});
  }
  void click(ZarSceneIcon icon, double right = 0, double up = 0) {
    mouse(Mouse::Press, icon, right, up);
    mouse(Mouse::Release, icon, right, up);
  }
  void tap(int x, int y) {
    touch(Touch::Start, 9, x, y);
    touch(Touch::Move, 9, x + 2, y + 2);
    touch(Touch::End, 9, x, y);
  }
  void touch(Touch type, std::uint32_t id, int x, int y) { ZarConferenceTilesViewTouchEvent(*view, {type, id, x, y}); }

  Screenshot look() {
    canvas.draw(scene);
    return {canvas.pixels()};
  }

  std::mutex lock;
  std::vector<Person> people;
  Journal heard, cameras, gestures;
  const std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
  std::shared_ptr<ZarConferenceTiles> tiles;
  std::shared_ptr<ZarConferenceTilesView> view;
  ZarScene scene;
  ZarSceneCanvas canvas;
};

TEST_F(Tiles, ALayoutIsHeldUnlessTheNextIsUrgent) {
  construct({.remoteChangesNotUrgent = true});
  const Person ann = join("Ann"), bob = join("Bob"), cy = join("Cy"), dee = join("Dee"), eve = join("Eve");
  run(0ms);
  EXPECT_EQ(heard.take(5).size(), 5u);
  EXPECT_LT(all<ZarSceneText>().at(0).rect.y1, 0) << "they come from below";

  dee.leave();
  run(2000ms);
  eve.leave();
  run(1950ms);
  EXPECT_THAT(heard.take(), testing::IsEmpty());
  run(100ms);
  EXPECT_EQ(heard.take(3), (Lines{"Ann 640x360@60", "Bob 640x360@60", "Cy 640x360@60"}));

  ZarConferenceTilesSetMaxSlots(*tiles, 2);
  ZarConferenceTilesSetPreference(*tiles, {cy.participant, ann.participant});
  run(1050ms);
  EXPECT_EQ(heard.take(4), (Lines{"Cy slot", "Ann slot", "0 640x360@60", "1 640x360@60"}));
  ASSERT_TRUE(cameras.gets("Ann takes a slot"));

  ZarConferenceTilesParticipantSetHidden(*ann.participant, true);
  cy.leave();
  run(500ms);
  EXPECT_TRUE(shows("Cy"));
  run(600ms);
  EXPECT_EQ(heard.take(4), (Lines{"Bob slot", "Ann off", "0 1280x720@60", "1 off"}));
  EXPECT_EQ(cameras.take(4), (Lines{"Cy takes a slot", "Ann takes a slot", "Bob takes a slot", "Ann leaves its slot"}));
  run(1000ms);
  EXPECT_FALSE(shows("Cy") || shows("Ann"));
  EXPECT_TRUE(waitFor([&] { return cy.participant.use_count() == 3; })) << "only this test and her stream have her";
}

TEST_F(Tiles, ANewSpeakerOutOfSightAndANewAspectDoNotWaitForTheHold) {
  construct({.remoteChangesNotUrgent = true});
  ZarConferenceTilesSetMaxRemotes(*tiles, 1);
  join("Ann");
  const Person bob = join("Bob"), me = join("Me", kBlue, false);
  run(1100ms);
  EXPECT_EQ(heard.take(2), (Lines{"Ann 1280x720@60", "Me 320x180@60"}));
  ZarConferenceTilesSetPreference(*tiles, {bob.participant});
  run(1100ms);
  EXPECT_EQ(heard.take(2), (Lines{"Bob 1280x720@60", "Ann off"}));
  ZarConferenceTilesStreamSetFrame(*me.stream, plainPicture(kBlue, {180, 320}));
  run(100ms);
  EXPECT_EQ(heard.take(1), Lines{"Me 202x360@60"});

  bob.leave();
  ZarConferenceTilesStreamSetFrame(*me.stream, plainPicture(kBlue, {360, 640}));
  run(1500ms);
  EXPECT_FALSE(shows("Ann")) << "a new size of the same aspect isn't urgent";
}

TEST_F(Tiles, TheSlotsAreAskedForAnewInTheNextMeeting) {
  ZarConferenceTilesSetMaxSlots(*tiles, 2);
  const Person ann = join("Ann");
  run(2s);
  heard.take(2);
  ann.leave();
  join("Bob");
  run(100ms);
  EXPECT_THAT(heard.take(3), testing::IsSupersetOf({"0 off", "0 1280x720@60"}));
}

TEST_F(Tiles, ALowerFrameRateIsPublishedOnceTheLayoutHasSettled) {
  join("Ann");
  run(4900ms, 50ms);
  EXPECT_EQ(heard.take(1), Lines{"Ann 1280x720@60"});
  run(2s, 50ms);
  EXPECT_THAT(heard.take(1), testing::ElementsAre(testing::MatchesRegex("Ann 1280x720@2[0-2]")));
  run(10s, 42ms);
  EXPECT_EQ(heard.take(), Lines{}) << "less than five more frames a second aren't worth an update";
}

TEST_F(Tiles, AStreamThatIsDestroyedWhileItsUpdateWaitsIsLeftOut) {
  std::promise<void> entered, resumed;
  std::atomic<int> batches = 0, streams = 0;
  tiles = ZarConferenceTilesConstructEx({.clock = clock, .onUpdate = [&](const auto& batch) {
                                           streams += batch.streams.size();
                                           if (batches++ != 0) return;
                                           entered.set_value();
                                           resumed.get_future().wait();
                                         }});
  view = ZarConferenceTilesCreateView(*tiles);
  ZarConferenceTilesViewSetRect(*view, {0, 0, 1280, 720}, {}, false);
  join("Ann");
  run(1100ms);
  entered.get_future().wait();
  const Person bob = join("Bob");
  run(1100ms);
  join("Cy");
  run(1100ms);
  bob.leave();
  resumed.set_value();
  ASSERT_TRUE(waitFor([&] { return batches == 2; }));
  EXPECT_EQ(streams, 1 + 2);
  tiles.reset();
}

TEST_F(Tiles, AParticipantKeepsItsTileWhileItsCamerasComeAndGo) {
  const Person ann = join("Ann");
  ZarConferenceTilesParticipantSetStatus(*ann.participant, "AB");
  const auto second = ZarConferenceTilesParticipantCreateStream(*ann.participant, "", ZarTileSource::Camera, ann.name);
  ZarConferenceTilesStreamSetFrame(*second, plainPicture(kBlue));
  run(2s);
  EXPECT_TRUE(look().shows(640, 360, kRed) && !shows("AB"));
  heard.take(1);

  ZarConferenceTilesStreamDestroy(*ann.stream);
  EXPECT_EQ(heard.take(1), Lines{"Ann 1280x720@60"});
  ZarConferenceTilesStreamSetFrame(*second, plainPicture(kBlue));
  ZarConferenceTilesStreamSetName(*second, "Desk");
  run(50ms);
  EXPECT_TRUE(look().shows(640, 360, kBlue) && shows("Desk"));
  ZarConferenceTilesStreamDestroy(*second);
  run(50ms);
  EXPECT_TRUE(shows("AB") && shows("Ann") && all<ZarSceneVideo>().empty());
  ZarConferenceTilesParticipantSetAvatar(*ann.participant, plainPicture(kGreen, {64, 64}));
  run(50ms);
  EXPECT_TRUE(look().shows(640, 360, kGreen) && !shows("AB"));
}

TEST_F(Tiles, PicturesAreCroppedWithinTheirAllowanceMirroredAndOnlyDrawnWhenNew) {
  construct({.horizontalCropPercent = 25});
  ZarConferenceTilesViewSetRect(*view, {0, 0, 480, 720}, {}, true);
  const Person ann = join("Ann");
  ZarVideoFrame frame = plainPicture(kRed, {640, 360}, 120);
  frame = *ZarVideoFrameCrop(frame, {0, 120, 320, 120});  // white on its left
  ZarConferenceTilesStreamSetFrame(*ann.stream, frame);
  run(3s);
  EXPECT_EQ(partOfPicture(), (ZarVideoRect{40, 0, 240, 120}));
  EXPECT_TRUE(look().shows(10, 360, {255, 255, 255}) && look().shows(470, 245, kRed) && look().shows(470, 235, {}));
  run(1s);
  EXPECT_FALSE(canvas.draw(scene));
  ZarConferenceTilesStreamSetImageFlags(*ann.stream, kZarTileImageMirrored);
  run(20ms);
  EXPECT_TRUE(look().shows(470, 360, {255, 255, 255}) && look().shows(10, 360, kRed));
}

TEST_F(Tiles, AFrameWaitsForItsSoundAndIsGivenBackUnderNoLock) {
  const Person ann = join("Ann", std::nullopt);
  run(2s);
  ZarConferenceTilesStreamSetImageValues(*ann.stream, 200ms, 350ms);
  ZarVideoFrame lent = plainPicture(kRed);
  lent.buffer = std::shared_ptr<void>(nullptr, [&, pixels = lent.buffer](void*) {
    ZarConferenceTilesParticipantSetName(*ann.participant, "Given back");
  });
  ZarConferenceTilesStreamSetFrame(*ann.stream, std::exchange(lent, {}));
  run(150ms);
  EXPECT_TRUE(all<ZarSceneVideo>().empty());
  run(100ms);
  EXPECT_EQ(all<ZarSceneVideo>().size(), 1u);
  ZarConferenceTilesStreamDestroy(*ann.stream);
  scene = {};
  run(0ms);
  EXPECT_TRUE(shows("Given back"));

  lent = plainPicture(kRed);
  lent.buffer = std::shared_ptr<void>(
      nullptr, [&](void*) { ZarConferenceTilesParticipantSetName(*ann.participant, "Never shown"); });
  const auto next = ZarConferenceTilesParticipantCreateStream(*ann.participant, "", ZarTileSource::Camera, ann.name);
  ZarConferenceTilesStreamSetFrame(*next, std::exchange(lent, {}));
  ZarConferenceTilesStreamDestroy(*next);
  run(0ms);
  EXPECT_TRUE(shows("Never shown"));
}

TEST_F(Tiles, SettingsChangeTheGridAndTheSizeOfButtons) {
  const Person ann = join("Ann");
  join("Bob");
  join("Cy");
  ZarConferenceTilesSetFeaturedCount(*tiles, 1);
  ZarConferenceTilesSetCrop(*tiles, 40, 0);
  run(0ms);
  EXPECT_EQ(heard.take(3), (Lines{"Ann 853x720@60", "Bob 427x360@60", "Cy 427x360@60"}));

  ZarConferenceTilesSelectStream(*tiles, *ann.stream);
  run(3s);
  const auto pinSize = [&] { return run(0ms), all<ZarSceneIcon>(Icons::kPin).at(0).rect.width(); };
  const double usual = pinSize();
  ZarConferenceTilesViewSetSizeFactor(*view, 2 * ZarConferenceTilesViewGetSizeFactor(*view));
  EXPECT_NEAR(pinSize(), 2 * usual, 0.01);
  ZarConferenceTilesViewSetLayoutKind(*view, ZarTileLayoutKind::FixedButtons);
  ZarConferenceTilesViewSetDpi(*view, 127);
  ZarConferenceTilesViewSetDpi(*view, 0);
  EXPECT_NEAR(pinSize(), 50, 0.01);
  ZarConferenceTilesViewSetCapacity(*view, 2);
  run(20ms);
  EXPECT_TRUE(all<ZarSceneIcon>(Icons::kPin).empty()) << "nobody is selected any more";
}

TEST_F(Tiles, AStripAsksForOneStillPictureOfEachTileNearby) {
  ZarConferenceTilesSetMaxRemotes(*tiles, 0);
  const Person ann = join("Ann", std::nullopt);
  run(1s);
  click(Icons::kVideoStripHidden);
  run(1500ms);
  EXPECT_EQ(heard.take(1), Lines{"Ann 1x1@1"});
  ZarVideoFrame madeUp = plainPicture(kRed);
  madeUp.interpolated = true;
  for (int i = 0; i < 8; ++i) ZarConferenceTilesStreamSetFrame(*ann.stream, madeUp);
  EXPECT_EQ(heard.take(1), Lines{"Ann off"});

  const auto hideStrip = [&] {
    tap(640, 670);
    run(1s);
    click(Icons::kVideoStripShown);
    run(20ms);
  };
  hideStrip();
  click(Icons::kVideoStripHidden);
  run(1500ms);
  EXPECT_EQ(heard.take(), Lines{}) << "that picture is still good";
  hideStrip();
  run(61s, 16'667us);
  ZarConferenceTilesSetStatusMode(*tiles, ZarTilesStatusMode::Held);
  run(1s);
  click(Icons::kVideoStripHidden);
  run(100ms);
  EXPECT_EQ(heard.take(1), Lines{"Ann 1x1@1"});
  ZarConferenceTilesStreamSetFrame(*ann.stream, plainPicture(kRed));
  EXPECT_EQ(heard.take(1), Lines{"Ann off"});
}

TEST_F(Tiles, ADraggedStripRenewsWhatComesNearAndHoldsUpTheNextLayout) {
  ZarConferenceTilesSetMaxRemotes(*tiles, 0);
  for (int i = 10; i < 30; ++i) join(std::to_string(i));
  run(1100ms);
  click(Icons::kVideoStripHidden);
  run(1100ms);
  EXPECT_EQ(heard.take(15).size(), 15u) << "25 is the first that is scrolled out";
  touch(Touch::Start, 1, 1100, 670);
  for (int round = 0; round < 2; ++round) {
    touch(Touch::Move, 1, 1100, 670);
    run(50ms);
    touch(Touch::Move, 1, 900, 670);
    run(50ms);
    EXPECT_EQ(heard.take(1), Lines{"25 1x1@1"}) << round;
    ZarConferenceTilesStreamSetFrame(*people[15].stream, plainPicture(kRed));
    EXPECT_EQ(heard.take(1), Lines{"25 off"});
  }

  const auto showsALargeTile = [&] {
    return std::ranges::any_of(all<ZarSceneVideo>(), [](auto& item) { return item.rect.width() > 1000; });
  };
  ZarConferenceTilesSetMaxRemotes(*tiles, 1);
  run(2s);
  EXPECT_FALSE(showsALargeTile());
  touch(Touch::End, 1, 900, 670);
  run(4s);
  EXPECT_TRUE(showsALargeTile());
}

TEST_F(Tiles, TheSmallPictureFollowsTheFingerInEveryRotation) {
  join("Ann", std::nullopt);
  join("Me", kBlue, false);
  const auto centre = [&] { return ZarSceneToWindow(scene, all<ZarSceneVideo>().at(0).rect.centre()); };
  for (int rotation = 0; rotation < 4; ++rotation) {
    ZarConferenceTilesSetRotation(*tiles, ZarTileRotation(rotation));
    run(3s);
    const auto [x, y] = centre();
    touch(Touch::Start, 1, x, y);
    touch(Touch::Move, 1, static_cast<int>(x) + 30, static_cast<int>(y) - 10);
    ZarConferenceTilesSetMaxSlots(*tiles, rotation);  // asks for a layout
    run(600ms);
    EXPECT_NEAR(centre().x, x + 30, 0.01) << rotation;
    EXPECT_NEAR(centre().y, y - 10, 0.01) << rotation;
    touch(Touch::End, 1, x, y);
  }
}

TEST_F(Tiles, APressOnSomebodyWhoLeavesIsNoTap) {
  ZarConferenceTilesSetStatusText(*tiles, "Status");
  for (const bool isReleased : {false, true}) {
    const Person ann = join("Ann");
    run(3s);
    touch(Touch::Start, 1, 640, 360);
    if (isReleased) touch(Touch::End, 1, 640, 360);
    ann.leave();
    touch(Touch::End, 1, 640, 360);
    run(1s);
    EXPECT_FALSE(shows("Status")) << isReleased;
  }
}

TEST_F(Tiles, APinchZoomsAndTheFingerThatStaysPans) {
  join("Ann");
  run(3s);
  touch(Touch::Move, 7, 0, 0);
  touch(Touch::Start, 1, 600, 360);
  touch(Touch::Start, 2, 600, 360);
  touch(Touch::Move, 2, 700, 360);  // from no distance at all
  touch(Touch::Start, 3, 500, 300);
  touch(Touch::Move, 3, 100, 100);
  touch(Touch::Move, 1, 500, 360);
  run(20ms);
  EXPECT_EQ(partOfPicture(), (ZarVideoRect{80, 45, 160, 90}));

  touch(Touch::End, 1, 500, 360);
  touch(Touch::Move, 2, 780, 5000);
  run(20ms);
  EXPECT_EQ(partOfPicture(), (ZarVideoRect{70, 0, 160, 90}));
  ZarConferenceTilesViewSetZoomable(*view, false);
  ZarConferenceTilesViewMouseEvent(*view, {Mouse::Wheel, 640, 360, -20});
  run(20ms);
  EXPECT_EQ(partOfPicture().width, 160u);
}

TEST_F(Tiles, ATapBringsTheBarsWhichGoAfterFiveSecondsUnlessHeld) {
  int clicks = 0;
  const auto button = ZarConferenceTilesCreatePicture(*tiles, [&] { ++clicks; });
  ZarConferenceTilesSetStatusText(*tiles, "Status");
  join("Ann");
  run(3s);
  tap(640, 360);
  run(280ms);
  EXPECT_FALSE(shows("Status")) << "it may yet become a double tap";
  run(5000ms);
  EXPECT_TRUE(shows("Status"));
  run(600ms);
  EXPECT_FALSE(shows("Status"));

  ZarConferenceTilesPictureSetFrame(*button, plainPicture(kBlue, {32, 32}));
  ZarConferenceTilesPictureSetVisible(*button, true);
  ZarConferenceTilesSetStatusMode(*tiles, ZarTilesStatusMode::Held);
  run(9s);
  tap(640, 700);
  touch(Touch::Start, 1, 640, 700);
  touch(Touch::Move, 1, 640, 300);
  touch(Touch::End, 1, 640, 700);
  EXPECT_EQ(clicks, 1);
  ZarConferenceTilesSetStatusMode(*tiles, ZarTilesStatusMode::ElapsedTime);
  run(4500ms);
  EXPECT_TRUE(shows("00:04"));
  run(1100ms);
  EXPECT_TRUE(all<ZarSceneImage>().empty());

  ZarConferenceTilesSetStatusMode(*tiles, ZarTilesStatusMode::Held);
  run(1s);
  touch(Touch::Start, 1, 640, 700);
  ZarConferenceTilesPictureDestroy(*button);
  touch(Touch::End, 1, 640, 700);
  tap(640, 700);
  EXPECT_EQ(clicks, 1);
}

TEST_F(Tiles, TheControlsOfTheSelectedTileSteerItsCamera) {
  const Person ann = join("Ann", kSand), me = join("Me", kBlue, false);
  ZarConferenceTilesStreamSetControl(*ann.stream, {Steps, Continuous, true});
  ZarConferenceTilesStreamSetControl(*me.stream, {Continuous, Steps});
  run(3s);
  EXPECT_TRUE(all<ZarSceneIcon>(Icons::kPad).empty());
  tap(300, 300);
  tap(300, 300);
  run(4s);
  look().save("camera-pad");
  click(Icons::kPad, 0.69, 0.4);
  click(Icons::kPad, -0.9, 0.3);
  click(Icons::kPad, 0.3, 0.3);
  click(Icons::kPresets);
  EXPECT_EQ(gestures.take(), (Lines{"Ann nudge 10 10 0", "Ann nudge -10 0 0", "Ann presets 0 0 0"}));

  mouse(Mouse::Press, Icons::kCapsule, 0, 0.8);
  mouse(Mouse::Move, Icons::kCapsule, 0, -0.6);
  mouse(Mouse::Move, Icons::kPad);
  touch(Touch::Start, 1, 640, 320);
  ZarConferenceTilesStreamDestroy(*ann.stream);
  EXPECT_EQ(gestures.take(), (Lines{"Ann start 0 0 8", "Ann change 0 0 -6", "Ann stop 0 0 0"}));
  mouse(Mouse::Release, Icons::kPad);
  EXPECT_EQ(gestures.take(), Lines{});

  ZarConferenceTilesSelectStream(*tiles, *me.stream);
  run(4s);
  mouse(Mouse::Press, Icons::kPad, 0.7, -0.2);
  ZarConferenceTilesViewSetEnabled(*view, false);
  EXPECT_EQ(gestures.take(), (Lines{"Me start -7 -2 0", "Me stop 0 0 0"}));
  ZarConferenceTilesViewSetEnabled(*view, true);
  click(Icons::kClose);
  run(100ms);
  EXPECT_TRUE(all<ZarSceneIcon>(Icons::kPad).empty());
}

TEST_F(Tiles, LargeControlsAreButtons) {
  construct({.hasLargeCameraControls = true});
  const Person ann = join("Ann", kGreen);
  ZarConferenceTilesStreamSetControl(*ann.stream, {Continuous, Steps, true});
  run(3s);
  EXPECT_EQ(all<ZarSceneIcon>(Icons::kPad).size(), 1u) << "the sign that it can be steered";
  ZarConferenceTilesSelectStream(*tiles, *ann.stream);
  run(2s);
  click(Icons::kLeft);
  click(Icons::kUp);
  mouse(Mouse::Press, Icons::kZoomOut);
  EXPECT_EQ(gestures.take(),
            (Lines{"Ann start -10 0 0", "Ann stop 0 0 0", "Ann start 0 10 0", "Ann stop 0 0 0", "Ann nudge 0 0 -10"}));
  run(20ms);
  look().save("camera-buttons");
  EXPECT_TRUE(all<ZarSceneIcon>(Icons::kPresets).empty() && all<ZarSceneIcon>(Icons::kPin).empty());

  const Person me = join("Me", kBlue, false);
  ZarConferenceTilesStreamSetControl(*me.stream, {Continuous, Steps});
  ZarConferenceTilesSelectStream(*tiles, *me.stream);
  run(6s);
  click(Icons::kLeft);
  EXPECT_EQ(gestures.take(), (Lines{"Me start 10 0 0", "Me stop 0 0 0"})) << "one's own picture is a mirror";
}

TEST_F(Tiles, PinningFeaturesATileAndHidingSendsItToItsStrip) {
  const Person ann = join("Ann");
  join("Bob");
  join("Cy");
  for (const auto& [icon, outcome] : {std::pair(Icons::kPin, "Ann 853x480@60"), {Icons::kHide, "Ann off"}}) {
    ZarConferenceTilesSelectStream(*tiles, *ann.stream);
    run(3s);
    mouse(Mouse::Wheel, icon);
    run(100ms);
    click(icon);
    run(100ms);
    EXPECT_TRUE(heard.gets(outcome));
  }
}

TEST_F(Tiles, MetersAndThePulseFollowTheSound) {
  ZarConferenceTilesShowAudioMeters(*tiles, true);
  const Person ann = join("Ann", std::nullopt);
  ZarConferenceTilesSetPreference(*tiles, {ann.participant});
  run(2s);
  const auto meters = [&](ZarColor color) {
    return std::ranges::count(all<ZarSceneFill>(), color, &ZarSceneItem::color);
  };
  ZarConferenceTilesParticipantAudioActivity(*ann.participant, 5, -10, true);
  run(200ms);
  ZarConferenceTilesParticipantAudioActivity(*ann.participant, 6, -10, false);
  run(20ms);
  EXPECT_EQ(std::pair(meters(ZarTileColors::kSpeaking), meters(ZarTileColors::kSilent)), std::pair(1l, 1l));
  run(100ms);
  EXPECT_EQ(std::pair(meters(ZarTileColors::kSpeaking), meters(ZarTileColors::kSilent)), std::pair(0l, 1l));
  run(1s);
  EXPECT_EQ(all<ZarSceneIcon>(Icons::kDisc).size(), 1u);
  run(300ms);
  EXPECT_TRUE(all<ZarSceneIcon>(Icons::kDisc).empty());

  const auto barAfterFullLevel = [&] {
    ZarConferenceTilesParticipantAudioActivity(*ann.participant, 5, 0, false);
    return run(0ms), all<ZarSceneFill>().back().rect.width();
  };
  const double first = barAfterFullLevel();
  EXPECT_NEAR(barAfterFullLevel() / first, std::pow(36. / 20, 3), 0.001) << "from -96 dB to -76, and then to -60";

  ZarConferenceTilesSetBorderStyle(*tiles, ZarTileBorderStyle::Blinking);
  ZarConferenceTilesSetPreference(*tiles, {});
  ZarConferenceTilesSetPreference(*tiles, {ann.participant});
  for (const bool isLit : {true, false, true, false, true, false, false}) {
    run(100ms, 100ms);
    EXPECT_EQ(all<ZarSceneBorder>().at(0).color,
              isLit ? ZarTileColors::kBlinkingBorder : ZarTileColors::kPreferredBorder);
    run(100ms, 100ms);
  }
  ZarConferenceTilesShowContentAlways(*tiles, true);
  const auto share = ZarConferenceTilesParticipantCreateStream(*ann.participant, "", ZarTileSource::Content, ann.name);
  run(3s);
  std::vector<ZarColor> borders;
  for (const auto& item : all<ZarSceneBorder>()) borders.push_back(item.color);
  EXPECT_THAT(borders, testing::UnorderedElementsAre(ZarTileColors::kPreferredBorder, ZarTileColors::kBorder))
      << "her share is marked like anybody's";
}

TEST_F(Tiles, EachViewShowsItsOwnTilesAtItsOwnScale) {
  ZarConferenceTilesViewSetRect(*view, {0, 0, 1280, 720}, std::pair(100, 50), false);
  const auto second = ZarConferenceTilesCreateView(*tiles);
  ZarConferenceTilesViewSetRect(*second, {0, 0, 320, 180}, std::pair(1380, 50), false);
  ZarConferenceTilesViewSetScale(*second, 2);
  join("Ann");
  join("Bob", kBlue);
  run(900ms);
  EXPECT_EQ(heard.take(2), (Lines{"Ann 1280x720@60", "Bob 640x360@60"}));
  run(2s);
  EXPECT_FALSE(shows("Bob"));
  scene = ZarConferenceTilesViewDrawFrame(*second);
  EXPECT_EQ(scene.camera.centre, (ZarScenePoint{1440, 630}));
  EXPECT_TRUE(look().shows(630, 10, kBlue));

  ZarConferenceTilesViewSetRotation(*second, ZarTileRotation::Bottom);
  run(2s);
  EXPECT_NEAR(scene.camera.up().y, 1, 0.01);
  EXPECT_NEAR(ZarConferenceTilesViewDrawFrame(*second).camera.up().y, -1, 0.01);

  ZarConferenceTilesViewDestroy(*std::exchange(view, second));
  run(4s);
  EXPECT_TRUE(shows("Ann") && shows("Bob"));
}

TEST_F(Tiles, AnyNameIsDrawnInsideItsTile) {
  ZarConferenceTilesShowAudioMeters(*tiles, true);
  ZarConferenceTilesShowVideoStats(*tiles, true);
  ZarConferenceTilesShowBufferStats(*tiles, true);
  ZarConferenceTilesSetMaxRemotes(*tiles, 5);
  ZarConferenceTilesSetStatusText(*tiles, "Weekly planning, with 8 others");
  ZarConferenceTilesSetStatusMode(*tiles, ZarTilesStatusMode::Held);
  const Person odd = join("Bad \xFF\xC3 \xEF\xBF\xBF \xED\xA0\x80\nbytes", kSand);
  join(std::string(1 << 20, 'W'), kSand);
  const Person zoe = join("Zoë Ångström", std::nullopt), nobody = join("No initials", std::nullopt);
  ZarConferenceTilesStreamSetFeatured(*join("Ελένη Ивановна", kSand).stream, true);
  join("Waiting", kGreen);
  join("Slides", kGreen, true, ZarTileSource::Content);
  join("Preview", kBlue, false);
  for (const Person& person : {zoe, nobody}) ZarConferenceTilesStreamDestroy(*person.stream);
  ZarConferenceTilesParticipantSetStatus(*zoe.participant, "WM");
  ZarConferenceTilesParticipantSetIndicator(*zoe.participant, true);
  ZarConferenceTilesParticipantSetAudioText(*odd.participant, "40 ms");
  ZarConferenceTilesSetPreference(*tiles, {zoe.participant});
  ZarConferenceTilesSetPicture(*tiles, plainPicture(kRed, {48, 64}));
  run(3s);
  for (int i = 0; i < 30; ++i) {
    ZarConferenceTilesParticipantAudioActivity(*zoe.participant, 0, -8, true);
    for (const std::uint32_t source : {0, 1})
      ZarConferenceTilesParticipantAudioActivity(*odd.participant, source, -15, false);
    run(20ms);
  }
  look().save("bars");
  EXPECT_GT(look().share(kBlue), 0.02) << "what comes after the bad name is drawn too";
  EXPECT_TRUE(look().shows(1270, 660, kRed));
  EXPECT_TRUE(shows("320 x 180") && shows("V: 0 ms / 0. A: 40 ms"));
  EXPECT_EQ(all<ZarSceneIcon>(Icons::kRecording).size(), 1u);
  ZarConferenceTilesShowStatusBar(*tiles, false);
  ZarConferenceTilesShowButtonBar(*tiles, false);
  run(0ms);
  look().save("decorations");
  const ZarSceneRect person = all<ZarSceneIcon>(Icons::kPerson).at(0).rect;
  EXPECT_TRUE(std::ranges::none_of(all<ZarSceneFill>(), [&](const ZarSceneItem& item) {
    const ZarSceneRect& rect = item.rect;
    return item.color == ZarTileColors::kLabelBand && rect.x0 < person.x0 && person.x0 < rect.x1 &&
           rect.y0 < person.y0 && person.y0 + 0.001 < rect.y1;
  })) << "its name hides a part of the placeholder";
  EXPECT_TRUE(look().shows(1270, 710, kRed) && all<ZarSceneIcon>(Icons::kRecording).empty());
  ZarConferenceTilesShowStatusBar(*tiles, true);
  ZarConferenceTilesParticipantDestroy(*zoe.participant);
  run(0ms);
  EXPECT_TRUE(shows("Weekly planning, with 8 others") && all<ZarSceneIcon>(Icons::kRecording).empty());

  const ZarSceneItem text{{10, 0, 90, 30}, ZarSceneText{std::string(5000, 'W')}, {255, 255, 255}};
  scene = {{200, 30}, {{100, 15}}, {}, {text}};
  for (int x = 90; x < 200; ++x) EXPECT_TRUE(look().shows(x, 15, {})) << x;
  EXPECT_LT(look().share({}), 1);

  const auto pixelsOf = [&](const std::string& letter) {
    scene = {{40, 40}, {{20, 20}}, {}, {{{0, 0, 40, 40}, ZarSceneText{letter}, {255, 255, 255}}}};
    const std::uint8_t* const first = look().frame.planes[0].data;
    return std::vector(first, first + 40 * 40 * 4);
  };
  EXPECT_NE(pixelsOf("⌓"), pixelsOf("⍋")) << "the usual font lacks both, and has a box for them";
}

TEST_F(Tiles, AStripScrollsUnderTheMouseOfARealServer) {
  Desktop desktop;
  ZarConferenceTilesSetMaxRemotes(*tiles, 1);
  join("Speaker", kSand);
  for (char letter = 'A'; letter < 'M'; ++letter) join(std::string(3, letter), letter == 'L' ? kBlue : kGreen);
  run(1100ms);
  click(Icons::kVideoStripHidden);
  run(2s);
  EXPECT_EQ(std::pair(all<ZarSceneIcon>(Icons::kLeft).size(), all<ZarSceneIcon>(Icons::kRight).size()),
            std::pair(0ul, 1ul));

  std::atomic<int> releases = 0;
  const auto onEvent = [&](const ZarWindowEvent& event) {
    const auto* const mouse = std::get_if<ZarMouseEvent>(&event);
    if (mouse) ZarConferenceTilesViewMouseEvent(*view, *mouse);
    releases += mouse && mouse->type == Mouse::Release;
  };
  const auto window =
      ZarWindow::open({.parent = desktop.window(), .frameInterval = 10ms, .onEvent = onEvent, .onFrame = [&] {
                         return ZarConferenceTilesViewDrawFrame(*view);
                       }});
  ASSERT_TRUE(window);
  ASSERT_TRUE(waitFor([&] { return desktop.look().shows(1200, 630, kGreen); }));
  desktop.look().save("strip");
  desktop.moveTo(1100, 640);
  desktop.press();
  desktop.moveTo(100, 640);
  desktop.release();
  ASSERT_TRUE(waitFor([&] { return releases == 1; }));
  EXPECT_TRUE(waitFor(
      [&] {
        clock->advance(20ms);
        const Screenshot seen = desktop.look();
        return seen.shows(1270, 630, kBlue) && seen.shows(1105, 630, kBlue) && seen.shows(1090, 630, kGreen);
      },
      60s))
      << "it springs back, until the last tile ends at the edge";
}

TEST_F(Tiles, EverythingAtOnceAndAtRandom) {
  ZarConferenceTilesSetAnimationSpeed_(*tiles, 0.05);
  ZarConferenceTilesShowAudioMeters(*tiles, true);
  const ZarVideoFrame frames[] = {plainPicture(kRed, {64, 36}), plainPicture(kBlue, {2, 50})};
  std::atomic<int> drawn = 0;
  constexpr int kFrames = 400;
  const auto meddle = [&](unsigned seed) {
    std::mt19937 random(seed);
    const auto below = [&](int limit) { return static_cast<int>(random() % limit); };
    std::vector<Person> own;
    for (int steps = 0; drawn < kFrames; ++steps) {
      waitFor([&] { return steps <= 20 * drawn || drawn == kFrames; });
      if (own.size() < 5) own.push_back(join("A", std::nullopt, below(4), ZarTileSource(2 + below(4) / 3)));
      const Person& one = own[below(own.size())];
      switch (below(40)) {
        case 0:
          one.leave();
          own.erase(own.begin() + (&one - own.data()));
          break;
        case 1:
          ZarConferenceTilesViewSetRect(*view, {0, 0, below(8) ? 320 : below(3), below(8) ? 240 : below(3)}, {}, true);
          break;
        case 2:
          ZarConferenceTilesSetRotation(*tiles, ZarTileRotation(below(4)));
          ZarConferenceTilesSetMaxRemotes(*tiles, below(12));
          ZarConferenceTilesSetMaxSlots(*tiles, below(4));
          break;
        case 3:
          ZarConferenceTilesStreamSetControl(*one.stream, {Continuous, Continuous, true});
          ZarConferenceTilesSelectStream(*tiles, *one.stream);
          ZarConferenceTilesParticipantSetHidden(*one.participant, below(8) == 0);
          break;
        case 4:
          ZarConferenceTilesSetPreference(*tiles, {one.participant});
          ZarConferenceTilesParticipantAudioActivity(*one.participant, 0, -below(99), true);
          break;
        default:
          ZarConferenceTilesStreamSetFrame(*one.stream, frames[below(2)]);
          ZarConferenceTilesViewMouseEvent(*view, {Mouse(below(4)), below(320), below(240), below(9) - 4});
          touch(Touch(below(3)), below(3), below(320), below(240));
      }
    }
    for (const Person& one : own) one.leave();
  };
  {
    const std::jthread first(meddle, 1), second(meddle, 2);
    for (; drawn < kFrames; ++drawn) {
      run(40ms, 40ms);
      look();
    }
  }
  ZarConferenceTilesViewSetEnabled(*view, false);
  ZarConferenceTilesViewSetEnabled(*view, true);
  run(20s, 40ms);
  EXPECT_FALSE(shows("A"));
  EXPECT_EQ(gestures.lines("A start").size(), gestures.lines("A stop").size());
}

}  // namespace
}  // namespace test
