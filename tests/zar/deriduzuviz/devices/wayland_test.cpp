// Screens and windows on a Wayland desktop.
#include <xcb/xcb.h>

#include <thread>

#include "platform/network/url.h"
#include "platform/system/system.h"
#include "tests/kit/waylanddesktop.h"
#include "tests/platform/devicemanager/events.h"
#include "tests/zar/deriduzuviz/devices/fakeportal.h"
#include "zar/deriduzuviz/devices/shares.h"

namespace {

using namespace test;
using testing::ElementsAre;

constexpr char kScreen[] = "Screen (your desktop asks which)", kWindow[] = "Window (your desktop asks which)";

/// Where this program's last choice is remembered.
std::filesystem::path tokenFile(const WaylandDesktop& desktop) {
  const auto program = ZarUrlEscape(ovra5::platform::programPath().native(), [](char letter) { return letter != '/'; });
  return desktop.folder() / "state/ktlite/screens" / program;
}

struct Wayland : DeviceTest {
  /// Whether the viewer gets more pictures, of this size and with these brightnesses in the corner and in the middle.
  testing::AssertionResult shows(ZarVideoSize size, int corner = 66, int middle = 161) {
    const unsigned before = viewer->count;
    ZarVideoFrame last;
    const auto at = [&](std::uint32_t x, std::uint32_t y) { return last.planes[0].data[y * last.planes[0].pitch + x]; };
    const bool isSo = waitFor(
        [&] {
          if (viewer->count < before + 2) return false;
          last = viewer->last.get();
          return last.size() == size && std::abs(at(5, 5) - corner) < 3 &&
                 std::abs(at(size.width / 2, size.height * 5 / 8) - middle) < 3;
        },
        30s);
    if (last.width == 0) return testing::AssertionFailure() << "no pictures";
    return testing::AssertionResult(isSo) << last.width << 'x' << last.height << ' ' << int(at(5, 5)) << ' '
                                          << int(at(last.width / 2, last.height * 5 / 8));
  }

  std::shared_ptr<DarodLocalMonitor> watch(const std::shared_ptr<ZarScreen>& screen) {
    const auto monitor = DarodLocalMonitorConstruct(host, screen);
    DarodLocalMonitorSetFrameInterval(*monitor, 50ms);
    DarodVideoSourceAddToLocalRenderer(DarodVideoSourceOf(*monitor), viewer);
    return monitor;
  }
};

TEST_F(Wayland, AScreenIsAskedForOnceAndSeenAlsoWhenItIsStillOrResized) {
  WaylandDesktop desktop;
  const ZarDeviceManagers managers = ZarSystemDeviceManagers();
  DeviceEvents<ZarScreen> events(*managers.screens, &ZarScreen::name);
  EXPECT_THAT(events.next(1), ElementsAre(std::string("added ") + kScreen));
  const auto screen = managers.screens->list().devices().at(0);
  EXPECT_EQ(screen->rect(), (ZarDesktopRect{0, 0, 1280, 720}));
  const auto monitor = watch(screen);
  EXPECT_TRUE(shows({1280, 720}));
  EXPECT_THAT(host->settle(), ElementsAre(State::Started));

  std::atomic<int> blackPictures = 0;
  viewer->hook.set([&](const ZarVideoFrame& frame) { blackPictures += frame.planes[0].data[0] < 20; });
  for (const auto interval : {30ms, 60ms, 40ms}) {
    DarodLocalMonitorSetFrameInterval(*monitor, interval);
    std::this_thread::sleep_for(300ms);  // in which the dot blinks
    EXPECT_THAT(host->settle(), ElementsAre(State::ConfigureSuccess));
  }
  viewer->hook.set({});
  EXPECT_EQ(blackPictures, 0);

  desktop.stopMoving();
  DarodLocalMonitorSetFrameInterval(*monitor, 30ms);
  EXPECT_THAT(host->settle(), ElementsAre(State::ConfigureSuccess));
  EXPECT_TRUE(shows({1280, 720}));

  std::filesystem::remove(desktop.folder() / "still");  // on a busy machine the portal else misses the new size
  desktop.resize({800, 600});
  EXPECT_THAT(events.next(1), ElementsAre(std::string("changed ") + kScreen));
  EXPECT_EQ(screen->rect(), (ZarDesktopRect{0, 0, 800, 600}));
  DarodLocalMonitorUpdateIfScreen(*monitor, screen);
  EXPECT_TRUE(shows({800, 600}));
  DarodVideoSourceDisable(DarodVideoSourceOf(*monitor));

  const auto permissions = std::filesystem::status(tokenFile(desktop)).permissions();
  EXPECT_EQ(permissions, std::filesystem::perms(0600)) << "the token gives access to the screen";
  // As in another run of the application.
  const ZarDeviceManagers others = ZarSystemDeviceManagers();
  DeviceEvents<ZarScreen> again(*others.screens, &ZarScreen::name);
  ASSERT_EQ(again.next(1).size(), 1u);
  const auto second = watch(others.screens->list().devices().at(0));
  EXPECT_TRUE(shows({800, 600}));
  EXPECT_EQ(desktop.questions(), 1u);
  DarodVideoSourceDisable(DarodVideoSourceOf(*second));
}

TEST_F(Wayland, NoPictureIsKeptAfterTheSharing) {
  WaylandDesktop desktop;
  const ZarDeviceManagers managers = ZarSystemDeviceManagers();
  DeviceEvents<ZarScreen> events(*managers.screens, &ZarScreen::name);
  ASSERT_EQ(events.next(1).size(), 1u);
  Shared<std::weak_ptr<const void>> last;
  auto sharing = managers.screens->list().devices().at(0)->start(
      50ms, [&](const ZarVideoFrame& frame) { last.set(frame.buffer); }, {});
  EXPECT_TRUE(waitFor([&] { return !last.get().expired(); }, 30s));
  desktop.stopMoving();
  std::this_thread::sleep_for(500ms);  // for what was still on its way
  EXPECT_FALSE(last.get().expired());
  sharing.activity = nullptr;
  EXPECT_TRUE(waitFor([&] { return last.get().expired(); }));
}

TEST_F(Wayland, APortalThatHasCrashedIsStartedAgain) {
  WaylandDesktop desktop;
  const ZarDeviceManagers managers = ZarSystemDeviceManagers();
  DeviceEvents<ZarScreen> events(*managers.screens, [](auto&) { return std::string("it"); });
  ASSERT_THAT(events.next(1), ElementsAre("added it"));
  desktop.installPortal();
  desktop.stop("portal");
  EXPECT_THAT(events.next(2), ElementsAre("removed it", "added it"));
}

TEST_F(Wayland, AShareThatIsRefusedOrEndedThereComesBackAsANewEntry) {
  WaylandDesktop desktop;
  const ZarDeviceManagers managers = ZarSystemDeviceManagers();
  DeviceEvents<ZarScreen> events(*managers.screens, [](auto&) { return std::string("it"); });
  ASSERT_THAT(events.next(1), ElementsAre("added it"));

  desktop.refuse();
  const auto refused = watch(managers.screens->list().devices().at(0));
  EXPECT_THAT(events.next(2), ElementsAre("removed it", "added it"));
  EXPECT_TRUE(waitFor([&] { return host->states.size() > 1; }));
  EXPECT_THAT(host->settle(), ElementsAre(State::Started, State::Error));
  DarodVideoSourceReconfigure(DarodVideoSourceOf(*refused));
  EXPECT_THAT(host->settle(), ElementsAre(State::ConfigureError));
  EXPECT_EQ(desktop.questions(), 1u) << "a no is a no";
  EXPECT_EQ(viewer->count, 0u);

  desktop.accept();
  const auto ended = watch(managers.screens->list().devices().at(0));
  EXPECT_TRUE(shows({1280, 720}));
  EXPECT_THAT(host->settle(), ElementsAre(State::Started));
  desktop.stop("portal-backend");
  EXPECT_THAT(events.next(2), ElementsAre("removed it", "added it"));
  EXPECT_FALSE(std::filesystem::exists(tokenFile(desktop))) << "the next time the desktop asks again";
  EXPECT_TRUE(waitFor([&] { return host->states.size() > 0; }));
  EXPECT_THAT(host->settle(), ElementsAre(State::Error));

  desktop.stop("portal");
  EXPECT_THAT(events.next(1), ElementsAre("removed it")) << "rather than a black screen";
}

TEST_F(Wayland, TheScreenOfATurnedOrMirroredMonitorStandsUpright) {
  WaylandDesktop desktop;
  desktop.resize({1000, 800});
  const ZarDeviceManagers managers = ZarSystemDeviceManagers();
  DeviceEvents<ZarScreen> events(*managers.screens, &ZarScreen::name);
  ASSERT_EQ(events.next(1).size(), 1u);
  const auto monitor = watch(managers.screens->list().devices().at(0));
  for (const std::string way : {"90", "180", "flipped", "flipped-90"}) {
    desktop.turn(way);
    const ZarVideoSize size = way.ends_with("90") ? ZarVideoSize{800, 1000} : ZarVideoSize{1000, 800};
    // The window's upper left corner, which is nowhere near the middle.
    EXPECT_TRUE(waitFor(
        [&] {
          const auto frame = viewer->last.get();
          const auto isWindow = [&](int x, int y) {
            return std::abs(frame.planes[0].data[y * frame.planes[0].pitch + x] - 161) < 3;
          };
          return frame.size() == size && isWindow(323, 183) && !isWindow(317, 183) && !isWindow(323, 177);
        },
        30s))
        << way;
  }
  DarodVideoSourceDisable(DarodVideoSourceOf(*monitor));
}

TEST_F(Wayland, AWindowIsChosenOnceAndItsShareEndsWithItsSessionOrThePortal) {
  WaylandDesktop desktop;
  FakePortal portal;
  portal.answer();
  const ZarDeviceManagers managers = ZarSystemDeviceManagers();
  DeviceEvents<ZarWindowCapturer> events(*managers.windows, [](auto&) { return std::string("it"); });
  ASSERT_THAT(events.next(1), ElementsAre("added it"));
  const auto share = [&] {
    const auto window = DarodLocalWindowShareConstruct(host, managers.windows->list().devices().at(0));
    DarodVideoSourceAddToLocalRenderer(DarodVideoSourceOf(*window), viewer);
    EXPECT_TRUE(shows({1280, 720}));
    EXPECT_THAT(host->settle(), ElementsAre(State::Started));
    return window;
  };
  const auto endsWithAnError = [&] {
    EXPECT_TRUE(waitFor([&] { return host->states.size() > 0; }));
    EXPECT_THAT(host->settle(), ElementsAre(State::Error));
  };

  const auto first = share();
  DarodVideoSourceRemoveFromLocalRenderer(DarodVideoSourceOf(*first), *viewer);
  EXPECT_TRUE(waitFor([&] { return portal.calls.size() == 4; })) << "a lost connection takes longer to come back";
  EXPECT_THAT(portal.calls.take(),
              ElementsAre("CreateSession", "SelectSources cursor_mode=2 persist_mode=1 types=2", "Start", "Close"));
  host->settle();
  DarodVideoSourceAddToLocalRenderer(DarodVideoSourceOf(*first), viewer);
  EXPECT_TRUE(shows({1280, 720}));
  EXPECT_THAT(portal.calls.take(),
              ElementsAre("CreateSession",
                          "SelectSources cursor_mode=2 persist_mode=1 restore_token=the window types=2", "Start"));
  EXPECT_THAT(host->settle(), ElementsAre(State::Started));
  portal.endSharing();
  EXPECT_THAT(events.next(2), ElementsAre("removed it", "added it"));
  endsWithAnError();

  const auto second = share();
  portal.leave();
  endsWithAnError();

  // If the portal goes away during a request, no answer is awaited, even when its reply and its end are heard together.
  portal.comeBack();
  portal.leaveAfterReply();
  ZarWaiter waiter;
  ZarDesktopPortal asking([&, end = std::chrono::steady_clock::now() + 5s](ZarWaiter::Time until, int descriptor) {
    std::this_thread::sleep_for(100ms);
    return waiter.wait(std::min(until, end), descriptor) && std::chrono::steady_clock::now() < end;
  });
  EXPECT_THAT([&] { asking.ask(true, ""); },
              testing::ThrowsMessage<std::runtime_error>("the desktop has ended the sharing"));
}

TEST_F(Wayland, WindowsAreThoseOfThePortalAndOfTheXServerInside) {
  WaylandDesktop desktop(true);
  FakePortal portal;
  const std::shared_ptr<xcb_connection_t> x(xcb_connect(nullptr, nullptr), xcb_disconnect);
  const auto& root = *xcb_setup_roots_iterator(xcb_get_setup(x.get())).data;
  const xcb_window_t own = xcb_generate_id(x.get());
  const std::uint32_t red = 0xFF0000;
  xcb_create_window(x.get(), XCB_COPY_FROM_PARENT, own, root.root, 0, 0, 200, 100, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
                    XCB_COPY_FROM_PARENT, XCB_CW_BACK_PIXEL, &red);
  xcb_change_property(x.get(), XCB_PROP_MODE_REPLACE, own, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8, 3, "old");
  std::free(xcb_request_check(x.get(), xcb_map_window_checked(x.get(), own)));

  const ZarDeviceManagers managers = ZarSystemDeviceManagers();
  DeviceEvents<ZarWindowCapturer> events(*managers.windows, [](auto& window) { return window.title().value_or("?"); });
  EXPECT_THAT(events.next(2), ElementsAre(std::string("added ") + kWindow, "added old"));
  const auto share = [&](std::size_t index) {
    const auto window = DarodLocalWindowShareConstruct(host, managers.windows->list().devices().at(index));
    DarodLocalWindowShareSetFrameInterval(*window, 50ms);
    DarodVideoSourceAddToLocalRenderer(DarodVideoSourceOf(*window), viewer);
    return window;
  };
  const auto ofX = share(1);
  EXPECT_TRUE(waitFor([&] { return viewer->count > 0; }, 30s));
  const auto frame = viewer->last.get();
  EXPECT_EQ(frame.planes[0].data[frame.planes[0].pitch * 50 + 50], 82) << "red";
  DarodVideoSourceDisable(DarodVideoSourceOf(*ofX));
  host->settle();

  viewer->count = 0;
  const auto chosen = share(0);
  EXPECT_TRUE(waitFor([&] { return portal.calls.size() == 3; }));
  EXPECT_THAT(portal.calls.take(),
              ElementsAre("CreateSession", "SelectSources cursor_mode=2 persist_mode=1 types=2", "Start"));
  EXPECT_THAT(host->settle(), ElementsAre(State::Started));
  DarodLocalWindowShareSetFrameInterval(*chosen, 30ms);
  EXPECT_THAT(host->settle(), ElementsAre(State::ConfigureSuccess));
  DarodVideoSourceRemoveFromLocalRenderer(DarodVideoSourceOf(*chosen), *viewer);
  EXPECT_TRUE(waitFor([&] { return portal.calls.size() == 2; }));
  EXPECT_THAT(portal.calls.take(), ElementsAre("Close", "Close")) << "the request's and the session's";
  EXPECT_EQ(viewer->count, 0u);

  portal.answer();
  DarodVideoSourceAddToLocalRenderer(DarodVideoSourceOf(*chosen), viewer);
  EXPECT_TRUE(shows({1280, 720}, 82)) << "the other window fills the screen";
  DarodVideoSourceDisable(DarodVideoSourceOf(*chosen));

  // Without the environment's Wayland variables, only the X server tells that this is a Wayland desktop.
  unsetenv("WAYLAND_DISPLAY");
  unsetenv("XDG_SESSION_TYPE");
  DeviceEvents<ZarScreen> screens(*managers.screens, &ZarScreen::name);
  EXPECT_THAT(screens.next(1), ElementsAre(std::string("added ") + kScreen));
}

}  // namespace
