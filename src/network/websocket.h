// A client-side WebSocket: interfaces, and the object that picks a back end.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <string>

#include <boost/system/error_code.hpp>

namespace ovra5::core::network::utilities {

class IWebsocketConnection;

/// One complete received message.
class IMessage {
 public:
  virtual ~IMessage() = default;
  virtual const std::string& getPayload() const = 0;
  virtual int getOpcode() const = 0;  ///< 1 text, 2 binary
};

using ConnectionHandler = std::function<void(const std::shared_ptr<IWebsocketConnection>&)>;
using MessageHandler =
    std::function<void(const std::shared_ptr<IWebsocketConnection>&, const std::shared_ptr<IMessage>&)>;

/// One connection, never reopened. Handlers, headers and the proxy are set before it is connected. After `connect`: the
/// open handler at most once, messages in order, then either the close handler or (when it never opened) the fail
/// handler, and last the termination handler. Handlers run on the back end's thread.
/// Operations throw boost::system::system_error.
class IWebsocketConnection {
 public:
  virtual ~IWebsocketConnection() = default;
  virtual bool isSecure() const = 0;
  virtual void setOpenHandler(ConnectionHandler handler) = 0;
  virtual void setCloseHandler(ConnectionHandler handler) = 0;
  virtual void setFailHandler(ConnectionHandler handler) = 0;
  virtual void setMessageHandler(MessageHandler handler) = 0;
  virtual void setTerminationHandler(ConnectionHandler handler) = 0;
  virtual void send(const void* data, std::size_t length, int opcode) = 0;
  virtual void close(int code, const std::string& reason) = 0;
  virtual void appendHeader(const std::string& name, const std::string& value) = 0;
  virtual boost::system::error_code getErrorCode() const = 0;
  virtual int getCloseCode() const = 0;
  virtual const std::string& getCloseReason() const = 0;
  virtual void setProxy(const std::string& uri) = 0;
  virtual void setProxyBasicAuth(const std::string& user, const std::string& password) = 0;
};

/// A back end.
class IWebSocketClientCore {
 public:
  virtual ~IWebSocketClientCore() = default;
  virtual std::shared_ptr<IWebsocketConnection> createConnection(const std::string& uri) = 0;
  virtual void connect(const std::shared_ptr<IWebsocketConnection>& connection) = 0;
  virtual void setUserAgent(const std::string& userAgent) = 0;
};

/// What the engine holds; chooses its back end for life. Its connections end with it, and their handlers are not called
/// any more; one of them may release it.
class WebsocketClient {
 public:
  WebsocketClient();
  explicit WebsocketClient(std::shared_ptr<IWebSocketClientCore> core);
  std::shared_ptr<IWebsocketConnection> createConnection(const std::string& uri);
  void connect(const std::shared_ptr<IWebsocketConnection>& connection);

 private:
  std::shared_ptr<IWebSocketClientCore> m_core;
};

}  // namespace ovra5::core::network::utilities
