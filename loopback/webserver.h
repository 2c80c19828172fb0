// HTTPS in front of a function that answers.
#pragma once

#include <functional>

#include "loopback/listener.h"
#include "loopback/service.h"

namespace loopback {

class WebServer {
 public:
  using Respond = std::function<Answer(const Request&)>;  ///< called on several threads at once

  WebServer(boost::asio::ssl::context& tls, Respond respond);

  const Listener& listener() const { return listener_; }

 private:
  void serve(int socket);

  boost::asio::ssl::context& tls_;
  const Respond respond_;
  Listener listener_;
};

}  // namespace loopback
