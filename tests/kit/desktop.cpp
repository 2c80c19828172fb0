/*
 * Gives a test a window on an X server, the means to act on it as a user or window manager would,
 * and pictures to judge the result by. Desktop sends its changes and questions through a single
 * ZarXConnection, which it opens when constructed. `look` turns a window's content into a
 * Screenshot, whose `at` is the base of `shows` and, through it, of `share`. `plainPicture` stands
 * apart from the server and makes the frames of known colour that a test can look for afterwards.
 */
#include "tests/kit/desktop.h"

#include <cairo/cairo.h>
#include <xcb/xtest.h>

#include <filesystem>
#include <stdexcept>

#include "platform/screen/xconnection.h"

/// The font library keeps its configuration where the leak checker can't see it.
extern "C" [[gnu::visibility("default")]] const char* __lsan_default_suppressions() { return "leak:libfontconfig"; }

namespace test {

// Rows are found by the pitch, as they may be longer than their pixels: with a pitch of 416, (3,
// 2) is at byte 2 * 416 + 4 * 3 = 844. The bytes there are blue, green, red.
ZarColor Screenshot::at(int x, int y) const {
  if (x < 0 || y < 0 || x >= static_cast<int>(frame.width) || y >= static_cast<int>(frame.height))
    throw std::out_of_range("outside the screenshot");
  const std::uint8_t* const pixel = frame.planes[0].data + y * frame.planes[0].pitch + 4 * x;
  return {pixel[2], pixel[1], pixel[0]};
}

// Judges by the channel that is furthest off: 240 for 250 passes, 13 steps off in one channel
// fails even if the others match. Pictures that went through I420 seldom come back exact.
bool Screenshot::shows(int x, int y, ZarColor color) const {
  const ZarColor seen = at(x, y);
  return std::max({std::abs(seen.red - color.red), std::abs(seen.green - color.green),
                   std::abs(seen.blue - color.blue)}) <= 12;
}

// Looks at each eighth pixel of each eighth row, 80 * 60 = 4800 points for 640 by 480; if 1200 of
// them fit, the share is 0.25. Details narrower than eight pixels can slip through.
double Screenshot::share(ZarColor color) const {
  constexpr std::uint32_t kStep = 8;
  double all = 0, fitting = 0;
  for (std::uint32_t y = 0; y < frame.height; y += kStep)
    for (std::uint32_t x = 0; x < frame.width; x += kStep, ++all) fitting += shows(x, y, color);
  return fitting / all;
}

void Screenshot::save(const std::string& name) const {
  std::filesystem::create_directories("pictures");
  // The surface borrows the frame's pixels instead of copying them. Cairo wants them writable,
  // hence the cast, but writing the PNG only reads them.
  cairo_surface_t* const surface =
      cairo_image_surface_create_for_data(const_cast<std::uint8_t*>(frame.planes[0].data), CAIRO_FORMAT_RGB24,
                                          frame.width, frame.height, frame.planes[0].pitch);
  cairo_surface_write_to_png(surface, ("pictures/" + name + ".png").c_str());
  cairo_surface_destroy(surface);
}

// A white picture with a rectangle of the colour inside: 100 by 60 with a margin of 10 colours
// rows 10 to 49, 80 pixels each. The margin may be at most half the shorter side, as the unsigned
// differences would wrap beyond that.
ZarVideoFrame plainPicture(ZarColor color, ZarVideoSize size, std::uint32_t margin) {
  ZarBufferPool pool;
  const ZarVideoCanvas canvas = *ZarVideoFrameAllocate(kZarBGRA, size, pool);
  auto* const pixels = reinterpret_cast<std::uint32_t*>(canvas.data(0));
  std::fill_n(pixels, size.width * size.height, 0xFFFFFFFF);
  for (std::uint32_t y = margin; y < size.height - margin; ++y)
    std::fill_n(pixels + y * size.width + margin, size.width - 2 * margin,
                0xFF000000 | color.red << 16 | color.green << 8 | color.blue);
  return *ZarVideoFrameToI420(canvas.frame, pool);
}

Desktop::Desktop(ZarVideoSize windowSize) : x_(ZarXConnection::open()) {
  if (!x_) throw std::runtime_error("the X server doesn't answer");
  window_ = xcb_generate_id(x_->get());
  // The server itself paints the background, so the window is white wherever nothing has been
  // drawn.
  const std::uint32_t white = 0xFFFFFF;
  xcb_create_window(x_->get(), XCB_COPY_FROM_PARENT, window_, x_->root(), 0, 0, windowSize.width, windowSize.height, 0,
                    XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_BACK_PIXEL, &white);
  x_->succeeds(xcb_map_window_checked(x_->get(), window_));
}

Desktop::~Desktop() = default;

void Desktop::resize(ZarVideoSize size) {
  // The server takes the values in the order of the mask's bits, width before height.
  const std::uint32_t sides[] = {size.width, size.height};
  x_->succeeds(
      xcb_configure_window_checked(x_->get(), window_, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, sides));
}

void Desktop::setShown(bool shown) {
  x_->succeeds((shown ? xcb_map_window_checked : xcb_unmap_window_checked)(x_->get(), window_));
}

void Desktop::setDpi(int dpi) {
  // Replaces the root window's whole resource text. The dpi isn't on the first line, so a reader
  // has to search for it.
  const std::string resources = "Xcursor.size:\t24\nXft.dpi:\t" + std::to_string(dpi) + "\n";
  x_->succeeds(xcb_change_property_checked(x_->get(), XCB_PROP_MODE_REPLACE, x_->root(), XCB_ATOM_RESOURCE_MANAGER,
                                           XCB_ATOM_STRING, 8, resources.size(), resources.data()));
}

void Desktop::destroyWindow() { x_->succeeds(xcb_destroy_window_checked(x_->get(), window_)); }

void Desktop::killServer() {
  server_.process().signal();
  server_.process().wait();
}

// Sees only direct children of the root, and skips hidden ones. A window may vanish between the
// two questions, in which case it has no attributes.
std::optional<std::uint32_t> Desktop::find(const std::string& title) {
  const auto tree = x_->ask(xcb_query_tree, xcb_query_tree_reply, x_->root());
  for (const xcb_window_t window : std::span(xcb_query_tree_children(tree.get()), tree->children_len)) {
    const auto attributes = x_->ask(xcb_get_window_attributes, xcb_get_window_attributes_reply, window);
    if (attributes && attributes->map_state == XCB_MAP_STATE_VIEWABLE && x_->text(window, "WM_NAME") == title)
      return window;
  }
  return std::nullopt;
}

// Asks the application to close the window, as a window manager does; the window stays until the
// application acts on it.
void Desktop::close(std::uint32_t window) {
  xcb_client_message_event_t message{XCB_CLIENT_MESSAGE, 32, 0, window, x_->atom("WM_PROTOCOLS"), {}};
  message.data.data32[0] = x_->atom("WM_DELETE_WINDOW");
  x_->succeeds(xcb_send_event_checked(x_->get(), false, window, 0, reinterpret_cast<const char*>(&message)));
}

Screenshot Desktop::look(std::uint32_t window) const {
  const auto size = x_->ask(xcb_get_geometry, xcb_get_geometry_reply, window);
  const std::shared_ptr image = size ? x_->ask(xcb_get_image, xcb_get_image_reply, XCB_IMAGE_FORMAT_Z_PIXMAP, window, 0,
                                               0, size->width, size->height, ~0u)
                                     : throw std::runtime_error("no such window");
  if (!image) throw std::runtime_error("the window can't be seen");
  const std::span bytes(xcb_get_image_data(image.get()), xcb_get_image_data_length(image.get()));
  // The frame points into the server's reply, so the reply goes along as its owner and the pixels
  // outlive this call.
  return {*ZarVideoFrameWrap(kZarBGRA, {size->width, size->height}, bytes, image)};
}

// The server treats this like input from a real device and delivers it to whatever is under the
// pointer. The coordinates are the root's and matter only for motion.
void Desktop::fake(std::uint8_t type, std::uint8_t detail, int x, int y) {
  x_->succeeds(xcb_test_fake_input_checked(x_->get(), type, detail, XCB_CURRENT_TIME, x_->root(), x, y, 0));
}

void Desktop::moveTo(int x, int y) { fake(XCB_MOTION_NOTIFY, 0, x, y); }
void Desktop::press(Button button) { fake(XCB_BUTTON_PRESS, button); }
void Desktop::release(Button button) { fake(XCB_BUTTON_RELEASE, button); }

// The clicks follow each other without a pause, so two can count as a double click. With zero
// times only the pointer moves.
void Desktop::click(int x, int y, Button button, int times) {
  moveTo(x, y);
  while (times-- > 0) {
    press(button);
    release(button);
  }
}

}  // namespace test
