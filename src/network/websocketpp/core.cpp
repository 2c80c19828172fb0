// The library's errors as boost::system, like those of Boost.Asio below it.
#define _WEBSOCKETPP_NO_CPP11_SYSTEM_ERROR_

#include "src/network/websocketpp/core.h"

#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <system_error>
#include <thread>
#include <utility>

#include <boost/asio.hpp>
#include <boost/asio/ssl.hpp>
#include <websocketpp/client.hpp>
#include <websocketpp/config/asio_client.hpp>
#include <websocketpp/config/asio_no_tls_client.hpp>

#include "base/log/log.h"
#include "base/tls/trust.h"
#include "platform/network/addresswatch.h"
#include "platform/network/silence.h"
#include "src/network/backend.h"

namespace ovra5::core::network::utilities::websocketpp {
namespace {

namespace ws = ::websocketpp;
namespace ssl = boost::asio::ssl;
using boost::system::error_code;
using boost::system::system_error;
using Plain = ws::client<ws::config::asio_client>;
using Secure = ws::client<ws::config::asio_tls_client>;

// What the engine calls itself towards the meeting service, whatever release of the library is installed.
constexpr char kUserAgent[] = "WebSocket++/0.8.1";

// For the look-up of the host, and for the last of its addresses. An earlier one gets less: many a network swallows
// IPv6, and the reconnection tries again every five seconds.
constexpr std::chrono::seconds kStepLimit(5), kAddressLimit(3);

// The library gives a proxy's tunnel and TLS five seconds each. But when the proxy's answer is not HTTP, it throws with
// its timer already stopped and never reports the connection's end. This limit, for both steps together, does.
constexpr std::chrono::seconds kTunnelLimit(11);

/// What the library does for itself when it connects.
template <class Transport>
struct ProxyRequest : Transport {
  static auto prepare() { return &ProxyRequest::proxy_init; }
};

error_code timeout() { return ws::transport::error::make_error_code(ws::transport::error::timeout); }

void throwIf(const error_code& error) {
  if (error) throw system_error(error);
}

[[noreturn]] void refuse(ws::error::value error) { throw system_error(ws::error::make_error_code(error)); }
[[noreturn]] void refuse(ws::processor::error::processor_errors error) {
  throw system_error(ws::processor::error::make_error_code(error));
}

// What the library checks only when it builds the frame, which is on the loop and too late to tell the caller.

void checkMessage(const std::string& payload, int opcode) {
  constexpr int kFirstControlOpcode = ws::frame::opcode::close;
  if (opcode < 0 || opcode >= kFirstControlOpcode) refuse(ws::processor::error::invalid_opcode);
  if (opcode == ws::frame::opcode::text && !ws::utf8_validator::validate(payload)) {
    refuse(ws::processor::error::invalid_payload);
  }
}

void checkClose(int code, const std::string& reason) {
  namespace status = ws::close::status;
  const auto value = static_cast<status::value>(code);
  if (value == status::no_status && !reason.empty()) refuse(ws::processor::error::reason_requires_code);
  if (status::reserved(value)) refuse(ws::processor::error::reserved_close_code);
  if (value != code || (status::invalid(value) && value != status::no_status)) {
    refuse(ws::processor::error::invalid_close_code);
  }
}

// An empty pointer makes the library refuse the connection.
std::shared_ptr<ssl::context> makeTlsContext() {
  try {
    auto context = std::make_shared<ssl::context>(ssl::context::tls_client);
    context->set_options(ssl::context::default_workarounds | ssl::context::single_dh_use);
    tls::applyTrust(context->native_handle());
    return context;
  } catch (const std::exception& e) {
    KT_LOG(logLevel::Error, "No TLS for WebSocket connections: %s", e.what());
    return nullptr;
  }
}

/// The loop and the endpoints on it. Connections keep it alive, since their sockets belong to the loop.
struct Engine {
  boost::asio::io_context loop{1};
  Plain plain;
  Secure secure;
  std::promise<void> over;  ///< its thread runs no more handlers
  const std::shared_ptr<ZarAddressWatch> addresses = std::make_shared<ZarAddressWatch>();

  Engine() {
    secure.set_tls_init_handler([](const ws::connection_hdl&) { return makeTlsContext(); });
    prepare(plain);
    prepare(secure);
  }

  template <class Endpoint>
  void prepare(Endpoint& endpoint) {
    endpoint.clear_access_channels(ws::log::alevel::all);
    endpoint.clear_error_channels(ws::log::elevel::all);
    error_code error;
    endpoint.init_asio(&loop, error);
    throwIf(error);
    endpoint.start_perpetual();
    endpoint.set_user_agent(kUserAgent);
    endpoint.set_max_message_size(kLongestMessage);
  }
};

/// The loop's end waits for a host's look-up that is under way, and a silent name server holds that up for half a
/// minute. Whoever lets go of the engine last waits no longer than for a handler.
void endEngine(Engine* engine) {
  const auto ended = std::make_shared<std::promise<void>>();
  try {
    std::thread([engine, ended] {
      delete engine;
      ended->set_value();
    }).detach();
    ended->get_future().wait_for(kHandlerLimit);
  } catch (const std::system_error&) {  // out of threads
    delete engine;
  }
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

/// The library's own locks leave gaps between threads, so a connection that has been started is touched on the loop
/// alone. What a caller must learn at once is decided here first. Every operation is posted, also from a handler, so
/// that none overtakes an earlier one of another thread. What waits on the loop must not hold this object, which holds
/// the loop.
template <class Endpoint>
class WebSocketConnection final : public IWebsocketConnection,
                                  public ZarAddressWatch::Listener,
                                  public std::enable_shared_from_this<WebSocketConnection<Endpoint>> {
 public:
  using Wrapped = typename Endpoint::connection_ptr;
  using Received = typename Endpoint::message_ptr;

  WebSocketConnection(std::shared_ptr<Engine> engine, Wrapped wrapped)
      : engine_(std::move(engine)), wrapped_(std::move(wrapped)) {}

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
    wrapped_->set_open_handler([weak = this->weak_from_this()](const ws::connection_hdl& handle) {
      if (const auto self = weak.lock()) {
        self->opened();
      } else if (const auto abandoned = std::static_pointer_cast<typename Endpoint::connection_type>(handle.lock())) {
        error_code ignored;
        abandoned->close(ws::close::status::going_away, "", ignored);
      }
    });
  }

  void connect() {
    changeState(State::created, State::opening);
    boost::asio::post(engine_->loop, bridge(&WebSocketConnection::start));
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
    boost::asio::post(engine_->loop, [wrapped = wrapped_, payload = std::move(payload), opcode] {
      // Refused only once the connection is lost, which its close handler reports.
      if (const auto error = wrapped->send(payload, static_cast<ws::frame::opcode::value>(opcode))) {
        KT_LOG(logLevel::Info, "A WebSocket message was lost with its connection: %s", error.message().c_str());
      }
    });
  }

  void close(int code, const std::string& reason) override {
    checkClose(code, reason);
    changeState(State::open, State::closing);
    boost::asio::post(engine_->loop, [wrapped = wrapped_, code, reason] {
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
  using Addresses = Tcp::resolver::results_type;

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

  // Without its core a connection is in no state to do anything.
  void requireState(State expected) const {
    if (engine_->loop.stopped() || state_ != expected) refuse(ws::error::invalid_state);
  }
  void changeState(State from, State to) {
    if (engine_->loop.stopped() || !state_.compare_exchange_strong(from, to)) refuse(ws::error::invalid_state);
  }

  const Outcome& outcome() const {
    static const Outcome& noneYet = *new Outcome;
    return state_ == State::over ? outcome_ : noneYet;
  }

  // From here on: on the loop.

  /// In the library's place, which would give all addresses of a host five seconds together.
  void start() {
    const auto proxy = wrapped_->get_proxy();
    const auto first = proxy.empty() ? wrapped_->get_uri() : std::make_shared<ws::uri>(proxy);
    limitStep(kStepLimit, &WebSocketConnection::lookUpOverdue);
    try {
      resolver_.async_resolve(first->get_host(), first->get_port_str(), Tcp::resolver::address_configured,
                              [weak = this->weak_from_this()](const error_code& error, const Addresses& found) {
                                const auto self = weak.lock();
                                if (self && self->state_ == State::opening) self->resolved(error, found);
                              });
    } catch (const system_error& e) {
      wrapped_->terminate(e.code());
    }
  }

  void resolved(const error_code& error, const Addresses& found) {
    if (error) return wrapped_->terminate(error);
    const auto limitAddress = [weak = this->weak_from_this(), left = found.size()](const error_code&,
                                                                                   const Tcp::endpoint&) mutable {
      const auto self = weak.lock();
      if (self) self->limitStep(--left > 0 ? kAddressLimit : kStepLimit, &WebSocketConnection::addressOverdue);
      return self != nullptr;
    };
    boost::asio::async_connect(
        wrapped_->get_raw_socket(), found, limitAddress,
        [weak = this->weak_from_this(), wrapped = wrapped_](const error_code& failure, const Tcp::endpoint&) {
          const auto self = weak.lock();
          if (self && self->state_ == State::opening) self->reached(failure);
        });
  }

  void reached(const error_code& failure) {
    if (failure) return wrapped_->terminate(failure == boost::asio::error::operation_aborted ? timeout() : failure);
    using Transport = typename Endpoint::transport_con_type;
    auto& transport = static_cast<Transport&>(*wrapped_);
    transport.set_uri(wrapped_->get_uri());
    bracketHost();
    if (!wrapped_->get_proxy().empty())
      (transport.*ProxyRequest<Transport>::prepare())(wrapped_->get_uri()->get_authority());
    wrapped_->start();
  }

  /// The library writes an IPv6 address into its requests without brackets.
  void bracketHost() {
    const auto uri = wrapped_->get_uri();
    const std::string& host = uri->get_host();
    if (host.find(':') == host.npos || host.front() == '[') return;
    wrapped_->set_uri(std::make_shared<ws::uri>(isSecure(), '[' + host + ']', uri->get_port(), uri->get_resource()));
  }

  void tcpConnected() {
    auto& socket = wrapped_->get_raw_socket();
    platform::watchForSilence(socket.native_handle());
    error_code ignored;
    socket.set_option(Tcp::no_delay(true), ignored);
    const auto local = socket.local_endpoint(ignored).address();
    if (!local.is_loopback()) engine_->addresses->add(local.to_string(), this->weak_from_this());
    limitStep(kTunnelLimit, &WebSocketConnection::tunnelOverdue);
  }

  void transportReady() { stepTimer_.cancel(); }

  /// Each step lifts the limit of the one before.
  void limitStep(std::chrono::seconds time, void (WebSocketConnection::*overdue)()) {
    stepTimer_.expires_after(time);
    stepTimer_.async_wait([weak = this->weak_from_this(), overdue](const error_code& cancelled) {
      const auto self = weak.lock();
      if (cancelled || !self || self->state_ != State::opening) return;
      if (self->stepTimer_.expiry() <= std::chrono::steady_clock::now()) std::invoke(overdue, *self);
    });
  }
  void lookUpOverdue() { wrapped_->terminate(timeout()); }
  /// On to the next one, if there is one.
  void addressOverdue() {
    error_code ignored;
    wrapped_->get_raw_socket().cancel(ignored);
  }
  void addressLost() override { boost::asio::post(engine_->loop, bridge(&WebSocketConnection::breakOff)); }
  void breakOff() {
    error_code ignored;
    wrapped_->get_raw_socket().shutdown(boost::asio::socket_base::shutdown_both, ignored);
  }

  void tunnelOverdue() {
    error_code ignored;
    wrapped_->get_raw_socket().close(ignored);  // there is no TLS to shut down
    wrapped_->terminate(ws::transport::asio::error::make_error_code(ws::transport::asio::error::proxy_failed));
  }

  void opened() {
    state_ = State::open;
    notify(onOpen_);
  }

  void received(const Received& message) {
    if (onMessage_) notify(onMessage_, std::shared_ptr<IMessage>(std::make_shared<Message<Received>>(message)));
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
    outcome_ = {error, wrapped_->get_remote_close_code(), wrapped_->get_remote_close_reason()};
    state_ = State::over;
  }

  template <class Handler, class... Args>
  void notify(const Handler& handler, const Args&... args) {
    callHandler(handler, std::shared_ptr<IWebsocketConnection>(this->shared_from_this()), args...);
  }

  const std::shared_ptr<Engine> engine_;  // outlives the members below
  const Wrapped wrapped_;
  Tcp::resolver resolver_{engine_->loop};
  boost::asio::steady_timer stepTimer_{engine_->loop};
  ConnectionHandler onOpen_, onClose_, onFail_, onTermination_;
  MessageHandler onMessage_;
  std::atomic<State> state_{State::created};
  Outcome outcome_;  // written once, before the state says `over`
};

/// Owns the thread that runs the engine's loop.
class WebSocketClientCore final : public IWebSocketClientCore {
 public:
  WebSocketClientCore() : engine_(new Engine, endEngine) {
    thread_ = std::thread([engine = engine_] {
      while (!engine->loop.stopped()) {
        try {
          engine->loop.run();
        } catch (const std::exception& e) {
          KT_LOG(logLevel::Error, "The WebSocket loop caught: %s", e.what());
        }
      }
      engine->over.set_value();
    });
  }

  ~WebSocketClientCore() override {
    engine_->loop.stop();
    // A thread that can't be waited for ends after its handler, and holds what it needs until then.
    if (thread_.get_id() == std::this_thread::get_id()) {
      thread_.detach();
    } else if (engine_->over.get_future().wait_for(kHandlerLimit) == std::future_status::ready) {
      thread_.join();
    } else {
      logStuckHandler();
      thread_.detach();
    }
  }

  std::shared_ptr<IWebsocketConnection> createConnection(const std::string& uri) override {
    const auto parsed = std::make_shared<ws::uri>(uri);
    if (parsed->get_valid() && parsed->get_scheme() == "ws") return create(engine_->plain, parsed);
    if (parsed->get_valid() && parsed->get_scheme() == "wss") return create(engine_->secure, parsed);
    refuse(ws::error::invalid_uri);
  }

  void connect(const std::shared_ptr<IWebsocketConnection>& connection) override {
    if (connection->isSecure()) {
      std::static_pointer_cast<WebSocketConnection<Secure>>(connection)->connect();
    } else {
      std::static_pointer_cast<WebSocketConnection<Plain>>(connection)->connect();
    }
  }

  void setUserAgent(const std::string& userAgent) override {
    engine_->plain.set_user_agent(userAgent);
    engine_->secure.set_user_agent(userAgent);
  }

 private:
  template <class Endpoint>
  std::shared_ptr<IWebsocketConnection> create(Endpoint& endpoint, const std::shared_ptr<ws::uri>& uri) {
    error_code error;
    const auto wrapped = endpoint.get_connection(uri, error);
    throwIf(error);
    if constexpr (std::is_same_v<Endpoint, Secure>) {
      wrapped->get_socket().set_verify_callback(ssl::host_name_verification(uri->get_host()));
    }
    const auto connection = std::make_shared<WebSocketConnection<Endpoint>>(engine_, wrapped);
    connection->bind();
    return connection;
  }

  const std::shared_ptr<Engine> engine_;
  std::thread thread_;
};

}  // namespace

std::shared_ptr<IWebSocketClientCore> makeCore() {
  // The library notes the byte order at the first call, without a lock.
  [[maybe_unused]] static const auto noted = ::websocketpp::lib::net::_htonll(0);
  return std::make_shared<WebSocketClientCore>();
}

}  // namespace ovra5::core::network::utilities::websocketpp
