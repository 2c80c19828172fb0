#include "src/network/winhttp/core.h"

#include <cerrno>
#include <mutex>
#include <utility>
#include <vector>

#include <boost/system/system_error.hpp>

#include "base/tls/trust.h"
#include "base/zartask/callbackgate.h"
#include "platform/thread/thread.h"
#include "platform/websocket/websocket.h"
#include "src/network/backend.h"
#include "src/network/winhttp/opening.h"

namespace ovra5::core::network::utilities::winHTTP {
namespace {

using boost::system::error_code;
using platform::websocket::Piece;
using platform::websocket::Socket;

constexpr char kUserAgent[] = "OVRA5-WSClient/1.1 (WinHttp)";
constexpr int kText = 1, kBinary = 2;
constexpr int kNormalClosure = 1000, kAbnormalClosure = 1006;

error_code systemError(int number) { return {number, boost::system::system_category()}; }

class Message final : public IMessage {
 public:
  Message(std::string payload, int opcode) : payload_(std::move(payload)), opcode_(opcode) {}
  const std::string& getPayload() const override { return payload_; }
  int getOpcode() const override { return opcode_; }

 private:
  const std::string payload_;
  const int opcode_;
};

/// The socket's thread, `close` and the core may end it at the same time. Whoever sets the state to `over` reports the
/// end; the others do nothing.
class WebSocketConnection final : public IWebsocketConnection,
                                  public platform::websocket::Listener,
                                  public std::enable_shared_from_this<WebSocketConnection> {
 public:
  WebSocketConnection(std::shared_ptr<ZarCallbackGate> coreGate, const std::string& uri)
      : coreGate_(std::move(coreGate)), opening_(uri), isSecure_(opening_.request().isSecure) {}

  void connect(const std::string& userAgent, std::chrono::milliseconds pingInterval) {
    const auto socket = std::make_shared<Socket>(
        weak_from_this(), [](auto* context) { tls::applyTrust(context); }, pingInterval);
    auto lock = lockWhileCreated();
    opening_.setUserAgent(userAgent);
    state_ = State::opening;
    socket_ = socket;
    auto request = opening_.request();
    lock.unlock();
    socket->sendRequest(std::move(request));
  }

  /// Ends it without calling a handler.
  void abandon() {
    std::unique_lock lock(mutex_);
    state_ = State::over;
    const auto socket = std::move(socket_);
    lock.unlock();
  }

  bool isSecure() const override { return isSecure_; }
  void setOpenHandler(ConnectionHandler handler) override { onOpen_ = std::move(handler); }
  void setCloseHandler(ConnectionHandler handler) override { onClose_ = std::move(handler); }
  void setFailHandler(ConnectionHandler handler) override { onFail_ = std::move(handler); }
  void setMessageHandler(MessageHandler handler) override { onMessage_ = std::move(handler); }
  void setTerminationHandler(ConnectionHandler handler) override { onTermination_ = std::move(handler); }

  void send(const void* data, std::size_t length, int opcode) override {
    if (opcode != kText && opcode != kBinary) refuse(kInvalidParameter);
    std::string payload(static_cast<const char*>(data), length);
    if (opcode == kText) checkText(payload);
    const auto socket = openSocket();
    if (!socket) refuse(ENOTCONN);
    socket->send(std::move(payload), opcode == kText);
  }

  void close(int code, const std::string& reason) override {
    const auto socket = openSocket();
    if (!socket) return onError(systemError(ENOTCONN));
    if (!socket->close(code, reason)) return onError(systemError(kInvalidParameter));
    end({{}, kNormalClosure, reason});
  }

  void appendHeader(const std::string& name, const std::string& value) override {
    const auto lock = lockWhileCreated();
    opening_.appendHeader(name, value);
  }
  void setProxy(const std::string& uri) override {
    const auto lock = lockWhileCreated();
    opening_.setProxy(uri);
  }
  void setProxyBasicAuth(const std::string& user, const std::string& password) override {
    const auto lock = lockWhileCreated();
    opening_.setProxyLogin(user, password);
  }

  error_code getErrorCode() const override { return outcome().error; }
  int getCloseCode() const override { return outcome().closeCode; }
  const std::string& getCloseReason() const override { return outcome().closeReason; }

 private:
  enum class State { created, opening, open, over };

  struct Outcome {
    error_code error{};
    int closeCode = kAbnormalClosure;
    std::string closeReason{};
  };

  std::unique_lock<std::mutex> lockWhileCreated() {
    std::unique_lock lock(mutex_);
    if (state_ != State::created) refuse(EALREADY);
    return lock;
  }

  std::shared_ptr<Socket> openSocket() const {
    const std::lock_guard lock(mutex_);
    return state_ == State::open ? socket_ : nullptr;
  }

  const Outcome& outcome() const {
    static const Outcome& noneYet = *new Outcome;
    const std::lock_guard lock(mutex_);
    return state_ == State::over ? outcome_ : noneYet;
  }

  void onRequestSent() override {
    const std::lock_guard lock(mutex_);
    responseStarted_ = true;
  }

  void onRefused(const platform::websocket::Answer& answer) override {
    std::unique_lock lock(mutex_);
    responseStarted_ = true;
    const auto socket = opening_.prepareRetry(answer) ? socket_ : nullptr;
    auto request = opening_.request();
    lock.unlock();
    socket ? socket->sendRequest(std::move(request)) : onError(make_error_code(error::invalid_http_status));
  }

  void onUpgraded() override {
    std::unique_lock lock(mutex_);
    if (state_ != State::opening) return;
    state_ = State::open;
    lock.unlock();
    deliver(onOpen_);
  }

  void onReceived(std::string_view bytes, Piece piece) override {
    if (bytes.size() > kLongestMessage - arriving_.size()) return onError(systemError(EMSGSIZE));
    arriving_ += bytes;
    if (piece == Piece::Fragment) return;
    const std::shared_ptr<IMessage> message =
        std::make_shared<Message>(std::exchange(arriving_, {}), piece == Piece::EndOfText ? kText : kBinary);
    deliver(onMessage_, message);
  }

  void onPeerClosed(int code, const std::string& reason) override { end({{}, code, reason}); }
  void onError(const error_code& error) override { end({error}); }

  /// Calls a handler of the open connection. A system_error that it throws ends the connection.
  template <class Handler, class... Args>
  void deliver(const Handler& handler, const Args&... args) {
    const auto pass = deliveries_.enter();
    if (!pass || !handler || !openSocket()) return;
    notify([&](const auto& self) {
      try {
        handler(self, args...);
      } catch (const boost::system::system_error& e) {
        onError(e.code());
      }
    });
  }

  void end(Outcome outcome) {
    const auto self = shared_from_this();  // a handler may release it
    std::unique_lock lock(mutex_);
    if (std::exchange(state_, State::over) == State::over) return;
    outcome_ = std::move(outcome);
    const auto& handler = responseStarted_ ? onClose_ : onFail_;
    auto socket = std::move(socket_);
    lock.unlock();

    socket.reset();
    if (!deliveries_.close(ZarThread::kPatience)) logStuckHandler();
    notify(handler);
    notify(onTermination_);
  }

  void notify(const ConnectionHandler& handler) {
    if (const auto pass = coreGate_->enter()) callHandler(handler, shared_from_this());
  }

  const std::shared_ptr<ZarCallbackGate> coreGate_;
  ZarCallbackGate deliveries_;  // lets a running message handler return before the close handler is called
  ConnectionHandler onOpen_, onClose_, onFail_, onTermination_;
  MessageHandler onMessage_;
  std::string arriving_;  // on the socket's thread

  mutable std::mutex mutex_;
  State state_ = State::created;
  Opening opening_;
  const bool isSecure_;
  bool responseStarted_ = false;
  std::shared_ptr<Socket> socket_;
  Outcome outcome_;  // written once, with the state `over`
};

class WebSocketClientCore final : public IWebSocketClientCore {
 public:
  explicit WebSocketClientCore(std::chrono::milliseconds pingInterval) : pingInterval_(pingInterval) {}
  ~WebSocketClientCore() override {
    if (!gate_->close(ZarThread::kPatience)) logStuckHandler();
    for (const auto& weak : connections_)
      if (const auto connection = weak.lock()) connection->abandon();
  }

  std::shared_ptr<IWebsocketConnection> createConnection(const std::string& uri) override {
    const auto connection = std::make_shared<WebSocketConnection>(gate_, uri);
    const std::lock_guard lock(mutex_);
    std::erase_if(connections_, [](const auto& weak) { return weak.expired(); });
    connections_.push_back(connection);
    return connection;
  }

  void connect(const std::shared_ptr<IWebsocketConnection>& connection) override {
    std::unique_lock lock(mutex_);
    const auto userAgent = userAgent_;
    lock.unlock();
    std::static_pointer_cast<WebSocketConnection>(connection)->connect(userAgent, pingInterval_);
  }

  void setUserAgent(const std::string& userAgent) override {
    const std::lock_guard lock(mutex_);
    userAgent_ = userAgent;
  }

 private:
  const std::shared_ptr<ZarCallbackGate> gate_ = std::make_shared<ZarCallbackGate>();  // before every handler
  const std::chrono::milliseconds pingInterval_;
  std::mutex mutex_;
  std::string userAgent_ = kUserAgent;
  std::vector<std::weak_ptr<WebSocketConnection>> connections_;
};

}  // namespace

std::string error::category::message(int value) const {
  switch (value) {
    case general:
      return "Generic error";
    case invalid_http_status:
      return "Invalid HTTP status.";
    default:
      return "Unknown";
  }
}

error_code error::make_error_code(value error) {
  static const category& instance = *new category;
  return {error, instance};
}

std::shared_ptr<IWebSocketClientCore> makeCore(std::chrono::milliseconds pingInterval) {
  return std::make_shared<WebSocketClientCore>(pingInterval);
}

}  // namespace ovra5::core::network::utilities::winHTTP
