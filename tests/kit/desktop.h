// A display server, with an application that has a window on it and a user who sees the screen and moves the mouse.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "platform/scene/scene.h"
#include "tests/kit/xserver.h"

class ZarXConnection;

namespace test {

/// BGRA pixels.
struct Screenshot {
  ZarVideoFrame frame;

  ZarColor at(int x, int y) const;
  /// Whether the pixel has this colour, as nearly as a video picture keeps it.
  bool shows(int x, int y, ZarColor color) const;
  /// The share of pixels that have this colour.
  double share(ZarColor color) const;
  /// Saves it for people to look at, as pictures/NAME.png below the test's working folder.
  void save(const std::string& name) const;
};

/// I420, of one colour but for a frame of `margin` pixels, which is white.
ZarVideoFrame plainPicture(ZarColor color, ZarVideoSize size = {320, 180}, std::uint32_t margin = 0);

class Desktop {
 public:
  /// The application's window is at the top left corner of the screen.
  explicit Desktop(ZarVideoSize windowSize = {1280, 720});
  ~Desktop();

  std::uint32_t window() const { return window_; }
  void resize(ZarVideoSize size);
  /// Minimises the window, or brings it back.
  void setShown(bool shown);
  /// Sets the resolution as a desktop's settings do; 96 is usual.
  void setDpi(int dpi);
  void destroyWindow();
  void killServer();

  /// The visible window with this title.
  std::optional<std::uint32_t> find(const std::string& title);
  /// Closes the window as a window manager does.
  void close(std::uint32_t window);

  /// What the server really shows.
  Screenshot look() const { return look(window_); }
  Screenshot look(std::uint32_t window) const;

  enum Button : std::uint8_t { kLeft = 1, kRight = 3, kWheelUp, kWheelDown };
  void moveTo(int x, int y);
  void press(Button button = kLeft);
  void release(Button button = kLeft);
  void click(int x, int y, Button button = kLeft, int times = 1);

 private:
  void fake(std::uint8_t type, std::uint8_t detail, int x = 0, int y = 0);

  XServer server_{1500, 800};
  std::shared_ptr<ZarXConnection> x_;
  std::uint32_t window_;
};

}  // namespace test
