// Monitors and windows on a real display server.
#include <unistd.h>
#include <xcb/randr.h>
#include <xcb/xcb.h>

#include "platform/displays/displays.h"
#include "tests/kit/xserver.h"
#include "tests/platform/devicemanager/events.h"
#include "tests/platform/displays/setmonitor.h"
#include "tests/zar/deriduzuviz/devices/fakes.h"
#include "zar/deriduzuviz/devices/shares.h"

namespace {

using namespace test;
using testing::ElementsAre;

// Colours, and their brightness in I420.
constexpr std::uint32_t kRed = 0xFF0000, kGreen = 0x00FF00;
constexpr int kRedLuma = 82, kGreenLuma = 144, kBlackLuma = 16;

/// How many pixels of this part have another brightness.
int differing(const ZarVideoFrame& frame, ZarVideoRect part, int luma) {
  int count = 0;
  for (std::size_t y = part.y; y < part.y + part.height; ++y) {
    const std::uint8_t* const row = frame.planes[0].data + y * frame.planes[0].pitch + part.x;
    for (std::size_t x = 0; x < part.width; ++x) count += row[x] < luma - 1 || row[x] > luma + 1;
  }
  return count;
}

struct Desktop : DeviceTest {
  ~Desktop() override { xcb_disconnect(x); }

  void sync() { std::free(xcb_get_input_focus_reply(x, xcb_get_input_focus(x), nullptr)); }
  xcb_atom_t atom(std::string_view name) {
    auto* const reply = xcb_intern_atom_reply(x, xcb_intern_atom(x, false, name.size(), name.data()), nullptr);
    const xcb_atom_t result = reply->atom;
    std::free(reply);
    return result;
  }
  void setText(xcb_window_t window, const char* property, const char* type, std::string_view text) {
    xcb_change_property(x, XCB_PROP_MODE_REPLACE, window, atom(property), atom(type), 8, text.size(), text.data());
    sync();
  }
  void setNumbers(xcb_window_t window, const char* property, std::vector<std::uint32_t> numbers) {
    xcb_change_property(x, XCB_PROP_MODE_REPLACE, window, atom(property), XCB_ATOM_CARDINAL, 32, numbers.size(),
                        numbers.data());
    sync();
  }
  xcb_window_t open(std::string_view title, ZarDesktopRect rect, std::uint32_t colour, bool isMenu = false) {
    const xcb_window_t window = xcb_generate_id(x);
    const std::uint32_t values[] = {colour, 0xFFFFFF, isMenu};
    xcb_create_window(x, XCB_COPY_FROM_PARENT, window, root, rect.x, rect.y, rect.width, rect.height, 3,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT,
                      XCB_CW_BACK_PIXEL | XCB_CW_BORDER_PIXEL | XCB_CW_OVERRIDE_REDIRECT, values);
    setText(window, "WM_NAME", "STRING", title);
    setText(window, "WM_CLASS", "STRING", {"editor\0Editor", 14});
    setNumbers(window, "_NET_WM_PID", {static_cast<std::uint32_t>(getpid())});
    xcb_map_window(x, window);
    sync();
    return window;
  }
  void point(int left, int top) {
    xcb_warp_pointer(x, XCB_NONE, root, 0, 0, 0, 0, left, top);
    sync();
  }
  void defineMonitor(const char* name, ZarDesktopRect rect) {
    xcb_randr_delete_monitor(x, root, atom(name));
    xcb_randr_monitor_info_t monitor{atom(name),
                                     0,
                                     0,
                                     0,
                                     std::int16_t(rect.x),
                                     std::int16_t(rect.y),
                                     std::uint16_t(rect.width),
                                     std::uint16_t(rect.height),
                                     1,
                                     1};
    EXPECT_EQ(xcb_request_check(x, setMonitor(x, root, monitor)), nullptr);
  }
  /// One that was taken after this call.
  ZarVideoFrame nextFrame() {
    const auto now = ZarFrameTimes::now().elapsed;
    EXPECT_TRUE(waitFor([&] { return viewer->last.get().times.elapsed > now; }, 30s));
    const unsigned count = viewer->count;
    EXPECT_TRUE(waitFor([&] { return viewer->count > count + 1; }, 30s));
    return viewer->last.get();
  }

  XServer server{1600, 900};
  xcb_connection_t* const x = xcb_connect(nullptr, nullptr);
  const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(x)).data->root;
  const ZarDeviceManagers managers = ZarSystemDeviceManagers();
  const std::function<std::string(ZarWindowCapturer&)> titleOf = [](auto& window) {
    return window.title().value_or("?");
  };
};

TEST_F(Desktop, AMonitorHasTheDisplaysIdAndShowsItsPartWithTheCursor) {
  DeviceEvents<ZarScreen> events(*managers.screens, &ZarScreen::id);
  const std::string id = ovra5::platform::listDisplays().at(0).id;
  EXPECT_THAT(events.next(1), ElementsAre("added " + id));
  EXPECT_EQ(DarodLocalMonitorGetId(*DarodLocalMonitorConstruct(host, managers.screens->list().devices().at(0))), id);

  defineMonitor("Side", {800, 100, 320, 200});
  EXPECT_THAT(events.next(1), ElementsAre("added Side"));
  const auto screen = managers.screens->list().devices().at(1);
  const auto monitor = DarodLocalMonitorConstruct(host, screen);
  DarodLocalMonitorSetFrameInterval(*monitor, 20ms);
  DarodVideoSourceAddToLocalRenderer(DarodVideoSourceOf(*monitor), viewer);
  open("red", {797, 97, 500, 400}, kRed);
  point(0, 0);
  EXPECT_EQ(nextFrame().size(), (ZarVideoSize{320, 200}));
  EXPECT_EQ(differing(nextFrame(), {0, 0, 320, 200}, kRedLuma), 0);
  point(800, 299);  // most of the cursor is outside
  const auto pointed = nextFrame();
  EXPECT_GT(differing(pointed, {0, 180, 20, 20}, kRedLuma), 5);
  EXPECT_EQ(differing(pointed, {0, 0, 320, 180}, kRedLuma), 0);

  xcb_grab_server(x);
  defineMonitor("Side", {800, 100, 400, 300});
  xcb_ungrab_server(x);
  sync();
  EXPECT_THAT(events.next(1), ElementsAre("changed Side"));
  DarodLocalMonitorUpdateIfScreen(*monitor, screen);
  EXPECT_THAT(host->settle(), ElementsAre(State::Started, State::Started));
  EXPECT_EQ(nextFrame().size(), (ZarVideoSize{400, 300}));

  server.process().signal();
  EXPECT_THAT(events.next(2), ElementsAre("removed " + id, "removed Side"));
  EXPECT_TRUE(waitFor([&] { return host->states.size() > 0; }));
  EXPECT_THAT(host->settle(), ElementsAre(State::Error));
}

TEST_F(Desktop, AWindowShowsOnlyItselfUntilItIsClosed) {
  DeviceEvents<ZarWindowCapturer> events(*managers.windows, titleOf);
  const xcb_window_t shared = open("Caf\xE9", {500, 50, 1279, 719}, kRed);  // partly off the screen
  EXPECT_THAT(events.next(1), ElementsAre("added Café"));
  open("menu", {0, 0, 50, 50}, kGreen, true);
  open("secret", {600, 100, 300, 300}, kGreen);
  EXPECT_THAT(events.next(1), ElementsAre("added secret"));
  point(700, 200);

  const auto capturer = managers.windows->list().devices().at(0);
  EXPECT_EQ(capturer->description().processName, "test_zar_deridu");
  const auto window = DarodLocalWindowShareConstruct(host, capturer);
  EXPECT_EQ(DarodLocalWindowShareGetId(*window), std::to_string(shared));
  EXPECT_EQ(DarodLocalWindowShareGetApplicationName(*window), "Editor");
  std::promise<ZarVideoFrame> first;
  viewer->hook.set([&](const ZarVideoFrame& frame) {
    if (viewer->count == 0) first.set_value(frame);
  });
  DarodLocalWindowShareSetFrameInterval(*window, 30ms);
  DarodVideoSourceAddToLocalRenderer(DarodVideoSourceOf(*window), viewer);
  const auto frame = first.get_future().get();
  ASSERT_EQ(frame.size(), (ZarVideoSize{1278, 718}));
  EXPECT_EQ(differing(frame, {0, 0, 1278, 718}, kRedLuma), 0);

  point(523, 73);
  EXPECT_GT(differing(nextFrame(), {10, 10, 20, 20}, kRedLuma), 5);
  point(0, 0);
  const std::uint32_t size[] = {200, 100};
  xcb_change_window_attributes(x, shared, XCB_CW_BACK_PIXEL, &kGreen);
  xcb_configure_window(x, shared, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, size);
  setText(shared, "_NET_WM_NAME", "UTF8_STRING", "Größer");
  ASSERT_EQ(nextFrame().size(), (ZarVideoSize{200, 100}));
  EXPECT_EQ(differing(nextFrame(), {0, 0, 200, 100}, kGreenLuma), 0);
  EXPECT_EQ(DarodLocalWindowShareGetUpdatedName(*window), "Größer");

  xcb_destroy_window(x, shared);
  sync();
  EXPECT_THAT(events.next(1), ElementsAre("removed ?"));
  DarodVideoSourceDisable(DarodVideoSourceOf(*window));
}

TEST_F(Desktop, AWindowThatIsSlowToRedrawShowsNothingOfItsCover) {
  DeviceEvents<ZarWindowCapturer> events(*managers.windows, titleOf);
  const xcb_window_t shared = open("shared", {-3, -3, 400, 100}, kRed),
                     inner = open("inner", {0, 0, 200, 100}, kRed, true);
  xcb_reparent_window(x, inner, shared, 197, -3);
  const std::uint32_t none = XCB_BACK_PIXMAP_NONE;  // as the toolkits have it
  for (const xcb_window_t window : {shared, inner}) xcb_change_window_attributes(x, window, XCB_CW_BACK_PIXMAP, &none);
  open("secret", {100, -3, 200, 200}, kGreen, true);
  EXPECT_THAT(events.next(1), ElementsAre("added shared"));

  const auto window = DarodLocalWindowShareConstruct(host, managers.windows->list().devices().at(0));
  DarodLocalWindowShareSetFrameInterval(*window, 10ms);
  DarodVideoSourceAddToLocalRenderer(DarodVideoSourceOf(*window), viewer);
  const auto frame = nextFrame();
  ASSERT_EQ(frame.size(), (ZarVideoSize{400, 100}));
  EXPECT_EQ(differing(frame, {0, 0, 100, 100}, kRedLuma), 0);
  EXPECT_EQ(differing(frame, {100, 0, 97, 100}, kBlackLuma), 0);
  EXPECT_EQ(differing(frame, {200, 0, 100, 100}, kBlackLuma), 0);

  Shared<std::vector<std::chrono::nanoseconds>> taken;
  viewer->hook.set([&](const ZarVideoFrame& next) {
    if (next.height == 150) taken.add(next.times.elapsed);
  });
  const auto resized = ZarFrameTimes::now().elapsed;
  const std::uint32_t height = 150;
  xcb_configure_window(x, shared, XCB_CONFIG_WINDOW_HEIGHT, &height);
  sync();
  EXPECT_TRUE(waitFor([&] { return taken.size() > 0; }, 30s));
  DarodVideoSourceDisable(DarodVideoSourceOf(*window));
  EXPECT_GE(taken.get().at(0) - resized, 150ms) << "it has time to draw at its new size";
}

TEST_F(Desktop, AWindowManagersListHoldsAndItsWindowsTellTheirCondition) {
  const xcb_window_t window = open("listed", {0, 0, 100, 100}, kRed), panel = open("panel", {0, 0, 9, 9}, kRed);
  open("frame", {0, 0, 9, 9}, kRed);
  setNumbers(panel, "_NET_WM_WINDOW_TYPE", {atom("_NET_WM_WINDOW_TYPE_DOCK")});
  setNumbers(root, "_NET_CLIENT_LIST", {panel, window});
  DeviceEvents<ZarWindowCapturer> events(*managers.windows, titleOf);
  EXPECT_THAT(events.next(1), ElementsAre("added listed"));

  using Seen = std::pair<ZarWindowCondition, bool>;
  Shared<Seen> seen;
  const auto capture = managers.windows->list().devices().at(0)->start(10ms,
                                                                       [&](ZarWindowCondition condition, auto& frame) {
                                                                         seen.set({condition, frame.has_value()});
                                                                       },
                                                                       {});
  const auto becomes = [&](Seen expected) { return sync(), waitFor([&] { return seen.get() == expected; }, 30s); };
  EXPECT_TRUE(becomes({ZarWindowCondition::Ok, true}));
  xcb_unmap_window(x, window);
  EXPECT_TRUE(becomes({ZarWindowCondition::NotVisible, true}));
  setNumbers(window, "WM_STATE", {3, 0});
  EXPECT_TRUE(becomes({ZarWindowCondition::Minimized, false}));
  setNumbers(root, "_NET_SUPPORTED", {atom("_NET_WM_STATE_HIDDEN")});
  EXPECT_TRUE(becomes({ZarWindowCondition::NotVisible, true})) << "it is on another desktop";
  EXPECT_THAT(events.next(0), ElementsAre());
  xcb_grab_server(x);
  xcb_destroy_window(x, window);
  xcb_create_window(x, XCB_COPY_FROM_PARENT, window, root, 0, 0, 100, 100, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
                    XCB_COPY_FROM_PARENT, 0, nullptr);
  xcb_map_window(x, window);
  xcb_ungrab_server(x);
  EXPECT_TRUE(becomes({ZarWindowCondition::Closed, false})) << "its number is another's now";
}

}  // namespace
