#include <xcb/composite.h>

#include <algorithm>
#include <fstream>
#include <stdexcept>
#include <utility>

#include "platform/screen/xgrabber.h"
#include "platform/screen/xwatch.h"

namespace {

constexpr std::uint32_t kIconicState = 3;  // of WM_STATE
constexpr std::chrono::milliseconds kTimeToRedraw{150};

bool contains(const std::vector<std::uint32_t>& numbers, std::uint32_t number) {
  return std::ranges::find(numbers, number) != numbers.end();
}

bool isMinimized(ZarXConnection& connection, xcb_window_t window) {
  const auto state = connection.numbers(window, "WM_STATE");
  const bool isHidden = contains(connection.numbers(window, "_NET_WM_STATE"), connection.atom("_NET_WM_STATE_HIDDEN"));
  // A window manager that knows "hidden" also calls the windows of other desktops iconic.
  const bool knowsHidden =
      contains(connection.numbers(connection.root(), "_NET_SUPPORTED"), connection.atom("_NET_WM_STATE_HIDDEN"));
  return isHidden || (!knowsHidden && !state.empty() && state[0] == kIconicState);
}

struct Place {
  ZarDesktopRect rect;  ///< inside the border
  std::int32_t border;
};

std::optional<Place> placeOf(ZarXConnection& connection, xcb_window_t window) {
  const auto size = connection.ask(xcb_get_geometry, xcb_get_geometry_reply, window);
  const auto corner =
      connection.ask(xcb_translate_coordinates, xcb_translate_coordinates_reply, window, connection.root(), 0, 0);
  if (!size || !corner) return std::nullopt;
  return Place{{corner->dst_x, corner->dst_y, size->width, size->height}, size->border_width};
}

/// Whether the pointer is on this window, rather than on one that covers it.
bool hasPointer(ZarXConnection& connection, xcb_window_t window) {
  for (xcb_window_t under = connection.root(); under != XCB_WINDOW_NONE;) {
    if (under == window) return true;
    const auto pointer = connection.ask(xcb_query_pointer, xcb_query_pointer_reply, under);
    under = pointer ? pointer->child : xcb_window_t{XCB_WINDOW_NONE};
  }
  return false;
}

std::vector<xcb_window_t> childrenOf(ZarXConnection& connection, xcb_window_t window) {
  const auto tree = connection.ask(xcb_query_tree, xcb_query_tree_reply, window);
  if (!tree) return {};
  const xcb_window_t* const children = xcb_query_tree_children(tree.get());
  return {children, children + xcb_query_tree_children_length(tree.get())};
}

/// To the exposures and the end of this window and those inside it.
void subscribeToEvents(ZarXConnection& connection, xcb_window_t window) {
  constexpr std::size_t kMostWindows = 1000;
  const std::uint32_t events = XCB_EVENT_MASK_EXPOSURE | XCB_EVENT_MASK_STRUCTURE_NOTIFY;
  std::vector<xcb_window_t> windows{window};
  for (std::size_t i = 0; i < std::min(windows.size(), kMostWindows); ++i) {
    xcb_change_window_attributes(connection.get(), windows[i], XCB_CW_EVENT_MASK, &events);
    std::ranges::copy(childrenOf(connection, windows[i]), std::back_inserter(windows));
  }
}

/// Fills the parts whose exposure has been reported with their window's background, or with black where it has none.
void wipeExposed(ZarXConnection& connection) {
  xcb_connection_t* const server = connection.get();
  const xcb_gcontext_t black = xcb_generate_id(server);
  for (xcb_generic_event_t* event; (event = xcb_poll_for_queued_event(server)); std::free(event)) {
    if (event->response_type != XCB_EXPOSE) continue;
    const auto& exposed = *reinterpret_cast<const xcb_expose_event_t*>(event);
    const xcb_rectangle_t part{static_cast<std::int16_t>(exposed.x), static_cast<std::int16_t>(exposed.y),
                               exposed.width, exposed.height};
    xcb_create_gc(server, black, exposed.window, 0, nullptr);  // anew for each, since their depths may differ
    xcb_poly_fill_rectangle(server, exposed.window, black, 1, &part);
    xcb_free_gc(server, black);
    xcb_clear_area(server, false, exposed.window, part.x, part.y, part.width, part.height);
  }
}

/// The server draws a redirected window into a pixmap of its own, whatever covers it. That lasts as long as the
/// connection that asked for it.
///
/// A new pixmap begins as a copy of the screen, with whatever lies there. The server then has the window's owner draw
/// the parts that it didn't have; in a window without a background they keep the foreign pixels until it has.
class Capture {
 public:
  Capture(std::shared_ptr<ZarXGrabber> grabber, xcb_window_t window)
      : grabber_(std::move(grabber)),
        connection_(grabber_->connection()),
        window_(window),
        pixmap_(xcb_generate_id(connection_.get())) {}

  bool redirect() {
    xcb_connection_t* const server = connection_.get();
    if (!connection_.has(xcb_composite_id) ||
        !connection_.ask(xcb_composite_query_version, xcb_composite_query_version_reply, 0, 4))
      return false;
    subscribeToEvents(connection_, window_);
    // With the server to ourselves, so that we wipe nothing that the owner has already drawn.
    connection_.succeeds(xcb_grab_server_checked(server));
    connection_.takeEvents();
    const bool isRedirected =
        connection_.succeeds(xcb_composite_redirect_window_checked(server, window_, XCB_COMPOSITE_REDIRECT_AUTOMATIC));
    wipeExposed(connection_);
    return connection_.succeeds(xcb_ungrab_server_checked(server)) && isRedirected;
  }

  void run(ZarWaiter& waiter, std::chrono::nanoseconds interval, const ZarWindowCapturer::FrameCallback& onFrame) {
    auto tick = std::chrono::steady_clock::now();
    for (bool goesOn = true; goesOn;) {
      auto condition = look();
      if (wasDestroyed()) condition = ZarWindowCondition::Closed;
      if (!condition) {
        tick = std::chrono::steady_clock::now() + kTimeToRedraw;
        goesOn = waiter.sleepUntil(tick);
        continue;
      }
      const bool hasPicture = condition == ZarWindowCondition::Ok || condition == ZarWindowCondition::NotVisible;
      if (last_) last_->times = ZarFrameTimes::now();
      if (!waiter.isStopped()) onFrame(*condition, hasPicture ? last_ : std::nullopt);
      goesOn = condition != ZarWindowCondition::Closed && waiter.sleepToNextTick(tick, interval);
    }
  }

 private:
  /// Asked after each look, since by then the window's number may be another's.
  bool wasDestroyed() {
    bool isDestroyed = false;
    while (xcb_generic_event_t* const event = xcb_poll_for_event(connection_.get())) {
      if ((event->response_type & 0x7F) == XCB_DESTROY_NOTIFY)
        isDestroyed |= reinterpret_cast<const xcb_destroy_notify_event_t*>(event)->window == window_;
      std::free(event);
    }
    return isDestroyed;
  }

  /// An old pixmap goes on being readable, so the condition comes from the window. Nothing when it has a new pixmap, as
  /// whenever it is resized or mapped: its owner needs time to draw.
  std::optional<ZarWindowCondition> look() {
    const auto sizeBefore = std::exchange(shownSize_, std::nullopt);
    const auto attributes = connection_.ask(xcb_get_window_attributes, xcb_get_window_attributes_reply, window_);
    const auto place = attributes ? placeOf(connection_, window_) : std::nullopt;
    if (!connection_.isAlive()) throw std::runtime_error("the display server has gone");
    if (!place) return ZarWindowCondition::Closed;
    if (isMinimized(connection_, window_)) return ZarWindowCondition::Minimized;
    if (attributes->map_state != XCB_MAP_STATE_VIEWABLE) return ZarWindowCondition::NotVisible;
    shownSize_ = {place->rect.width, place->rect.height};
    if (shownSize_ != sizeBefore) return std::nullopt;

    // Named for each frame, at the cost of one round trip: it may have been replaced without our seeing it.
    if (connection_.succeeds(xcb_composite_name_window_pixmap_checked(connection_.get(), window_, pixmap_))) {
      const ZarDesktopRect inside{place->border, place->border, place->rect.width, place->rect.height};
      const auto cursor = hasPointer(connection_, window_) ? std::optional(place->rect) : std::nullopt;
      if (auto frame = grabber_->grab(pixmap_, inside, cursor)) last_ = std::move(frame);
      xcb_free_pixmap(connection_.get(), pixmap_);
    }
    return ZarWindowCondition::Ok;
  }

  const std::shared_ptr<ZarXGrabber> grabber_;
  ZarXConnection& connection_;
  const xcb_window_t window_;
  const xcb_pixmap_t pixmap_;
  std::optional<ZarVideoSize> shownSize_;  // at the last look, if it was on the screen then
  std::optional<ZarVideoFrame> last_;
};

class Window final : public ZarWindowCapturer {
 public:
  Window(std::shared_ptr<ZarXConnection> connection, xcb_window_t window)
      : connection_(std::move(connection)), description_{.number = window} {
    // The name of this instance, then that of the application, each ended by a zero.
    const std::string names = connection_->text(window, "WM_CLASS").value_or("");
    if (const auto end = names.find('\0'); end != std::string::npos)
      description_.applicationName = names.c_str() + end + 1;
    if (const auto process = connection_->numbers(window, "_NET_WM_PID"); !process.empty()) {
      description_.processId = process[0];
      std::getline(std::ifstream("/proc/" + std::to_string(process[0]) + "/comm"), description_.processName);
    }
  }

  Description description() const override { return description_; }

  std::optional<std::string> title() const override {
    for (const char* const property : {"_NET_WM_NAME", "WM_NAME"})
      if (auto title = connection_->text(description_.number, property)) return title;
    return rect() ? std::optional<std::string>("") : std::nullopt;
  }

  std::optional<ZarDesktopRect> rect() const override {
    const auto place = placeOf(*connection_, description_.number);
    return place ? std::optional(place->rect) : std::nullopt;
  }

  ZarStarted<> start(std::chrono::nanoseconds interval, FrameCallback onFrame, ZarFailureCallback onFailure) override {
    auto grabber = ZarXGrabber::open();
    if (!grabber) return {.error = "there is no display server"};
    const auto capture = std::make_shared<Capture>(std::move(grabber), description_.number);
    if (!capture->redirect()) return {.error = "the window is closed, or the display server can't draw it apart"};
    const auto body = [capture, interval, onFrame = std::move(onFrame)](ZarWaiter& waiter) {
      capture->run(waiter, interval, onFrame);
    };
    return {ZarStartThread("WindowCapturer", body, std::move(onFailure))};
  }

 private:
  const std::shared_ptr<ZarXConnection> connection_;
  Description description_;
};

/// A window without a type is a normal one.
bool isOfAnApplication(ZarXConnection& connection, xcb_window_t window) {
  const auto types = connection.numbers(window, "_NET_WM_WINDOW_TYPE");
  return types.empty() || contains(types, connection.atom("_NET_WM_WINDOW_TYPE_NORMAL")) ||
         contains(types, connection.atom("_NET_WM_WINDOW_TYPE_DIALOG"));
}

std::vector<xcb_window_t> topLevelWindows(ZarXConnection& connection) {
  auto windows = connection.numbers(connection.root(), "_NET_CLIENT_LIST");
  const bool isManaged = !windows.empty() || !connection.numbers(connection.root(), "_NET_SUPPORTED").empty();
  if (!isManaged) windows = childrenOf(connection, connection.root());
  std::erase_if(windows, [&](xcb_window_t window) {
    const auto attributes = connection.ask(xcb_get_window_attributes, xcb_get_window_attributes_reply, window);
    if (!attributes || attributes->override_redirect || attributes->_class != XCB_WINDOW_CLASS_INPUT_OUTPUT)
      return true;
    const bool isShown =
        isManaged || attributes->map_state == XCB_MAP_STATE_VIEWABLE || isMinimized(connection, window);
    return !isShown || !isOfAnApplication(connection, window);
  });
  return windows;
}

void subscribe(ZarXConnection& connection) {
  const std::uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY;
  connection.succeeds(
      xcb_change_window_attributes_checked(connection.get(), connection.root(), XCB_CW_EVENT_MASK, &events));
}

/// Leaves alone what the list has from elsewhere.
void replace(ZarWindowCapturerManager::List& list, const std::vector<std::shared_ptr<ZarWindowCapturer>>& present) {
  for (const auto& known : list.devices())
    if (std::dynamic_pointer_cast<Window>(known) && std::ranges::find(present, known) == present.end())
      list.remove(known);
  for (const auto& window : present) list.add(window);
}

void refresh(const std::shared_ptr<ZarXConnection>& connection, ZarWindowCapturerManager::List& list) {
  std::vector<std::shared_ptr<ZarWindowCapturer>> present;
  for (const xcb_window_t number : topLevelWindows(*connection)) {
    const auto known = list.find([number](auto& window) { return window.description().number == number; });
    present.push_back(known ? known : std::make_shared<Window>(connection, number));
  }
  replace(list, present);
}

}  // namespace

void ZarXWatchWindows(ZarWaiter& waiter, ZarWindowCapturerManager::List& list) {
  ZarXWatch(
      waiter, subscribe, [&](const auto& connection) { refresh(connection, list); }, [&] { replace(list, {}); });
}
