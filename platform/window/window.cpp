#include "platform/window/window.h"

#include <xcb/xinput.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cmath>
#include <csignal>
#include <cstdlib>
#include <string_view>

#include "platform/scene/canvas.h"
#include "platform/screen/xconnection.h"
#include "platform/thread/activity.h"

using std::chrono::steady_clock;

namespace {

constexpr int kSentByAClient = 0x80;
constexpr std::uint8_t kDepth = 24;
constexpr xcb_button_t kWheelUp = 4, kWheelDown = 5;

const xcb_screen_t* screenOf(const ZarXConnection& server, xcb_window_t root) {
  for (auto screens = xcb_setup_roots_iterator(xcb_get_setup(server.get())); screens.rem; xcb_screen_next(&screens))
    if (screens.data->root == root) return screens.data;
  return nullptr;
}

/// The window itself. Once it has been made, only its thread talks to the server.
class XWindow {
 public:
  XWindow(std::shared_ptr<ZarXConnection> server, ZarWindowSetup setup)
      : server_(std::move(server)), x_(server_->get()), setup_(std::move(setup)), id_(xcb_generate_id(x_)) {}

  bool create();
  void run(ZarWaiter& waiter);

  std::atomic<bool> isWanted = true, isGone = false;

 private:
  ZarVideoSize onScreen(ZarVideoSize points) const;
  void introduceToWindowManager();
  double readScale();
  void askForTouches();
  void handle(const xcb_generic_event_t& event);
  void handleButton(const xcb_button_press_event_t& button, bool isPress);
  void handleLeave(const xcb_leave_notify_event_t& leave);
  void handleTouch(const xcb_input_touch_begin_event_t& touch);
  void present();

  const std::shared_ptr<ZarXConnection> server_;
  xcb_connection_t* const x_;
  const ZarWindowSetup setup_;
  const xcb_window_t id_;
  xcb_gcontext_t context_ = 0;
  std::optional<std::uint8_t> inputExtension_;
  ZarSceneCanvas canvas_;
  ZarVideoSize screenSize_, size_;
  double scale_ = 1;
  bool isShown_ = false, isDamaged_ = false, isPressed_ = false;
};

bool XWindow::create() {
  const xcb_window_t parent = setup_.parent != 0 ? setup_.parent : server_->root();
  // Watched before it is measured, so that no change is missed.
  const std::uint32_t structure = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
  if (setup_.parent != 0) xcb_change_window_attributes(x_, parent, XCB_CW_EVENT_MASK, &structure);
  const auto geometry = server_->ask(xcb_get_geometry, xcb_get_geometry_reply, parent);
  const xcb_screen_t* const screen = geometry ? screenOf(*server_, geometry->root) : nullptr;
  if (!screen || screen->root_depth != kDepth) return false;
  const std::uint32_t properties = XCB_EVENT_MASK_PROPERTY_CHANGE;
  xcb_change_window_attributes(x_, server_->root(), XCB_CW_EVENT_MASK, &properties);
  scale_ = readScale();
  screenSize_ = {screen->width_in_pixels, screen->height_in_pixels};
  size_ = setup_.parent != 0 ? ZarVideoSize{geometry->width, geometry->height} : onScreen(setup_.size);

  // A border and a colour map of its own let it live in a parent of any depth.
  const std::uint32_t values[] = {screen->black_pixel, screen->black_pixel,
                                  structure | XCB_EVENT_MASK_EXPOSURE | XCB_EVENT_MASK_BUTTON_PRESS |
                                      XCB_EVENT_MASK_BUTTON_RELEASE | XCB_EVENT_MASK_BUTTON_MOTION |
                                      XCB_EVENT_MASK_LEAVE_WINDOW,
                                  screen->default_colormap};
  if (!server_->succeeds(xcb_create_window_checked(
          x_, kDepth, id_, parent, 0, 0, size_.width, size_.height, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
          screen->root_visual, XCB_CW_BACK_PIXEL | XCB_CW_BORDER_PIXEL | XCB_CW_EVENT_MASK | XCB_CW_COLORMAP, values)))
    return false;
  context_ = xcb_generate_id(x_);
  xcb_create_gc(x_, context_, id_, 0, nullptr);
  if (setup_.parent == 0) introduceToWindowManager();
  askForTouches();
  return true;
}

/// In pixels.
ZarVideoSize XWindow::onScreen(ZarVideoSize points) const {
  const auto scaled = [this](std::uint32_t side) { return static_cast<std::uint32_t>(std::lround(side * scale_)); };
  return {std::min(scaled(points.width), screenSize_.width), std::min(scaled(points.height), screenSize_.height)};
}

void XWindow::introduceToWindowManager() {
  xcb_change_property(x_, XCB_PROP_MODE_REPLACE, id_, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8, setup_.title.size(),
                      setup_.title.data());
  const xcb_atom_t closing = server_->atom("WM_DELETE_WINDOW");
  xcb_change_property(x_, XCB_PROP_MODE_REPLACE, id_, server_->atom("WM_PROTOCOLS"), XCB_ATOM_ATOM, 32, 1, &closing);
  constexpr std::uint32_t kHasMinimumSize = 16;
  const auto [width, height] = onScreen(setup_.minimumSize);
  const std::uint32_t hints[18] = {kHasMinimumSize, 0, 0, 0, 0, width, height};
  xcb_change_property(x_, XCB_PROP_MODE_REPLACE, id_, XCB_ATOM_WM_NORMAL_HINTS, XCB_ATOM_WM_SIZE_HINTS, 32,
                      std::size(hints), hints);
}

/// From the resources of the desktop, where its settings put it.
double XWindow::readScale() {
  constexpr std::uint32_t kMostWords = 1 << 16;
  constexpr std::string_view kName = "\nXft.dpi:";
  constexpr double kUsualDpi = 96, kLeastScale = 0.5, kGreatestScale = 8;
  const auto resources = server_->ask(xcb_get_property, xcb_get_property_reply, 0, server_->root(),
                                      XCB_ATOM_RESOURCE_MANAGER, XCB_ATOM_STRING, 0, kMostWords);
  if (!resources) return 1;
  const auto* const value = static_cast<const char*>(xcb_get_property_value(resources.get()));
  const std::string text =
      '\n' + std::string(value, static_cast<std::size_t>(xcb_get_property_value_length(resources.get())));
  const std::size_t place = text.find(kName);
  if (place == std::string::npos) return 1;
  const std::size_t number = std::min(text.find_first_not_of(" \t", place + kName.size()), text.size());
  double dpi = 0;
  std::from_chars(text.data() + number, text.data() + text.size(), dpi);
  const double scale = dpi / kUsualDpi;
  return scale > 0 ? std::clamp(scale, kLeastScale, kGreatestScale) : 1;
}

/// Servers before XInput 2.2 report only the first finger, as a mouse.
void XWindow::askForTouches() {
  if (!server_->has(xcb_input_id)) return;
  const auto version = server_->ask(xcb_input_xi_query_version, xcb_input_xi_query_version_reply, 2, 2);
  if (!version || std::pair<int, int>(version->major_version, version->minor_version) < std::pair(2, 2)) return;
  const struct {
    xcb_input_event_mask_t head{XCB_INPUT_DEVICE_ALL_MASTER, 1};
    std::uint32_t events =
        XCB_INPUT_XI_EVENT_MASK_TOUCH_BEGIN | XCB_INPUT_XI_EVENT_MASK_TOUCH_UPDATE | XCB_INPUT_XI_EVENT_MASK_TOUCH_END;
  } mask;
  xcb_input_xi_select_events(x_, id_, 1, &mask.head);
  inputExtension_ = xcb_get_extension_data(x_, &xcb_input_id)->major_opcode;
}

void XWindow::run(ZarWaiter& waiter) {
  // Writing to a server that has just gone must not end the program.
  sigset_t brokenPipe;
  sigemptyset(&brokenPipe);
  sigaddset(&brokenPipe, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &brokenPipe, nullptr);

  setup_.onEvent(ZarWindowResized{size_, scale_});
  for (auto nextFrame = steady_clock::now(); !isGone && !waiter.isStopped();) {
    if (const bool wanted = isWanted; std::exchange(isShown_, wanted) != wanted)
      wanted ? xcb_map_window(x_, id_) : xcb_unmap_window(x_, id_);
    if (const auto now = steady_clock::now(); isShown_ && now >= nextFrame) {
      nextFrame = std::max(nextFrame + setup_.frameInterval, now);
      if (auto scene = setup_.onFrame()) isDamaged_ |= canvas_.draw(std::move(*scene));
    }
    if (std::exchange(isDamaged_, false)) present();
    xcb_flush(x_);

    // Writing may have read events off the socket, so they are taken last.
    bool hadEvents = false;
    while (!isGone && !waiter.isStopped()) {
      const std::unique_ptr<xcb_generic_event_t, decltype(&std::free)> event(xcb_poll_for_event(x_), &std::free);
      if (!event) break;
      handle(*event);
      hadEvents = true;
    }
    if (!server_->isAlive()) isGone = true;
    if (!hadEvents && !isGone) waiter.wait(isShown_ ? nextFrame : ZarWaiter::Time::max(), xcb_get_file_descriptor(x_));
  }
  if (!waiter.isStopped()) setup_.onEvent(ZarWindowGone{});
}

void XWindow::handle(const xcb_generic_event_t& event) {
  switch (const int type = event.response_type & ~kSentByAClient) {
    case XCB_EXPOSE:
      isDamaged_ = true;
      break;
    case XCB_CONFIGURE_NOTIFY: {
      const auto& change = reinterpret_cast<const xcb_configure_notify_event_t&>(event);
      const std::uint32_t sides[] = {change.width, change.height};
      if (change.window != id_) {
        xcb_configure_window(x_, id_, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, sides);
      } else if (const ZarVideoSize size{sides[0], sides[1]}; std::exchange(size_, size) != size) {
        setup_.onEvent(ZarWindowResized{size, scale_});
      }
      break;
    }
    case XCB_PROPERTY_NOTIFY:
      if (reinterpret_cast<const xcb_property_notify_event_t&>(event).atom != XCB_ATOM_RESOURCE_MANAGER) break;
      if (const double scale = readScale(); std::exchange(scale_, scale) != scale)
        setup_.onEvent(ZarWindowResized{size_, scale});
      break;
    case XCB_DESTROY_NOTIFY:
      isGone = true;
      break;
    case XCB_CLIENT_MESSAGE:
      if (reinterpret_cast<const xcb_client_message_event_t&>(event).data.data32[0] ==
          server_->atom("WM_DELETE_WINDOW")) {
        isWanted = false;
        setup_.onEvent(ZarWindowClosed{});
      }
      break;
    case XCB_BUTTON_PRESS:
    case XCB_BUTTON_RELEASE:
      handleButton(reinterpret_cast<const xcb_button_press_event_t&>(event), type == XCB_BUTTON_PRESS);
      break;
    case XCB_MOTION_NOTIFY: {
      const auto& motion = reinterpret_cast<const xcb_motion_notify_event_t&>(event);
      setup_.onEvent(ZarMouseEvent{ZarMouseEvent::Type::Move, motion.event_x, motion.event_y});
      break;
    }
    case XCB_LEAVE_NOTIFY:
      handleLeave(reinterpret_cast<const xcb_leave_notify_event_t&>(event));
      break;
    case XCB_GE_GENERIC:
      if (reinterpret_cast<const xcb_ge_generic_event_t&>(event).extension == inputExtension_)
        handleTouch(reinterpret_cast<const xcb_input_touch_begin_event_t&>(event));
      break;
  }
}

void XWindow::handleButton(const xcb_button_press_event_t& button, bool isPress) {
  using enum ZarMouseEvent::Type;
  if (button.detail < kWheelUp) {
    isPressed_ = isPress;
    setup_.onEvent(ZarMouseEvent{isPress ? Press : Release, button.event_x, button.event_y});
  } else if (isPress && button.detail <= kWheelDown) {
    setup_.onEvent(ZarMouseEvent{Wheel, button.event_x, button.event_y, button.detail == kWheelUp ? 1 : -1});
  }
}

/// A window that is taken off the screen, also with its parent, loses the mouse, and the server never sends the
/// release.
void XWindow::handleLeave(const xcb_leave_notify_event_t& leave) {
  if (!isPressed_) return;
  const auto attributes = server_->ask(xcb_get_window_attributes, xcb_get_window_attributes_reply, id_);
  if (!attributes || attributes->map_state == XCB_MAP_STATE_VIEWABLE) return;
  isPressed_ = false;
  setup_.onEvent(ZarMouseEvent{ZarMouseEvent::Type::Release, leave.event_x, leave.event_y});
}

void XWindow::handleTouch(const xcb_input_touch_begin_event_t& touch) {
  using enum ZarTouchEvent::Type;
  const auto type = touch.event_type == XCB_INPUT_TOUCH_BEGIN ? Start
                    : touch.event_type == XCB_INPUT_TOUCH_END ? End
                                                              : Move;
  setup_.onEvent(ZarTouchEvent{type, touch.detail, touch.event_x >> 16, touch.event_y >> 16});
}

void XWindow::present() {
  const ZarVideoFrame& pixels = canvas_.pixels();
  const auto [data, pitch] = pixels.planes[0];
  if (!data) return;
  constexpr std::size_t kRoomForTheRequest = 32;
  const std::size_t mostBytes = std::size_t{xcb_get_maximum_request_length(x_)} * 4;
  if (mostBytes < pitch + kRoomForTheRequest) return;
  const std::size_t rowsAtOnce = (mostBytes - kRoomForTheRequest) / pitch;
  for (std::size_t y = 0; y < pixels.height; y += rowsAtOnce) {
    const std::size_t rows = std::min(rowsAtOnce, pixels.height - y);
    xcb_put_image(x_, XCB_IMAGE_FORMAT_Z_PIXMAP, id_, context_, pixels.width, rows, 0, y, 0, kDepth, rows * pitch,
                  data + y * pitch);
  }
}

/// The server destroys the window when the thread has let go of the connection.
class RunningWindow final : public ZarWindow {
 public:
  explicit RunningWindow(const std::shared_ptr<XWindow>& window)
      : window_(window),
        thread_(ZarStartThread(
            "Window", [window](auto& waiter) { window->run(waiter); }, {}, waiter_)) {}

  void setShown(bool shown) override {
    window_->isWanted = shown;
    waiter_->wake();
  }
  bool isGone() const override { return window_->isGone; }

 private:
  const std::shared_ptr<XWindow> window_;
  const std::shared_ptr<ZarWaiter> waiter_ = std::make_shared<ZarWaiter>();
  const std::unique_ptr<ZarActivity> thread_;
};

}  // namespace

std::unique_ptr<ZarWindow> ZarWindow::open(ZarWindowSetup setup) {
  auto server = ZarXConnection::open();
  if (!server || setup.parent > UINT32_MAX) return nullptr;
  const auto window = std::make_shared<XWindow>(std::move(server), std::move(setup));
  return window->create() ? std::make_unique<RunningWindow>(window) : nullptr;
}
