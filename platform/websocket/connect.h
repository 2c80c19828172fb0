#pragma once

#include <atomic>
#include <variant>

#include "platform/websocket/websocket.h"

namespace ovra5::platform::websocket {

/// A connected TCP socket, which is the caller's to close; or the proxy's refusal; or why neither came.
using ConnectResult = std::variant<int, Answer, boost::system::error_code>;

/// Connects to the request's server, through its proxy if it names one. Blocks for six seconds at most, through a
/// proxy eleven, and gives up within one after `isDropped` is set.
ConnectResult connectToServer(const Request& request, const std::atomic<bool>& isDropped);

}  // namespace ovra5::platform::websocket
