#include "tests/kit/waylanddesktop.h"

#include <cstdlib>
#include <stdexcept>

namespace test {

WaylandDesktop::WaylandDesktop(bool hasXServer)
    : process_({"bash", WAYLAND_DESKTOP, folder_.path(), "sh", "-c", "env; echo; exec cat"},
               {std::string("DESKTOP_XWAYLAND=") + (hasXServer ? "1" : "")}) {
  unsetenv("DISPLAY");
  while (true) {
    const auto line = process_.readLine(std::chrono::minutes(2));
    if (!line) throw std::runtime_error("no Wayland desktop: " + process_.errors());
    if (line->empty()) return;
    const auto name = line->substr(0, line->find('='));
    if (name.starts_with("XDG_") || name.ends_with("DISPLAY") || name == "SWAYSOCK" ||
        name == "DBUS_SESSION_BUS_ADDRESS")
      setenv(name.c_str(), line->c_str() + name.size() + 1, 1);
  }
}

WaylandDesktop::~WaylandDesktop() {
  process_.signal();  // so that it ends what it has started
  process_.wait();
}

void WaylandDesktop::resize(ZarVideoSize size) {
  run({"swaymsg", "output", "HEADLESS-1", "mode", std::to_string(size.width) + 'x' + std::to_string(size.height)});
}

void WaylandDesktop::turn(const std::string& way) { run({"swaymsg", "output", "HEADLESS-1", "transform", way}); }

void WaylandDesktop::stopMoving() { writeFile(folder_ / "still", ""); }

void WaylandDesktop::stop(const std::string& program) {
  kill(std::stoi(readFile(folder_ / (program + ".pid"))), SIGTERM);
}

void WaylandDesktop::installPortal() {
  writeFile(folder_ / "services/portal.service",
            "[D-BUS Service]\nName=org.freedesktop.portal.Desktop\nExec=/usr/libexec/xdg-desktop-portal\n");
}

}  // namespace test
