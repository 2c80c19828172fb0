/*
 * Lists the displays, asking the Wayland desktop first when the environment names one, and the X
 * server when that gives nothing. The X path opens a connection, checks that RandR can list
 * monitors, then turns each active monitor into a `Display`. The connection closes on return, and
 * a failure before the list is read gives an empty result.
 */
#include "platform/displays/displays.h"

#include <xcb/randr.h>
#include <xcb/xcb.h>

#include <cstdlib>
#include <memory>
#include <utility>

#include "platform/displays/connect.h"
#include "platform/displays/waylanddisplays.h"

namespace ovra5::platform {
namespace {

// The first version of the RandR extension that lists monitors.
constexpr std::uint32_t kRandrMajor = 1, kRandrMinor = 5;

using Connection = std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)>;

/// Takes over a reply of the server, which is null when the request has failed.
template <class Reply>
std::unique_ptr<Reply, decltype(&std::free)> own(Reply* reply) {
  // Replies of xcb are allocated with `malloc`, so `free` releases them; a null one is left alone.
  return {reply, &std::free};
}

bool canListMonitors(xcb_connection_t* connection) {
  // This data belongs to the connection and must not be freed, unlike the replies.
  const auto* const extension = xcb_get_extension_data(connection, &xcb_randr_id);
  if (!extension || !extension->present) return false;
  const auto request = xcb_randr_query_version(connection, kRandrMajor, kRandrMinor);
  const auto version = own(xcb_randr_query_version_reply(connection, request, nullptr));
  // Pairs compare the major version first: 1.4 is too old, while 1.6 and 2.0 both pass.
  return version && std::pair(version->major_version, version->minor_version) >= std::pair(kRandrMajor, kRandrMinor);
}

xcb_window_t rootWindow(xcb_connection_t* connection, int screenNumber) {
  auto screens = xcb_setup_roots_iterator(xcb_get_setup(connection));
  for (int i = 0; i < screenNumber && screens.rem > 0; ++i) xcb_screen_next(&screens);
  // A number beyond the last screen runs the iterator out and gives no window.
  return screens.rem > 0 ? screens.data->root : xcb_window_t{XCB_WINDOW_NONE};
}

std::string nameOf(xcb_connection_t* connection, xcb_atom_t atom) {
  const auto reply = own(xcb_get_atom_name_reply(connection, xcb_get_atom_name(connection, atom), nullptr));
  if (!reply) return {};
  // The name has no terminating zero, so its length has to be passed along.
  return {xcb_get_atom_name_name(reply.get()), static_cast<std::size_t>(xcb_get_atom_name_name_length(reply.get()))};
}

}  // namespace

std::vector<Display> listDisplays() {
  if (const char* const wayland = std::getenv("WAYLAND_DISPLAY"); wayland && *wayland)
    if (auto displays = listWaylandDisplays(); !displays.empty()) return displays;

  // A connection per call: the list is asked for rarely, and nothing goes stale when the server restarts.
  int screenNumber = 0;
  // `xcb_connect` returns an object even when it fails, and that too must be disconnected, so it
  // gets its owner before the error check.
  const Connection server(connectToDisplayServer(screenNumber), &xcb_disconnect);
  xcb_connection_t* const connection = server.get();
  if (xcb_connection_has_error(connection) || !canListMonitors(connection)) return {};

  const auto request = xcb_randr_get_monitors(connection, rootWindow(connection, screenNumber), /*get_active=*/true);
  const auto reply = own(xcb_randr_get_monitors_reply(connection, request, nullptr));
  if (!reply) return {};

  std::vector<Display> displays;
  for (auto monitors = xcb_randr_get_monitors_monitors_iterator(reply.get()); monitors.rem > 0;
       xcb_randr_monitor_info_next(&monitors)) {
    const xcb_randr_monitor_info_t& monitor = *monitors.data;
    displays.push_back({nameOf(connection, monitor.name), monitor.x, monitor.y, monitor.width, monitor.height});
  }
  return displays;
}

}  // namespace ovra5::platform
