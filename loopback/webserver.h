// HTTPS in front of a function that answers.
#pragma once

#include <functional>
#include <memory>

#include "loopback/listener.h"
#include "loopback/service.h"

namespace boost::asio {
class io_context;
}

namespace loopback {

class WebServer {
 public:
  using Respond = std::function<Answer(const Request&)>;  ///< called on several threads at once

  WebServer(boost::asio::ssl::context& tls, Respond respond) : WebServer(&tls, std::move(respond)) {}
  /// Without `tls` it speaks plain HTTP.
  WebServer(boost::asio::ssl::context* tls, Respond respond);
  ~WebServer();

  const Listener& listener() const { return listener_; }

 private:
  void serve(int socket);
  /// False when the connection is to be dropped without a close notice.
  template <class Stream>
  bool answerAll(Stream& stream);

  boost::asio::ssl::context* const tls_;
  const Respond respond_;
  /// Never run, since every operation blocks. One for each connection would cost three more descriptors each.
  const std::unique_ptr<boost::asio::io_context> io_;
  Listener listener_;
};

}  // namespace loopback
