#include "window.h"

#include <cairo/cairo-xcb.h>

#include <cstdlib>
#include <cstring>

namespace {

/// Owns a reply of the XCB library, which has to be freed.
template <class T>
std::unique_ptr<T, void (*)(void*)> owned(T* reply) {
  return {reply, std::free};
}

xcb_atom_t atom(xcb_connection_t* connection, const char* name) {
  const auto request = xcb_intern_atom(connection, false, std::strlen(name), name);
  const auto reply = owned(xcb_intern_atom_reply(connection, request, nullptr));
  return reply ? reply->atom : xcb_atom_t{XCB_ATOM_NONE};
}

xcb_visualtype_t* rootVisual(const xcb_screen_t& screen) {
  for (auto depth = xcb_screen_allowed_depths_iterator(&screen); depth.rem; xcb_depth_next(&depth)) {
    for (auto visual = xcb_depth_visuals_iterator(depth.data); visual.rem; xcb_visualtype_next(&visual)) {
      if (visual.data->visual_id == screen.root_visual) return visual.data;
    }
  }
  return nullptr;
}

}  // namespace

std::unique_ptr<Window> Window::open(const std::string& title, int width, int height) {
  xcb_connection_t* const connection = xcb_connect(nullptr, nullptr);
  if (xcb_connection_has_error(connection)) {
    xcb_disconnect(connection);
    return nullptr;
  }
  const xcb_screen_t& screen = *xcb_setup_roots_iterator(xcb_get_setup(connection)).data;
  return std::unique_ptr<Window>(new Window(connection, screen, title, width, height));
}

Window::Window(xcb_connection_t* connection, const xcb_screen_t& screen, const std::string& title, int width,
               int height)
    : connection_(connection), closeRequest_(atom(connection, "WM_DELETE_WINDOW")) {
  const xcb_window_t id = xcb_generate_id(connection);
  const std::uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
  xcb_create_window(connection, XCB_COPY_FROM_PARENT, id, screen.root, 0, 0, width, height, 0,
                    XCB_WINDOW_CLASS_INPUT_OUTPUT, screen.root_visual, XCB_CW_EVENT_MASK, &events);
  xcb_change_property(connection, XCB_PROP_MODE_REPLACE, id, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8, title.size(),
                      title.data());
  xcb_change_property(connection, XCB_PROP_MODE_REPLACE, id, atom(connection, "WM_PROTOCOLS"), XCB_ATOM_ATOM, 32, 1,
                      &closeRequest_);
  xcb_map_window(connection, id);
  surface_ = cairo_xcb_surface_create(connection, id, rootVisual(screen), width, height);
}

Window::~Window() {
  cairo_device_finish(cairo_surface_get_device(surface_));  // or cairo would go on using the connection
  cairo_surface_destroy(surface_);
  xcb_disconnect(connection_);
}

bool Window::poll(const std::function<void(int, int)>& onResize) {
  constexpr int kSentByAClient = 0x80;
  while (const auto event = owned(xcb_poll_for_event(connection_))) {
    const int type = event->response_type & ~kSentByAClient;
    if (type == XCB_CONFIGURE_NOTIFY) {
      const auto& change = reinterpret_cast<const xcb_configure_notify_event_t&>(*event);
      cairo_xcb_surface_set_size(surface_, change.width, change.height);
      onResize(change.width, change.height);
    } else if (type == XCB_CLIENT_MESSAGE) {
      if (reinterpret_cast<const xcb_client_message_event_t&>(*event).data.data32[0] == closeRequest_) return false;
    }
  }
  return !xcb_connection_has_error(connection_);
}

void Window::paint(const std::function<void(cairo_t*)>& draw) {
  cairo_t* const to = cairo_create(surface_);
  cairo_push_group(to);
  draw(to);
  cairo_pop_group_to_source(to);
  cairo_paint(to);
  cairo_destroy(to);
  cairo_surface_flush(surface_);
  xcb_flush(connection_);
}
