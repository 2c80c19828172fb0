#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/beast/core/role.hpp>

namespace ovra5::platform::websocket {

/// A connection with or without TLS, as the one stream type that Boost.Beast is compiled for; Beast prescribes the
/// names. Handlers become a std::function here, or all below would be compiled anew for each of Beast's many handler
/// types.
struct Wire {
  using Tcp = boost::asio::ip::tcp::socket;
  using executor_type = Tcp::executor_type;
  using Done = std::function<void(const boost::system::error_code&, std::size_t)>;

  explicit Wire(boost::asio::io_context& loop) : tcp(loop) {}
  explicit Wire(Tcp socket) : tcp(std::move(socket)) {}

  executor_type get_executor() { return tcp.get_executor(); }
  Tcp& next_layer() { return tcp; }

  template <class Buffers, class Handler>
  void async_read_some(const Buffers& buffers, Handler&& handler) {
    readSome(listOf<boost::asio::mutable_buffer>(buffers), shared(std::forward<Handler>(handler)));
  }
  template <class Buffers, class Handler>
  void async_write_some(const Buffers& buffers, Handler&& handler) {
    writeSome(listOf<boost::asio::const_buffer>(buffers), shared(std::forward<Handler>(handler)));
  }

  void readSome(const std::vector<boost::asio::mutable_buffer>& into, Done done);
  void writeSome(const std::vector<boost::asio::const_buffer>& from, Done done);
  /// After the close frames: a server closes the TCP connection, a client leaves that to the server without waiting.
  void tearDown(boost::beast::role_type role, Done done);

  Tcp tcp;
  std::optional<boost::asio::ssl::stream<Tcp&>> tls;

 private:
  template <class Buffer, class Buffers>
  static std::vector<Buffer> listOf(const Buffers& buffers) {
    return {boost::asio::buffer_sequence_begin(buffers), boost::asio::buffer_sequence_end(buffers)};
  }
  /// The library's handlers can only be moved.
  template <class Handler>
  static Done shared(Handler&& handler) {
    return [held = std::make_shared<std::decay_t<Handler>>(std::forward<Handler>(handler))](
               const boost::system::error_code& error, std::size_t size) { (*held)(error, size); };
  }
};

/// Replaces Beast's own, which waits without a limit for the server to disconnect before it reports a broken frame.
template <class Handler>
void async_teardown(boost::beast::role_type role, Wire& wire, Handler&& handler) {
  wire.tearDown(role, [held = std::make_shared<std::decay_t<Handler>>(std::forward<Handler>(handler))](
                          const boost::system::error_code& error, std::size_t) { (*held)(error); });
}

}  // namespace ovra5::platform::websocket
