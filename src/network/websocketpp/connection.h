#pragma once

// The library's errors as boost::system, like those of Boost.Asio below it.
#define _WEBSOCKETPP_NO_CPP11_SYSTEM_ERROR_

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include <boost/asio.hpp>
#include <boost/asio/ssl.hpp>
#include <websocketpp/client.hpp>
#include <websocketpp/config/asio_client.hpp>
#include <websocketpp/config/asio_no_tls_client.hpp>

#include "base/log/log.h"
#include "base/zarnet/resolve.h"
#include "platform/network/addresswatch.h"
#include "platform/network/keepalive.h"
#include "platform/process/closeonexec.h"
#include "src/network/backend.h"
#include "src/network/websocket.h"

namespace ovra5::core::network::utilities::websocketpp {

namespace ws = ::websocketpp;
using boost::system::error_code;
using boost::system::system_error;
using Plain = ws::client<ws::config::asio_client>;
using Secure = ws::client<ws::config::asio_tls_client>;

/// The loop and the endpoints on it. Connections keep it alive, since their sockets belong to the loop.
struct Endpoints {
  explicit Endpoints(std::chrono::milliseconds pingInterval);

  /// Not for one thread only: such a loop keeps back what a handler posts until that returns.
  boost::asio::io_context loop;
  Plain plain;
  Secure secure;
  const std::shared_ptr<ZarAddressWatch> addresses = std::make_shared<ZarAddressWatch>();
  const std::chrono::milliseconds pingInterval;
};

struct StartableConnection : IWebsocketConnection {
  virtual void connect() = 0;
};

// Each in a file of its own: the library takes long to compile, once for each kind of endpoint.
std::shared_ptr<StartableConnection> makePlainConnection(const std::shared_ptr<Endpoints>& endpoints,
                                                         const std::shared_ptr<ws::uri>& uri);
std::shared_ptr<StartableConnection> makeSecureConnection(const std::shared_ptr<Endpoints>& endpoints,
                                                          const std::shared_ptr<ws::uri>& uri);

// Checks that the library makes only when it builds the frame, which is on the loop and too late to tell the caller.
void checkMessage(const std::string& payload, int opcode);
void checkClose(int code, const std::string& reason);

// For looking up the host, and for connecting to the last of its addresses. Earlier ones get less, since many networks
// drop IPv6 packets, and the reconnection tries again every five seconds.
inline constexpr std::chrono::seconds kStepLimit(5), kAddressLimit(1);

// The library gives a proxy's tunnel and TLS five seconds each. But when the proxy's answer is not HTTP, it throws with
// its timer already stopped and never reports the connection's end. This limit, for both steps together, does.
inline constexpr std::chrono::seconds kTunnelLimit(11);

/// Gives access to a protected function of the library, which prepares the CONNECT request to a proxy.
template <class Transport>
struct ProxyRequest : Transport {
  static auto prepare() { return &ProxyRequest::proxy_init; }
};

inline error_code timeout() { return ws::transport::error::make_error_code(ws::transport::error::timeout); }

inline void throwIf(const error_code& error) {
  if (error) throw system_error(error);
}

[[noreturn]] inline void refuse(ws::error::value error) { throw system_error(ws::error::make_error_code(error)); }
[[noreturn]] inline void refuse(ws::processor::error::processor_errors error) {
  throw system_error(ws::processor::error::make_error_code(error));
}

template <class Received>
class Message final : public IMessage {
 public:
  explicit Message(Received message) : message_(std::move(message)) {}
  const std::string& getPayload() const override { return message_->get_payload(); }
  int getOpcode() const override { return message_->get_opcode(); }

 private:
  const Received message_;
};

/// The library isn't quite thread-safe, so a connection that has been started is used on the loop's thread alone.
/// Errors that a caller must get at once are found here first. Every operation is posted, also from a handler, so that
/// none overtakes an earlier one of another thread. What is posted must not own this object, which keeps the loop
/// alive.
template <class Endpoint>
class WebSocketConnection final : public StartableConnection,
                                  public ZarAddressWatch::Listener,
                                  public std::enable_shared_from_this<WebSocketConnection<Endpoint>> {
 public:
  using Wrapped = typename Endpoint::connection_ptr;
  using Received = typename Endpoint::message_ptr;

  WebSocketConnection(std::shared_ptr<Endpoints> endpoints, Wrapped wrapped)
      : endpoints_(std::move(endpoints)), wrapped_(std::move(wrapped)) {}

  /// Subscribes to the library's events; apart from the constructor, where there is no weak reference yet.
  void bind() {
    wrapped_->set_tcp_pre_init_handler(bridge(&WebSocketConnection::tcpConnected));
    wrapped_->set_tcp_post_init_handler(bridge(&WebSocketConnection::transportReady));
    wrapped_->set_close_handler(bridge(&WebSocketConnection::closed));
    wrapped_->set_fail_handler(bridge(&WebSocketConnection::failed));
    wrapped_->set_termination_handler(bridge(&WebSocketConnection::terminated));
    wrapped_->set_message_handler([weak = this->weak_from_this()](const ws::connection_hdl&, const Received& message) {
      if (const auto self = weak.lock()) self->received(message);
    });
    wrapped_->set_ping_handler([weak = this->weak_from_this()](const ws::connection_hdl&, const std::string&) {
      const auto self = weak.lock();
      return self && self->answersPing();
    });
    wrapped_->set_open_handler([weak = this->weak_from_this()](const ws::connection_hdl& handle) {
      if (const auto self = weak.lock()) {
        self->opened();
      } else if (const auto abandoned = std::static_pointer_cast<typename Endpoint::connection_type>(handle.lock())) {
        error_code ignored;
        abandoned->close(ws::close::status::going_away, "", ignored);
      }
    });
  }

  void connect() override {
    changeState(State::created, State::opening);
    boost::asio::post(endpoints_->loop, bridge(&WebSocketConnection::start));
  }

  bool isSecure() const override { return std::is_same_v<Endpoint, Secure>; }
  void setOpenHandler(ConnectionHandler handler) override { onOpen_ = std::move(handler); }
  void setCloseHandler(ConnectionHandler handler) override { onClose_ = std::move(handler); }
  void setFailHandler(ConnectionHandler handler) override { onFail_ = std::move(handler); }
  void setMessageHandler(MessageHandler handler) override { onMessage_ = std::move(handler); }
  void setTerminationHandler(ConnectionHandler handler) override { onTermination_ = std::move(handler); }

  void send(const void* data, std::size_t length, int opcode) override {
    std::string payload(static_cast<const char*>(data), length);
    checkMessage(payload, opcode);
    requireState(State::open);
    boost::asio::post(endpoints_->loop, [wrapped = wrapped_, payload = std::move(payload), opcode] {
      const bool isStuck = wrapped->get_buffered_amount() > platform::kMostUnsent;
      if (isStuck) breakOff(*wrapped);
      // Refused only once the connection is lost, which its close handler reports.
      if (const error_code error = isStuck ? boost::asio::error::no_buffer_space
                                           : wrapped->send(payload, static_cast<ws::frame::opcode::value>(opcode))) {
        KT_LOG(logLevel::Info, "A WebSocket message was lost with its connection: %s", error.message().c_str());
      }
    });
  }

  void close(int code, const std::string& reason) override {
    checkClose(code, reason);
    changeState(State::open, State::closing);
    boost::asio::post(endpoints_->loop, [wrapped = wrapped_, code, reason] {
      error_code alreadyClosing;
      wrapped->close(static_cast<ws::close::status::value>(code), reason, alreadyClosing);
    });
  }

  void appendHeader(const std::string& name, const std::string& value) override {
    if (state_ != State::created) {
      throw ws::exception("Call to append_header from invalid state",
                          ws::error::make_error_code(ws::error::invalid_state));
    }
    wrapped_->append_header(name, value);
  }

  error_code getErrorCode() const override { return outcome().error; }
  int getCloseCode() const override { return outcome().closeCode; }
  const std::string& getCloseReason() const override { return outcome().closeReason; }

  void setProxy(const std::string& uri) override {
    requireState(State::created);
    // The library would find out only when it connects.
    if (!ws::uri(uri).get_valid()) {
      throw system_error(ws::transport::asio::error::make_error_code(ws::transport::asio::error::proxy_invalid));
    }
    error_code error;
    wrapped_->set_proxy(uri, error);
    throwIf(error);
  }
  void setProxyBasicAuth(const std::string& user, const std::string& password) override {
    requireState(State::created);
    error_code error;
    wrapped_->set_proxy_basic_auth(user, password, error);
    throwIf(error);
  }

 private:
  enum class State { created, opening, open, closing, over };

  using Tcp = boost::asio::ip::tcp;

  struct Outcome {
    error_code error;
    int closeCode = ws::close::status::abnormal_close;
    std::string closeReason;
  };

  /// A handler for the library or the loop that does nothing once this object is gone.
  auto bridge(void (WebSocketConnection::*event)()) {
    return [weak = this->weak_from_this(), event](const auto&...) {
      if (const auto self = weak.lock()) std::invoke(event, *self);
    };
  }

  // The loop stops when the client is released. From then on a connection refuses every operation.
  void requireState(State expected) const {
    if (endpoints_->loop.stopped() || state_ != expected) refuse(ws::error::invalid_state);
  }
  void changeState(State from, State to) {
    if (endpoints_->loop.stopped() || !state_.compare_exchange_strong(from, to)) refuse(ws::error::invalid_state);
  }

  const Outcome& outcome() const {
    static const Outcome& noneYet = *new Outcome;
    return state_ == State::over ? outcome_ : noneYet;
  }

  // From here on: on the loop.

  /// Looks up the host in place of the library, which would give all its addresses five seconds together, and let a
  /// name server that doesn't answer hold up every later look-up.
  void start() {
    const auto proxy = wrapped_->get_proxy();
    const auto first = proxy.empty() ? wrapped_->get_uri() : std::make_shared<ws::uri>(proxy);
    limitStep(kStepLimit, &WebSocketConnection::lookUpOverdue);
    ZarSocketResolve({endpoints_, &endpoints_->loop}, first->get_host(),
                     [weak = this->weak_from_this(), port = first->get_port()](int, const auto& addresses) {
                       std::vector<Tcp::endpoint> found;
                       for (const auto& address : addresses) found.emplace_back(address, port);
                       const auto self = weak.lock();
                       if (self && self->state_ == State::opening)
                         self->connectNext(std::move(found), boost::asio::error::host_not_found);
                     });
  }

  /// In place of Asio's loop, which leaves no time between the opening of a socket and its connecting.
  void connectNext(std::vector<Tcp::endpoint> untried, const error_code& failure) {
    if (untried.empty())
      return wrapped_->terminate(failure == boost::asio::error::operation_aborted ? timeout() : failure);
    const auto remote = untried.front();
    untried.erase(untried.begin());
    limitStep(untried.empty() ? kStepLimit : kAddressLimit, &WebSocketConnection::addressOverdue);
    auto& socket = wrapped_->get_raw_socket();
    error_code ignored;  // the connecting fails then, too
    socket.close(ignored);
    socket.open(remote.protocol(), ignored);
    platform::limitSegments(socket.native_handle());
    socket.async_connect(remote,
                         [weak = this->weak_from_this(), wrapped = wrapped_, untried](const error_code& status) {
                           const auto self = weak.lock();
                           if (!self || self->state_ != State::opening) return;
                           status ? self->connectNext(untried, status) : self->reached();
                         });
  }

  void reached() {
    using Transport = typename Endpoint::transport_con_type;
    auto& transport = static_cast<Transport&>(*wrapped_);
    const auto uri = wrapped_->get_uri();
    transport.set_uri(uri);

    // The library writes an IPv6 address without brackets, and groups the digits of a port as the application's locale
    // does: "8,443". So it gets the whole as a host at the usual port, which it leaves out.
    const std::string& name = uri->get_host();
    const std::string host = name.find(':') == name.npos || name.front() == '[' ? name : '[' + name + ']';
    const std::string authority = host + ':' + std::to_string(uri->get_port());
    const std::uint16_t usualPort = isSecure() ? ws::uri_default_secure_port : ws::uri_default_port;
    wrapped_->set_uri(std::make_shared<ws::uri>(isSecure(), uri->get_port() == usualPort ? host : authority, usualPort,
                                                uri->get_resource()));
    if (!wrapped_->get_proxy().empty()) (transport.*ProxyRequest<Transport>::prepare())(authority);
    wrapped_->start();
  }

  void tcpConnected() {
    auto& socket = wrapped_->get_raw_socket();
    platform::setCloseOnExec(socket.native_handle());
    platform::enableKeepalive(socket.native_handle());
    error_code ignored;
    socket.set_option(Tcp::no_delay(true), ignored);
    const auto local = socket.local_endpoint(ignored).address(), remote = socket.remote_endpoint(ignored).address();
    if (!local.is_loopback()) endpoints_->addresses->add(local.to_string(), remote.to_string(), this->weak_from_this());
    limitStep(kTunnelLimit, &WebSocketConnection::tunnelOverdue);
  }

  void transportReady() { stepTimer_.cancel(); }

  /// Replaces the time limit of the previous step.
  void limitStep(std::chrono::seconds time, void (WebSocketConnection::*overdue)()) {
    stepTimer_.expires_after(time);
    stepTimer_.async_wait([weak = this->weak_from_this(), overdue](const error_code& cancelled) {
      const auto self = weak.lock();
      if (cancelled || !self || self->state_ != State::opening) return;
      if (self->stepTimer_.expiry() <= std::chrono::steady_clock::now()) std::invoke(overdue, *self);
    });
  }
  void lookUpOverdue() { wrapped_->terminate(timeout()); }
  /// Cancels the attempt, after which the next address is tried, if there is one.
  void addressOverdue() {
    error_code ignored;
    wrapped_->get_raw_socket().cancel(ignored);
  }
  void addressLost() override {
    boost::asio::post(endpoints_->loop, [wrapped = wrapped_] { breakOff(*wrapped); });
  }
  static void breakOff(typename Endpoint::connection_type& wrapped) {
    error_code ignored;
    wrapped.get_raw_socket().shutdown(boost::asio::socket_base::shutdown_both, ignored);
  }

  void tunnelOverdue() {
    error_code ignored;
    wrapped_->get_raw_socket().close(ignored);  // there is no TLS to shut down
    wrapped_->terminate(ws::transport::asio::error::make_error_code(ws::transport::asio::error::proxy_failed));
  }

  void opened() {
    state_ = State::open;
    pingLater();
    notify(onOpen_);
  }

  void pingLater() {
    pingTimer_.expires_after(endpoints_->pingInterval);
    pingTimer_.async_wait([weak = this->weak_from_this()](const error_code& cancelled) {
      const auto self = weak.lock();
      if (cancelled || !self || self->state_ != State::open) return;
      error_code alreadyClosing;
      self->wrapped_->ping("", alreadyClosing);
      self->pingLater();
    });
  }

  void received(const Received& message) {
    if (onMessage_) notify(onMessage_, std::shared_ptr<IMessage>(std::make_shared<Message<Received>>(message)));
  }

  /// Limits the pongs: the library queues each until the far end reads it, so a flood of pings would fill the memory.
  bool answersPing() {
    constexpr int kMostInASecond = 10;
    const auto now = std::chrono::steady_clock::now();
    if (now - pongsSince_ >= std::chrono::seconds(1)) {
      pongsSince_ = now;
      pongs_ = 0;
    }
    return ++pongs_ <= kMostInASecond;
  }

  void closed() {
    end(wrapped_->get_ec());
    notify(onClose_);
  }

  void failed() {
    end(wrapped_->get_ec());
    notify(onFail_);
  }

  void terminated() { notify(onTermination_); }

  void end(const error_code& error) {
    stepTimer_.cancel();
    pingTimer_.cancel();
    outcome_ = {error, wrapped_->get_remote_close_code(), wrapped_->get_remote_close_reason()};
    state_ = State::over;
  }

  template <class Handler, class... Args>
  void notify(const Handler& handler, const Args&... args) {
    callHandler(handler, std::shared_ptr<IWebsocketConnection>(this->shared_from_this()), args...);
  }

  const std::shared_ptr<Endpoints> endpoints_;  // outlives the members below
  const Wrapped wrapped_;
  boost::asio::steady_timer stepTimer_{endpoints_->loop}, pingTimer_{endpoints_->loop};
  std::chrono::steady_clock::time_point pongsSince_;
  int pongs_ = 0;
  ConnectionHandler onOpen_, onClose_, onFail_, onTermination_;
  MessageHandler onMessage_;
  std::atomic<State> state_{State::created};
  Outcome outcome_;  // written once, before the state says `over`
};

/// A connection that waits for its start.
template <class Endpoint>
auto makeConnection(const std::shared_ptr<Endpoints>& endpoints, Endpoint& endpoint,
                    const std::shared_ptr<ws::uri>& uri) {
  error_code error;
  const auto wrapped = endpoint.get_connection(uri, error);
  throwIf(error);
  const auto connection = std::make_shared<WebSocketConnection<Endpoint>>(endpoints, wrapped);
  connection->bind();
  return std::pair(connection, wrapped);
}

}  // namespace ovra5::core::network::utilities::websocketpp
