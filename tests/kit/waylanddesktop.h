#pragma once

#include <csignal>
#include <string>

#include "platform/frames/videoframe.h"
#include "tests/kit/files.h"
#include "tests/kit/process.h"

namespace test {

/// A Wayland desktop without a graphics card or a person, which the environment names from now on. Its monitor is of
/// `kBackground`, but for a window of `kWindow` in the middle half, in which a dot blinks.
class WaylandDesktop {
 public:
  /// The green of their pixels.
  static constexpr int kBackground = 0x40, kWindow = 0xA0;

  /// With an X server inside, $DISPLAY names that; else nothing.
  explicit WaylandDesktop(bool hasXServer = false);
  ~WaylandDesktop();

  void resize(ZarVideoSize size);
  /// Its monitor, as "90" or "flipped".
  void turn(const std::string& way);
  /// Nothing moves any more.
  void stopMoving();
  /// The user's answer when next asked for a monitor. Unless one is set, it is no.
  void refuse() { writeFile(folder_ / "choice", ""); }
  void accept() { writeFile(folder_ / "choice", "HEADLESS-1\n"); }
  /// How often the person has been asked.
  std::size_t questions() const { return readFile(folder_ / "questions").size(); }
  /// Ends one of its programs: "portal-backend", as when the sharing is ended from the desktop's panel, or "portal".
  void stop(const std::string& program);
  /// From now on the portal can be started by its name.
  void installPortal();

  std::filesystem::path folder() const { return folder_.path(); }

 private:
  ScratchFolder folder_;
  Process process_;
};

}  // namespace test
