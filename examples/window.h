// A plain X window to draw into.
#pragma once

#include <cairo/cairo.h>
#include <xcb/xcb.h>

#include <functional>
#include <memory>
#include <string>

class Window {
 public:
  /// Null where there is no display.
  static std::unique_ptr<Window> open(const std::string& title, int width, int height);
  ~Window();
  Window(const Window&) = delete;
  Window& operator=(const Window&) = delete;

  /// Takes what the user has done since the last call. False once the window has been closed.
  bool poll(const std::function<void(int width, int height)>& onResize);

  /// Shows what `draw` draws, all at once.
  void paint(const std::function<void(cairo_t*)>& draw);

 private:
  Window(xcb_connection_t* connection, const xcb_screen_t& screen, const std::string& title, int width, int height);

  xcb_connection_t* const connection_;
  xcb_atom_t closeRequest_ = 0;
  cairo_surface_t* surface_ = nullptr;
};
