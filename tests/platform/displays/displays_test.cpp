#include "platform/displays/displays.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "tests/kit/xserver.h"
#include "tests/platform/displays/setmonitor.h"

namespace ovra5::platform {
namespace {

using testing::Contains;
using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::Not;

/// What the display settings do.
void add(const Display& display) {
  xcb_connection_t* const connection = xcb_connect(nullptr, nullptr);
  ASSERT_EQ(xcb_connection_has_error(connection), 0);
  const auto length = static_cast<std::uint16_t>(display.id.size());
  auto* const name =
      xcb_intern_atom_reply(connection, xcb_intern_atom(connection, false, length, display.id.data()), nullptr);
  xcb_randr_monitor_info_t monitor{};
  monitor.name = name->atom;
  monitor.x = static_cast<std::int16_t>(display.x);
  monitor.y = static_cast<std::int16_t>(display.y);
  monitor.width = static_cast<std::uint16_t>(display.width);
  monitor.height = static_cast<std::uint16_t>(display.height);
  const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root;
  EXPECT_EQ(xcb_request_check(connection, test::setMonitor(connection, root, monitor)), nullptr);
  std::free(name);
  xcb_disconnect(connection);
}

TEST(DisplaysTest, ListsTheMonitorsAsTheyAreNow) {
  const test::XServer server;
  const auto atFirst = listDisplays();
  ASSERT_EQ(atFirst.size(), 1u);
  EXPECT_THAT(atFirst[0].id, Not(IsEmpty()));
  EXPECT_EQ(atFirst[0], (Display{atFirst[0].id, 0, 0, 1280, 720}));

  const Display left{"DP-1", -800, 10, 800, 600}, right{"HDMI-1", 1280, -20, 1920, 1080};
  add(left);
  EXPECT_THAT(listDisplays(), Contains(left));
  add(right);
  EXPECT_THAT(listDisplays(), IsSupersetOf({left, right}));
}

TEST(DisplaysTest, ListsNothingWithoutAServer) {
  unsetenv("DISPLAY");
  EXPECT_THAT(listDisplays(), IsEmpty());
  setenv("DISPLAY", "nonsense", 1);
  EXPECT_THAT(listDisplays(), IsEmpty());
}

}  // namespace
}  // namespace ovra5::platform
