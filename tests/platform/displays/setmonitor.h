#pragma once

#include <sys/uio.h>
#include <xcb/randr.h>
#include <xcb/xcbext.h>

namespace test {

/// In place of xcb_randr_set_monitor_checked, which in libxcb 1.15 builds a request of the wrong length.
inline xcb_void_cookie_t setMonitor(xcb_connection_t* connection, xcb_window_t root, xcb_randr_monitor_info_t monitor) {
  xcb_randr_set_monitor_request_t header{};
  header.window = root;
  iovec parts[] = {{}, {}, {&header, sizeof header}, {&monitor, sizeof monitor}};  // the first two are the library's
  const xcb_protocol_request_t request{.count = 2, .ext = &xcb_randr_id, .opcode = XCB_RANDR_SET_MONITOR, .isvoid = 1};
  return {xcb_send_request(connection, XCB_REQUEST_CHECKED, parts + 2, &request)};
}

}  // namespace test
