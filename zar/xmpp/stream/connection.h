// The stream behind the interface. Only this module's own files include it.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/bytes/secret.h"
#include "base/timer/clock.h"
#include "base/zarnet/transport.h"
#include "zar/xmpp/stream/stream.h"

struct ZarXmppStreamPlan {
  bool isClient = true;
  std::string domain{};  ///< for which the stream is opened
  std::string user{};    ///< within it
  ZarSecretText secret{};
  std::string resource{};
  bool isSecure = false;
  std::shared_ptr<ZarSocket> socket{};
  ZarTransportAddress server{};
  std::shared_ptr<ovra5::Clock> clock{};
};

std::shared_ptr<ZarXmppStream> ZarXmppStreamConstruct(ZarXmppStreamPlan plan);
