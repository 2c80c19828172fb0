// WebSocket over any stream transport, as a client. It keeps messages: what is sent at once arrives at once.
#pragma once

#include <memory>
#include <string>

#include "base/timer/clock.h"
#include "base/zarnet/transport.h"

/// Besides these, the statuses of the transport below come through.
enum ZarXmppWebSocketStatus : int {
  kZarXmppWebSocketRefused = 0x5000001,  ///< the server has answered with anything but the upgrade
  kZarXmppWebSocketClosed = 0x5000002,
  kZarXmppWebSocketSendFailed = 0x5000003,
};

struct ZarXmppWebSocketTarget {
  bool isSecure = false;  ///< shows in the request only
  std::string path{};     ///< "/ws-xmpp"
  std::string subprotocol{};
};

/// Its name is "WS/" and that of the transport below, which gets the settings of the local addresses. Without a clock
/// it takes the process's.
std::shared_ptr<ZarTransport> ZarXmppWebSocketTransportConstruct(std::shared_ptr<ZarTransport> lower,
                                                                 ZarXmppWebSocketTarget target,
                                                                 std::shared_ptr<ovra5::Clock> clock = nullptr);
