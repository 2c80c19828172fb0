#include <xcb/randr.h>

#include <mutex>
#include <utility>

#include "platform/displays/displays.h"
#include "platform/screen/xgrabber.h"
#include "platform/screen/xwatch.h"

namespace {

class Screen final : public ZarScreen {
 public:
  Screen(std::string id, const ZarDesktopRect& rect) : id_(std::move(id)), rect_(rect) {}

  std::string id() const override { return id_; }
  std::string name() const override { return id_; }

  ZarDesktopRect rect() const override {
    const std::lock_guard guard(lock_);
    return rect_;
  }

  /// False when it was there already.
  bool moveTo(const ZarDesktopRect& rect) {
    const std::lock_guard guard(lock_);
    return std::exchange(rect_, rect) != rect;
  }

  ZarStarted<> start(std::chrono::nanoseconds interval, FrameCallback onFrame, ZarFailureCallback onFailure) override {
    const auto grabber = ZarXGrabber::open();
    if (!grabber) return {.error = "there is no display server"};
    const auto body = [grabber, part = rect(), interval, onFrame = std::move(onFrame)](ZarWaiter& waiter) {
      auto tick = std::chrono::steady_clock::now();
      do {
        // The grab may fail after the display has changed, until this capture is restarted for the new size.
        const auto frame = grabber->grab(grabber->connection().root(), part, part);
        if (frame && !waiter.isStopped()) onFrame(*frame);
      } while (waiter.sleepToNextTick(tick, interval));
    };
    return {ZarStartThread("ScreenCapturer", body, std::move(onFailure))};
  }

 private:
  const std::string id_;
  mutable std::mutex lock_;
  ZarDesktopRect rect_;
};

/// A monitor that is only defined in software is reported as a change of the root window.
void subscribe(ZarXConnection& connection) {
  if (connection.has(xcb_randr_id)) {
    xcb_randr_select_input(
        connection.get(), connection.root(),
        XCB_RANDR_NOTIFY_MASK_SCREEN_CHANGE | XCB_RANDR_NOTIFY_MASK_CRTC_CHANGE | XCB_RANDR_NOTIFY_MASK_OUTPUT_CHANGE);
  }
  const std::uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
  connection.succeeds(
      xcb_change_window_attributes_checked(connection.get(), connection.root(), XCB_CW_EVENT_MASK, &events));
}

void refresh(ZarScreenManager::List& list) {
  std::vector<std::shared_ptr<ZarScreen>> present;
  for (const auto& display : ovra5::platform::listDisplays()) {
    const ZarDesktopRect rect{display.x, display.y, display.width, display.height};
    auto screen = std::dynamic_pointer_cast<Screen>(list.find([&](auto& known) { return known.id() == display.id; }));
    if (screen && screen->moveTo(rect)) list.report(ZarDeviceEvent::Changed, screen);
    present.push_back(screen ? screen : std::make_shared<Screen>(display.id, rect));
  }
  list.replace(present);
}

}  // namespace

void ZarXWatchScreens(ZarWaiter& waiter, ZarScreenManager::List& list) {
  ZarXWatch(
      waiter, subscribe, [&](const auto&) { refresh(list); }, [&] { list.replace({}); });
}
