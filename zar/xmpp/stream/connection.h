// The stream behind the interface. Only this module's own files include it.
#pragma once

#include <functional>
#include <memory>

#include "base/timer/clock.h"
#include "base/zarnet/transport.h"
#include "zar/xmpp/stream/opening.h"
#include "zar/xmpp/stream/stream.h"

struct ZarXmppStreamPlan {
  ZarXmppIdentity identity{};
  /// Called for each connection, which is yet to be started. Null when there is no way to the server now.
  std::function<std::shared_ptr<ZarConnection>()> connect{};
  bool keepsMessages = false;  ///< whether the connections keep message boundaries, as WebSockets do
  std::shared_ptr<ovra5::Clock> clock{};
};

std::shared_ptr<ZarXmppStream> ZarXmppStreamConstruct(ZarXmppStreamPlan plan);
