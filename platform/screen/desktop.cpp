#include "platform/screen/desktop.h"

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <string_view>
#include <utility>

#include "platform/displays/displays.h"
#include "platform/screen/desktopportal.h"
#include "platform/screen/pipewirestream.h"
#include "platform/screen/screencast.h"
#include "platform/screen/xconnection.h"
#include "platform/screen/xwatch.h"

namespace {

/// An X server inside a Wayland desktop has monitors too, but they stay black.
bool isWayland() {
  const char *const display = std::getenv("WAYLAND_DISPLAY"), *const type = std::getenv("XDG_SESSION_TYPE");
  if ((display && *display) || (type && std::string_view(type) == "wayland")) return true;
  constexpr std::string_view kName = "XWAYLAND";  // newer servers have an extension so named, older ones monitors
  const auto server = ZarXConnection::open();
  if (!server) return false;
  const auto extension = server->ask(xcb_query_extension, xcb_query_extension_reply, kName.size(), kName.data());
  return (extension && extension->present) || std::ranges::any_of(ovra5::platform::listDisplays(), [&](auto& monitor) {
           return monitor.id.starts_with(kName);
         });
}

/// Until the choice is made it is as large as the first display.
ZarDesktopRect expectedRect() {
  const auto displays = ovra5::platform::listDisplays();
  return displays.empty() ? ZarDesktopRect{0, 0, 1920, 1080}
                          : ZarDesktopRect{0, 0, displays[0].width, displays[0].height};
}

/// What both kinds of entries have.
class Choice {
 public:
  Choice(bool isWindow, const std::shared_ptr<ZarWaiter>& watcher)
      : cast(isWindow, [watcher] { watcher->wake(); }), rect_(expectedRect()) {}

  ZarDesktopRect area() const {
    const std::lock_guard guard(lock_);
    return rect_;
  }
  /// Takes the size of what is shared. False when it had that already.
  bool follow() {
    const auto size = cast.size();
    const std::lock_guard guard(lock_);
    const auto now = size ? ZarDesktopRect{0, 0, size->width, size->height} : rect_;
    return std::exchange(rect_, now) != now;
  }

  ZarScreenCast cast;

 private:
  mutable std::mutex lock_;
  ZarDesktopRect rect_;
};

class ChosenScreen final : public ZarScreen, public Choice {
 public:
  explicit ChosenScreen(const std::shared_ptr<ZarWaiter>& watcher) : Choice(false, watcher) {}

  std::string id() const override { return ovra5::platform::kChosenDisplay; }
  std::string name() const override { return "Screen (your desktop asks which)"; }
  ZarDesktopRect rect() const override { return area(); }

  ZarStarted<> start(std::chrono::nanoseconds interval, FrameCallback onFrame, ZarFailureCallback onFailure) override {
    return cast.start("ScreenCapturer", interval, std::move(onFrame), std::move(onFailure));
  }
};

class ChosenWindow final : public ZarWindowCapturer, public Choice {
 public:
  explicit ChosenWindow(const std::shared_ptr<ZarWaiter>& watcher) : Choice(true, watcher) {}

  Description description() const override { return {}; }  // no window of the X server has the number 0
  std::optional<std::string> title() const override { return "Window (your desktop asks which)"; }
  std::optional<ZarDesktopRect> rect() const override { return area(); }

  ZarStarted<> start(std::chrono::nanoseconds interval, FrameCallback onFrame, ZarFailureCallback onFailure) override {
    const auto onPicture = [onFrame = std::move(onFrame)](const ZarVideoFrame& frame) {
      onFrame(ZarWindowCondition::Ok, frame);
    };
    return cast.start("WindowCapturer", interval, onPicture, std::move(onFailure));
  }
};

/// The place of such an entry in a list.
template <class Device, class Entry>
class OptionalEntry {
 public:
  OptionalEntry(std::shared_ptr<ZarDeviceList<Device>> list, std::shared_ptr<ZarWaiter> watcher)
      : list_(std::move(list)), watcher_(std::move(watcher)) {}
  ~OptionalEntry() { show(false); }

  /// One that has ended makes room for a new one, as when a monitor is plugged in again.
  void show(bool isOffered) {
    if (entry_ && (!isOffered || entry_->cast.hasEnded())) list_->remove(std::exchange(entry_, nullptr));
    if (!entry_ && isOffered) list_->add(entry_ = std::make_shared<Entry>(watcher_));
    if (entry_ && entry_->follow() && std::is_same_v<Device, ZarScreen>) list_->report(ZarDeviceEvent::Changed, entry_);
  }

 private:
  const std::shared_ptr<ZarDeviceList<Device>> list_;
  const std::shared_ptr<ZarWaiter> watcher_;
  std::shared_ptr<Entry> entry_;
};

}  // namespace

std::unique_ptr<ZarActivity> ZarDesktopWatchScreens(std::shared_ptr<ZarScreenManager::List> list) {
  const auto waiter = std::make_shared<ZarWaiter>();
  const auto watch = [list, waiter](ZarWaiter&) {
    if (!isWayland()) return ZarXWatchScreens(*waiter, *list);
    OptionalEntry<ZarScreen, ChosenScreen> screen(list, waiter);
    ZarDesktopPortalWatch(*waiter, [&](const ZarDesktopPortal::Offer& offer) {
      screen.show(offer.screens && ZarPipeWireStream::isAvailable());
    });
  };
  return ZarStartThread("ScreenWatcher", watch, {}, waiter);
}

std::unique_ptr<ZarActivity> ZarDesktopWatchWindows(std::shared_ptr<ZarWindowCapturerManager::List> list) {
  const auto waiter = std::make_shared<ZarWaiter>();
  const auto watch = [list, waiter](ZarWaiter&) {
    const auto watchX = [list](ZarWaiter& own) { ZarXWatchWindows(own, *list); };
    if (!isWayland()) return watchX(*waiter);
    OptionalEntry<ZarWindowCapturer, ChosenWindow> window(list, waiter);
    std::unique_ptr<ZarActivity> ofX;
    ZarDesktopPortalWatch(*waiter, [&](const ZarDesktopPortal::Offer& offer) {
      window.show(offer.windows && ZarPipeWireStream::isAvailable());
      if (!ofX && !waiter->isStopped()) ofX = ZarStartThread("XWindowWatcher", watchX);  // listed behind that entry
    });
  };
  return ZarStartThread("WindowWatcher", watch, {}, waiter);
}
