#include "platform/displays/displays.h"

#include <gmock/gmock.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/uio.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xcb/randr.h>
#include <xcb/xcbext.h>

#include <csignal>
#include <cstdlib>
#include <stdexcept>

namespace ovra5::platform {
namespace {

using testing::Contains;
using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::Not;

/// In place of xcb_randr_set_monitor_checked, which in libxcb 1.15 builds a request of the wrong length.
xcb_void_cookie_t setMonitor(xcb_connection_t* connection, xcb_window_t root, xcb_randr_monitor_info_t monitor) {
  xcb_randr_set_monitor_request_t header{};
  header.window = root;
  iovec parts[] = {{}, {}, {&header, sizeof header}, {&monitor, sizeof monitor}};  // the first two are the library's
  const xcb_protocol_request_t request{.count = 2, .ext = &xcb_randr_id, .opcode = XCB_RANDR_SET_MONITOR, .isvoid = 1};
  return {xcb_send_request(connection, XCB_REQUEST_CHECKED, parts + 2, &request)};
}

/// A display server without hardware, 1280 x 720, which $DISPLAY names from now on.
class VirtualServer {
 public:
  VirtualServer() {
    int ends[2];
    if (pipe(ends) != 0) throw std::runtime_error("no pipe");
    const std::string numberFile = std::to_string(ends[1]);
    process_ = fork();
    if (process_ < 0) throw std::runtime_error("no process");
    if (process_ == 0) {
      prctl(PR_SET_PDEATHSIG, SIGTERM);
      execlp("Xvfb", "Xvfb", "-displayfd", numberFile.c_str(), "-screen", "0", "1280x720x24", "-nolisten", "tcp",
             "-noreset", "-extension", "GLX", nullptr);
      _exit(EXIT_FAILURE);
    }
    close(ends[1]);
    // The server picks a free number and writes it, with a line end, once it takes connections.
    constexpr int kPatienceMs = 60000;
    pollfd answer{ends[0], POLLIN, 0};
    std::string name = ":";
    char digit = 0;
    while (poll(&answer, 1, kPatienceMs) == 1 && read(ends[0], &digit, 1) == 1 && digit != '\n') name += digit;
    close(ends[0]);
    setenv("DISPLAY", name.c_str(), 1);
  }
  ~VirtualServer() {
    kill(process_, SIGTERM);
    waitpid(process_, nullptr, 0);
  }

  /// What the display settings do.
  void add(const Display& display) const {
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
    EXPECT_EQ(xcb_request_check(connection, setMonitor(connection, root, monitor)), nullptr);
    std::free(name);
    xcb_disconnect(connection);
  }

 private:
  pid_t process_ = -1;
};

TEST(DisplaysTest, ListsTheMonitorsAsTheyAreNow) {
  const VirtualServer server;
  const auto atFirst = listDisplays();
  ASSERT_EQ(atFirst.size(), 1u);
  EXPECT_THAT(atFirst[0].id, Not(IsEmpty()));
  EXPECT_EQ(atFirst[0], (Display{atFirst[0].id, 0, 0, 1280, 720}));

  const Display left{"DP-1", -800, 10, 800, 600}, right{"HDMI-1", 1280, -20, 1920, 1080};
  server.add(left);
  EXPECT_THAT(listDisplays(), Contains(left));
  server.add(right);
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
