// The opening request, and what follows when it is refused. What can't be sent throws boost::system::system_error.
#pragma once

#include <string>

#include "platform/websocket/websocket.h"

namespace ovra5::core::network::utilities::winHTTP {

/// Windows' numbers, on every system.
inline constexpr int kInvalidParameter = 87, kUnsupportedScheme = static_cast<int>(0xC00D36C3);

[[noreturn]] void refuse(int systemError);

class Opening {
 public:
  explicit Opening(const std::string& uri);

  const platform::websocket::Request& request() const { return request_; }

  void setUserAgent(const std::string& userAgent);
  void appendHeader(const std::string& name, const std::string& value);
  void setProxy(const std::string& uri);
  /// Kept until the proxy asks for them.
  void setProxyLogin(const std::string& user, const std::string& password);

  /// True when the request, as it is afterwards, is to be sent again: once for the server's 401, with empty
  /// credentials, and once for the proxy's 407, each under the strongest scheme that is offered.
  bool prepareRetry(const platform::websocket::Answer& refusal);

 private:
  platform::websocket::Request request_;
  platform::websocket::Login proxyLogin_;
  bool serverAuthTried_ = false, proxyAuthTried_ = false;
};

}  // namespace ovra5::core::network::utilities::winHTTP
