// The stream behind the interface. Only this module's own files include it.
#pragma once

#include <memory>

#include "base/timer/clock.h"
#include "base/zarnet/transport.h"
#include "zar/xmpp/stream/opening.h"
#include "zar/xmpp/stream/stream.h"

struct ZarXmppStreamPlan {
  ZarXmppIdentity identity{};
  std::shared_ptr<ZarSocket> socket{};
  ZarTransportAddress server{};
  std::shared_ptr<ovra5::Clock> clock{};
};

std::shared_ptr<ZarXmppStream> ZarXmppStreamConstruct(ZarXmppStreamPlan plan);
