// A connection to the X server, for this module and for platform/window.
#pragma once

#include <xcb/xcb.h>

#include <cstdint>
#include <cstdlib>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "platform/screen/screen.h"

/// Any thread may ask; only one reads the events.
class ZarXConnection {
 public:
  /// Null when no server answers.
  static std::shared_ptr<ZarXConnection> open();
  ZarXConnection(const ZarXConnection&) = delete;
  ZarXConnection& operator=(const ZarXConnection&) = delete;
  ~ZarXConnection() { xcb_disconnect(connection_); }

  xcb_connection_t* get() const { return connection_; }
  xcb_window_t root() const { return root_; }
  bool isAlive() const { return !xcb_connection_has_error(connection_); }
  bool has(xcb_extension_t& extension) const;

  /// Sends a request and waits for its reply, which is null when it has failed: `ask(xcb_x, xcb_x_reply, …)`.
  template <class Request, class Cookie, class Reply, class... Arguments>
  auto ask(Request request, Reply* (*reply)(xcb_connection_t*, Cookie, xcb_generic_error_t**),
           Arguments... arguments) const {
    xcb_generic_error_t* error = nullptr;
    std::unique_ptr<Reply, decltype(&std::free)> answer(reply(connection_, request(connection_, arguments...), &error),
                                                        &std::free);
    std::free(error);
    return answer;
  }
  /// For the `…_checked` form of a request without reply.
  bool succeeds(xcb_void_cookie_t request) const;

  xcb_atom_t atom(const std::string& name);
  /// The first few thousand bytes or numbers of a property; nothing, and none, when the window doesn't have it.
  std::optional<std::string> text(xcb_window_t window, const std::string& property);
  std::vector<std::uint32_t> numbers(xcb_window_t window, const std::string& property);

  /// Drops the events that have come. False when there were none.
  bool takeEvents();

 private:
  explicit ZarXConnection(xcb_connection_t* connection) : connection_(connection) {}

  xcb_connection_t* const connection_;
  xcb_window_t root_ = XCB_WINDOW_NONE;
  std::mutex lock_;
  std::map<std::string, xcb_atom_t> atoms_;
};

/// Calls `subscribe` for each new connection, `refresh` then and after its events, and `clear` when it has ended, until
/// the waiter is stopped.
void ZarXWatch(ZarWaiter& waiter, const std::function<void(ZarXConnection&)>& subscribe,
               const std::function<void(const std::shared_ptr<ZarXConnection>&)>& refresh,
               const std::function<void()>& clear);
