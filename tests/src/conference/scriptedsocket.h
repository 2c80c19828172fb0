// A WebSocket whose peer is the test: nothing happens until it says so, on its own thread.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include <boost/system/system_error.hpp>

#include "src/network/websocket.h"

namespace test {

namespace network = ovra5::core::network::utilities;

struct ScriptedMessage final : network::IMessage {
  explicit ScriptedMessage(std::string text) : payload(std::move(text)) {}
  const std::string& getPayload() const override { return payload; }
  int getOpcode() const override { return 1; }
  const std::string payload;
};

class ScriptedConnection final : public network::IWebsocketConnection,
                                 public std::enable_shared_from_this<ScriptedConnection> {
 public:
  explicit ScriptedConnection(std::string address) : uri(std::move(address)) {}

  const std::string uri;
  std::vector<std::string> sent;
  std::string proxy, proxyUser;
  bool isStarted = false, isOpen = false, isClosed = false, isOver = false, breaksOnSend = false;
  std::function<void()> duringSend;  ///< what happens elsewhere while the next message is being sent

  void open() {
    isOpen = true;
    call(onOpen_);
  }
  void receive(const std::string& text) { onMessage_(shared_from_this(), std::make_shared<ScriptedMessage>(text)); }
  /// Ends the connection: a close when it was open, a failure otherwise.
  void end(int code = 1006) {
    code_ = code;
    isOver = true;
    call(std::exchange(isOpen, false) ? onClose_ : onFail_);
    call(onTermination_);
  }

  bool isSecure() const override { return false; }
  void setOpenHandler(network::ConnectionHandler handler) override { onOpen_ = std::move(handler); }
  void setCloseHandler(network::ConnectionHandler handler) override { onClose_ = std::move(handler); }
  void setFailHandler(network::ConnectionHandler handler) override { onFail_ = std::move(handler); }
  void setMessageHandler(network::MessageHandler handler) override { onMessage_ = std::move(handler); }
  void setTerminationHandler(network::ConnectionHandler handler) override { onTermination_ = std::move(handler); }
  void send(const void* data, std::size_t length, int opcode) override {
    if (const auto meanwhile = std::exchange(duringSend, nullptr)) meanwhile();
    if (!isOpen || breaksOnSend || opcode != 1) throw brokenPipe();
    sent.emplace_back(static_cast<const char*>(data), length);
  }
  void close(int code, const std::string&) override {
    if (!isOpen) throw brokenPipe();
    isClosed = true;
    code_ = code;
  }
  void appendHeader(const std::string&, const std::string&) override {}
  boost::system::error_code getErrorCode() const override { return {}; }
  int getCloseCode() const override { return code_; }
  const std::string& getCloseReason() const override { return reason_; }
  void setProxy(const std::string& address) override {
    if (address.find("bad") != address.npos || address.ends_with(":0")) throw brokenPipe();
    proxy = address;
  }
  void setProxyBasicAuth(const std::string& user, const std::string& password) override {
    if (user == "bad") throw brokenPipe();
    proxyUser = user + ':' + password;
  }

 private:
  static boost::system::system_error brokenPipe() {
    return boost::system::system_error(make_error_code(boost::system::errc::broken_pipe));
  }
  void call(const network::ConnectionHandler& handler) { handler(shared_from_this()); }

  network::ConnectionHandler onOpen_, onClose_, onFail_, onTermination_;
  network::MessageHandler onMessage_;
  int code_ = 1006;
  const std::string reason_;
};

class ScriptedCore final : public network::IWebSocketClientCore {
 public:
  std::vector<std::shared_ptr<ScriptedConnection>> connections;
  bool refuses = false;

  ScriptedConnection& last() { return *connections.back(); }

  std::shared_ptr<network::IWebsocketConnection> createConnection(const std::string& uri) override {
    if (refuses) throw boost::system::system_error(make_error_code(boost::system::errc::invalid_argument));
    return connections.emplace_back(std::make_shared<ScriptedConnection>(uri));
  }
  void connect(const std::shared_ptr<network::IWebsocketConnection>& connection) override {
    std::static_pointer_cast<ScriptedConnection>(connection)->isStarted = true;
  }
  void setUserAgent(const std::string&) override {}
};

}  // namespace test
