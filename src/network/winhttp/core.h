// The WebSocket back end that "the system's own" means in code and settings. Here it is Boost.Beast over a connection
// of libcurl's (platform/websocket).
#pragma once

#include <memory>
#include <string>

#include "src/network/backend.h"
#include "src/network/websocket.h"

namespace ovra5::core::network::utilities::winHTTP {

namespace error {

enum value { general = 1, invalid_http_status };

class category final : public boost::system::error_category {
 public:
  const char* name() const noexcept override { return "ovra5.core.network.winHTTP"; }
  std::string message(int value) const override;
};

boost::system::error_code make_error_code(value error);

}  // namespace error

/// Each connection has a thread of its own. Beyond the other back end it takes "http" and "https" addresses, and
/// answers one demand for credentials each of the server and of the proxy.
std::shared_ptr<IWebSocketClientCore> makeCore(std::chrono::milliseconds pingInterval = kPingInterval);

}  // namespace ovra5::core::network::utilities::winHTTP
