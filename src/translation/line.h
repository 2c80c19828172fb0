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
class Line {
 public:
  using WebsocketClient = core::network::utilities::WebsocketClient;

  Line(const Protocol& protocol, std::shared_ptr<CanWaitEvent> changed);
  Line(const Line&) = delete;
  Line& operator=(const Line&) = delete;
  ~Line();

  /// Begins to open it. False when the proxy setting is unusable; any other failure is heard as Broken.
  bool connect(WebsocketClient& client, const Dialogue& dialogue, const http::Proxy& proxy);

  bool hasOpened() const;
  bool hasNews() const;
  /// In order. The end of the connection is Broken.
  std::optional<Heard> take();
  void send(const Frame& frame);

 private:
  struct Inbox;
  const std::shared_ptr<Inbox> inbox_;
  std::shared_ptr<core::network::utilities::IWebsocketConnection> connection_;
};

}  // namespace ovra5::translation
