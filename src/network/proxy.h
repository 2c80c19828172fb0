// A WebSocket through the web proxy that the application has set.
#pragma once

#include <optional>

#include "base/http/proxy.h"
#include "src/network/websocket.h"

namespace ovra5::core::network::utilities {

struct ProxyRefusal {
  enum { Address, Login } of;
  const char* text;  ///< for the log
  boost::system::error_code error;
};

/// Whether a connection through this proxy needs a client that logs in there.
bool hasLogin(const http::Proxy& proxy);

/// Before the connection is opened. Without a host it stays direct.
std::optional<ProxyRefusal> applyProxy(IWebsocketConnection& connection, const http::Proxy& proxy);

}  // namespace ovra5::core::network::utilities
