#pragma once

#include <memory>

#include "src/network/backend.h"
#include "src/network/websocket.h"

namespace ovra5::core::network::utilities::websocketpp {

/// The back end over websocketpp: ws and wss, with or without a proxy's tunnel. It has one thread, on which all
/// handlers of its connections run; a handler may release the core. Whatever takes too long (name, TCP, proxy, TLS,
/// opening, closing) ends after five seconds each; an address that isn't the host's last one after one.
std::shared_ptr<IWebSocketClientCore> makeCore(std::chrono::milliseconds pingInterval = kPingInterval);

}  // namespace ovra5::core::network::utilities::websocketpp
