#include "bridges/httpd/requestlistener.h"

#include <deque>
#include <memory>
#include <mutex>
#include <utility>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/make_shared.hpp>

#include "base/bytes/secret.h"
#include "bridges/httpd/requests.h"
#include "platform/process/closeonexec.h"
#include "platform/thread/thread.h"

namespace libktlitehttpd {
namespace {

namespace asio = boost::asio;
using asio::ip::tcp;
using boost::system::error_code;
using namespace std::chrono_literals;
using ovra5::platform::setCloseOnExec;

constexpr std::size_t kMostConnections = 64;     // a browser opens six to a host; beyond this the oldest is closed
constexpr auto kPauseAfterFailedAccept = 100ms;  // out of descriptors: trying again at once would only spin

/// The listener's sink, shared with threads that may outlive the listener.
class SinkSlot {
 public:
  void set(boost::weak_ptr<IKtHttpdEventSink> sink) {
    std::lock_guard lock(mutex_);
    sink_ = std::move(sink);
  }
  boost::shared_ptr<IKtHttpdEventSink> get() {
    std::lock_guard lock(mutex_);
    return sink_.lock();
  }

 private:
  std::mutex mutex_;
  boost::weak_ptr<IKtHttpdEventSink> sink_;
};

/// One request and its response. The pending read keeps it alive.
class Connection : public std::enable_shared_from_this<Connection> {
 public:
  Connection(tcp::socket socket, SinkSlot& sink)
      : socket_(std::move(socket)), deadline_(socket_.get_executor()), sink_(sink) {}

  void serve(std::chrono::milliseconds atMost) {
    deadline_.expires_after(atMost);
    deadline_.async_wait([weak = weak_from_this()](error_code) {
      if (const auto self = weak.lock()) self->close();
    });
    read();
  }

  void close() {
    error_code ignored;
    socket_.close(ignored);
  }

 private:
  void read() {
    socket_.async_read_some(asio::buffer(buffer_.data(), buffer_.size()) + received_,
                            [self = shared_from_this()](error_code error, std::size_t count) {
                              if (!error && self->socket_.is_open()) self->take(count);
                            });
  }

  /// What follows the response is read and dropped: closing over unread bytes would reset the connection, and the peer
  /// might never see why it was refused.
  void take(std::size_t count) {
    if (!isAnswered_) {
      received_ += count;
      if (const auto response = respond({buffer_.data(), received_}, sink_.get().get())) send(*response);
    }
    read();
  }

  /// Synchronous, so that the response leaves even if the sink has stopped the listener. It fits any send buffer.
  void send(const std::string& response) {
    error_code ignored;
    socket_.send(asio::buffer(response), 0, ignored);
    socket_.shutdown(tcp::socket::shutdown_send, ignored);
    isAnswered_ = true;
    received_ = 0;
  }

  tcp::socket socket_;
  asio::steady_timer deadline_;
  SinkSlot& sink_;
  ZarSecretText buffer_ = ZarSecretText(kLargestRequest, '\0');
  std::size_t received_ = 0;
  bool isAnswered_ = false;
};

/// One port, from `open` to `close`, with the thread that serves it.
class Server : public std::enable_shared_from_this<Server> {
 public:
  Server(std::uint16_t port, std::shared_ptr<SinkSlot> sink, std::chrono::milliseconds requestTime)
      : port_(port), sink_(std::move(sink)), requestTime_(requestTime) {}

  std::uint16_t port() const { return port_; }

  KtHTTPD_START open() {
    if (listen(v4_, asio::ip::address_v4::loopback())) return KtHTTPD_START::IPV4_ERROR;
    const auto error = listen(v6_, asio::ip::address_v6::loopback());
    const bool lacksIpv6 = error == boost::system::errc::address_family_not_supported ||
                           error == boost::system::errc::address_not_available;
    if (error && !lacksIpv6) return KtHTTPD_START::IPV6_ERROR;
    accept(v4_);
    accept(v6_);
    thread_ = ZarThread("kt-httpd", shared_from_this(), [](Server& server) { server.run(); });
    return KtHTTPD_START::OK;
  }

  /// Frees the port on the calling thread, because the server's own thread may be held up in the sink.
  void close() {
    io_.stop();
    std::lock_guard lock(acceptorsMutex_);
    error_code ignored;
    v4_.close(ignored);
    v6_.close(ignored);
  }

  /// After `close`.
  void awaitEnd() { thread_.end(); }

 private:
  error_code listen(tcp::acceptor& acceptor, const asio::ip::address& address) {
    const tcp::endpoint endpoint(address, port_);
    error_code error, ignored;
    acceptor.open(endpoint.protocol(), error);
    if (error) return error;
    setCloseOnExec(acceptor.native_handle());
    acceptor.set_option(tcp::acceptor::reuse_address(true), error);
    if (!error) acceptor.bind(endpoint, error);
    if (!error) acceptor.listen(tcp::acceptor::max_listen_connections, error);
    if (error) acceptor.close(ignored);
    return error;
  }

  void run() {
    while (!io_.stopped()) {
      try {
        io_.run();
      } catch (const std::exception&) {
        // Out of memory: the connection that needed it is gone with its handler, the others go on.
      }
    }
  }

  void accept(tcp::acceptor& acceptor) {
    std::lock_guard lock(acceptorsMutex_);
    if (!acceptor.is_open()) return;
    acceptor.async_accept([this, &acceptor](error_code error, tcp::socket socket) {
      if (error) return acceptLater(acceptor);
      accept(acceptor);
      serve(std::move(socket));
    });
  }

  void acceptLater(tcp::acceptor& acceptor) {
    const auto pause = std::make_shared<asio::steady_timer>(io_, kPauseAfterFailedAccept);
    pause->async_wait([this, &acceptor, pause](error_code) { accept(acceptor); });
  }

  void serve(tcp::socket socket) {
    setCloseOnExec(socket.native_handle());
    std::erase_if(connections_, [](const auto& connection) { return connection.expired(); });
    if (connections_.size() == kMostConnections) {
      connections_.front().lock()->close();
      connections_.pop_front();
    }
    const auto connection = std::make_shared<Connection>(std::move(socket), *sink_);
    connections_.push_back(connection);
    connection->serve(requestTime_);
  }

  const std::uint16_t port_;
  const std::shared_ptr<SinkSlot> sink_;
  const std::chrono::milliseconds requestTime_;
  asio::io_context io_;
  std::mutex acceptorsMutex_;
  tcp::acceptor v4_{io_}, v6_{io_};
  std::deque<std::weak_ptr<Connection>> connections_;  // oldest first; on the server's thread only
  ZarThread thread_;
};

class RequestListenerImpl final : public RequestListener {
 public:
  explicit RequestListenerImpl(std::chrono::milliseconds requestTime) : requestTime_(requestTime) {}
  ~RequestListenerImpl() override { stop(); }

  void setEventSink(boost::weak_ptr<IKtHttpdEventSink> sink) override { sink_->set(std::move(sink)); }

  KtHTTPD_START start(std::uint16_t port) override {
    std::unique_lock lock(mutex_);
    if (server_ && server_->port() == port) return KtHTTPD_START::OK;
    auto server = std::make_shared<Server>(port, sink_, requestTime_);
    const auto result = server->open();
    if (result == KtHTTPD_START::OK) replaceServer(std::move(server), std::move(lock));
    return result;
  }

  void stop() override { replaceServer(nullptr, std::unique_lock(mutex_)); }

 private:
  void replaceServer(std::shared_ptr<Server> next, std::unique_lock<std::mutex> lock) {
    const auto previous = std::exchange(server_, std::move(next));
    if (!previous) return;
    previous->close();
    lock.unlock();
    previous->awaitEnd();
  }

  const std::chrono::milliseconds requestTime_;
  const std::shared_ptr<SinkSlot> sink_ = std::make_shared<SinkSlot>();
  std::mutex mutex_;
  std::shared_ptr<Server> server_;
};

}  // namespace

boost::shared_ptr<RequestListener> RequestListener::createInstance(std::chrono::milliseconds requestTime) {
  return boost::make_shared<RequestListenerImpl>(requestTime);
}

}  // namespace libktlitehttpd
