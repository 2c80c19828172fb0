// One WebSocket to a recognition service, for a thread that wants to look at it when it is woken.
#pragma once

#include <memory>
#include <optional>

#include "base/http/proxy.h"
#include "src/network/websocket.h"
#include "src/translation/canwaitevent.h"
#include "src/translation/protocol.h"

namespace ovra5::translation {

/// The destructor closes it. Notifies `changed` when it has opened, received a message or ended.
class RecognitionConnection {
 public:
  using WebsocketClient = core::network::utilities::WebsocketClient;

  RecognitionConnection(const Protocol& protocol, std::shared_ptr<CanWaitEvent> changed);
  RecognitionConnection(const RecognitionConnection&) = delete;
  RecognitionConnection& operator=(const RecognitionConnection&) = delete;
  ~RecognitionConnection();

  /// Begins to open it. False when the proxy setting is unusable; any other failure is reported as Broken.
  bool connect(WebsocketClient& client, const ConnectionSetup& setup, const http::Proxy& proxy);

  bool hasOpened() const;
  bool hasEvent() const;
  /// In order. The end of the connection is Broken.
  std::optional<RecognitionEvent> take();
  void send(const Frame& frame);

 private:
  struct Inbox;
  const std::shared_ptr<Inbox> inbox_;
  std::shared_ptr<core::network::utilities::IWebsocketConnection> connection_;
};

}  // namespace ovra5::translation
