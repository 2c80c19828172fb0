// What can be shared: a whole screen, or one application's window.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "platform/devicemanager/devicemanager.h"
#include "platform/frames/videoframe.h"

/// A place on the desktop, in pixels.
struct ZarDesktopRect {
  std::int32_t x = 0, y = 0;
  std::uint32_t width = 0, height = 0;

  bool operator==(const ZarDesktopRect&) const = default;
};

// Both give pictures with the cursor in them, on a thread of the capture: one soon after the start, then one at every
// interval, also when nothing has changed.

class ZarScreen {
 public:
  using FrameCallback = std::function<void(const ZarVideoFrame&)>;

  virtual ~ZarScreen() = default;

  /// The id that it has in platform/displays.
  virtual std::string id() const = 0;
  /// These two follow a change of the display; a capture that runs does not.
  virtual std::string name() const = 0;
  virtual ZarDesktopRect rect() const = 0;

  virtual ZarStarted<> start(std::chrono::nanoseconds interval, FrameCallback onFrame,
                             ZarFailureCallback onFailure) = 0;
};

enum class ZarWindowCondition { NotVisible, Ok, Minimized, Closed };

class ZarWindowCapturer {
 public:
  struct Description {
    std::uint32_t number = 0;
    std::string applicationName{}, processName{};  ///< empty when unknown
    std::uint32_t processId = 0;                   ///< 0 when unknown
  };
  /// The picture is the window's own, never that of one that covers it. One that is not visible gives its last picture,
  /// if it had any; a minimised or closed one none. Nothing follows Closed.
  using FrameCallback = std::function<void(ZarWindowCondition, const std::optional<ZarVideoFrame>&)>;

  virtual ~ZarWindowCapturer() = default;

  virtual Description description() const = 0;
  /// As they are now; nothing once the window is closed.
  virtual std::optional<std::string> title() const = 0;
  virtual std::optional<ZarDesktopRect> rect() const = 0;

  virtual ZarStarted<> start(std::chrono::nanoseconds interval, FrameCallback onFrame,
                             ZarFailureCallback onFailure) = 0;
};

using ZarScreenManager = ZarDeviceManager<ZarScreen>;
using ZarWindowCapturerManager = ZarDeviceManager<ZarWindowCapturer>;
