// A window on the X server that shows scenes, with a connection and a thread of its own.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "platform/scene/scene.h"
#include "platform/window/input.h"

/// The first event, and one for every other size or scale.
struct ZarWindowResized {
  ZarVideoSize size{};
  double scale = 1;  ///< pixels for each point, as the desktop has it (Xft.dpi)
};
/// The user has closed it, and it is hidden.
struct ZarWindowClosed {};
/// Its parent or the server has gone. Nothing follows.
struct ZarWindowGone {};

using ZarWindowEvent = std::variant<ZarWindowResized, ZarMouseEvent, ZarTouchEvent, ZarWindowClosed, ZarWindowGone>;

struct ZarWindowSetup {
  /// It fills this window, of whatever program, and follows its size. With 0 it stands on the desktop.
  std::uintptr_t parent = 0;
  std::string title{};
  ZarVideoSize size{}, minimumSize{};  ///< on the desktop, in points; it isn't larger than the screen
  std::chrono::nanoseconds frameInterval{};

  // Both come on the window's thread, which may outlive the window: they own what they use.
  std::function<void(const ZarWindowEvent&)> onEvent{};
  /// Asked once in each interval unless it is hidden. Without a scene it shows the one before.
  std::function<std::optional<ZarScene>()> onFrame{};
};

/// Dropping it takes it off the screen. A callback that runs on another thread is waited for, at most two seconds.
class ZarWindow {
 public:
  /// It is shown. Null without a server, with one whose pixels aren't of 24 bits, and when there is no such parent.
  static std::unique_ptr<ZarWindow> open(ZarWindowSetup setup);
  virtual ~ZarWindow() = default;

  /// From any thread; it never waits.
  virtual void setShown(bool shown) = 0;
  virtual bool isGone() const = 0;
};
