// The library's errors as boost::system, like those of Boost.Asio below it.
#define _WEBSOCKETPP_NO_CPP11_SYSTEM_ERROR_

#include "src/network/websocketpp/core.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <atomic>
#include <chrono>
#include <future>
#include <mutex>
#include <thread>
#include <utility>

#include <boost/asio.hpp>
#include <boost/asio/ssl.hpp>
#include <websocketpp/client.hpp>
#include <websocketpp/config/asio_client.hpp>
#include <websocketpp/config/asio_no_tls_client.hpp>

#include "base/log/log.h"
#include "base/tls/trust.h"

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

constexpr std::chrono::seconds kHandlerLimit(2);

/// A network that has gone silent would otherwise go unnoticed for as long as nothing is sent, and then for a quarter
/// of an hour. Within a minute, the connection breaks instead.
void watch(int socket) {
  const auto set = [socket](int level, int option, int value) {
    setsockopt(socket, level, option, &value, sizeof value);
  };
  set(SOL_SOCKET, SO_KEEPALIVE, 1);
  set(IPPROTO_TCP, TCP_KEEPIDLE, 20);
  set(IPPROTO_TCP, TCP_KEEPINTVL, 10);
  set(IPPROTO_TCP, TCP_KEEPCNT, 3);
  set(IPPROTO_TCP, TCP_USER_TIMEOUT, 45'000);
  set(IPPROTO_TCP, TCP_NODELAY, 1);
}

void throwIf(const error_code& error) {
  if (error) throw system_error(error);
}

/// The caller's handler, whose exceptions would end the I/O thread.
template <class Handler, class... Args>
void call(const Handler& handler, const Args&... args) {
  if (!handler) return;
  try {
    handler(args...);
  } catch (const std::exception& e) {
    KT_LOG(logLevel::Error, "A WebSocket handler failed: %s", e.what());
  } catch (...) {
    KT_LOG(logLevel::Error, "A WebSocket handler failed.");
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
  }

  Plain& endpoint(Plain*) { return plain; }
  Secure& endpoint(Secure*) { return secure; }
};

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
/// alone. What a caller must learn at once is decided here first.
template <class Endpoint>
class Connection final : public IWebsocketConnection, public std::enable_shared_from_this<Connection<Endpoint>> {
 public:
  using Wrapped = typename Endpoint::connection_ptr;

  Connection(std::shared_ptr<Engine> engine, Wrapped wrapped)
      : engine_(std::move(engine)), wrapped_(std::move(wrapped)) {}

  void bind() {
    const std::weak_ptr<Connection> weak = this->shared_from_this();
    wrapped_->set_tcp_pre_init_handler([weak](const ws::connection_hdl&) {
      if (const auto self = weak.lock()) watch(self->wrapped_->get_raw_socket().native_handle());
    });
    wrapped_->set_open_handler([weak](const ws::connection_hdl& handle) {
      if (const auto self = weak.lock()) {
        self->state_ = State::open;
        call(self->onOpen_, self->face());
      } else if (const auto abandoned = std::static_pointer_cast<typename Endpoint::connection_type>(handle.lock())) {
        error_code ignored;
        abandoned->close(ws::close::status::going_away, "", ignored);
      }
    });
    const auto ended = [weak](ConnectionHandler Connection::*handler) {
      return [weak, handler](const ws::connection_hdl&) {
        if (const auto self = weak.lock()) {
          const auto& wrapped = self->wrapped_;
          self->end(wrapped->get_ec(), wrapped->get_remote_close_code(), wrapped->get_remote_close_reason());
          call(self.get()->*handler, self->face());
        }
      };
    };
    wrapped_->set_close_handler(ended(&Connection::onClose_));
    wrapped_->set_fail_handler(ended(&Connection::onFail_));
    wrapped_->set_message_handler([weak](const ws::connection_hdl&, const typename Endpoint::message_ptr& message) {
      const auto self = weak.lock();
      if (self && self->onMessage_) {
        call(self->onMessage_, self->face(),
             std::shared_ptr<IMessage>(std::make_shared<Message<typename Endpoint::message_ptr>>(message)));
      }
    });
    wrapped_->set_termination_handler([weak](const Wrapped&) {
      if (const auto self = weak.lock()) call(self->onTermination_, self->face());
    });
  }

  void connect() {
    state_ = State::opening;
    // What waits on the loop must not hold a connection, which holds the loop.
    boost::asio::dispatch(engine_->loop, [weak = this->weak_from_this()] {
      const auto self = weak.lock();
      if (!self) return;
      try {
        self->engine_->endpoint(static_cast<Endpoint*>(nullptr)).connect(self->wrapped_);
      } catch (const system_error& e) {
        self->end(e.code(), ws::close::status::abnormal_close, "");
        call(self->onFail_, self->face());
        call(self->onTermination_, self->face());
      }
    });
  }

  bool isSecure() const override { return std::is_same_v<Endpoint, Secure>; }
  void setOpenHandler(ConnectionHandler handler) override { onOpen_ = std::move(handler); }
  void setCloseHandler(ConnectionHandler handler) override { onClose_ = std::move(handler); }
  void setFailHandler(ConnectionHandler handler) override { onFail_ = std::move(handler); }
  void setMessageHandler(MessageHandler handler) override { onMessage_ = std::move(handler); }
  void setTerminationHandler(ConnectionHandler handler) override { onTermination_ = std::move(handler); }

  void send(const void* data, std::size_t length, int opcode) override {
    using Opcode = ws::frame::opcode::value;
    if (opcode < 0 || opcode >= 16 || ws::frame::opcode::is_control(static_cast<Opcode>(opcode))) {
      throw system_error(ws::processor::error::make_error_code(ws::processor::error::invalid_opcode));
    }
    std::string payload(static_cast<const char*>(data), length);
    if (opcode == ws::frame::opcode::text && !ws::utf8_validator::validate(payload)) {
      throw system_error(ws::processor::error::make_error_code(ws::processor::error::invalid_payload));
    }
    if (state_ != State::open) throw system_error(ws::error::make_error_code(ws::error::invalid_state));
    boost::asio::dispatch(engine_->loop, [wrapped = wrapped_, payload = std::move(payload), opcode] {
      // Refused only once the connection is lost, which its close handler reports.
      if (const auto error = wrapped->send(payload.data(), payload.size(), static_cast<Opcode>(opcode))) {
        KT_LOG(logLevel::Info, "A WebSocket message was lost with its connection: %s", error.message().c_str());
      }
    });
  }

  void close(int code, const std::string& reason) override {
    auto expected = State::open;
    if (!state_.compare_exchange_strong(expected, State::closing)) {
      throw system_error(ws::error::make_error_code(ws::error::invalid_state));
    }
    boost::asio::dispatch(engine_->loop, [wrapped = wrapped_, code, reason] {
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

  error_code getErrorCode() const override {
    const std::lock_guard<std::mutex> lock(mutex_);
    return error_;
  }
  int getCloseCode() const override {
    const std::lock_guard<std::mutex> lock(mutex_);
    return closeCode_;
  }
  const std::string& getCloseReason() const override { return closeReason_; }

  void setProxy(const std::string& uri) override {
    // The library would find out only when it connects.
    if (!ws::uri(uri).get_valid()) {
      throw system_error(ws::transport::asio::error::make_error_code(ws::transport::asio::error::proxy_invalid));
    }
    error_code error;
    wrapped_->set_proxy(uri, error);
    throwIf(error);
  }
  void setProxyBasicAuth(const std::string& user, const std::string& password) override {
    error_code error;
    wrapped_->set_proxy_basic_auth(user, password, error);
    throwIf(error);
  }

 private:
  enum class State { created, opening, open, closing, over };

  std::shared_ptr<IWebsocketConnection> face() { return this->shared_from_this(); }

  void end(const error_code& error, int code, const std::string& reason) {
    const std::lock_guard<std::mutex> lock(mutex_);
    state_ = State::over;
    error_ = error;
    closeCode_ = code;
    closeReason_ = reason;
  }

  const std::shared_ptr<Engine> engine_;  // outlives `wrapped_`
  const Wrapped wrapped_;
  std::atomic<State> state_{State::created};
  ConnectionHandler onOpen_, onClose_, onFail_, onTermination_;
  MessageHandler onMessage_;

  mutable std::mutex mutex_;
  error_code error_;
  int closeCode_ = ws::close::status::abnormal_close;
  std::string closeReason_;  // written once, before the handler that tells of the end
};

class Core final : public IWebSocketClientCore {
 public:
  Core() : engine_(std::make_shared<Engine>()) {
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

  ~Core() override {
    engine_->loop.stop();
    // A thread that can't be waited for ends after its handler, and holds what it needs until then.
    if (thread_.get_id() == std::this_thread::get_id()) {
      thread_.detach();
    } else if (engine_->over.get_future().wait_for(kHandlerLimit) == std::future_status::ready) {
      thread_.join();
    } else {
      KT_LOG(logLevel::Error, "A WebSocket handler doesn't return; going on without it.");
      thread_.detach();
    }
  }

  std::shared_ptr<IWebsocketConnection> createConnection(const std::string& uri) override {
    const auto parsed = std::make_shared<ws::uri>(uri);
    if (parsed->get_valid() && parsed->get_scheme() == "ws") return create(engine_->plain, parsed);
    if (parsed->get_valid() && parsed->get_scheme() == "wss") return create(engine_->secure, parsed);
    throw system_error(ws::error::make_error_code(ws::error::invalid_uri));
  }

  void connect(const std::shared_ptr<IWebsocketConnection>& connection) override {
    if (connection->isSecure()) {
      std::static_pointer_cast<Connection<Secure>>(connection)->connect();
    } else {
      std::static_pointer_cast<Connection<Plain>>(connection)->connect();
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
    const auto connection = std::make_shared<Connection<Endpoint>>(engine_, wrapped);
    connection->bind();
    return connection;
  }

  const std::shared_ptr<Engine> engine_;
  std::thread thread_;
};

}  // namespace

std::shared_ptr<IWebSocketClientCore> makeCore() { return std::make_shared<Core>(); }

}  // namespace ovra5::core::network::utilities::websocketpp
