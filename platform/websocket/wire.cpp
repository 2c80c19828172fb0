#include "platform/websocket/wire.h"

#include <boost/asio/post.hpp>

namespace ovra5::platform::websocket {

using boost::system::error_code;

void Wire::readSome(const std::vector<boost::asio::mutable_buffer>& into, Done done) {
  if (tls) return tls->async_read_some(into, std::move(done));
  tcp.async_read_some(into, std::move(done));
}

void Wire::writeSome(const std::vector<boost::asio::const_buffer>& from, Done done) {
  if (tls) return tls->async_write_some(from, std::move(done));
  tcp.async_write_some(from, std::move(done));
}

void Wire::tearDown(boost::beast::role_type role, Done done) {
  if (role == boost::beast::role_type::server) {
    if (tls) return tls->async_shutdown([done = std::move(done)](const error_code& error) { done(error, 0); });
    error_code alreadyGone;
    tcp.shutdown(Tcp::shutdown_send, alreadyGone);
  }
  boost::asio::post(tcp.get_executor(), [done = std::move(done)] { done({}, 0); });
}

}  // namespace ovra5::platform::websocket
