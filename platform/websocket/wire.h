#pragma once

#include <optional>
#include <utility>

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/beast/core/bind_handler.hpp>
#include <boost/beast/core/role.hpp>

namespace ovra5::platform::websocket {

/// A connection with or without TLS, as the one kind of stream that Boost.Beast gets. The names are those that it
/// calls.
struct Wire {
  using Tcp = boost::asio::ip::tcp::socket;
  using executor_type = Tcp::executor_type;

  explicit Wire(boost::asio::io_context& loop) : tcp(loop) {}

  executor_type get_executor() { return tcp.get_executor(); }
  Tcp& next_layer() { return tcp; }

  template <class Buffers, class Handler>
  void async_read_some(const Buffers& buffers, Handler&& handler) {
    if (tls) return tls->async_read_some(buffers, std::forward<Handler>(handler));
    tcp.async_read_some(buffers, std::forward<Handler>(handler));
  }

  template <class Buffers, class Handler>
  void async_write_some(const Buffers& buffers, Handler&& handler) {
    if (tls) return tls->async_write_some(buffers, std::forward<Handler>(handler));
    tcp.async_write_some(buffers, std::forward<Handler>(handler));
  }

  Tcp tcp;
  std::optional<boost::asio::ssl::stream<Tcp&>> tls;
};

/// The library's own waits for the server to hang up, without a limit, before it reports a broken frame.
template <class Handler>
void async_teardown(boost::beast::role_type, Wire& wire, Handler&& handler) {
  boost::asio::post(wire.get_executor(),
                    boost::beast::bind_front_handler(std::forward<Handler>(handler), boost::system::error_code()));
}

}  // namespace ovra5::platform::websocket
