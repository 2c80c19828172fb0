// A client-side WebSocket: interfaces, and the object that picks a back end: websocketpp/, or winhttp/, which in spite
// of its name is Boost.Beast. Only the latter logs in at every proxy.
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
/// open handler at most once, messages in order, then either the close handler or the fail handler, and last the
/// termination handler. The fail handler is for one that never opened, but the system's back end calls the close
/// handler as soon as the request was sent, so also for a refused handshake. Handlers run on a thread of the back end.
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

  /// Queues one whole message: opcode 1 for UTF-8 text, 2 for bytes. From any thread, while the connection is open.
  virtual void send(const void* data, std::size_t length, int opcode) = 0;
  /// Begins the closing of an open connection, behind the messages that are queued. From any thread. The system's back
  /// end runs the close and termination handlers on this thread before it returns: hold no lock that they take.
  virtual void close(int code, const std::string& reason) = 0;
  /// Adds a header to the opening request.
  virtual void appendHeader(const std::string& name, const std::string& value) = 0;

  // How the connection ended, known from its close or fail handler on.
  virtual boost::system::error_code getErrorCode() const = 0;
  virtual int getCloseCode() const = 0;  ///< the peer's; 1006 when it sent none
  virtual const std::string& getCloseReason() const = 0;

  /// Through the tunnel of an HTTP proxy, given as "http://host:port".
  virtual void setProxy(const std::string& uri) = 0;
  /// After `setProxy`.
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

/// The engine's WebSocket client. It chooses its back end when it is made. Once it is gone, its connections refuse
/// every operation and call no handler; one of the handlers may release it.
class WebsocketClient {
 public:
  explicit WebsocketClient(bool logsInAtProxy = false);
  explicit WebsocketClient(std::shared_ptr<IWebSocketClientCore> core);

  /// For a "ws" or "wss" address; nothing is sent yet.
  std::shared_ptr<IWebsocketConnection> createConnection(const std::string& uri);
  /// Begins to open a connection of this client, once; the outcome goes to its handlers.
  void connect(const std::shared_ptr<IWebsocketConnection>& connection);

 private:
  std::shared_ptr<IWebSocketClientCore> core_;
};

}  // namespace ovra5::core::network::utilities
