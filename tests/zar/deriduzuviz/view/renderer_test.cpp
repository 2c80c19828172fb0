// The windowed renderer on a real display server. Its window draws in real time; its tiles move on a stepped clock.
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "tests/kit/desktop.h"
#include "tests/kit/wait.h"
#include "tests/zar/deriduzuviz/kit/scriptedroom.h"
#include "zar/conferenceui/grid.h"
#include "zar/deriduzuviz/participants/localrenderer.h"
#include "zar/deriduzuviz/view/gestures.h"
#include "zar/deriduzuviz/view/windowedrenderer.h"
#include "zar/xmpp/fecc.xsd.h"

namespace test {
namespace {

using namespace std::chrono_literals;

constexpr ZarColor kWhite{255, 255, 255}, kBlack{};

ZarColor colorOf(std::size_t i) {
  const auto level = [](std::size_t step) { return static_cast<std::uint8_t>(70 + 70 * (step % 3)); };
  return {level(i + 2), level(i / 3), level(i / 9)};
}

class WindowedRenderer : public testing::Test {
 protected:
  struct Guest {
    ScriptedRoom::Member member;
    std::shared_ptr<ZarRemoteSource> source;
  };

  WindowedRenderer() {
    DarodLocalRendererSetDynamicRoom(*renderer, room);
    change([](auto& settings) { settings.paused = false; });
    DarodAttachmentsSetSelection(*room->attachments, {{renderer}});
  }

  ~WindowedRenderer() override {
    room.reset();
    DarodLocalRendererDisable(*renderer);
  }

  void change(const std::function<void(DarodRendererSettings&)>& how) {
    DarodLocalRendererChangeSettings(*renderer, how);
  }

  Guest admit(const std::string& name, std::optional<ZarVideoFrame> picture,
              ZarSourceDescription description = {.name = "camera", .type = ZAR_SOURCETYPE_InteractiveVideo}) {
    Guest guest{room->admit(name), nullptr};
    DarodAttachmentsSetParticipantPresent(*room->attachments, guest.member.participant, true);
    if (!picture) return guest;
    guest.source = guest.member.add(description);
    guest.member.send(*guest.source, *picture);
    return guest;
  }

  void dismiss(const Guest& guest) {
    DarodAttachmentsSetParticipantPresent(*room->attachments, guest.member.participant, false);
    if (guest.source) guest.member.remove(*guest.source);
  }

  /// Waits for a frame that has begun after this call, and so follows all input so far.
  void awaitFrames(std::uint32_t count = 2) {
    const auto frames = [&] { return DarodLocalRendererGetStats(*renderer).totalFrames; };
    const std::uint32_t before = frames();
    ASSERT_TRUE(waitFor([&] { return frames() >= before + count; }, 60s));
  }

  /// Lets time pass until the screen is so, also after whatever was moving has come to rest.
  bool comesToShow(const std::function<bool(const Screenshot&)>& fits, const std::string& name = "") {
    for (int round = 0, good = 0; round < 30; ++round) {
      awaitFrames();
      const Screenshot seen = desktop.look();
      good = fits(seen) ? good + 1 : 0;
      if (good == 2 && !name.empty()) seen.save(name);
      if (good == 2) return true;
      desk.clock->advance(700ms);
    }
    desktop.look().save("failed-" + name);
    return false;
  }

  /// Each rectangle of the grid has one of the first colours from edge to edge, and its name's band at the bottom.
  static auto gridOf(std::size_t count, DarodOrientation orientation = DarodOrientation::Up) {
    return [=](const Screenshot& seen) {
      const int width = seen.frame.width, height = seen.frame.height;
      const auto shows = [&](int x, int y, ZarColor color) {
        const std::pair<int, int> turned[] = {
            {x, y}, {width - 1 - x, height - 1 - y}, {y, height - 1 - x}, {width - 1 - y, x}};
        const auto [across, down] = turned[static_cast<int>(orientation)];
        return seen.shows(across, down, color);
      };
      const bool isSideways = orientation >= DarodOrientation::Left;
      std::set<std::size_t> found;
      for (const auto& [rect, sizeClass] : ZarConferenceTilesGridChoose(
               {{16, 9}, 60, 75}, count, 0, isSideways ? height : width, isSideways ? width : height)) {
        const int middle = (rect.y0 + rect.y1) / 2;
        for (std::size_t i = 0; i < count; ++i) {
          const ZarColor color = colorOf(i);
          if (shows(rect.x0 + 6, rect.y0 + 6, color) && shows(rect.x1 - 7, middle, color) &&
              !shows(rect.x1 - 7, rect.y1 - 7, color) && !shows(rect.x1 - 7, rect.y1 - 7, kBlack) &&
              (count == 1 || shows(rect.x0 + 1, middle, kBlack)))
            found.insert(i);
        }
      }
      return found.size() == count;
    };
  }

  Desktop desktop;
  Desk desk;
  const std::shared_ptr<DarodLocalRenderer> renderer = DarodLocalRendererGetFromBrowser({desktop.window(), desk.clock});
  std::shared_ptr<ScriptedRoom> room = ScriptedRoom::join(desk);
};

TEST_F(WindowedRenderer, ShowsEverybodyWhereTheGridSaysAtAnySizeAndRotation) {
  std::vector<Guest> guests;
  for (const std::size_t count : {1, 2, 5, 12}) {
    while (guests.size() < count)
      guests.push_back(admit(fmt::format("Guest {}", guests.size() + 1), plainPicture(colorOf(guests.size()))));
    EXPECT_TRUE(comesToShow(gridOf(count), fmt::format("tiles-{}", count))) << count;
  }
  for (; guests.size() > 5; guests.pop_back()) dismiss(guests.back());
  desktop.resize({900, 780});
  EXPECT_TRUE(comesToShow(gridOf(5), "resized"));
  EXPECT_EQ(DarodLocalRendererGetStats(*renderer).width, 900u);
  using enum DarodOrientation;
  for (const DarodOrientation orientation : {Down, Left, Right, Up}) {
    change([&](auto& settings) { settings.orientation = orientation; });
    EXPECT_TRUE(comesToShow(gridOf(5, orientation), fmt::format("rotation-{}", static_cast<int>(orientation))));
  }
}

TEST_F(WindowedRenderer, FeaturesAShareWholeAndShowsInitialsWithoutACamera) {
  admit("Ann Lee", plainPicture(colorOf(0)));
  admit("Bob Marsh", std::nullopt);
  const Guest cy = admit("Cy", plainPicture(colorOf(1)));
  const auto share = cy.member.add(ZAR_SOURCETYPE_NoninteractiveVideo, "slides");
  cy.member.send(*share, plainPicture(colorOf(4), {400, 400}, 10));
  const auto fits = [](const Screenshot& seen) {
    // The share is square in the left three quarters; the others are one above the other beside it. Who is where
    // depends on where they were last drawn before it came.
    const auto isBeside = [&](ZarColor middle, ZarColor edge) {
      return std::ranges::any_of(std::array{80, 320, 560},
                                 [&](int y) { return seen.shows(1120, y, middle) && seen.shows(1000, y, edge); });
    };
    return seen.shows(480, 360, colorOf(4)) && seen.shows(130, 360, kWhite) && seen.shows(110, 360, kBlack) &&
           isBeside(colorOf(0), colorOf(0)) && isBeside(colorOf(1), colorOf(1)) && isBeside({120, 120, 120}, kBlack);
  };
  EXPECT_TRUE(comesToShow(fits, "share-and-no-video"));

  EXPECT_TRUE(room->requests.gets("on 960x720@30") && room->requests.gets("on 320x240@30")) << "the share, and a slot";
  EXPECT_TRUE(DarodLocalRendererSetParticipantAudioLevel(*renderer, "Cy-id", -10, false));
  EXPECT_FALSE(DarodLocalRendererSetParticipantAudioLevel(*renderer, "nobody", -10, false));
}

TEST_F(WindowedRenderer, SettingsAndTheSelectionDecideWhoIsLarge) {
  std::vector<Guest> guests;
  for (const std::size_t i : {0, 1, 2, 3})
    guests.push_back(admit(fmt::format("Guest {}", i), plainPicture(colorOf(i))));
  ASSERT_TRUE(comesToShow(gridOf(4)));
  const auto isLarge = [](std::size_t guest, int top) {
    return [=](const Screenshot& seen) {
      return seen.shows(900, 360, colorOf(guest)) && seen.shows(10, 360, colorOf(guest)) &&
             seen.shows(480, top + 10, colorOf(guest)) && (top == 0 || seen.shows(480, top - 10, kBlack));
    };
  };
  DarodLocalRendererSelectedParticipantsChanged(*renderer, {guests[2].member.participant}, {}, {});
  change([](auto& settings) { settings.numPreferred = 1; });
  EXPECT_TRUE(comesToShow(isLarge(2, 0)));
  change([](auto& settings) { settings.maxCropping = 0; });
  EXPECT_TRUE(comesToShow(isLarge(2, 90)));
  change([](auto& settings) { settings.maxStreams = 1; });
  EXPECT_TRUE(comesToShow([](auto& seen) { return seen.shows(1270, 10, colorOf(2)); })) << "alone";
  change([](auto& settings) {
    settings.picture = std::make_shared<ZarVideoFrame>(plainPicture(colorOf(4), {64, 64}));
  });
  EXPECT_TRUE(comesToShow([](auto& seen) { return seen.share(colorOf(4)) > 0; }));
}

TEST_F(WindowedRenderer, TilesTakeTheHiddenFlagTheLabelAndTheDelay) {
  desk.listen();
  DarodAttachmentsSetSelection(*room->attachments, {});
  const Guest ann = admit("Ann", plainPicture({}));
  desk.reports(1);
  const auto stream = DarodLocalRendererAddStream(renderer, ann.member.participant, desk.device("Ann (camera)"),
                                                  DarodShowMode::Dynamic, {});
  DarodLocalVideoStream& shown = DarodLocalVideoStreamOf(*stream);
  const auto ghost = room->admit("Ghost");
  ZarRemoteParticipantSetFlags(*ghost.remote, {.hidden = true});
  DarodLocalRendererAddParticipantIfAudioTiles(*renderer, *ghost.participant);
  shown.onFrame(plainPicture(colorOf(0)));
  EXPECT_TRUE(comesToShow(gridOf(1)));

  const double name = desktop.look().share(kWhite);
  shown.setLabel("Ann, from her desk at home", true);
  EXPECT_TRUE(comesToShow([&](auto& seen) { return seen.share(kWhite) > 4 * name; }));

  const auto isNew = [](const Screenshot& seen) { return seen.shows(640, 360, colorOf(3)); };
  DarodLocalRendererStreamSetDelay(*stream, {500ms, 600ms});
  shown.onFrame(plainPicture(colorOf(3)));
  awaitFrames();
  EXPECT_FALSE(isNew(desktop.look()));
  EXPECT_TRUE(comesToShow(isNew));
  shown.stop();
}

TEST_F(WindowedRenderer, WithoutAudioTilesAParticipantStaysUntilItsLastStreamGoes) {
  change([](auto& settings) { settings.showAudioTiles = false; });
  const Guest ann = admit("Ann", plainPicture(colorOf(0)));
  const auto isThere = [&] { return DarodLocalRendererSetParticipantAudioLevel(*renderer, "Ann-id", -10, false); };
  ann.member.remove(*ann.member.add(ZAR_SOURCETYPE_NoninteractiveVideo, "slides"));
  EXPECT_TRUE(isThere());

  const auto share = ann.member.add(ZAR_SOURCETYPE_NoninteractiveVideo, "more slides");
  ann.member.send(*share, plainPicture(colorOf(4)));
  EXPECT_TRUE(comesToShow([](auto& seen) {
    return seen.shows(1270, 10, colorOf(4)) && seen.shows(1100, 600, colorOf(0));
  })) << "the share and the small picture, and no second tile of hers";
  ann.member.remove(*share);
  ann.member.remove(*ann.source);
  EXPECT_FALSE(isThere());
}

TEST_F(WindowedRenderer, ADoubleClickSelectsAndTheWheelZooms) {
  admit("Ann", plainPicture(colorOf(0), {320, 180}, 10));
  admit("Bob", plainPicture(colorOf(1)));
  const auto sideBySide = [](const Screenshot& seen) {
    return seen.shows(320, 360, colorOf(0)) && seen.shows(960, 360, colorOf(1));
  };
  ASSERT_TRUE(comesToShow(sideBySide));
  desktop.click(320, 360, Desktop::kLeft, 2);
  EXPECT_TRUE(comesToShow([](auto& seen) { return seen.shows(1100, 360, colorOf(0)) && seen.shows(1250, 360, kWhite); },
                          "selected"));
  EXPECT_EQ(room->staticSources, 1) << "it has left its slot";

  desktop.click(640, 360, Desktop::kWheelUp, 2);
  EXPECT_TRUE(comesToShow([](auto& seen) { return seen.shows(1250, 360, colorOf(0)); }));
  desktop.click(640, 360, Desktop::kWheelDown, 2);
  EXPECT_TRUE(comesToShow([](auto& seen) { return seen.shows(1250, 360, kWhite); }));
  desktop.click(640, 360, Desktop::kLeft, 2);
  EXPECT_TRUE(comesToShow(sideBySide));
  EXPECT_TRUE(waitFor([&] { return room->staticSources == 0; }));
}

TEST_F(WindowedRenderer, FollowsTheScaleOfTheDesktop) {
  admit("Ann", plainPicture(colorOf(0)));
  admit("Bob", plainPicture(colorOf(1)));
  const auto sideBySide = [](const Screenshot& seen) {
    return seen.shows(320, 200, colorOf(0)) && seen.shows(960, 200, colorOf(1));
  };
  const auto hasWideGap = [](const Screenshot& seen) { return !seen.shows(4, 200, colorOf(0)); };
  const auto bandOfTheName = [](const Screenshot& seen) {
    int height = 0;
    while (!seen.shows(12, 640 - height, colorOf(0))) ++height;
    return height;
  };
  ASSERT_TRUE(comesToShow([&](auto& seen) { return sideBySide(seen) && !hasWideGap(seen); }, "unscaled"));
  const int usual = bandOfTheName(desktop.look());
  desktop.setDpi(192);
  EXPECT_TRUE(comesToShow([&](auto& seen) { return sideBySide(seen) && hasWideGap(seen); }, "scaled"));
  EXPECT_GT(bandOfTheName(desktop.look()), 1.8 * usual);
  EXPECT_EQ(DarodLocalRendererGetStats(*renderer).width, 1280u);
  desktop.click(960, 360, Desktop::kLeft, 2);
  EXPECT_TRUE(comesToShow([](auto& seen) { return seen.shows(100, 200, colorOf(1)); })) << "the click went elsewhere";
}

TEST_F(WindowedRenderer, OnesOwnPictureFromAFrontCameraIsMirrored) {
  ZarBufferPool pool;
  const auto whiteLeft = [&] {
    const auto canvas = *ZarVideoFrameAllocate(kZarI420, {320, 180}, pool);
    for (const std::size_t plane : {0, 1, 2}) {
      const int width = plane == 0 ? 320 : 160, height = plane == 0 ? 180 : 90;
      for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
          canvas.data(plane)[y * canvas.pitch(plane) + x] = plane > 0 ? 128 : x < width / 2 ? 235 : 16;
    }
    return canvas.frame;
  }();
  desk.listen();
  DarodEndpointSetCameraPrivacy(*desk.endpoint, true);
  for (const auto position : {ZarCameraPosition::External, ZarCameraPosition::Front}) {
    const bool isFront = position == ZarCameraPosition::Front;
    const std::string name = isFront ? "front" : "external";
    desk.managers.cameras->list().add(std::make_shared<ZarSyntheticCamera>(ZarSyntheticCameraSettings{
        .id = name, .name = name, .position = position, .draw = [whiteLeft](auto&&...) { return whiteLeft; }}));
    ASSERT_TRUE(waitFor([&] { return desk.get<DarodLocalCamera>(name) != nullptr; }));
    DarodDeviceAddToLocalRenderer(desk.device(name), renderer, true);
    EXPECT_TRUE(comesToShow([&](auto& seen) {
      return seen.shows(300, 300, isFront ? kBlack : kWhite) && seen.shows(980, 300, isFront ? kWhite : kBlack);
    })) << name;
    DarodDeviceRemoveFromLocalRenderer(desk.device(name), renderer);
  }
}

TEST_F(WindowedRenderer, TheSmallPictureIsDraggedAndSnaps) {
  const Guest ann = admit("Ann", plainPicture(colorOf(0)));
  const auto share = ann.member.add(ZAR_SOURCETYPE_NoninteractiveVideo, "slides");
  ann.member.send(*share, plainPicture(colorOf(4)));
  const auto isAt = [](int left, int top) {
    return [=](const Screenshot& seen) {
      return seen.shows(left + 1, top + 1, colorOf(0)) && seen.shows(left + 318, top + 90, colorOf(0)) &&
             seen.shows(left - 2, top + 1, colorOf(4)) && seen.shows(left + 1, top - 2, colorOf(4));
    };
  };
  ASSERT_TRUE(comesToShow(isAt(955, 535), "picture-in-picture"));
  desktop.moveTo(1100, 600);
  desktop.press();
  desktop.moveTo(300, 150);
  EXPECT_TRUE(comesToShow(isAt(155, 85)));
  desktop.release();
  EXPECT_TRUE(comesToShow(isAt(5, 5)));
}

TEST_F(WindowedRenderer, ThePadStartsRepeatsAndStopsAMoveAlsoWithASecondButton) {
  desk.listen();
  DarodAttachmentsSetSelection(*room->attachments, {});
  const ZarCameraControlCapabilities can{"id", {{"pan-tilt", {{"relative", {}}}}, {"zoom", {{"nudge", {}}}}}};
  const Guest ann =
      admit("Ann", plainPicture({}), {.name = "camera", .type = ZAR_SOURCETYPE_InteractiveVideo, .cameraControl = can});
  desk.reports(1);
  const auto stream = DarodLocalRendererAddStream(renderer, ann.member.participant, desk.device("Ann (camera)"),
                                                  DarodShowMode::Dynamic, {});
  Journal sent;
  DarodLocalVideoStreamOf(*stream).setCameraControl(true, [&](const ZarXmppFeccCommands& all) {
    std::string line;
    for (const auto& command : all.commands) {
      if (auto* go = std::get_if<ZarXmppFeccGo>(&command))
        line += fmt::format("go {} {} {};", go->param, go->vel, go->timeout);
      if (auto* nudge = std::get_if<ZarXmppFeccNudge>(&command))
        line += fmt::format("nudge {} {};", nudge->param, nudge->nudges);
      if (auto* stop = std::get_if<ZarXmppFeccStop>(&command)) line += stop->param + " stops;";
    }
    sent.note(line);
  });
  DarodLocalVideoStreamOf(*stream).onFrame(plainPicture(colorOf(0)));
  ASSERT_TRUE(comesToShow(gridOf(1)));
  desktop.click(100, 100, Desktop::kLeft, 2);
  ASSERT_TRUE(comesToShow([](auto& seen) { return seen.shows(613, 360, kWhite); }));

  const std::string right = "go pan 1 600;", stop = "pan stops;tilt stops;zoom stops;";
  desktop.moveTo(670, 350);
  desktop.press();
  EXPECT_EQ(sent.take(1), Lines{right});
  desk.clock->advance(1499ms);
  EXPECT_EQ(sent.take(), (Lines{right, right}));
  desktop.moveTo(100, 100);
  desktop.press(Desktop::kRight);
  EXPECT_EQ(sent.take(1), Lines{stop});
  desktop.release(Desktop::kRight);
  desktop.release();
  desktop.click(615, 415);
  desktop.click(719, 300);
  EXPECT_EQ(sent.take(3), (Lines{"go tilt -1 600;", stop, "nudge zoom 1;"}));
  desk.clock->advance(2s);

  desktop.moveTo(670, 350);
  desktop.press();
  EXPECT_EQ(sent.take(1), Lines{right});
  desktop.setShown(false);
  EXPECT_EQ(sent.take(1), Lines{stop}) << "the release goes to whatever is under the pointer now";
  desktop.release();
  desktop.setShown(true);

  desktop.moveTo(670, 350);
  desktop.press();
  EXPECT_EQ(sent.take(1), Lines{right});
  desktop.destroyWindow();
  EXPECT_EQ(sent.take(1), Lines{stop}) << "the release will never come";
  DarodLocalVideoStreamOf(*stream).stop();
}

TEST(CameraGestures, AMoveFollowsTheNearerAxisAndOnesOwnPictureIsMirrored) {
  const std::pair<ZarCameraVector, ZarCameraVector> kCases[] = {
      {{0.3, 0.3, 0.49}, {}}, {{0.6, -0.2, -0.5}, {1, 0, -1}}, {{0.5, 0.5}, {1, 1}}, {{0.4, -0.7, 0.5}, {0, -1, 1}}};
  for (const auto& [given, expected] : kCases) EXPECT_EQ(DarodLocalRendererQuantizeDirection(given), expected);

  DarodCameraGestures own(std::make_shared<ManualClock>(), false);
  ZarXmppFeccCommands sent;
  own.setHandler([&](const auto& commands) { sent = commands; });
  own.take(ZarCameraGesture::Nudge, {1, 1, 0});
  EXPECT_TRUE(sent == (ZarXmppFeccCommands{.commands = {ZarXmppFeccNudge{"pan", -1}, ZarXmppFeccNudge{"tilt", 1}}}));
}

TEST(CameraGestures, AMoveIsStoppedOnceWhenItsStreamGoes) {
  for (const bool isReleased : {false, true}) {
    std::vector<std::size_t> axes;
    {
      DarodCameraGestures gestures(std::make_shared<ManualClock>(), true);
      gestures.setHandler([&](const auto& all) { axes.push_back(all.commands.size()); });
      gestures.take(ZarCameraGesture::Start, {.pan = 1});
      if (isReleased) gestures.take(ZarCameraGesture::Stop, {});
    }
    EXPECT_EQ(axes, (std::vector<std::size_t>{1, 3})) << isReleased;
  }
}

TEST_F(WindowedRenderer, OutlivesATinyWindowItsParentAndTheServer) {
  const Guest ann = admit("\xFF\xFE" + std::string(100'000, 'n'), plainPicture(colorOf(0)));
  desktop.resize({1, 1});
  admit("Bob", plainPicture(colorOf(1)));
  EXPECT_TRUE(comesToShow([&](auto&) { return DarodLocalRendererGetStats(*renderer).width == 1; }));
  desktop.resize({640, 360});
  EXPECT_TRUE(comesToShow(gridOf(2)));
  desktop.setShown(false);
  desktop.setShown(true);
  EXPECT_TRUE(comesToShow(gridOf(2))) << "the server has forgotten its pixels";

  change([](auto& settings) { settings.paused = true; });
  std::this_thread::sleep_for(100ms);
  const std::uint32_t frames = DarodLocalRendererGetStats(*renderer).totalFrames;
  std::this_thread::sleep_for(100ms);
  EXPECT_LE(DarodLocalRendererGetStats(*renderer).totalFrames, frames + 1);
  change([](auto& settings) { settings.paused = false; });

  EXPECT_FALSE(DarodLocalRendererGetFromBrowser({desktop.window() + 77, desk.clock}));
  desktop.killServer();
  for (int i = 0; i < 20; ++i) {
    ann.member.send(*ann.source, plainPicture(colorOf(i)));
    dismiss(admit("Late", plainPicture(colorOf(2))));
    std::this_thread::sleep_for(5ms);
  }
  EXPECT_FALSE(DarodLocalRendererGetFromBrowser({desktop.window(), desk.clock}));
}

TEST_F(WindowedRenderer, PeopleFramesAndInputAtRandom) {
  desktop.resize({400, 300});
  std::atomic<bool> goesOn = true;
  const auto comeAndGo = [&](const std::string& name, ZarSourceType type) {
    const ZarVideoFrame picture = plainPicture(colorOf(5), {64, 36});
    for (std::mt19937 random(type); goesOn;) {
      const Guest guest = admit(name, picture, {.name = "source", .type = type});
      for (int frames = random() % 40; frames > 0; --frames) {
        guest.member.send(*guest.source, picture);
        DarodLocalRendererSelectedParticipantsChanged(*renderer, {guest.member.participant}, {}, {});
        DarodLocalRendererSetParticipantAudioLevel(*renderer, name + "-id", -20, true);
        std::this_thread::sleep_for(4ms);
      }
      dismiss(guest);
    }
  };
  {
    const std::jthread ann(comeAndGo, "Ann", ZAR_SOURCETYPE_InteractiveVideo),
        bob(comeAndGo, "Bob", ZAR_SOURCETYPE_NoninteractiveVideo);
    std::mt19937 random(7);
    for (int round = 0; round < 60; ++round) {
      desktop.click(random() % 400, random() % 300, round % 3 ? Desktop::kLeft : Desktop::kWheelUp, random() % 3);
      desktop.press();
      desktop.moveTo(random() % 400, random() % 300);
      change([&](auto& settings) { settings.dynamicSlotCount = 1 + random() % 3; });
      awaitFrames(1);
      desk.clock->advance(std::chrono::milliseconds(random() % 900));
      desktop.release();
    }
    goesOn = false;
  }
  admit("Cy", plainPicture(colorOf(0)));
  EXPECT_TRUE(comesToShow(gridOf(1))) << "nobody is left behind";
}

}  // namespace
}  // namespace test
